// Starts the program that the settings name as the editor of a type of resources.

#include "base/display/inner/resources.h"

#include "base/model/loaded.h"
#include "platform/module.h"
#include "platform/process.h"
#include "platform/window.h"
#include "util/config.h"

#include <cstring>

namespace base {
namespace {

// Among the library's texts.
constexpr uint32_t argumentText = 106, sectionText = 107;
constexpr std::pair<ResourceType, uint32_t> keyTexts[] = {
    // clang-format off
    {ResourceType::Bitmap, 108}, {ResourceType::Cursor, 109},  {ResourceType::Icon, 110},
    {ResourceType::Menu, 111},   {ResourceType::Palette, 112},
    // clang-format on
};

constexpr size_t longestProgram = 128, longestPath = 256;
constexpr uint32_t lowestStarted = 32;

std::string ownText(uint32_t number) { return LoadString(GetModuleHandle("VLBASE.DLL"), number); }

Result<std::string> editorOf(ResourceType type)
{
    char program[longestProgram + 1] = "";
    for (const auto& [edited, key] : keyTexts)
        if (edited == type)
            GetVlkIniProfileString(ownText(sectionText).c_str(), ownText(key).c_str(), "", program, sizeof program);
    if (!*program)
        return Status::NoResourceEditor;
    return std::string(program);
}

// One argument, whatever blanks the path has. That of a new book is empty.
Result<std::string> argumentFor(const RESMSG& request, const std::string& path)
{
    if (path.size() > longestPath || path.find('"') != path.npos)
        return Status::EditorNotStarted;
    char text[2 * longestPath];
    wsprintf(text, ownText(argumentText), path.c_str(), unsigned(request.book), unsigned(request.type),
             unsigned(request.id));
    return " \"" + std::string(text + std::strspn(text, " ")) + '"';
}

}

Result<void> ResMgrLaunchEditor(const RESMSG* request)
{
    TRY_SET(const std::string program, editorOf(request->type));
    TRY_SET(BookEntry* const book, bookEntryOf(request->book));
    TRY_SET(const std::string argument, argumentFor(*request, book->path));
    if (WinExec(program + argument, SW_SHOW) < lowestStarted)
        return Status::EditorNotStarted;
    BookNewRefVALUE(book);  // the editor was told its number
    return {};
}

}

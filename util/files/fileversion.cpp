// The version texts of a program or library, as lines for a script.

#include "util/scriptfiles.h"

#include "common/records.h"
#include "platform/file.h"
#include "platform/module.h"
#include "platform/separators.h"
#include "platform/settings.h"
#include "util/inner/files.h"
#include "util/inner/paths.h"
#include "util/runtimewindow.h"
#include "util/scriptresults.h"

using namespace util;

namespace {

// Reads the version resource of a program or library and returns the path, the file version, the
// language and the six texts named here, one to a line. ReadVersionText finds the file with
// locate, loads the resource and lets linesOf write the text. GetFileVersion32 does the same with
// the folder of the book on show. A missing text leaves its line empty, so the lines after it keep
// their places.
constexpr const char* keysBehindLanguage[] = {"InternalName",     "ProductName",    "ProductVersion",
                                              "OriginalFilename", "LegalCopyright", "LegalTrademarks"};

std::string folderOfBookOnShow()
{
    const RuntimeWindows windows = findRuntimeWindows();
    const std::string book =
        evaluateInRuntime(windows.main ? windows.main : windows.firstUnowned, "name of (parent of targetWindow)")
            .value_or("");
    return WithoutFileName(book);
}

std::string locate(std::string_view name, std::string_view folder)
{
    // A name that brings its own folder is looked for there and nowhere else.
    if (fileNameOf(name) != name)
        return fileExists(name) == FILE_DONE ? GetFullPathName(name) : "";
    if (const std::string beside = joined(folder, name); !folder.empty() && fileExists(beside) == FILE_DONE)
        return GetFullPathName(beside);
    return SearchPath(nullptr, name);
}

std::string linesOf(const void* block)
{
    // Both defaults hold when the block has no translation.
    std::string table = "\\StringFileInfo\\040904E4\\", language = "U.S. English - Windows, Multilingual";
    void* value;
    uint32_t length;
    if (VerQueryValue(block, "\\VarFileInfo\\Translation", &value, &length) && length >= sizeof(uint32_t)) {
        const auto translation = loadNumber<uint32_t>(value);
        // The low word is the language and the high word the code page: 0x04E40409 leads to the
        // table "040904e4". Only the first translation is read.
        table = Format("\\StringFileInfo\\%04x%04x\\", LOWORD(translation), HIWORD(translation));
        language = VerLanguageName(LOWORD(translation));
    }
    const auto lineOf = [&](const char* key) {
        // The value points into the block, which must therefore live until the text has been
        // copied. An entry of length 0 counts as missing.
        const bool found = VerQueryValue(block, (table + key).c_str(), &value, &length) && length;
        return "\r\n" + std::string(found ? static_cast<const char*>(value) : "");
    };
    std::string lines = lineOf("FileVersion") + "\r\n" + language;
    for (const char* const key : keysBehindLanguage)
        lines += lineOf(key);
    return lines;
}

}

OSSTRING32 GetFileVersion32(const char* name) { return ReadVersionText(name, folderOfBookOnShow().c_str()); }

OSSTRING32 ReadVersionText(const char* name, const char* folder)
{
    const std::string path = orEmpty(name).empty() ? "" : locate(name, orEmpty(folder));
    if (path.empty())
        return codeResult(FILE_NOT_FOUND);
    std::vector<std::byte> block(GetFileVersionInfoSize(path.c_str()));
    // The size is 0 when the file has no version resource or can't be read, and the last error
    // tells which.
    if (block.empty() || !GetFileVersionInfo(path.c_str(), 0, uint32_t(block.size()), block.data()))
        return codeResult(lastFileCode());
    return textResult(path + linesOf(block.data()));
}

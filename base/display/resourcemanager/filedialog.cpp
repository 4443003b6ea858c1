// The dialog in which the user names the file of a resource.

#include "base/display/resourcerequests.h"

#include "platform/file.h"
#include "util/language.h"
#include "util/scriptdialogs.h"

#include <cstring>

namespace base {
namespace {

// Lets the user pick a file to open or save for one resource type, with file kinds and pattern
// taken from the type's filter. ResMgrChooseFile answers 1 and fills in the path and the interlace
// option, or answers 0 and leaves the path empty.
bool offersInterlace(const ResourceFileChoice& choice)
{
    // Goes by the order of the enumerators: a type placed before Icon gets the option too.
    return choice.offersInterlace && choice.type <= ResourceType::Icon;
}

// With a NUL behind each part; the string adds the last.
std::string fileKindsFor(const RESTYPEINFO& filter, bool forSaving)
{
    std::string kinds;
    // Text between two '^' is for saving only. "A|*.a^|B|*.b^" gives "A", "*.a" for opening, and
    // "B", "*.b" as well for saving.
    bool isForSaving = false;
    for (const char c : std::string_view(filter.fileKinds)) {
        if (c == '^')
            isForSaving = !isForSaving;
        else if (forSaving || !isForSaving)
            kinds += c == '|' ? '\0' : c;
    }
    return kinds + '\0';
}

}

int ResMgrChooseFile(STATUS* status, ResourceFileChoice* choice)
{
    // Cleared before the first step that can fail, so no old path outlives an error or a cancelled
    // dialog.
    choice->path.clear();
    return answer(status, [&]() -> Result<int> {
        TRY_SET(const RESTYPEINFO* const filter, ResMgrGetTypeInfo(choice->type));
        const std::string kinds = fileKindsFor(*filter, choice->forSaving);
        char path[MAX_PATH + 1];
        // The dialog starts with the pattern as its file name and writes the choice over it.
        CopyText(path, sizeof path, filter->pattern);
        FileDialogData data{.variant =
                                offersInterlace(*choice) ? FileDialogVariant::ExportGraphic : FileDialogVariant::Plain,
                            .interlace = choice->interlaced};
        // The default extension is the pattern without its first two characters, "*.bmp" giving
        // "bmp", so each pattern must begin with "*.".
        OPENFILENAME dialog{
            .hwndOwner = choice->owner,
            .hInstance = GetRuntimeLocalizedDLL(),
            .lpstrFilter = kinds.c_str(),
            .lpstrFile = path,
            .nMaxFile = sizeof path,
            .lpstrTitle = choice->title,
            .Flags = OFN_ENABLEHOOK | OFN_SHOWHELP | (offersInterlace(*choice) ? OFN_ENABLETEMPLATE : 0)
                | (choice->forSaving ? OFN_OVERWRITEPROMPT : OFN_FILEMUSTEXIST),
            .lpstrDefExt = filter->pattern + std::strlen("*."),
            .lCustData = reinterpret_cast<LPARAM>(&data),
            .lpfnHook = DefHelpHook32,
            .lpTemplateName = "RAZ_COMMON_OPENSAVE2",
        };
        if (!(choice->forSaving ? BRIS_GetSaveFileName(&dialog) : BRIS_GetOpenFileName(&dialog)))
            return 0;
        choice->path = path;
        choice->interlaced = data.interlace;
        return 1;
    });
}

}

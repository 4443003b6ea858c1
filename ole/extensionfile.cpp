// An ordinary file dialog, with the texts and the help of extensions.

#include "ole/extensionfile.h"

#include "platform/choose.h"
#include "platform/file.h"
#include "platform/module.h"
#include "util/filedialogs.h"
#include "util/language.h"

#include <algorithm>

// Asks for one existing file and leaves its full path in the caller's buffer, which first carries
// the pattern into the dialog. Texts come partly from the localized strings and partly from
// VLOLE.DLL.
int COMMONDLGinstallClass(HWND owner, char* path, uint32_t size)
{
    constexpr uint16_t extensionHelp = 1131, titleText = 1121, filterText = 1122, patternText = 3002;
    const HelpContextKept help;
    CxtHelpSetContext(HelpContext::ofOpenDialog, extensionHelp);

    const std::string title = localizedString(titleText);
    const std::string pattern = LoadString(GetModuleHandle("VLOLE.DLL"), patternText);
    // A pattern "*.abc" gives "abc"; without a dot, npos + 1 is 0 and the whole pattern is used.
    const std::string extension = pattern.substr(pattern.find('.') + 1);
    std::string filter = localizedString(filterText);
    // The dialog wants its filter as strings ended by NUL, so "A|*.abc|" becomes two of them.
    std::ranges::replace(filter, '|', '\0');
    CopyText(path, size, pattern);
    char name[MAX_PATH + 1] = "";
    OPENFILENAME request{
        .hwndOwner = owner,
        .lpstrFilter = filter.c_str(),
        .lpstrFile = path,
        .nMaxFile = size,
        .lpstrFileTitle = name,
        .nMaxFileTitle = sizeof name,
        .lpstrTitle = title.c_str(),
        .Flags = OFN_SHOWHELP | OFN_ENABLEHOOK | OFN_FILEMUSTEXIST,
        .lpstrDefExt = extension.c_str(),
        .lpfnHook = DefHelpHook32,
    };
    return BRIS_GetOpenFileName(&request) && *name;
}

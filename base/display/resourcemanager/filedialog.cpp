// The dialog in which the user names the file of a resource.

#include "base/display/resourcerequests.h"

#include "common/guards.h"
#include "platform/control.h"
#include "platform/file.h"
#include "platform/window.h"
#include "util/filedialogs.h"
#include "util/language.h"

#include <cstring>

namespace {

constexpr int interlaceBox = 301;
constexpr uint32_t commonFlags = OFN_EXPLORER | OFN_ENABLETEMPLATE | OFN_ENABLEHOOK | OFN_SHOWHELP | OFN_HIDEREADONLY;

RESFILECHOICE* asking = nullptr;

bool offersInterlace(const RESFILECHOICE& choice)
{
    return choice.offersInterlace && choice.type <= ResourceType::Icon;
}

// With a NUL behind each part; the string adds the last.
std::string fileKindsFor(const RESTYPEINFO& filter, bool forSaving)
{
    std::string kinds;
    bool isForSaving = false;
    for (const char c : std::string_view(filter.fileKinds)) {
        if (c == '^')
            isForSaving = !isForSaving;
        else if (forSaving || !isForSaving)
            kinds += c == '|' ? '\0' : c;
    }
    return kinds + '\0';
}

intptr_t watchInterlaceBox(HWND dialog, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    if (message == WM_INITDIALOG) {
        ShowWindow(GetDlgItem(dialog, interlaceBox), offersInterlace(*asking) ? SW_SHOW : SW_HIDE);
        CheckDlgButton(dialog, interlaceBox, asking->interlaced);
    } else if (message == WM_COMMAND && LOWORD(wParam) == interlaceBox) {
        asking->interlaced = IsDlgButtonChecked(dialog, interlaceBox) != 0;
    }
    return DefHelpHook32(dialog, message, wParam, lParam);
}

}

int ResMgrChooseFile(STATUS* status, RESFILECHOICE* choice)
{
    choice->path.clear();
    return answer(status, [&]() -> Result<int> {
        TRY_SET(const RESTYPEINFO* const filter, ask(ResMgrGetTypeInfo, choice->type));
        const std::string kinds = fileKindsFor(*filter, choice->forSaving);
        char path[MAX_PATH + 1];
        CopyText(path, sizeof path, filter->pattern);
        OPENFILENAME dialog{
            .hwndOwner = choice->owner,
            .hInstance = GetRuntimeLocalizedDLL(),
            .lpstrFilter = kinds.c_str(),
            .lpstrFile = path,
            .nMaxFile = sizeof path,
            .lpstrTitle = choice->title,
            .Flags = commonFlags
                | (choice->forSaving ? OFN_OVERWRITEPROMPT | OFN_PATHMUSTEXIST : OFN_FILEMUSTEXIST | OFN_SHAREAWARE),
            .lpstrDefExt = filter->pattern + std::strlen("*."),
            .lpfnHook = watchInterlaceBox,
            .lpTemplateName = "RAZ_COMMON_OPENSAVE2",
        };
        const Replaced current(asking, choice);
        if (!(choice->forSaving ? BRIS_GetSaveFileName(&dialog) : BRIS_GetOpenFileName(&dialog)))
            return 0;
        choice->path = path;
        return 1;
    });
}

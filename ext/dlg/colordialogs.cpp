// The two dialogs for a colour, and the custom colours that they share. Their boxes for hue, lightness and saturation
// are ours; they follow the platform's for red, green and blue, and those follow them.

#include "ext/dlg/dlg.h"

#include "common/guards.h"
#include "ext/shared/colormodels.h"
#include "platform/commondialogs.h"
#include "platform/input.h"
#include "platform/module.h"
#include "platform/text.h"
#include "util/language.h"
#include "util/scriptresults.h"

#include <array>

using ext::Hls;

namespace {

constexpr int fullDialog = 10, paletteDialog = 12;
constexpr int hueBox = 100, lightnessBox = 101, saturationBox = 102;
constexpr int customCount = 16, partsOfColour = 3;

std::array<COLORREF, customCount> customColors = [] {
    std::array<COLORREF, customCount> colors;
    colors.fill(RGB(255, 255, 255));
    return colors;
}();

// While one set of boxes is written, the changes that it reports are our own.
bool following = false;

std::string textOf(COLORREF colour)
{
    return Format("%d,%d,%d", GetRValue(colour), GetGValue(colour), GetBValue(colour));
}

int numberIn(HWND dialog, int box, int highest)
{
    return std::clamp(IntegerOfText(GetDlgItemText(dialog, box)), 0, highest);
}

void followRgb(HWND dialog)
{
    const Replaced own(following, true);
    const Hls colour = ext::hlsOf(
        RGB(numberIn(dialog, IDC_RED, 255), numberIn(dialog, IDC_GREEN, 255), numberIn(dialog, IDC_BLUE, 255)));
    SetDlgItemInt(dialog, hueBox, uint32_t(colour.degrees), false);
    SetDlgItemInt(dialog, lightnessBox, uint32_t(colour.lightness * 100 / Hls::full), false);
    SetDlgItemInt(dialog, saturationBox, uint32_t(colour.saturation * 100 / Hls::full), false);
}

void correct(HWND dialog, int box)
{
    if (GetDlgItemText(dialog, box).find_first_not_of("0123456789") != std::string::npos) {
        SendDlgItemMessage(dialog, box, EM_UNDO, 0, 0);
        MessageBeep(UINT32_MAX);
    }
    if (const int highest = box == hueBox ? 360 : 100; IntegerOfText(GetDlgItemText(dialog, box)) > highest)
        SetDlgItemInt(dialog, box, uint32_t(highest), false);
    SendDlgItemMessage(dialog, box, EM_EMPTYUNDOBUFFER, 0, 0);
}

void followHls(HWND dialog, int changedBox)
{
    const Replaced own(following, true);
    correct(dialog, changedBox);
    const auto shareIn = [&](int box) { return numberIn(dialog, box, 100) * Hls::full / 100; };
    const COLORREF colour = ext::rgbOf({numberIn(dialog, hueBox, 360), shareIn(lightnessBox), shareIn(saturationBox)});
    SetDlgItemInt(dialog, IDC_RED, GetRValue(colour), false);
    SetDlgItemInt(dialog, IDC_GREEN, GetGValue(colour), false);
    SetDlgItemInt(dialog, IDC_BLUE, GetBValue(colour), false);
}

intptr_t keepInStep(HWND dialog, uint32_t message, WPARAM wParam, LPARAM)
{
    const int changed = message == WM_COMMAND && HIWORD(wParam) == EN_CHANGE && !following ? LOWORD(wParam) : 0;
    if (message == WM_INITDIALOG || (changed >= IDC_RED && changed <= IDC_BLUE))
        followRgb(dialog);
    else if (changed >= hueBox && changed <= saturationBox)
        followHls(dialog, changed);
    return 0;
}

OSSTRING32 chooseColour(int layout, uint32_t flags, COLORREF colour)
{
    const HMODULE texts = GetRuntimeLocalizedDLL();
    CHOOSECOLOR request{.hwndOwner = GetActiveWindow(),
                        .hInstance = LoadResource(texts, FindResource(texts, layout, RT_DIALOG)),
                        .rgbResult = colour,
                        .lpCustColors = customColors.data(),
                        .Flags = flags | CC_RGBINIT | CC_ENABLEHOOK | CC_ENABLETEMPLATEHANDLE,
                        .lpfnHook = keepInStep};
    return ChooseColor(&request) ? textResult(textOf(request.rgbResult)) : codeResult(-1);
}

// Red, green and blue of all custom colours are counted through.
void setCustomPart(int part, uint8_t value)
{
    COLORREF& colour = customColors[size_t(part / partsOfColour)];
    const int shift = 8 * (part % partsOfColour);
    colour = (colour & ~(0xFFu << shift)) | uint32_t{value} << shift;
}

}

OSSTRING32 ColorPaletteDlg(int red, int green, int blue)
{
    return chooseColour(paletteDialog, 0, RGB(red, green, blue));
}

OSSTRING32 ChooseColorDlg(int red, int green, int blue)
{
    return chooseColour(fullDialog, CC_FULLOPEN, RGB(red, green, blue));
}

OSSTRING32 GetCustomColors()
{
    std::string lines;
    for (const COLORREF colour : customColors)
        lines += textOf(colour) + "\r\n";
    return textResult(lines);
}

int SetCustomColors(int first, const char* colours)
{
    enum { Done = 1, NoSuchPlace = -1, ColourNotWhole = -2, TextLeftOver = -3 };
    if (first < 1 || first > customCount)
        return NoSuchPlace;
    int part = (first - 1) * partsOfColour;
    std::optional<uint8_t> value;
    for (const char c : orEmpty(colours)) {
        if (c >= '0' && c <= '9') {
            value = uint8_t(value.value_or(0) * 10 + (c - '0'));
            setCustomPart(part, *value);
        } else if (c == ',' || c == '\n') {
            value.reset();
            if (++part == customCount * partsOfColour)
                return TextLeftOver;
        }
    }
    return (part + value.has_value()) % partsOfColour == 0 ? Done : ColourNotWhole;
}

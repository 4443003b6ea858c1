// The dialog for choosing a font. What is typed into its boxes counts as much as what is
// chosen from their lists.

#include "platform/inner/commondialog.h"
#include "platform/inner/control.h"
#include "platform/module.h"
#include "platform/text.h"

namespace platform {
namespace {

// Shows the font dialog and keeps its sample in step with what the boxes hold. ChooseFont picks
// this layout or the caller's template and runs a FontDialog, whose fill and ready put the lists
// and the first font into the boxes. From then on the controls hold the state: present reads a
// LOGFONT out of them for the sample, for a hook that asks, and for workOk. Only the colour is
// kept apart, in colour_. The request is written when workOk has found everything in order.
constexpr const char* layout = R"(dialog 0 0 288 158 "Font" style=0x80C800C0 font=8,"MS Shell Dlg"
static   -1     7   7 108   8 "&Font:"
combobox 1136   7  17 108  72 "" style=0x210141
static   -1   121   7  62   8 "Font St&yle:"
combobox 1137 121  17  62  72 "" style=0x210041
static   -1   189   7  35   8 "&Size:"
combobox 1138 189  17  35  72 "" style=0x210041
button   1040   7  97  80  10 "Stri&keout" style=0x10003
button   1041   7 109  80  10 "&Underline" style=0x10003
static   -1     7 127  80   8 "&Color:"
combobox 1139   7 137  80  13 "" style=0x210003
button   -1    96  94 185  57 "Sample" style=7
static   1092 101 104 175  43 "AaBbYyZz" style=0x281
button   1    231  17  50  14 "OK" style=0x30001
button   2    231  34  50  14 "Cancel" style=0x10000
button   1026 231  51  50  14 "&Apply" style=0x10000
button   1038 231  68  50  14 "&Help" style=0x10000
)";

// An inch has 72 points, hence 720 tenths. Sizes are handled in tenths so that 10.5 can be told
// from 10.
constexpr int pixelsPerInch = 96, tenthsPerInch = 720, largestPoints = 16384;

// Bit 0 of the index is italic, bit 1 bold.
constexpr const char* styles[] = {"Regular", "Italic", "Bold", "Bold Italic"};
constexpr int usualSizes[] = {8, 9, 10, 11, 12, 14, 16, 18, 20, 22, 24, 26, 28, 36, 48, 72};
// Books name these, and other faces stand in for them.
constexpr const char* usualFaces[] = {"Arial", "Courier New", "Times New Roman"};

constexpr struct {
    const char* name;
    COLORREF value;
} colours[] = {{"Black", RGB(0, 0, 0)},      {"Maroon", RGB(128, 0, 0)},    {"Green", RGB(0, 128, 0)},
               {"Olive", RGB(128, 128, 0)},  {"Navy", RGB(0, 0, 128)},      {"Purple", RGB(128, 0, 128)},
               {"Teal", RGB(0, 128, 128)},   {"Gray", RGB(128, 128, 128)},  {"Silver", RGB(192, 192, 192)},
               {"Red", RGB(255, 0, 0)},      {"Lime", RGB(0, 255, 0)},      {"Yellow", RGB(255, 255, 0)},
               {"Blue", RGB(0, 0, 255)},     {"Fuchsia", RGB(255, 0, 255)}, {"Aqua", RGB(0, 255, 255)},
               {"White", RGB(255, 255, 255)}};

// All families, or the fonts of one face.
std::vector<LOGFONT> installedFonts(const char* face)
{
    std::vector<LOGFONT> fonts;
    const HDC dc = GetDC(0);
    // A lambda that is to be a function pointer cannot capture, so the vector travels through the
    // LPARAM. The callback returns 1 to go on to the next font.
    EnumFontFamilies(
        dc, face,
        [](const ENUMLOGFONT* font, const TEXTMETRIC*, uint32_t, LPARAM list) {
            at<std::vector<LOGFONT>>(list)->push_back(font->elfLogFont);
            return 1;
        },
        reinterpret_cast<LPARAM>(&fonts));
    ReleaseDC(0, dc);
    return fonts;
}

// Owns the sample's font, and refers to the caller's request, which must outlive it.
class FontDialog final : public CommonDialog {
public:
    explicit FontDialog(CHOOSEFONT& request)
        : CommonDialog(&request, request.Flags & CF_ENABLEHOOK, request.lpfnHook),
          request_(request),
          colour_(request.rgbColors)
    {
    }
    ~FontDialog() override { DeleteObject(sampleFont_); }

private:
    void fill() override;
    void ready() override;
    void command(int id, int code, LPARAM lParam) override;
    intptr_t handle(uint32_t message, WPARAM wParam, LPARAM lParam) override;

    bool has(uint32_t flag) const { return request_.Flags & flag; }
    int leastPoints() const { return has(CF_LIMITSIZE) ? std::max(1, request_.nSizeMin) : 1; }
    int mostPoints() const { return has(CF_LIMITSIZE) ? request_.nSizeMax : largestPoints; }
    void select(int id, const std::string& text) const;
    // Looks up the text and not the selection, so a typed entry counts like a chosen one. CB_ERR
    // if the list has no such entry.
    int indexOfTyped(int id) const { return int(askWithText(id, CB_FINDSTRINGEXACT, GetDlgItemText(window, id))); }
    int tenths() const;
    LOGFONT present() const;
    void showSample();
    void workOk();

    CHOOSEFONT& request_;
    // What present starts from, so that fields without a control keep their values.
    LOGFONT first_;
    COLORREF colour_;
    HFONT sampleFont_ = 0;
};

void FontDialog::select(int id, const std::string& text) const
{
    // What is not in the list, such as a size of 13, is written into the box as text.
    if (ask(id, CB_SETCURSEL, WPARAM(askWithText(id, CB_FINDSTRINGEXACT, text))) == CB_ERR)
        SetDlgItemText(window, id, text.c_str());
}

void FontDialog::fill()
{
    std::vector<LOGFONT> fonts = installedFonts(nullptr);
    for (const char* face : usualFaces)
        std::ranges::copy(installedFonts(face), std::back_inserter(fonts));
    for (const LOGFONT& font : fonts)
        if (askWithText(IDC_FONTFACE, CB_FINDSTRINGEXACT, font.lfFaceName) == CB_ERR)
            askWithText(IDC_FONTFACE, CB_ADDSTRING, font.lfFaceName);
    // One less than the field, for the closing NUL.
    ask(IDC_FONTFACE, CB_LIMITTEXT, sizeof first_.lfFaceName - 1);
    for (const char* style : styles)
        askWithText(IDC_FONTSTYLE, CB_ADDSTRING, style);
    for (const int size : usualSizes)
        if (size >= leastPoints() && size <= mostPoints())
            askWithText(IDC_FONTSIZE, CB_ADDSTRING, std::to_string(size));
    // The index in this box is later used in colours, so both must keep the same order. A colour
    // that is not in the table selects nothing, but stays in colour_ until another is chosen.
    for (const auto& [name, value] : colours)
        if (const LRESULT index = askWithText(IDC_FONTCOLOR, CB_ADDSTRING, name); value == colour_)
            ask(IDC_FONTCOLOR, CB_SETCURSEL, WPARAM(index));

    if (has(CF_INITTOLOGFONTSTRUCT))
        first_ = *request_.lpLogFont;
    // Italic adds 1 and bold 2, so an italic font of weight 700 gets index 3, "Bold Italic".
    select(IDC_FONTSTYLE, styles[(first_.lfItalic != 0) + 2 * (first_.lfWeight >= FW_BOLD)]);
    constexpr int usualPoints = 10;
    // A height may have either sign. At 96 pixels per inch, -13 gives 9.75, rounded to 10 points;
    // 0 means that no size is given and leads to the usual one.
    const int points = MulDiv(std::abs(first_.lfHeight), tenthsPerInch / 10, pixelsPerInch);
    select(IDC_FONTSIZE, std::to_string(points ? points : usualPoints));
    CheckDlgButton(window, IDC_STRIKEOUT, first_.lfStrikeOut != 0);
    CheckDlgButton(window, IDC_UNDERLINE, first_.lfUnderline != 0);

    constexpr std::pair<int, uint32_t> optional[] = {
        {IDC_STRIKEOUT, CF_EFFECTS}, {IDC_UNDERLINE, CF_EFFECTS}, {IDC_APPLY, CF_APPLY}, {IDC_DIALOGHELP, CF_SHOWHELP}};
    for (const auto& [id, flag] : optional)
        if (!has(flag))
            hide(id);
    EnableWindow(item(IDC_FONTCOLOR), has(CF_EFFECTS));
}

void FontDialog::ready()
{
    select(IDC_FONTFACE, first_.lfFaceName);  // the hook may have added it
    showSample();
}

// 0: no size, or one beyond the limits.
int FontDialog::tenths() const
{
    const std::string text = GetDlgItemText(window, IDC_FONTSIZE);
    size_t used = 0;
    const double points = NumberOfText(text, &used);
    // The whole text must be a number, so "12pt" gives 0. "10.5" gives 105.
    return used == text.size() && points >= leastPoints() && points <= mostPoints() ? int(points * 10 + 0.5) : 0;
}

LOGFONT FontDialog::present() const
{
    LOGFONT font = first_;
    const std::string face = GetDlgItemText(window, IDC_FONTFACE);
    CopyText(font.lfFaceName, sizeof font.lfFaceName, face);
    // Character set and pitch have to suit the face, so they come from its first installed font.
    // For an unknown face those of first_ remain.
    if (const std::vector<LOGFONT> fonts = installedFonts(face.c_str()); !face.empty() && !fonts.empty()) {
        font.lfCharSet = fonts.front().lfCharSet;
        font.lfPitchAndFamily = fonts.front().lfPitchAndFamily;
    }
    // 105 tenths become -14; a negative height is that of the characters, without the leading. If
    // the size is no good, the former height stays, so the sample can still be drawn while someone
    // is typing.
    if (tenths())
        font.lfHeight = -MulDiv(tenths(), pixelsPerInch, tenthsPerInch);
    // The index is read back by the bits that fill used: 2 is bold without italic. A caller's
    // template may lack this box, and then the style of first_ is kept.
    if (const int style = indexOfTyped(IDC_FONTSTYLE); style != CB_ERR && item(IDC_FONTSTYLE)) {
        font.lfItalic = style & 1;
        font.lfWeight = style & 2 ? FW_BOLD : FW_NORMAL;
    }
    font.lfStrikeOut = IsDlgButtonChecked(window, IDC_STRIKEOUT) != 0;
    font.lfUnderline = IsDlgButtonChecked(window, IDC_UNDERLINE) != 0;
    return font;
}

void FontDialog::showSample()
{
    const LOGFONT font = present();
    // The old font is deleted only after the sample has the new one, as the control would
    // otherwise be left with a deleted handle.
    const HFONT before = std::exchange(sampleFont_, CreateFontIndirect(&font));
    ask(IDC_FONTSAMPLE, WM_SETFONT, sampleFont_, 1);
    DeleteObject(before);
}

void FontDialog::workOk()
{
    // All checks come before the first write, so a refused choice leaves the caller's request as
    // it was.
    const LOGFONT font = present();
    if (!*font.lfFaceName || (has(CF_FORCEFONTEXIST) && installedFonts(font.lfFaceName).empty()))
        return complain(IDC_FONTFACE, "There is no font with that name.\nChoose a font from the list of fonts.");
    if (indexOfTyped(IDC_FONTSTYLE) == CB_ERR)
        return complain(IDC_FONTSTYLE, "This font is not available in that style.\nChoose a style from the list.");
    if (!tenths())
        return complain(IDC_FONTSIZE, Format("Size must be between %d and %d points.", leastPoints(), mostPoints()));
    *request_.lpLogFont = font;
    // In tenths: 12 points are stored as 120.
    request_.iPointSize = tenths();
    request_.rgbColors = colour_;
    // REGULAR_FONTTYPE is set only if the font is neither bold nor italic.
    const int style = (font.lfWeight >= FW_BOLD ? BOLD_FONTTYPE : 0) | (font.lfItalic ? ITALIC_FONTTYPE : 0);
    request_.nFontType = uint16_t(SCREEN_FONTTYPE | PRINTER_FONTTYPE | (style ? style : REGULAR_FONTTYPE));
    EndDialog(window, 1);
}

void FontDialog::command(int id, int code, LPARAM)
{
    if (id == IDOK)
        return workOk();
    if (id == IDC_FONTCOLOR && code == CBN_SELCHANGE)
        colour_ = colours[ask(id, CB_GETCURSEL)].value;
    // Relies on the ids of the boxes running on from IDC_FONTFACE to IDC_FONTCOLOR.
    const bool ofBox = id >= IDC_FONTFACE && id <= IDC_FONTCOLOR && (code == CBN_SELCHANGE || code == CBN_EDITCHANGE);
    if (ofBox || id == IDC_STRIKEOUT || id == IDC_UNDERLINE)
        showSample();
}

intptr_t FontDialog::handle(uint32_t message, WPARAM wParam, LPARAM lParam)
{
    // Lets a hook fetch the font as it stands. The message's result is the size in tenths, 0 if
    // what is typed is no valid size; the 1 returned says that the message is dealt with.
    if (message == WM_CHOOSEFONT_GETLOGFONT && lParam) {
        *at<LOGFONT>(lParam) = present();
        SetWindowLong(window, DWL_MSGRESULT, tenths());
        return 1;
    }
    // The brush returned paints the background of the sample, and the text colour set here shows
    // the chosen colour without a new font.
    if (message == WM_CTLCOLORSTATIC && HWND(lParam) == item(IDC_FONTSAMPLE)) {
        SetTextColor(HDC(wParam), colour_);
        return GetStockObject(WHITE_BRUSH);  // as on paper, also where windows are dark
    }
    return 0;
}

}

bool ChooseFont(CHOOSEFONT* request)
{
    // The LOGFONT is needed even without CF_INITTOLOGFONTSTRUCT, because workOk writes the answer
    // there.
    if (!request->lpLogFont)
        return refuseDialog(CDERR_INITIALIZATION);
    // hInstance has two meanings: with CF_ENABLETEMPLATE it is the module that holds the template,
    // with CF_ENABLETEMPLATEHANDLE the template's own handle. If both flags are set, the first one
    // counts.
    const HMODULE module = request->Flags & CF_ENABLETEMPLATE ? request->hInstance : 0;
    const void* text = layout;
    if (request->Flags & CF_ENABLETEMPLATE)
        text = LockResource(LoadResource(module, FindResource(module, request->templateId, RT_DIALOG)));
    else if (request->Flags & CF_ENABLETEMPLATEHANDLE)
        text = LockResource(request->hInstance);
    return FontDialog(*request).run(module, text, request->hwndOwner);
}

}

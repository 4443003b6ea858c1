// The dialog for a font, which a script describes as "face,points,red,green,blue,styles".

#include "ext/dlg/dlg.h"

#include "ext/shared/lists.h"
#include "platform/commondialogs.h"
#include "platform/font.h"
#include "platform/input.h"
#include "platform/module.h"
#include "platform/text.h"
#include "util/language.h"
#include "util/scriptresults.h"

namespace {

// ChooseFontDlg turns a script's description into a LOGFONT and a colour, shows the font dialog
// with them, and writes the choice back in the same form. readDescription and describe are
// counterparts: what one writes the other reads, which ties their field order and limits together.
// flagsOf turns the script's options into dialog flags, to which ChooseFontDlg adds its own.
constexpr int fontDialog = 11;
constexpr int smallestPoints = 4, largestPoints = 1024;

constexpr std::pair<std::string_view, uint32_t> optionWords[] = {
    // clang-format off
    {"screen", CF_SCREENFONTS}, {"printer", CF_PRINTERFONTS}, {"ansionly", 0x400},
    {"novector", 0x800},        {"nogdi", 0x1000},            {"forceexists", CF_FORCEFONTEXIST},
    {"scalableonly", 0x20000},  {"truetypeonly", 0x40000},    {"wysiwyg", 0x28003},
    // clang-format on
};

// Whatever stands between them.
uint32_t digitsOf(std::string_view text)
{
    // A text without digits gives 0, "1a2" gives 12, and beyond 32 bits the number wraps.
    uint32_t number = 0;
    for (const char c : text)
        if (c >= '0' && c <= '9')
            number = number * 10 + uint32_t(c - '0');
    return number;
}

uint32_t flagsOf(std::string_view options)
{
    // A script has no hook and no template of a module to give.
    if (const uint32_t number = digitsOf(options))
        return number & ~(CF_ENABLEHOOK | CF_ENABLETEMPLATE);
    // Words count only when the digits make 0. The views below point into this string, so it must
    // outlive the loop.
    const std::string folded = AsciiLower(options);
    uint32_t flags = 0;
    for (const std::string_view item : ext::itemsOf(folded)) {
        // Skips blanks or quotes ahead of a word, but nothing behind it: " screen" is known,
        // "screen " is not. Unknown words add no flag.
        const std::string_view word(std::ranges::find_if(item, [](char c) { return c >= 'a' && c <= 'z'; }),
                                    item.end());
        for (const auto& [known, flag] : optionWords)
            flags |= word == known ? flag : 0;
    }
    return flags;
}

bool readDescription(std::string_view description, LOGFONT& font, COLORREF& colour)
{
    enum Field : size_t { Face, Points, Red, Green, Blue, FirstStyle };
    // The longest text that describe writes for a face without commas just fits: 31 characters of
    // face, ",1024", ",255,255,255" and all four styles make 31 + 5 + 12 + 32 = 80.
    constexpr size_t longest = 80, mostStyles = 4;
    const std::vector<std::string_view> fields = ext::partsOf(description, ",");
    // So there are six to nine fields, and the first style must be there even if it is empty:
    // "Arial,10,0,0,0," passes. Nothing has been written to font or colour when this fails.
    if (description.size() > longest || fields.size() <= FirstStyle || fields.size() > FirstStyle + mostStyles)
        return false;

    CopyText(font.lfFaceName, sizeof font.lfFaceName, fields[Face]);
    const HDC screen = GetDC(0);
    // A negative height asks for the height of the characters rather than of their cells; 10
    // points at 96 pixels an inch give -13. The points are cut to 16 bits first.
    font.lfHeight = -MulDiv(uint16_t(digitsOf(fields[Points])), GetDeviceCaps(screen, LOGPIXELSY), 72);
    ReleaseDC(0, screen);
    colour = RGB(int(digitsOf(fields[Red])), int(digitsOf(fields[Green])), int(digitsOf(fields[Blue])));

    // Runs from the first style to the end of the description, commas included, which works
    // because the fields are views into it. A word is found anywhere, so the order doesn't matter,
    // and Regular has no effect.
    const std::string styles = AsciiLower(std::string_view(fields[FirstStyle].begin(), description.end()));
    const auto has = [&](const char* style) { return styles.find(style) != styles.npos; };
    font.lfWeight = has("bold") ? FW_BOLD : FW_NORMAL;
    font.lfItalic = has("italic");
    font.lfUnderline = has("underline");
    font.lfStrikeOut = has("strikeout");
    return true;
}

std::string describe(const CHOOSEFONT& chosen)
{
    const LOGFONT& font = *chosen.lpLogFont;
    const bool isBold = font.lfWeight >= FW_BOLD;
    // At least one applies, since Regular stands in when the font is neither bold nor italic. So
    // the text has the six fields that readDescription demands.
    const std::pair<bool, const char*> styles[] = {
        {isBold, ",Bold"},
        {font.lfItalic, ",Italic"},
        {!isBold && !font.lfItalic, ",Regular"},
        {font.lfStrikeOut, ",Strikeout"},
        {font.lfUnderline, ",Underline"},
    };
    // iPointSize is in tenths of a point, so 105 is told as 10.
    std::string text = Format("%s,%d,%d,%d,%d", font.lfFaceName, chosen.iPointSize / 10, GetRValue(chosen.rgbColors),
                              GetGValue(chosen.rgbColors), GetBValue(chosen.rgbColors));
    for (const auto& [applies, word] : styles)
        text += applies ? word : "";
    return text;
}

}

OSSTRING32 ChooseFontDlg(const char* description, const char* options)
{
    constexpr int cancelled = -1, badDescription = -3;
    const HMODULE texts = GetRuntimeLocalizedDLL();
    LOGFONT font{.lfWeight = FW_NORMAL};
    // The template is given as a loaded resource, not by module and name, so CF_ENABLETEMPLATE
    // must stay out of the flags. CF_LIMITSIZE makes the two sizes count, and
    // CF_INITTOLOGFONTSTRUCT makes the dialog start from font.
    CHOOSEFONT request{.hwndOwner = GetActiveWindow(),
                       .lpLogFont = &font,
                       .Flags = flagsOf(orEmpty(options)) | CF_SCREENFONTS | CF_ENABLETEMPLATEHANDLE
                           | CF_INITTOLOGFONTSTRUCT | CF_EFFECTS | CF_LIMITSIZE,
                       .hInstance = LoadResource(texts, FindResource(texts, fontDialog, RT_DIALOG)),
                       .nFontType = SCREEN_FONTTYPE,
                       .nSizeMin = smallestPoints,
                       .nSizeMax = largestPoints};
    // Fills font after request already points to it. An empty description is no error: the dialog
    // then starts from a font of which only the weight is set.
    if (!orEmpty(description).empty() && !readDescription(description, font, request.rgbColors))
        return codeResult(badDescription);
    return ChooseFont(&request) ? textResult(describe(request)) : codeResult(cancelled);
}

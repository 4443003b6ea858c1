// Fonts and colours of the current text: of the record, of ranges, and for typing.

#include "base/text/inner/formats.h"

#include "base/text/inner/blocks.h"
#include "base/text/inner/caret.h"
#include "base/text/inner/snapshots.h"
#include "common/guards.h"
#include "platform/text.h"

namespace text {

namespace {

using FontChange = std::function<void(FDESC&)>;

FontId resolved(FontId font) { return font > defaultFont ? font : wwField().font.get(); }

void changeStyle(FDESC& font, StyleChange change, int value)
{
    const auto set = [&](uint8_t mask, int bits) { font.style = uint8_t((font.style & ~mask) | (bits & mask)); };
    const int all = value & 1 ? 0xFF : 0;
    switch (change) {
    case StyleChange::Bold:
        return set(FDESC::Bold, all);
    case StyleChange::Italic:
        return set(FDESC::Italic, all);
    case StyleChange::Strikeout:
        return set(FDESC::Strikeout, all);
    case StyleChange::Underline:
        return set(FDESC::Underline, all);
    case StyleChange::ScriptPosition:
        return set(FDESC::ScriptPosition, (value & 3) * FDESC::Subscript);
    case StyleChange::Superscript:
        return set(FDESC::ScriptPosition, value ? FDESC::Superscript : 0);
    case StyleChange::Subscript:
        return set(FDESC::ScriptPosition, value ? FDESC::Subscript : 0);
    case StyleChange::NormalScript:
        return set(FDESC::ScriptPosition, 0);
    }
}

std::pair<int, int> selectedRange() { return std::minmax<int>({wwSelection().anchor, wwSelection().caret}); }

Status formatField(const FDESC* font, std::optional<COLORREF> color)
{
    wwUndoEndGroup();
    FieldRecord& field = wwField();
    const FontId before = field.font;
    if (font) {
        TRY_SET(field.font, ask(BookFontAddRef, font));
        releaseFont(before);
    }
    if (color)
        field.strokeColor = *color;
    touch(&field);
    return field.font != before ? wwLayoutLines() : Status::Ok;
}

// The description needn't be one of the book's: no use is counted until something is typed.
void parkFont(const FDESC& font)
{
    TEXTSELSTATE& selection = wwSelection();
    selection.parkedFont = font;
    selection.fontParked = true;
    selection.pendingFont = 0;
}

FDESC typingFont() { return wwSelection().fontParked ? wwSelection().parkedFont : wwGetFontDesc(wwCurrentFont()); }

// Also after a failure, which leaves some of the runs changed.
Status afterFormatting(Status formatted)
{
    wwMergeRuns();
    const Status laidOut = wwLayoutLines();
    return formatted != Status::Ok ? formatted : laidOut;
}

Status formatSelection(const FDESC* font, std::optional<COLORREF> color)
{
    if (font)
        parkFont(*font);
    if (color)
        wwSelection().pendingColor = color;
    const auto [from, to] = selectedRange();
    if (from == to)
        return Status::Ok;
    Status status = font ? wwChangeRangeFonts(from, to, [&](FDESC& each) { each = *font; }) : Status::Ok;
    if (color && status == Status::Ok)
        status = wwSetRangeColor(*color, from, to - from);
    return afterFormatting(status);
}

Status beginFormatStep()
{
    wwUndoEndGroup();
    return wwUndoSnapshot(TextStep::CharFormat);
}

}

uint16_t wwFontSlot(FontId font) { return BookFontGetHandle(resolved(font)); }

FDESC wwGetFontDesc(FontId font)
{
    FDESC description;
    BookFontGetDesc(resolved(font), &description);
    return description;
}

Status wwApplyCharFormat(const FDESC* font, std::optional<COLORREF> color, FormatScope scope)
{
    if (scope == FormatScope::WholeField)
        return formatField(font, color);
    if (!wwIsFocusField())
        return Status::Ok;
    TRY(beginFormatStep());
    return formatSelection(font, color);
}

Status wwChangeCharStyle(StyleChange change, int value, FormatScope scope)
{
    const auto restyled = [&](FDESC font) {
        changeStyle(font, change, value);
        return font;
    };
    if (scope == FormatScope::WholeField) {
        const FDESC font = restyled(wwGetFontDesc(defaultFont));
        return formatField(&font, {});
    }
    if (!wwIsFocusField())
        return Status::Ok;
    TRY(beginFormatStep());
    const auto [from, to] = selectedRange();
    if (from == to || wwSelection().fontParked)
        parkFont(restyled(typingFont()));
    if (from == to)
        return Status::Ok;
    return afterFormatting(wwChangeRangeFonts(from, to, [&](FDESC& font) { font = restyled(font); }));
}

bool wwMergeCharFormat(int from, int to, FDESC& common, uint8_t parts)
{
    const int first = wwFindRun(from).run(), last = wwFindRun(to).before;
    const FDESC model = common = wwGetFontDesc(wwRunFormat(first).font);
    int differing = 0;
    for (int run = first + 1; run <= last; run++) {
        const FDESC font = wwGetFontDesc(wwRunFormat(run).font);
        const auto compare = [&](auto FDESC::*member, int part) {
            if (font.*member != model.*member) {
                common.*member = 0;
                differing |= part;
            }
        };
        compare(&FDESC::size, FORMAT_SIZE);
        compare(&FDESC::pitchAndFamily, 0);
        compare(&FDESC::charset, 0);
        if (lstrcmpi(font.face(), model.face()) != 0) {
            common.setFace("");
            differing |= FORMAT_FACE;
        }
        const int styles = font.style ^ model.style;
        const int cleared = (styles & FDESC::Emphasis) | (styles & FDESC::ScriptPosition ? FDESC::ScriptPosition : 0);
        common.style &= uint8_t(~cleared);
        differing |= cleared ? FORMAT_STYLE : 0;
    }
    return differing & parts;
}

bool wwGetCharFormat(FDESC& common, int from, int to)
{
    if (!wwIsFocusField())
        return false;
    if (from != to)
        return wwMergeCharFormat(std::min(from, to), std::max(from, to), common);
    common = typingFont();
    return false;
}

COLORREF wwRangeColor(int from, int count)
{
    return count == 0 && wwIsFocusField() ? 0 : wwRunColor(wwFindRun(from).run());
}

Status wwSetRangeFont(FontId font, int from, int to)
{
    TRY_SET(const std::span<TextRun> runs, wwSplitRunsForRange(from, to));
    for (TextRun& run : runs) {
        holdFont(font);
        releaseFont(std::exchange(run.font, font));
    }
    return Status::Ok;
}

// What gets the colour that the record shows follows the record again.
Status wwSetRangeColor(COLORREF color, int from, int count)
{
    TRY_SET(const std::span<TextRun> runs, wwSplitRunsForRange(from, from + count));
    for (TextRun& run : runs) {
        run.hasColor = !run.isGraphic && (color != wwField().stroke() || wwField().useWindowsColors);
        if (run.hasColor)
            run.colorOrGraphic = color;
    }
    return Status::Ok;
}

// What is formatted back to the record's font follows that font again.
Status wwChangeRangeFonts(int from, int to, const FontChange& change)
{
    TRY_SET(const std::span<TextRun> runs, wwSplitRunsForRange(from, to));
    for (TextRun& run : runs) {
        FDESC description = wwGetFontDesc(run.font);
        change(description);
        TRY_SET(FontId font, ask(BookFontAddRef, &description));
        if (font == wwField().font)
            releaseFont(std::exchange(font, defaultFont));
        releaseFont(std::exchange(run.font, font));
    }
    return Status::Ok;
}

FontId wwCurrentFont()
{
    if (!wwIsFocusField())
        return defaultFont;
    const TEXTSELSTATE& selection = wwSelection();
    return selection.pendingFont ? selection.pendingFont : wwRunFormat(wwFindRun(selection.caret).before).font;
}

void wwSetInsertFont(FontId font)
{
    if (!wwIsFocusField())
        return;
    TEXTSELSTATE& selection = wwSelection();
    selection.pendingFont = font;
    selection.fontParked = false;
    if (font == 0)
        selection.pendingColor.reset();
}

void wwStashInsertFont()
{
    if (wwIsFocusField() && wwSelection().pendingFont > defaultFont)
        parkFont(wwGetFontDesc(wwSelection().pendingFont));
}

Result<bool> wwAdoptInsertFont()
{
    if (!wwIsFocusField() || wwSelection().pendingFont || !wwSelection().fontParked)
        return false;
    TEXTSELSTATE& selection = wwSelection();
    if (const FontId known = BookFontFind(&selection.parkedFont)) {
        selection.pendingFont = known == wwField().font ? defaultFont : known;
        return false;
    }
    TRY_SET(selection.pendingFont, ask(BookFontAddRef, &selection.parkedFont));
    return true;
}

}

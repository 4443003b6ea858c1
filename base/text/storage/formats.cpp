// Fonts and colours of a text: of the record, of ranges, and for typing.

#include "base/text/inner/formats.h"

#include "base/text/inner/blocks.h"
#include "base/text/inner/editing.h"
#include "base/text/inner/snapshots.h"
#include "base/text/selection.h"
#include "platform/text.h"

namespace base {
namespace {

using FontChange = std::function<void(FDESC&)>;

// An id up to defaultFont names no font of its own but stands for the record's font, so the
// lookups that go through here describe what is really shown.
FontId resolved(const StoredText& text, FontId font) { return font > defaultFont ? font : text.field().font.get(); }

// Changes only the record's own font and colour. Runs that hold defaultFont or no colour follow it
// without being touched; runs with their own keep them.
Status formatField(CurrentText& text, const FDESC* font, std::optional<COLORREF> color)
{
    wwUndoEndGroup();
    FieldRecord& field = text.field();
    const FontId before = field.font;
    if (font) {
        // The new use is counted before the old one is released, so setting the same font again
        // can't drop its last use in between. A failure returns before the colour is changed.
        TRY_SET(field.font, ask(BookFontAddRef, font));
        releaseFont(before);
    }
    if (color)
        field.strokeColor = *color;
    touch(&field);
    // A colour moves no characters, so only a new font id calls for a new layout.
    return field.font != before ? text.layoutLines() : Status::Ok;
}

// The description needn't be one of the book's: no use is counted until something is typed.
void parkFont(const StoredText& text, const FDESC& font)
{
    TEXTSELSTATE& selection = text.selection();
    selection.parkedFont = font;
    selection.fontParked = true;
    // adoptInsertFont does nothing while a pending font is set, so an older one left here would
    // keep the parked description from ever being used.
    selection.pendingFont = 0;
}

// A parked description goes before the pending font and the run in front of the caret, between
// which currentFont chooses.
FDESC typingFont(const StoredText& text)
{
    return text.selection().fontParked ? text.selection().parkedFont : text.getFontDesc(currentFont(text));
}

// Also after a failure, which leaves some of the runs changed.
Status afterFormatting(CurrentText& text, Status formatted)
{
    // Joining comes before the layout, which then works on the final runs. If both steps fail, the
    // caller gets the failure of the formatting.
    text.mergeRuns();
    const Status laidOut = text.layoutLines();
    return formatted != Status::Ok ? formatted : laidOut;
}

// Sets what is typed next and also the selected characters. It reads the selection at once, so the
// caller has to make sure first that the text has the focus.
Status formatSelection(CurrentText& text, const FDESC* font, std::optional<COLORREF> color)
{
    if (font)
        parkFont(text, *font);
    if (color)
        text.selection().pendingColor = color;
    const auto [from, to] = selectionRange(text);
    if (from == to)
        return Status::Ok;
    // The description replaces that of each run as a whole. If this fails, the colour is left out,
    // but the runs changed so far are still merged and laid out.
    Status status = font ? changeRangeFonts(text, from, to, [&](FDESC& each) { each = *font; }) : Status::Ok;
    if (color && status == Status::Ok)
        status = setRangeColor(text, *color, from, to - from);
    return afterFormatting(text, status);
}

// Has to run before the first change, as the snapshot is what undo goes back to. Ending the open
// group keeps the formatting apart from typing done before it.
Status beginFormatStep(const StoredText& text)
{
    wwUndoEndGroup();
    return undoSnapshot(text, TextStep::CharFormat);
}

}

uint16_t StoredText::fontSlot(FontId font) const { return BookFontGetHandle(resolved(*this, font)); }

FDESC StoredText::getFontDesc(FontId font) const
{
    FDESC description;
    BookFontGetDesc(resolved(*this, font), &description);
    return description;
}

Status applyCharFormat(CurrentText& text, const FDESC* font, std::optional<COLORREF> color, FormatScope scope)
{
    if (scope == FormatScope::WholeField)
        return formatField(text, font, color);
    // Without the focus there is no selection to format, which counts as success and leaves no
    // undo step.
    if (!text.isFocusField())
        return Status::Ok;
    TRY(beginFormatStep(text));
    return formatSelection(text, font, color);
}

Status changeCharStyle(CurrentText& text, StyleChange change, int value, FormatScope scope)
{
    // Takes its font by value, so the description passed in stays as it was.
    const auto restyled = [&](FDESC font) {
        changeStyle(font, change, value);
        return font;
    };
    if (scope == FormatScope::WholeField) {
        // Starts from the record's font, whatever fonts the runs have.
        const FDESC font = restyled(text.getFontDesc(defaultFont));
        return formatField(text, &font, {});
    }
    if (!text.isFocusField())
        return Status::Ok;
    TRY(beginFormatStep(text));
    const auto [from, to] = selectionRange(text);
    // With characters selected, a font is parked only if one was parked already. Otherwise
    // currentFont goes on deciding what typing uses.
    if (from == to || text.selection().fontParked)
        parkFont(text, restyled(typingFont(text)));
    if (from == to)
        return Status::Ok;
    // Each run's own description is restyled, so a range of several faces and sizes keeps them and
    // changes in this one style only.
    return afterFormatting(text, changeRangeFonts(text, from, to, [&](FDESC& font) { font = restyled(font); }));
}

void changeStyle(FDESC& font, StyleChange change, int value)
{
    // Replaces the bits under the mask and keeps the other styles.
    const auto set = [&](uint8_t mask, int bits) { font.style = uint8_t((font.style & ~mask) | (bits & mask)); };
    // Only the lowest bit counts for the plain switches: 1 and 3 turn a style on, 0 and 2 turn it
    // off.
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
        // Takes the position from the two lowest bits, so 5 does the same as 1 and gives
        // Subscript, while 4 gives the normal position.
        return set(FDESC::ScriptPosition, (value & 3) * FDESC::Subscript);
    case StyleChange::Superscript:
        // Here any value but 0 turns it on, even 2. Superscript and subscript share one mask, so
        // setting either replaces the other.
        return set(FDESC::ScriptPosition, value ? FDESC::Superscript : 0);
    case StyleChange::Subscript:
        return set(FDESC::ScriptPosition, value ? FDESC::Subscript : 0);
    case StyleChange::NormalScript:
        return set(FDESC::ScriptPosition, 0);
    }
}

// Leaves in common what all runs of the range share, clears the rest, and returns flags for the
// parts that differ.
uint8_t mergeCharFormat(const StoredText& text, int from, int to, FDESC& common)
{
    // The run before the end is the last one touched. With runs at 0, 5 and 9 and an end of 9,
    // findRun gives 1 before and 2 after, so the run at 9 stays out.
    const int first = text.findRun(from).run(), last = text.findRun(to).before;
    // The model stays whole while common loses parts. Comparing with common instead would measure
    // later runs against fields already cleared.
    const FDESC model = common = text.getFontDesc(text.runFormat(first).font);
    uint8_t differing = 0;
    for (int run = first + 1; run <= last; run++) {
        const FDESC font = text.getFontDesc(text.runFormat(run).font);
        const auto compare = [&](auto FDESC::*member, uint8_t part) {
            if (font.*member != model.*member) {
                common.*member = 0;
                differing |= part;
            }
        };
        compare(&FDESC::size, RangeFormat::Size);
        // A part of 0 clears the member in common without reporting a difference.
        compare(&FDESC::pitchAndFamily, 0);
        compare(&FDESC::charset, 0);
        // Ignores case, so faces that differ only in capitals count as the same.
        if (lstrcmpi(font.face(), model.face()) != 0) {
            common.setFace("");
            differing |= RangeFormat::Face;
        }
        const int styles = font.style ^ model.style;
        // Emphasis bits are cleared one by one, but the script position as a whole, since one
        // leftover bit of it could read as a position that no run has.
        const int cleared = (styles & FDESC::Emphasis) | (styles & FDESC::ScriptPosition ? FDESC::ScriptPosition : 0);
        common.style &= uint8_t(~cleared);
        differing |= cleared ? RangeFormat::Style : 0;
    }
    return differing;
}

void getCharFormat(const StoredText& text, FDESC& common, int from, int to)
{
    // The caller's description is left untouched then.
    if (!text.isFocusField())
        return;
    if (from == to)
        common = typingFont(text);
    else
        mergeCharFormat(text, from, to, common);
}

// Looks at one run only, at the start of the range; later runs of other colours have no effect on
// the result.
COLORREF rangeColor(const StoredText& text, int from, int count)
{
    return count == 0 && text.isFocusField() ? 0 : text.runColor(text.findRun(from).run());
}

// What gets the colour that the record shows follows the record again.
Status setRangeColor(StoredText& text, COLORREF color, int from, int count)
{
    // The range is cut free at both ends first, so the flags set below can't spill onto
    // neighbouring characters. An empty range gives no runs.
    TRY_SET(const std::span<TextRun> runs, text.splitRunsForRange(from, from + count));
    for (TextRun& run : runs) {
        // A graphic keeps its offset in the same field as the colour, so its run must not be given
        // one. With useWindowsColors, a colour is stored even if it equals the stroke.
        run.hasColor = !run.isGraphic && (color != text.field().stroke() || text.field().useWindowsColors);
        if (run.hasColor)
            run.colorOrGraphic = color;
    }
    return Status::Ok;
}

// What is formatted back to the record's font follows that font again.
Status changeRangeFonts(StoredText& text, int from, int to, const FontChange& change)
{
    TRY_SET(const std::span<TextRun> runs, text.splitRunsForRange(from, to));
    for (TextRun& run : runs) {
        FDESC description = text.getFontDesc(run.font);
        change(description);
        // A failure here returns with the earlier runs already changed, yet each run still counts
        // exactly the font it names.
        TRY_SET(FontId font, ask(BookFontAddRef, &description));
        // Runs with defaultFont count no use, so the one just counted is given back.
        if (font == text.field().font)
            releaseFont(std::exchange(font, defaultFont));
        releaseFont(std::exchange(run.font, font));
    }
    return Status::Ok;
}

// At the start of the text there is no run before the caret; findRun gives -1 and runFormat
// answers with the default format.
FontId currentFont(const StoredText& text)
{
    if (!text.isFocusField())
        return defaultFont;
    const TEXTSELSTATE& selection = text.selection();
    return selection.pendingFont ? selection.pendingFont : text.runFormat(text.findRun(selection.caret).before).font;
}

void setInsertFont(StoredText& text, FontId font)
{
    if (!text.isFocusField())
        return;
    TEXTSELSTATE& selection = text.selection();
    selection.pendingFont = font;
    selection.fontParked = false;
    // Ending the pending font with 0 also ends the pending colour; setting another font keeps it.
    if (font == 0)
        selection.pendingColor.reset();
}

// Swaps the pending id for its description, which stays usable without a font in the book behind
// it. Neither 0 nor defaultFont is worth keeping so.
void stashInsertFont(const StoredText& text)
{
    if (text.isFocusField() && text.selection().pendingFont > defaultFont)
        parkFont(text, text.getFontDesc(text.selection().pendingFont));
}

// Turns the parked description into a font id once one is needed. The result is true only if a use
// was counted here, so the caller can tell whether there is one to give back.
Result<bool> adoptInsertFont(const StoredText& text)
{
    if (!text.isFocusField() || text.selection().pendingFont || !text.selection().fontParked)
        return false;
    TEXTSELSTATE& selection = text.selection();
    if (const FontId known = BookFontFind(&selection.parkedFont)) {
        // The record's own font becomes defaultFont, so what is typed goes on following the
        // record.
        selection.pendingFont = known == text.field().font ? defaultFont : known;
        return false;
    }
    TRY_SET(selection.pendingFont, ask(BookFontAddRef, &selection.parkedFont));
    return true;
}

}

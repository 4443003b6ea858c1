// A book with one field that has the focus, for the tests of the text engine. In its font
// all characters are 8 pixels wide, and a line of it takes ten of them.
#pragma once

#include "base/model/focus.h"
#include "base/model/layer.h"
#include "base/tables/objectclass.h"
#include "base/text/inner/caret.h"
#include "base/text/inner/formats.h"
#include "base/text/inner/scrolling.h"
#include "pcode/property.h"
#include "platform/input.h"
#include "tests/base/display/window.h"

struct FieldBook : TestBook {
    static constexpr int characterWidth = 120, left = 315, top = 315;  // of the text

    explicit FieldBook(const std::string& text = "", int lines = 10, ObjectClass kind = ObjectClass::Field)
        : onPage(kind == ObjectClass::Field)
    {
        OBJATTRS attributes = plainAttributes();
        attributes.font = typewriter(13);
        attributes.activated = false;
        attributes.tabSpacing = 4 * characterWidth;
        if (!onPage)
            must(ask(CdbViewBkgnd, instance));
        field = newObject(kind, {left - 15, top - 15, left + 1245 + 15, top + lines * lineHeight + 15}, attributes);
        id = uint32_t(get(*field, Property::IdNumber));
        if (!onPage) {
            show(0);
            field = must(askReference(CdbCreateGraphicRef, *shownPage(), kind, ObjectBy::Id, id));
        }
        set(*field, Property::Text, text.c_str());
        focus(instance);
    }

    static FDESC typewriter(int pixels, uint8_t style = 0)
    {
        return {.faceName = "Courier New", .size = int16_t(-15 * pixels), .style = style};
    }

    OP record() const { return findObjectOfLayer((onPage ? thread().page : thread().background)->record, id); }
    Result<int> tryFocus(CDBID in, FocusLevel level) const
    {
        return ask(CdbSetFocus, in, onPage ? FocusMode::OnPage : FocusMode::OnBackground, id, uint16_t(level));
    }
    void focus(CDBID in) const { must(tryFocus(in, FocusLevel::WithCaret)); }
    CurrentText current() const
    {
        enter();
        return CurrentText(record(), WithLayout::Yes);
    }

    ARG input(FocusCommand command, ARG first, ARG keys = 0) const
    {
        return must(ask(CdbSendFocus, instance, command, first, keys));
    }
    void type(std::string_view keys) const
    {
        for (const char key : keys)
            input(FocusCommand::Character, uint8_t(key));
    }
    void select(int anchor, int caret) const
    {
        must(ask(CdbSetFocusProp, instance, Property::CaretAndAnchor, MAKELONG(anchor, caret), 0));
    }
    void format(int from, int to, const FDESC& font, std::optional<COLORREF> color = {}) const
    {
        select(from, to);
        CurrentText field = current();
        must(Result<void>(applyCharFormat(field, &font, color, FormatScope::Selection)));
    }
    // A little into that character of that line on show.
    static ARG at(int column, int row)
    {
        return packPoint(left + column * characterWidth + 15, top + row * lineHeight + 30);
    }

    std::string text() const { return std::string(current().text()); }
    std::pair<int, int> selection() const
    {
        const TEXTSELSTATE& state = findInstance(instance)->text;
        return {state.anchor, state.caret};
    }
    int topLine() const { return int(get(*field, Property::Scroll)); }

    static constexpr int lineHeight = 225;
    const bool onPage;
    Reference field;
    uint32_t id = 0;
};

// Each as first-end, with T for a tab, W when it is broken in a word,
// N when it is too narrow, and P at the end of a paragraph.
inline std::string describeLines(const TextLines& text)
{
    std::string all;
    for (int i = 0; i < text.lineCount(); i++) {
        const TextLine line = text.line(i);
        all += (i ? " " : "") + std::to_string(line.first) + "-" + std::to_string(line.end) + (line.hasTab ? "T" : "")
            + (line.brokenInWord ? "W" : "") + (line.tooNarrow ? "N" : "") + (line.endsParagraph ? "P" : "");
    }
    return all;
}

// Writes a part of a text as HTML.

#include "base/text/inner/richtext.h"

#include "platform/symbolfont.h"

#include <cstdio>

namespace base {
namespace {

std::string openingOf(const StoredText& text, const RunFormat& run)
{
    const FDESC font = text.getFontDesc(run.font);
    const COLORREF color = run.color.value_or(text.field().stroke());
    // A book may come from anywhere: a face is a name, and no markup.
    const std::string_view face = font.face().substr(0, font.face().find_first_of("'\"<>&;"));
    char style[200];
    // Underline wins over strikeout and superscript over subscript, since a second value for the
    // same property would override the first.
    std::snprintf(style, sizeof style, "<span style=\"font-family:'%.*s';font-size:%dpt;color:#%02x%02x%02x%s%s%s%s\">",
                  int(face.size()), face.data(), pointsOf(font), GetRValue(color), GetGValue(color), GetBValue(color),
                  font.style & FDESC::Bold ? ";font-weight:bold" : "",
                  font.style & FDESC::Italic ? ";font-style:italic" : "",
                  font.style & FDESC::Underline       ? ";text-decoration:underline"
                      : font.style & FDESC::Strikeout ? ";text-decoration:line-through"
                                                      : "",
                  font.style & FDESC::Superscript     ? ";vertical-align:super"
                      : font.style & FDESC::Subscript ? ";vertical-align:sub"
                                                      : "");
    return style;
}

void addEscaped(std::string& html, std::string_view text, bool isSymbol)
{
    for (const char byte : text)
        switch (byte) {
        case '<':
            html += "&lt;";
            break;
        case '&':
            html += "&amp;";
            break;
        case '\n':
            html += "<br>";
            break;
        case '\r':
        // The line break is written for the '\n' alone. Pictures are left out of the HTML.
        case graphicCharacter:
            break;
        default:
            // The table begins at the space, so byte 0x61 takes entry 65. The cast matters where
            // char is signed: a byte above 127 would give a negative index.
            if (isSymbol && uint8_t(byte) >= ' ')
                html += "&#" + std::to_string(symbolLetters[uint8_t(byte) - ' ']) + ';';
            else
                html += byte;
        }
}

}

std::string fieldToHtml(const StoredText& text, TextRange range)
{
    // Without pre-wrap a browser would fold several spaces into one.
    std::string html = "<div style=\"white-space:pre-wrap\">";
    for (int from = range.from, run = text.findRun(from).run(); from < range.to && run < text.runCount(); run++) {
        // The first and last runs may reach beyond the range. For 3 to 12 and runs that end at 5
        // and 20, the spans cover 3 to 5 and 5 to 12.
        const int to = std::clamp(text.runEnd(run), from, range.to);
        html += openingOf(text, text.runFormat(run));
        // The exchange hands out the old start and moves it to the end of this run, where the next
        // one begins.
        addEscaped(html, textOf(text, {std::exchange(from, to), to}), text.isRunInSymbol(run));
        html += "</span>";
    }
    return html + "</div>";
}

}

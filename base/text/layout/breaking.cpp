// Where one line ends.
//
// Words are fitted twice: by their widths on the screen, and by those at the book's own
// resolution, which have a margin to spare.

#include "base/text/inner/walker.h"

#include "platform/text.h"

namespace base {
namespace {

// Finds where one line ends by walking its characters from line.first and gathering them into
// pieces that go onto the line whole. breakLine tries words first, unless the field is single-line
// or doesn't wrap; if that takes nothing and text is left, it starts again and breaks between any
// two characters. The line's width and metrics change only when take() accepts a piece, so what
// was measured beyond the last break leaves no trace. Both passes drive the caller's walker, which
// begin() puts back at the line's start.
constexpr int breakMargin = 48;

enum class Cling : uint8_t { No, ToNext, ToPrevious };

// Trail bytes of a lead byte, or single bytes.
struct ClingRange {
    // A step of 2 lets two rows interleave: from 0x65, a last byte of 0x67 matches and 0x68 is
    // left to the row that starts at 0x66.
    uint8_t lead, from, to, step;
    Cling cling;
};

// clang-format off
constexpr std::string_view closingMarks = "!),-.:;?[]{}";
constexpr ClingRange clingRanges[] = {
    {0,    '(',  '(',  1, Cling::ToNext},
    {0,    0xA1, 0xA5, 1, Cling::ToPrevious},
    {0,    0xA7, 0xB0, 1, Cling::ToPrevious},
    {0,    0xDE, 0xDF, 1, Cling::ToPrevious},
    {0x81, 0x65, 0x79, 2, Cling::ToNext},      // opening quotes and brackets
    {0x81, 0x66, 0x7A, 2, Cling::ToPrevious},  // closing ones
    {0x81, 0x41, 0x4B, 1, Cling::ToPrevious},
    {0x81, 0x52, 0x55, 1, Cling::ToPrevious},
    {0x81, 0x58, 0x58, 1, Cling::ToPrevious},
    {0x81, 0x5B, 0x5C, 1, Cling::ToPrevious},
    {0x82, 0x9F, 0xA7, 2, Cling::ToPrevious},  // small kana from here on
    {0x82, 0xC1, 0xC1, 1, Cling::ToPrevious},
    {0x82, 0xE1, 0xE5, 2, Cling::ToPrevious},
    {0x82, 0xEC, 0xEC, 1, Cling::ToPrevious},
    {0x83, 0x40, 0x48, 2, Cling::ToPrevious},
    {0x83, 0x62, 0x62, 1, Cling::ToPrevious},
    {0x83, 0x83, 0x87, 2, Cling::ToPrevious},
    {0x83, 0x8E, 0x8E, 1, Cling::ToPrevious},
    {0x83, 0x95, 0x96, 1, Cling::ToPrevious},
};
// clang-format on

Cling clingOf(std::string_view character)
{
    if (character.size() == 1 && closingMarks.find(character[0]) != closingMarks.npos)
        return Cling::ToPrevious;
    // Needs at least one byte, since back() reads it. Lead 0 stands for single bytes, so these
    // can't match a row meant for trail bytes.
    const uint8_t lead = character.size() == 2 ? character.front() : 0, last = character.back();
    for (const ClingRange& range : clingRanges)
        if (range.lead == lead && last >= range.from && last <= range.to && (last - range.from) % range.step == 0)
            return range.cling;
    return Cling::No;
}

// Asks about the cell just taken and looks one character ahead. Between two single-byte letters
// there is no break; between a letter and a double-byte character there is, unless one of them
// clings to the other.
bool mayBreakBehind(const RunWalker& walker)
{
    const TextCell& cell = walker.cell();
    if (cell.byte == ' ' || cell.byte == '\t' || cell.byte == '-' || cell.isLineBreak())
        return true;
    if (!walker.run().hasPairs)
        return false;

    // Double-byte text has no blanks between its words.
    const std::string_view rest = walker.text().substr(size_t(cell.next()));
    const bool pairFollows = rest.size() >= 2 && IsDBCSLeadByte(rest[0]);
    return (cell.isPair() || pairFollows) && !rest.empty() && rest[0] != '\r' && rest[0] != '\n'
        && clingOf(walker.text().substr(size_t(cell.position), size_t(cell.length))) != Cling::ToNext
        && clingOf(rest.substr(0, pairFollows ? 2 : 1)) != Cling::ToPrevious;
}

// Characters that go onto the line together, or not at all.
struct Piece {
    int width = 0, pageWidth = 0;
    bool hasTab = false;

    void add(const TextCell& cell)
    {
        width += cell.width;
        pageWidth += cell.pageWidth;
        hasTab |= cell.byte == '\t';
    }
};

class LineBreaker {
public:
    LineBreaker(RunWalker& walker, TextLine& line, int left) : walker_(walker), line_(line), left_(left) {}

    void breakBetweenWords()
    {
        // The available width already leaves out the right indent. Screen widths may run into it,
        // so it is added back here; the page widths get no such allowance.
        const int slack = borderUnit(), room = line_.available + walker_.lines().field().rightIndent;
        // A line of 1000 has 952 for its page widths. One of 48 or less keeps its whole width, as
        // the margin would leave nothing.
        int pageRoom = line_.available > breakMargin ? line_.available - breakMargin : line_.available;
        for (begin(); next();) {
            const int overhang = walker_.run().font->overhang;
            const bool fits =
                pageRoom - overhang - piece_.pageWidth > -slack && room - line_.used - overhang - piece_.width > -slack;
            // A line break goes onto the line however full that is; otherwise it would begin the
            // next line and show as an empty one.
            if (!fits && !walker_.cell().isLineBreak())
                return;
            // The end of the text closes the last word, behind which mayBreakBehind finds no
            // break.
            if (mayBreakBehind(walker_) || size_t(walker_.position()) == walker_.text().size()) {
                pageRoom -= piece_.pageWidth;
                if (!take())
                    return;
            }
        }
    }

    void breakAnywhere()
    {
        line_.brokenInWord = true;
        for (begin(); next();) {
            const bool fits = line_.available >= line_.used + piece_.width + walker_.run().font->overhang;
            if (!fits && !walker_.cell().isLineBreak()) {
                // The first character is taken even if it is too wide. A line without any would
                // end the layout, since the next one starts at this one's end.
                if (line_.end > line_.first)
                    return;
                line_.tooNarrow = true;
            }
            if (!take())
                return;
        }
    }

private:
    void begin()
    {
        // The upper limit lies behind the longest text, so the walker stops where the text does.
        // line_.used needs no reset: the second pass runs only if the first took nothing.
        walker_.start(line_.first, longestText + 1, left_);
        line_.end = line_.first;
        piece_ = {};
        metrics_ = {line_.ascent, line_.descent};
        overhangs_ = false;
        run_ = -1;
    }

    bool next()
    {
        if (!walker_.next())
            return false;
        piece_.add(walker_.cell());
        if (const RunLook& run = walker_.run(); run.index != run_) {
            // Metrics are included once per run, when its first character is reached; run_ starts
            // at -1 so that the first run counts too.
            run_ = run.index;
            metrics_.include(metricsOf(*run.font, run.graphic));
            overhangs_ |= run.font->overhang != 0 || run.font->description.style & FDESC::Italic;
        }
        return true;
    }

    // False: that was the end of the line.
    bool take()
    {
        line_.end = walker_.position();
        line_.used += piece_.width;
        line_.hasTab |= piece_.hasTab;
        line_.overhangs = overhangs_;
        line_.ascent = metrics_.ascent;
        line_.descent = metrics_.descent;
        piece_ = {};
        const TextCell& cell = walker_.cell();
        // A lone LF ends the line but not the paragraph, so the next line gets the left indent,
        // not the first-line one.
        line_.endsParagraph = cell.isLineBreak() && cell.byte == '\r';
        return !cell.isLineBreak();
    }

    RunWalker& walker_;
    TextLine& line_;
    int left_;
    // Up to the character that has been reached, which may not get onto the line.
    Piece piece_;
    // These run ahead of the line. A tall font in a word that moves to the next line must not
    // raise this one.
    LineMetrics metrics_;
    bool overhangs_ = false;
    int run_ = -1;
};

}

void breakLine(RunWalker& walker, TextLine& line, int left)
{
    const FieldRecord& field = walker.lines().field();
    LineBreaker breaker(walker, line, left);
    line.end = line.first;
    if (!field.singleLine && !field.noWrap)
        breaker.breakBetweenWords();
    if (line.end == line.first && size_t(line.first) < walker.text().size())
        breaker.breakAnywhere();
}

}

// The one walk over characters that breaking, measuring, hit tests, drawing and printing share,
// so that they agree on where each lies. Nothing in the holder's segment may change meanwhile.
#pragma once

#include "base/display/fontcache.h"
#include "base/text/inner/lines.h"

namespace base {

struct LineMetrics {
    int ascent = 0, descent = 0;

    void include(LineMetrics other)
    {
        ascent = std::max(ascent, other.ascent);
        descent = std::max(descent, other.descent);
    }
};

// What a run needs of a line: raised and lowered letters have half the size.
LineMetrics metricsOf(const FONTENTRY& font, const RESSLOT* graphic = nullptr);

struct RunLook {
    int index = -1, start = 0, end = 0;
    RunFormat format;
    uint16_t slot = 0;  // in the font cache
    const FONTENTRY* font = nullptr;
    const RESSLOT* graphic = nullptr;
    bool hasPairs = false;  // its font has double-byte characters
    bool isPlain = false;   // letters of one byte only

    // Both from the line's baseline: up to where its graphic begins, and down to the baseline of its letters.
    int graphicRise() const;
    int letterDrop() const;
};

// One character. A line break has no width.
struct TextCell {
    int position = 0, length = 0;  // 2 for a double-byte character and for CR LF
    uint8_t byte = 0;              // the first
    int x = 0, width = 0;
    int stretch = 0;    // the part of its width that justifying has added
    int pageWidth = 0;  // at the book's own resolution

    int next() const { return position + length; }
    bool isLineBreak() const { return byte == '\n' || (byte == '\r' && length == 2); }
    bool isPair() const { return length == 2 && byte != '\r'; }
};

class RunWalker {
public:
    explicit RunWalker(const TextLines& text);

    // Goes on with [from, to), the first of which lies at x.
    void start(int from, int to, int x);
    // With all of a line, as it is aligned and justified.
    void startLine(int line);

    // False behind the last, and when a font is missing.
    bool next()
    {
        if (position_ >= to_ || ((position_ >= run_.end || position_ < run_.start) && !loadRun()))
            return false;
        const auto byte = uint8_t(all_[size_t(position_)]);
        cell_ = {position_, 1, byte, x_, widths_->single[byte], 0, pageWidths_->single[byte]};
        if (byte < ' ' || !run_.isPlain || gaps_.count > 0)
            measureSpecially();
        position_ += cell_.length;
        x_ += cell_.width;
        return true;
    }

    const TextCell& cell() const { return cell_; }
    const RunLook& run() const { return run_; }
    // Behind the last character that was taken.
    int position() const { return position_; }
    int x() const { return x_; }
    const TextLines& lines() const { return text_; }
    std::string_view text() const { return all_; }
    Status status() const { return status_; }

private:
    // The places where a justified line is stretched lie in [from, to).
    struct Gaps {
        int from = 0, to = 0;
        int count = 0, space = 0, passed = 0;
    };

    bool loadRun();
    void measureSpecially();
    void measureLetters(std::string_view letters);
    bool isGapBehind(const TextCell& cell) const;
    int tabWidth() const;
    int widthBeforeDecimalPoint() const;

    const TextLines& text_;
    std::string_view all_;
    int textLeft_, textWidth_;
    int position_ = 0, to_ = 0, x_ = 0;
    RunLook run_;
    const FontWidths *widths_ = nullptr, *pageWidths_ = nullptr;
    TextCell cell_;
    Gaps gaps_;
    Status status_ = Status::Ok;
};

// Visits the characters of a line, until the answer is false.
Status walkRuns(const TextLines& text, int line, auto visit)
{
    RunWalker walker(text);
    walker.startLine(line);
    while (walker.next() && visit(walker.cell(), walker.run())) {}
    return walker.status();
}

// Fills in the line that begins at line.first and has line.available, on top of the metrics that it has.
void breakLine(RunWalker& walker, TextLine& line, int left);

}

// For the engine's own files: drawing the parts of a text.
#pragma once

#include "base/display/draw.h"
#include "base/text/inner/button.h"
#include "base/text/inner/painting.h"

#include <string>
#include <vector>

namespace base {

class RunWalker;

// Pixels; of a rectangle in page units whose right and bottom lie outside.
RECT pixelsBetween(const RECT& rect);
// Over what is there, or in a transparent field into it.
void fillGround(const StoredText& text, DRAWCTX* ctx, const RECT& pixels, COLORREF color);

// Letters of one font side by side, written together. On the screen each stands where the layout has it. On paper, where
// letters are a little wider or narrower than the screen's whole pixels, that holds for the row, and they share the
// difference.
class LetterRow {
public:
    // A character of one or two bytes, in the units of the device.
    void add(std::string_view character, int from, int to, int stretch = 0);
    // That which a walker has reached, or what a special one stands for.
    void add(const RunWalker& walker, int (*toDevice)(int x));

    enum class Way : bool { Across, Downwards };
    // In the font that the device has, which lies that way. False: it has failed. The row is empty afterwards.
    bool write(HDC device, int baseline, Way way = Way::Across);

private:
    void spread(HDC device);

    std::string letters_;
    std::vector<int> advances_, stretches_;  // a stretch is the part that justifying has added
    int from_ = 0, to_ = 0;
};
// The printer's while something is printed.
bool selectFont(DRAWCTX* ctx, uint16_t font);

// Onto its background, which has been filled: highlight, letters, hotword marks and selection.
Status drawLine(const CurrentText& text, DRAWCTX* ctx, int line, int top);
// Pixels of a line of a list.
RECT lineHighlightRect(const TextLines& text, int top, int height);

// With the background inside it.
void paintBorder(const StoredText& text, DRAWCTX* ctx);
// Or the button of a combo box; also on paper.
void drawScrollBar(const CurrentText& text, DRAWCTX* ctx);

}

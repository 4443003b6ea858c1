// Which pixels lines and shapes cover. Coordinates name pixels, not the edges
// between them. Nothing is made outside a limit, however large a shape is.
#pragma once

#include "platform/inner/polygon.h"
#include "platform/inner/region.h"

#include <QPointF>

#include <vector>

namespace platform {

// Pixels gathered in any order, also more than once.
class Pixels {
public:
    struct Run {
        int y, left, right;  // right lies outside
    };

    void add(int y, int left, int right)
    {
        if (left >= right)
            return;
        if (!runs_.empty() && runs_.back().y == y && runs_.back().right == left) {
            runs_.back().right = right;
            return;
        }
        if (runs_.size() == runs_.capacity())
            makeRoom();
        runs_.push_back({y, left, right});
    }
    // Afterwards each pixel is there once, from the top down and from the left.
    void tidy();
    // Both are tidy.
    void remove(const Pixels& other);

    const std::vector<Run>& runs() const { return runs_; }
    QRect box() const;
    Region region();

private:
    void makeRoom();
    void countPixels(const QRect& box);

    std::vector<Run> runs_;
};

struct Run {
    int left = 0, right = 0;

    bool isEmpty() const { return left >= right; }
};

// A rectangle whose corners are quarters of an ellipse; at the largest radii it is
// an ellipse.
struct Rounded {
    QRect box;
    double across = 0, down = 0;  // radii

    Run row(int y) const;
    Rounded shrunk(int by) const { return {box.adjusted(by, by, -by, -by), across - by, down - by}; }
};

// What a connected line of one pixel leaves free of a row.
Run thinInside(Run above, Run own, Run below);

// Each pixel from a to the last but one before b, the longer way step by step.
template<class Visit> void walkLine(POINT a, POINT b, const QRect& limit, Visit visit)
{
    const int64_t dx = int64_t(b.x) - a.x, dy = int64_t(b.y) - a.y;
    const int64_t across = std::abs(dx), down = std::abs(dy), steps = std::max(across, down),
                  aside = std::min(across, down);
    const bool flat = across >= down;
    // Only steps that can show.
    const int64_t start = flat ? a.x : a.y, low = flat ? limit.left() : limit.top(),
                  high = flat ? limit.right() : limit.bottom();
    const bool forward = (flat ? dx : dy) >= 0;
    const int64_t first = std::max<int64_t>(0, forward ? low - start : start - high);
    const int64_t behind = std::min(steps, 1 + (forward ? high - start : start - low));
    for (int64_t i = first; i < behind; i++) {
        // Halves go the same way for both directions of a line.
        const int64_t side = (2 * i * aside + steps - (forward ? 1 : 0)) / (2 * steps);
        const int64_t x = flat ? i : side, y = flat ? side : i;
        visit(int(a.x + (dx < 0 ? -x : x)), int(a.y + (dy < 0 ? -y : y)), i);
    }
}

// A line with round ends, its middle on the way from a to b.
void addBand(Pixels& pixels, const QRect& limit, QPointF a, QPointF b, int width);
// What a closed line encloses.
void addPolygon(Pixels& pixels, const QRect& limit, const std::vector<POINT>& points, FillRule rule);

}

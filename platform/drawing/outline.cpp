// Which pixels lines and shapes cover.

#include "platform/inner/outline.h"

#include <cmath>
#include <limits>

namespace platform {
namespace {

// Collects the pixels of lines and shapes as runs: a row, its first column and the column after
// its last. Bands and polygons are worked out row by row within a limit and added as they come, so
// runs may overlap and lie in any order until tidy sorts and joins them. remove needs that order
// in both sets, region makes it itself, and box does without. From this number of runs on, memory
// and sorting time matter, and other ways are taken.
constexpr size_t manyRuns = 1 << 20;

}

// A line of some KB may pass each pixel hundreds of times.
void Pixels::makeRoom()
{
    if (runs_.size() < manyRuns)
        return;
    tidy();
    // If joining freed less than half the space, double it. Otherwise the vector would soon be
    // full again and be tidied over and over for little gain.
    if (runs_.size() > runs_.capacity() / 2)
        runs_.reserve(2 * runs_.capacity());
}

void Pixels::countPixels(const QRect& box)
{
    const auto width = size_t(box.width());
    // One byte for each pixel of the box, which must enclose all runs. Overlapping runs set the
    // same bytes again, so their order and number do not matter.
    std::vector<uint8_t> covered(width * size_t(box.height()));
    for (const Run& run : runs_)
        std::fill_n(&covered[size_t(run.y - box.top()) * width + size_t(run.left - box.left())], run.right - run.left,
                    1);
    runs_.clear();
    for (int y = 0; y < box.height(); y++) {
        const auto row = covered.begin() + ptrdiff_t(size_t(y) * width), end = row + ptrdiff_t(width);
        // The bytes 0 1 1 0 1 in a box starting at column 10 give the runs 11 to 13 and 14 to 15,
        // ends not included. They come out sorted and joined.
        for (auto left = std::find(row, end, 1); left != end;) {
            const auto right = std::find(left, end, 0);
            runs_.push_back({box.top() + y, box.left() + int(left - row), box.left() + int(right - row)});
            left = std::find(right, end, 1);
        }
    }
}

// With very many runs a map of bytes replaces sorting, provided it takes at most 16 bytes a run: 1
// << 20 runs allow a box of 4096 by 4096. The area is reckoned in 64 bits since it may not fit an
// int.
void Pixels::tidy()
{
    // Sorting so many takes longer.
    if (runs_.size() >= manyRuns)
        if (const QRect all = box(); int64_t{all.width()} * all.height() <= 16 * int64_t(runs_.size()))
            return countPixels(all);
    const auto before = [](const Run& a, const Run& b) { return a.y != b.y ? a.y < b.y : a.left < b.left; };
    if (!std::is_sorted(runs_.begin(), runs_.end(), before))
        std::sort(runs_.begin(), runs_.end(), before);
    size_t kept = 0;
    for (const Run run : runs_) {
        // Runs that only touch are joined too: 2 to 5 and 5 to 9 become 2 to 9. The larger end
        // counts, as a run may lie wholly within the one before.
        if (kept > 0 && runs_[kept - 1].y == run.y && run.left <= runs_[kept - 1].right)
            runs_[kept - 1].right = std::max(runs_[kept - 1].right, run.right);
        else
            runs_[kept++] = run;
    }
    runs_.resize(kept);
}

void Pixels::remove(const Pixels& other)
{
    Pixels rest;
    rest.runs_.reserve(runs_.size());
    auto next = other.runs_.begin();
    for (Run run : runs_) {
        // Both sets must be tidy, so these cuts lie before all later runs too and each list is
        // walked once.
        while (next != other.runs_.end() && (next->y < run.y || (next->y == run.y && next->right <= run.left)))
            ++next;
        // Starts from next without moving it, as one cut may reach into the following run. Cutting
        // 2 to 4 and 8 to 12 from 0 to 10 leaves 0 to 2 and 4 to 8; the last add then gets an
        // empty piece, 12 to 10.
        for (auto cut = next; cut != other.runs_.end() && cut->y == run.y && cut->left < run.right; ++cut) {
            rest.add(run.y, run.left, cut->left);
            run.left = cut->right;
        }
        rest.add(run.y, run.left, run.right);
    }
    *this = std::move(rest);
}

QRect Pixels::box() const
{
    if (runs_.empty())
        return {};
    RECT box{INT32_MAX, INT32_MAX, INT32_MIN, INT32_MIN};
    for (const Run& run : runs_)
        box = {std::min(box.left, run.left), std::min(box.top, run.y), std::max(box.right, run.right),
               std::max(box.bottom, run.y + 1)};
    return rectangleOf(box);
}

Region Pixels::region()
{
    // setRects takes rectangles as they are and needs them in order and apart, which tidy sees to.
    tidy();
    std::vector<QRect> rects;
    for (const Run& run : runs_)
        rects.emplace_back(run.left, run.y, run.right - run.left, 1);
    Region region;
    if (!rects.empty())
        region.setRects(rects.data(), int(rects.size()));
    return region;
}

Run Rounded::row(int y) const
{
    if (y < box.top() || y > box.bottom() || box.isEmpty())
        return {};
    int inset = 0;
    const double depth = std::min(y - box.top(), box.bottom() - y) + 0.5;
    if (across > 0 && depth < down) {
        // How far the row's middle lies from the ellipse's centre, as a part of its height. With a
        // corner of 4 by 4, the top row has depth 0.5, side 0.875 and an inset of 2.
        const double side = (down - depth) / down;
        // A pixel belongs to it when its middle does; the outermost row is never empty.
        inset = std::min(int(std::ceil(across - across * std::sqrt(1 - side * side) - 0.5)), (box.width() - 1) / 2);
    }
    return {box.left() + inset, box.right() + 1 - inset};
}

Run thinInside(Run above, Run own, Run below)
{
    if (above.isEmpty() || below.isEmpty())
        return {};
    // A pixel is inside when its four neighbours are covered. With 2 to 9 here and below, and 4 to
    // 7 above, 4 to 7 remains.
    return {std::max({own.left + 1, above.left, below.left}), std::min({own.right - 1, above.right, below.right})};
}

void addBand(Pixels& pixels, const QRect& limit, QPointF a, QPointF b, int width)
{
    constexpr double almost = 1e-9;
    const double half = width / 2.0;
    if (width % 2 == 0) {  // as much to the left as to the right of an edge
        a -= QPointF(0.5, 0.5);
        b -= QPointF(0.5, 0.5);
    }
    const double length = std::hypot(b.x() - a.x(), b.y() - a.y());
    // Half the width at right angles to the line. A line without length gets no rectangle, and its
    // round ends alone make a dot.
    const QPointF aside = length > 0 ? QPointF(a.y() - b.y(), b.x() - a.x()) * (half / length) : QPointF();
    const QPointF corners[] = {a + aside, b + aside, b - aside, a - aside};
    const double top = std::max<double>(limit.top(), std::min(a.y(), b.y()) - half);
    const double bottom = std::min<double>(limit.bottom(), std::max(a.y(), b.y()) + half);
    for (int y = int(std::ceil(top)); y <= bottom; y++) {
        double left = std::numeric_limits<double>::max(), right = -left;
        const auto reach = [&](double from, double to) {
            left = std::min(left, from);
            right = std::max(right, to);
        };
        for (const QPointF& end : {a, b})
            if (const double away = std::abs(y - end.y()); away < half) {
                const double wide = std::sqrt(half * half - away * away);
                reach(end.x() - wide, end.x() + wide);
            }
        for (int i = 0; i < 4; i++) {
            const QPointF& from = corners[i];
            const QPointF& to = corners[(i + 1) % 4];
            // Counting just one end as above the row skips level sides, which would divide by
            // zero. The band has no hollows, so its outermost points suffice.
            if ((from.y() <= y) != (to.y() <= y)) {
                const double x = from.x() + (y - from.y()) * (to.x() - from.x()) / (to.y() - from.y());
                reach(x, x);
            }
        }
        // Bounded before turning into int, which could overflow. Bounds one pixel outside still
        // give exactly the limit's columns after rounding.
        left = std::max<double>(left, limit.left() - 1);
        right = std::min<double>(right, limit.right() + 1);
        // The tiny margin leaves out pixels right on the edge: from 8 to 10 only column 9 is
        // covered. Rows the band misses have left above right.
        if (left < right)
            pixels.add(y, int(std::ceil(left + almost)), int(std::floor(right - almost)) + 1);
    }
}

namespace {

void addPolygonRows(Pixels& pixels, const QRect& limit, const std::vector<POINT>& points, FillRule rule)
{
    struct Crossing {
        int y;
        double x;
        int turn;
    };
    std::vector<Crossing> crossings;
    for (size_t i = 0; i < points.size(); i++) {
        POINT from = points[i], to = points[(i + 1) % points.size()];
        const int turn = from.y > to.y ? -1 : 1;
        if (turn < 0)
            std::swap(from, to);
        // The lower end is left out, so a corner shared by two sides counts once and level sides
        // not at all. In the triangle (0,0), (4,4), (0,4), row 2 is crossed at 0 and 2 and gets
        // columns 0 and 1.
        for (int y = std::max(from.y, limit.top()); y < std::min(to.y, limit.bottom() + 1); y++)
            crossings.push_back(
                {y, from.x + (double(y) - from.y) * (double(to.x) - from.x) / (double(to.y) - from.y), turn});
    }
    std::sort(crossings.begin(), crossings.end(),
              [](const Crossing& a, const Crossing& b) { return a.y != b.y ? a.y < b.y : a.x < b.x; });
    const auto column = [&](double x) {
        return int(std::ceil(std::clamp<double>(x, limit.left(), limit.right() + 1)));
    };
    // The turns of each row add up to nothing.
    int turns = 0;
    for (size_t i = 0; i + 1 < crossings.size(); i++) {
        turns += crossings[i].turn;
        // Where two loops of the same direction overlap, turns is 2: winding fills that part, the
        // other rule leaves it empty. Between two rows the sum is 0, so nothing is painted across
        // them.
        if (rule == FillRule::Winding ? turns != 0 : turns % 2 != 0)
            pixels.add(crossings[i].y, column(crossings[i].x), column(crossings[i + 1].x));
    }
}

}

void addPolygon(Pixels& pixels, const QRect& limit, const std::vector<POINT>& points, FillRule rule)
{
    // Where its sides meet rows. No drawing needs more, not even on paper: a few MB of points could take minutes.
    constexpr int64_t most = 32 << 20, mostAtOnce = 1 << 20;
    int64_t crossings = 0;
    for (size_t i = 0; i < points.size(); i++) {
        const auto [top, bottom] = std::minmax(points[i].y, points[(i + 1) % points.size()].y);
        crossings += std::max(0, std::min(bottom, limit.bottom() + 1) - std::max(top, limit.top()));
    }
    if (crossings > most)
        return;
    // Strips keep the list of crossings short: 3.5 times mostAtOnce over 1000 rows gives four
    // strips of at most 251 rows.
    const int rows = limit.height() / int(crossings / mostAtOnce + 1) + 1;
    for (int top = limit.top(); top <= limit.bottom(); top += rows)
        addPolygonRows(pixels, limit & QRect(limit.left(), top, limit.width(), rows), points, rule);
}

}

// Each side of a shape adds the area to its right to the rows that it passes, or takes it away if it goes upwards: a part of
// the pixel that it crosses, and of all behind that as much as it is high there. Where sides go round something, these areas
// cancel each other behind it. So a row keeps only by how much the area changes from pixel to pixel, and one walk along the
// few that a side has touched adds that up. A box from 1.5 to 4, one row high:
//
//     pixel        0     1     2     3     4     5
//     change             1/2   1/2         -1
//     covered      0     1/2   1     1     0     0

#include "platform/inner/coverage.h"

#include <bit>
#include <cmath>

namespace platform {
namespace {

constexpr int fineBits = 8, fine = 1 << fineBits;  // parts of a pixel along a side
constexpr int full = 2 * fine * fine;              // what a covered pixel adds up to
// Beyond all drawings, and so far that numbers are rounded in the same way wherever a shape lies.
constexpr int64_t origin = int64_t{3} << 39;

}

// Some rows of pixels. What is in a cell counts from there on to the right.
class Coverage::Cells {
public:
    Cells(const QRect& area, int rows)
        : left_(origin + int64_t{area.left()} * fine),
          width_(area.width()),
          words_(size_t(width_ + 63) / 64),
          cells_(std::move(emptyCells)),
          touched_(std::move(emptyTouched))
    {
        cells_.resize(std::max(cells_.size(), size_t(width_ + 1) * size_t(rows)));
        touched_.resize(std::max(touched_.size(), words_ * size_t(rows)));
    }

    // After all rows were taken: the next shape finds the memory as it needs it.
    void keepForNext()
    {
        emptyCells = std::move(cells_);
        emptyTouched = std::move(touched_);
    }

    void add(const Side& side, int top, int rows)
    {
        const int64_t first = origin + int64_t{top} * fine, last = std::min(side.bottom, first + int64_t{rows} * fine);
        int64_t y = std::max(side.top, first);
        if (y >= last)
            return;
        int64_t x = side.at(y) - left_;
        for (size_t row = size_t(y - first) / fine; y < last; row++) {
            const int64_t next = std::min((y | (fine - 1)) + 1, last), end = side.at(next) - left_;
            addPiece(row, std::min(x, end), std::max(x, end), int(next - y), side);
            y = next;
            x = end;
        }
    }

    // Afterwards the row is empty.
    template<class Found> void take(int row, Found found)
    {
        int32_t* const cells = &cells_[size_t(row) * size_t(width_ + 1)];
        int cover = 0, from = 0;
        const auto goTo = [&](int x) {
            if (cover && from < x)
                found(from, x, cover);
            cover += std::exchange(cells[x], 0);
            from = x;
        };
        uint64_t* const touched = &touched_[size_t(row) * words_];
        for (size_t word = 0; word < words_; word++)
            for (; touched[word]; touched[word] &= touched[word] - 1) {
                const int x = int(word) * 64 + std::countr_zero(touched[word]);
                goTo(x);
                goTo(x + 1);
            }
        goTo(width_);
    }

private:
    // Of a side, within a row.
    void addPiece(size_t row, int64_t from, int64_t to, int height, const Side& side)
    {
        const int64_t first = from >> fineBits;
        if (first == to >> fineBits && first >= 0 && first < width_)  // most are steep
            return put(row, size_t(first), height * side.turn, int(from + to - 2 * first * fine));
        // How much of the piece lies to the left.
        const auto heightUpTo = [&](int64_t x) {
            return x >= to ? height : x <= from ? 0 : int(double(x - from) * side.steepness);
        };
        int done = heightUpTo(0);  // beside the area: it counts from the first pixel on
        if (done)
            put(row, 0, done * side.turn, 0);
        const int64_t last = std::min<int64_t>(std::max(from, to - 1) >> fineBits, width_ - 1);
        for (int64_t x = std::max<int64_t>(from, 0), column = x >> fineBits; column <= last; column++) {
            const int64_t start = column * fine, end = std::min(start + fine, to);
            const int upTo = heightUpTo(end);
            put(row, size_t(column), (upTo - done) * side.turn, int(x - start + end - start));
            done = upTo;
            x = end;
        }
    }

    // Both ends together lie so far to the right in the pixel.
    void put(size_t row, size_t x, int height, int aside)
    {
        int32_t* const cells = &cells_[row * size_t(width_ + 1) + x];
        cells[0] += height * (2 * fine - aside);
        cells[1] += height * aside;
        touched_[row * words_ + x / 64] |= uint64_t{1} << (x % 64);
    }

    const int64_t left_;
    const int width_;
    const size_t words_;             // for each row
    std::vector<int32_t> cells_;     // one more in each row than pixels
    std::vector<uint64_t> touched_;  // a bit for each cell that counts, as does the one behind it

    static thread_local inline std::vector<int32_t> emptyCells;
    static thread_local inline std::vector<uint64_t> emptyTouched;
};

void Coverage::addSide(QPointF from, QPointF to)
{
    const auto onGrid = [unit = fine * scale_](double place) { return int64_t(place * unit + (origin + 0.5)); };
    int64_t top = onGrid(from.y()), bottom = onGrid(to.y()), x = onGrid(from.x()), end = onGrid(to.x());
    if (top == bottom)
        return;
    const int turn = top < bottom ? 1 : -1;
    if (turn < 0) {
        std::swap(top, bottom);
        std::swap(x, end);
    }
    const double slope = double(end - x) / double(bottom - top);
    sides_.push_back({top, bottom, double(x), slope, std::abs(1 / slope), turn});
}

void Coverage::addPolygon(const std::vector<QPointF>& corners, bool isHole)
{
    sides_.reserve(sides_.size() + corners.size());
    for (size_t i = 0; i < corners.size(); i++) {
        const QPointF &from = corners[i], &to = corners[i + 1 < corners.size() ? i + 1 : 0];
        isHole ? addSide(to, from) : addSide(from, to);
    }
}

void Coverage::addArc(std::vector<QPointF>& way, const QPointF& middle, QSizeF radii, QPointF direction,
                      double angle) const
{
    // Lines between them stray less than a twentieth of a pixel, unless it is larger than any screen.
    constexpr double most = 128;
    const double size = std::max(radii.width(), radii.height()) * scale_;
    const int steps = 1 + int(std::min(most, 1.6 * std::abs(angle) * std::sqrt(size)));
    const double across = std::cos(angle / steps), down = std::sin(angle / steps);
    for (int i = 0; i <= steps; i++) {
        way.push_back(middle + QPointF(radii.width() * direction.x(), radii.height() * direction.y()));
        direction = {direction.x() * across - direction.y() * down, direction.x() * down + direction.y() * across};
    }
}

void Coverage::addRounded(const QRectF& box, double across, double down, bool isHole)
{
    if (box.isEmpty())
        return;
    const QSizeF radii = across > 0 && down > 0 ? QSizeF(across, down) : QSizeF(0, 0);
    const QRectF middles = box.adjusted(radii.width(), radii.height(), -radii.width(), -radii.height());
    std::vector<QPointF> outline;
    addArc(outline, middles.topLeft(), radii, {-1, 0}, M_PI_2);
    addArc(outline, middles.topRight(), radii, {0, -1}, M_PI_2);
    addArc(outline, middles.bottomRight(), radii, {1, 0}, M_PI_2);
    addArc(outline, middles.bottomLeft(), radii, {0, 1}, M_PI_2);
    addPolygon(outline, isHole);
}

// Between the way and the pen's edge to the right of it. A way there and back has both edges, and round ends.
void Coverage::addPenSide(const std::vector<QPointF>& way, double half)
{
    const size_t count = way.size();
    const auto aside = [&](size_t i) {
        const QPointF on = way[(i + 1) % count] - way[i % count];
        return QPointF(-on.y(), on.x()) / std::hypot(on.x(), on.y());
    };
    std::vector<QPointF> outline;
    QPointF now = aside(0);
    for (size_t i = 0; i < count; i++) {
        const QPointF corner = way[(i + 1) % count], next = aside(i + 1);
        if (now.x() * next.y() - now.y() * next.x() < 1e-9) {
            addArc(outline, corner, {half, half}, now,
                   -std::acos(std::clamp(QPointF::dotProduct(now, next), -1.0, 1.0)));
        } else {
            outline.insert(outline.end(), {corner + now * half, corner, corner + next * half});
        }
        now = next;
    }
    addPolygon(outline);
}

void Coverage::addStroke(std::vector<QPointF> way, double width, bool isClosed)
{
    way.erase(std::unique(way.begin(), way.end()), way.end());
    if (isClosed && way.size() > 1 && way.front() == way.back())
        way.pop_back();
    if (way.size() == 1)
        way.push_back(way[0] + QPointF(0.001, 0));
    const std::vector<QPointF> back(way.rbegin(), way.rend());
    if (isClosed && way.size() > 2)
        addPenSide(back, width / 2);
    else
        way.insert(way.end(), back.begin() + 1, back.end() - 1);
    addPenSide(way, width / 2);
}

int Coverage::partsOf(int cover) const
{
    cover = std::abs(cover);
    if (rule == FillRule::OddEven && (cover %= 2 * full) > full)
        cover = 2 * full - cover;
    return std::min(cover, full) / (full / whole);
}

void Coverage::visit(const QRect& area, bool blends,
                     const std::function<void(int, const std::vector<Piece>&)>& visit) const
{
    if (area.isEmpty() || sides_.empty())
        return;
    constexpr int atOnce = 1 << 16;  // cells that stay near the processor
    const int rows = std::clamp(atOnce / area.width(), 1, area.height());
    Cells cells(area, rows);
    std::vector<Piece> pieces;
    for (int top = area.top(); top <= area.bottom(); top += rows) {
        const int count = std::min(rows, area.bottom() + 1 - top);
        for (const Side& side : sides_)
            cells.add(side, top, count);
        for (int row = 0; row < count; row++) {
            pieces.clear();
            cells.take(row, [&](int left, int right, int cover) {
                int parts = partsOf(cover);
                if (!blends)
                    parts = parts < whole / 2 ? 0 : whole;
                if (parts)
                    pieces.push_back({area.left() + left, area.left() + right, parts});
            });
            if (!pieces.empty())
                visit(top + row, pieces);
        }
    }
    cells.keepForNext();
}

}

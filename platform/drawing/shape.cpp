// Lines and shapes. Each is worked out as sets of pixels: the line, the gaps of its
// dashes and the inside. Every pen mode meets the ground once.

#include "platform/inner/draw.h"

#include "platform/inner/coverage.h"
#include "platform/screenscale.h"

#include <QPainter>

#include <cmath>
#include <numeric>

namespace platform {
namespace {

// Pixels across a shape whose whole line can be walked for each piece of it that is drawn.
constexpr int largestCounted = 8192;

// Lengths of dashes and gaps in turn.
std::vector<int> dashesOf(uint32_t style)
{
    // Entries at even places are dashes and those at odd places are gaps, which isGap relies on.
    // Each list has an even length, so it can repeat without a dash meeting a dash. An empty list
    // stands for an unbroken line, and callers test for that rather than for the style.
    switch (style) {
    case PS_DASH:
        return {18, 6};
    case PS_DOT:
        return {3, 3};
    case PS_DASHDOT:
        return {9, 6, 3, 6};
    case PS_DASHDOTDOT:
        return {9, 3, 3, 3, 3, 3};
    }
    return {};
}

// The context's pen at its scale.
struct Pen {
    explicit Pen(const Context& context)
    {
        // A null pen returns with width still 0, and the marking code takes that to mean no line
        // at all.
        const LOGPEN& pen = context.pen.object->description;
        if (pen.lopnStyle == PS_NULL)
            return;
        // A logical width of 1 or less, negative ones included, stays one pixel at every scale.
        // Wider pens are scaled but never fall below one pixel, so a narrow scale can't make them
        // vanish.
        width = pen.lopnWidth.x <= 1 ? 1 : std::max(1, std::abs(context.deviceWidth(pen.lopnWidth.x)));
        inside = pen.lopnStyle == PS_INSIDEFRAME;
        // This tests the scaled width, so a wider pen that shrinks to one pixel is dashed as well.
        // Code further down relies on the reverse: a pen with dashes is exactly one pixel wide.
        if (width == 1)
            dashes = dashesOf(pen.lopnStyle);
    }

    // It goes through the middle of pixels when its width is odd.
    double middle() const { return width % 2 / 2.0; }

    int width = 0;        // 0: no line
    bool inside = false;  // closed shapes keep it within their rectangle
    std::vector<int> dashes;
};

// The marking functions fill these sets and put paints them. They may overlap until keepApart has
// run, unless apart says that the inside was made without the line.
struct Marks {
    Pixels line, gaps, inside;
    bool apart = false;  // the inside keeps clear of the line already
};

// Whether a step of a dashed line lies in a gap.
bool isGap(const std::vector<int>& dashes, int64_t step)
{
    // Besides answering for solid lines, this keeps the remainder below from dividing by zero.
    if (dashes.empty())
        return false;
    // After this the step is less than the sum of all lengths, so the loop stops before it runs
    // off the list. With {9, 6, 3, 6}, step 40 becomes 16, then 7, then 1 at place 2, which is a
    // dash. Step 10 becomes 1 at place 1, which is a gap.
    step %= std::accumulate(dashes.begin(), dashes.end(), 0);
    size_t i = 0;
    while (step >= dashes[i])
        step -= dashes[i++];
    return i % 2 == 1;
}

// Thin lines are walked pixel by pixel so that each can be sorted into dash or gap. Wide ones are
// added as whole bands and need no count, since they have no dashes. A pen of width 0 marks
// nothing.
void markLines(Marks& marks, const QRect& limit, const Pen& pen, const std::vector<POINT>& points)
{
    int64_t done = 0;
    for (size_t i = 1; i < points.size() && pen.width > 0; i++) {
        const POINT a = points[i - 1], b = points[i];
        if (pen.width > 1) {
            addBand(marks.line, limit, QPointF(a.x, a.y), QPointF(b.x, b.y), pen.width);
            continue;
        }
        walkLine(a, b, limit, [&](int x, int y, int64_t step) {
            (isGap(pen.dashes, done + step) ? marks.gaps : marks.line).add(y, x, x + 1);
        });
        // The count carries on from piece to piece, so the pattern runs round corners instead of
        // starting again. A piece takes as many steps as its longer side: from (0, 0) to (10, 4)
        // it is 10. The 64 bits keep the difference of two far coordinates from overflowing.
        done += std::max(std::abs(int64_t(b.x) - a.x), std::abs(int64_t(b.y) - a.y));
    }
}

// The line and its gaps win over the inside. put needs this when a mode reads the ground, where a
// second pass over a pixel would change it again. It also needs it for gaps that aren't painted,
// because the brush would otherwise show through them.
void keepApart(Marks& marks)
{
    for (Pixels* pixels : {&marks.line, &marks.gaps, &marks.inside})
        pixels->tidy();
    if (marks.apart)
        return;
    marks.inside.remove(marks.line);
    marks.inside.remove(marks.gaps);
}

QBrush painterBrush(const std::optional<Ink>& ink)
{
    // The empty brush that comes back here makes a painter fill nothing.
    if (!ink)
        return {};
    if (ink->isSolid())
        return QColor::fromRgb(ink->colour);
    // QImage only borrows the cells it is given. The copy owns its pixels, so the brush stays
    // valid after the ink is gone.
    return QImage(reinterpret_cast<const uchar*>(ink->cells.data()), ink->width, ink->height, ink->width * 4,
                  QImage::Format_ARGB32_Premultiplied)
        .copy();
}

// The calls draw the shape, with pen and brush set.
void paintShape(QPainter& painter, const Context& context, const Pen& pen, const QBrush& brush,
                const std::function<void(QPainter&)>& calls)
{
    const auto colour = [&](COLORREF c) { return QColor::fromRgb(context.pixel(c)); };
    QPen outline(colour(context.pen.object->description.lopnColor), pen.width, Qt::SolidLine, Qt::RoundCap,
                 Qt::RoundJoin);
    painter.setBrush(brush);
    // Over an opaque background the shape is drawn twice: first with an unbroken line in the
    // background colour, then with the dashes on top, so that the first shows in the gaps.
    if (!pen.dashes.empty()) {
        if (context.backMode == OPAQUE) {
            painter.setPen(QPen(colour(context.back), pen.width));
            calls(painter);
        }
        // Round caps would lengthen every dash at both ends and eat into gaps that are only a few
        // pixels long. Qt measures the pattern in pen widths, which equal pixels here because a
        // dashed pen has width 1.
        outline.setCapStyle(Qt::FlatCap);
        outline.setDashPattern(QList<qreal>(pen.dashes.begin(), pen.dashes.end()));
    }
    // Qt draws a pen of width 0 as a hairline, so having no line must be said outright.
    painter.setPen(pen.width ? outline : QPen(Qt::NoPen));
    calls(painter);
}

// What people see of a shape in place of its pixels: line and inside with smooth edges. None for straight ones, which lie
// between pixels.
using Smooth = std::function<void(Coverage& line, Coverage& inside)>;

// The shape is worked out anew at the scale of the fine surface, not from the marked pixels. The
// filling becomes the first layer and the line the second. Either is left out when it covers
// nothing, and the filling also when the operation is void for its ink.
void paintSmooth(const Context& context, Surface& fine, const QRect& area, const Smooth& smooth,
                 const RasterOperation& operation, bool blends)
{
    Coverage line(fine.scale), inside(fine.scale);
    smooth(line, inside);
    const std::optional<Ink> filling = inside.isEmpty() ? std::nullopt : inkOf(context, *context.brush.object);
    Ink ink;
    ink.colour = context.pixel(context.pen.object->description.lopnColor);
    std::vector<Layer> layers;
    if (filling && !operation.isVoid(*filling))
        layers.push_back({inside, *filling});
    if (!line.isEmpty())
        layers.push_back({line, ink});
    paintCovered(context, fine, context.clip & area, layers, operation, blends);
}

// Paints what was marked. Sheets get the calls. The pen leaves the box no further than it is wide.
void put(Context& context, const Pen& pen, Marks& marks, const QRect& box, const Smooth& smooth,
         const std::function<void(QPainter&)>& calls)
{
    // What inverts must come out the same the second time, so it has no smooth edges.
    const bool blends = (context.rop2 == R2_COPYPEN || context.rop2 == R2_MASKPEN) && !context.surface->mono;
    // Dashes are counted in whole pixels.
    const bool isSmooth = smooth && pen.dashes.empty() && (blends || ScreenScale() > 1);
    if (isSmooth)
        context.surface->refine();
    const RasterOperation operation = RasterOperation::ofPenMode(context.rop2);
    // The brush is looked up only if there is something to fill. From here on an empty ink means
    // that no inside is painted, whether for want of pixels, of a brush ink or of any effect under
    // this pen mode.
    std::optional<Ink> inside = marks.inside.runs().empty() ? std::nullopt : inkOf(context, *context.brush.object);
    if (inside && operation.isVoid(*inside))
        inside.reset();
    // Where the pen covers what lies under it, it doesn't matter how often a pixel is painted.
    if (context.rop2 != R2_COPYPEN || (context.backMode != OPAQUE && !marks.gaps.runs().empty()))
        keepApart(marks);
    const uint32_t lineColour = context.pixel(context.pen.object->description.lopnColor);
    // The order matters when the sets still overlap: the line must come after the inside to cover
    // it. Gaps are painted only over an opaque background and otherwise leave the ground alone.
    // The result is the rectangle round what was painted.
    const auto paintMarks = [&](Surface& picture) {
        QRect painted = inside ? paintPixels(context, picture, marks.inside, *inside, operation) : QRect();
        Ink ink;
        ink.colour = lineColour;
        painted |= paintPixels(context, picture, marks.line, ink, operation);
        ink.colour = context.pixel(context.back);
        if (context.backMode == OPAQUE)
            painted |= paintPixels(context, picture, marks.gaps, ink, operation);
        return painted;
    };
    // The surface itself gets the exact pixels even when people see smooth edges, so what is read
    // back from it doesn't depend on smoothing.
    QRect painted = paintMarks(*context.surface);
    Surface* const fine = context.surface->fine.get();
    // A fine surface may exist from earlier drawing although this shape isn't smooth. It must then
    // get the same marks, or the two pictures would drift apart.
    if (fine && !isSmooth) {
        paintMarks(*fine);
    } else if (fine) {
        // A smooth edge reaches into pixels that aren't marked.
        const int beside = pen.width / 2;
        // The box follows the middle of the pen, so half the width is added on each side: 2 pixels
        // for a pen of 5.
        painted = box.adjusted(-beside, -beside, beside, beside);
        paintSmooth(context, *fine, painted, smooth, operation, blends);
    }
    // Without a page there is nothing to record, only an area to report as changed. Memory
    // contexts don't report it, nor does a shape that painted nothing.
    if (!context.surface->page) {
        if (context.kind != Context::Kind::Memory && !painted.isEmpty())
            context.drawn(context.clip & painted);
        return;
    }
    // Other pen modes can still leave the plain colours of pen and brush behind, as when the
    // ground was white. Then the shape can go to the sheet as if it had been copied. Painted gaps
    // rule this out.
    const auto looksCopied = [&] {
        const bool hasGaps = context.backMode == OPAQUE && !marks.gaps.runs().empty();
        return !hasGaps && sheetShows(context, lineColour, context.clip & marks.line.region())
            && (!inside || sheetShows(context, inside->colour, context.clip & marks.inside.region()));
    };
    // Patterned fillings, and mixed results that don't look copied, are reported as an area only.
    // The marks are used for it, so the area is no bigger than the shape.
    if ((inside && !inside->isSolid()) || (context.rop2 != R2_COPYPEN && !looksCopied())) {
        context.drawn(context.clip & (marks.line.region() | marks.gaps.region() | marks.inside.region()));
        return;
    }
    context.drawn(context.clip,
                  [&](QPainter& painter) { paintShape(painter, context, pen, painterBrush(inside), calls); });
}

QRect boxRound(const std::vector<POINT>& points)
{
    // The points must not be empty, as there is no smallest of none. Callers have made sure of at
    // least two.
    const auto [left, right] = std::ranges::minmax(points, {}, &POINT::x);
    const auto [top, bottom] = std::ranges::minmax(points, {}, &POINT::y);
    // Both corners belong to the box. Points from (3, 5) to (10, 5) give a width of 8 and a height
    // of 1, so a level line still has a box that isn't empty.
    return QRect(QPoint(left.x, top.y), QPoint(right.x, bottom.y));
}

QPolygon polygonOf(const std::vector<POINT>& points)
{
    QPolygon polygon;
    for (const POINT p : points)
        polygon << QPoint(p.x, p.y);
    return polygon;
}

// Thin lines across and down are sharp as they are.
Smooth smoothLines(const Pen& pen, const std::vector<POINT>& points, std::optional<FillRule> filling = {})
{
    constexpr size_t mostPoints = 4000;  // where all overlap, numbers hold no more; only metafiles have so many
    const auto isSlanted = [](POINT a, POINT b) { return a.x != b.x && a.y != b.y; };
    // The empty function tells put to use the marked pixels for the fine surface too. For thin
    // pens one slanted piece is enough to make the whole way smooth.
    if (points.size() > mostPoints || (pen.width <= 1 && std::ranges::adjacent_find(points, isSlanted) == points.end()))
        return {};
    // Pen and points are held by reference, so both must outlive the returned function. Callers
    // use it only within put, while their own are still there.
    return [&pen, &points, filling](Coverage& line, Coverage& inside) {
        const double middle = pen.middle();
        std::vector<QPointF> way;
        // Pixel 4 reaches from 4 to 5. An odd pen has to run through 4.5 to cover whole pixels, an
        // even one along the edge at 4.
        for (const POINT p : points)
            way.emplace_back(p.x + middle, p.y + middle);
        if (filling) {
            inside.rule = *filling;
            inside.addPolygon(way);
        }
        // A filled way is stroked as closed, so that its first corner is joined like the others
        // and has no loose ends.
        if (pen.width > 0)
            line.addStroke(way, pen.width, filling.has_value());
    };
}

// The way of the pen's middle, for painters.
QRectF wayRound(const QRect& rect, const Pen& pen)
{
    // An ordinary pen goes through the outermost pixels, so only the last row and column come off:
    // 20 pixels make a way of 19. A pen of 5 kept inside starts 2 in and stops 3 before the end,
    // where it just touches both edges.
    const int before = pen.inside ? pen.width / 2 : 0, behind = pen.inside ? (pen.width + 1) / 2 : 1;
    return QRectF(rect).adjusted(before, before, -behind, -behind);
}

// A pen that is wider than its own way leaves no hole in the middle, and stays within its outer edge. That of a painter
// does neither. The calls get the line to follow, and how far outside the way it lies.
void paintRounded(QPainter& painter, const QRectF& way, const Pen& pen,
                  const std::function<void(const QRectF&, double)>& calls)
{
    // Up to this width the painter's own stroke is right, and the calls get the way unchanged.
    if (pen.width <= std::min(way.width(), way.height())) {
        calls(way, 0);
        return;
    }
    const double beside = pen.width / 2.0;
    // The colour has to be read before the pen is taken away. The whole outer shape is then filled
    // with it: a way of 6 by 6 under a pen of 10 becomes a disc or box of 16 by 16, with 5 handed
    // on for the corners.
    painter.setBrush(painter.pen().color());
    painter.setPen(Qt::NoPen);
    calls(way.adjusted(-beside, -beside, beside, beside), beside);
}

void drawLines(Context& context, const std::vector<POINT>& points)
{
    if (points.size() < 2)
        return;
    Marks marks;
    const Pen pen(context);
    markLines(marks, context.clip.boundingRect(), pen, points);
    put(context, pen, marks, boxRound(points), smoothLines(pen, points),
        [&](QPainter& painter) { painter.drawPolyline(polygonOf(points)); });
}

// The part of an ellipse between two directions from its middle, counter-clockwise.
struct Wedge {
    // They are measured in pixels with y growing downwards, and their lengths don't matter. For a
    // = (1, 0) and b = (0, -1), right and up on the screen, turn gives 1, so up lies
    // counter-clockwise of right.
    QPointF middle, from, to;  // the directions

    // Above 0: b lies counter-clockwise of a.
    static double turn(QPointF a, QPointF b) { return a.y() * b.x() - a.x() * b.y(); }

    bool holds(int x, int y) const
    {
        const QPointF p = QPointF(x, y) - middle;
        // Up to half a turn, a point must lie past the first direction and before the second.
        // Opposite directions have a turn of 0 and are told from equal ones by their negative
        // product.
        if (turn(from, to) > 0 || (turn(from, to) == 0 && QPointF::dotProduct(from, to) < 0))
            return turn(from, p) >= 0 && turn(p, to) >= 0;
        // Beyond half a turn it is easier to ask for the part left out: a point is held unless it
        // lies strictly between the second direction and the first. Points on either direction
        // belong to the wedge.
        return turn(to, p) <= 0 || turn(p, from) <= 0;
    }

    // Its part of a piece of a row. That can begin or end only where one of the directions crosses the row.
    void add(Pixels& pixels, int y, int left, int right) const
    {
        if (left >= right)
            return;
        // Clamping happens before the number becomes an int, since a nearly level direction can
        // cross the row very far away. A level one never crosses it and gives left, which adds no
        // cut.
        const auto crossing = [&](QPointF way, int beyond) {
            const double x = way.y() ? middle.x() + way.x() * (y - middle.y()) / way.y() : left;
            return int(std::clamp<double>(std::floor(x) + beyond, left, right));
        };
        // Each direction cuts before and after the pixel it crosses, so that pixel is judged
        // alone. With the middle at (10, 10) and a direction of (5, -2), row 9 is crossed at 12.5
        // and cut at 12 and 13. All pixels between two cuts then lie on the same side, and testing
        // the first is enough. Cuts that fall together make empty pieces, which are skipped.
        int cuts[] = {left, crossing(from, 0), crossing(from, 1), crossing(to, 0), crossing(to, 1), right};
        std::sort(std::begin(cuts), std::end(cuts));
        for (size_t i = 1; i < std::size(cuts); i++)
            if (cuts[i - 1] < cuts[i] && holds(cuts[i - 1], y))
                pixels.add(y, cuts[i - 1], cuts[i]);
    }
};

// Round the middle, each pixel of a thin line is one step.
void cutIntoDashes(Marks& marks, const QRect& box, const Pen& pen)
{
    // The half pixel turns the centre of the area into pixel coordinates: for ten pixels from 0 to
    // 9 it is 4.5, as far from the first as from the last.
    const QPointF middle = QRectF(box).center() - QPointF(0.5, 0.5);
    std::vector<std::pair<double, POINT>> way;
    // The line is taken out whole and left empty, then filled again with the dashes only.
    const Pixels whole = std::exchange(marks.line, {});
    for (const auto& [y, left, right] : whole.runs())
        for (int x = left; x < right; x++)
            way.push_back({std::atan2(y - middle.y(), x - middle.x()), {x, y}});
    // With y downwards, growing angles run clockwise on the screen, beginning just above the
    // leftmost point. The stable sort keeps pixels of equal angle in the order of their rows, so
    // the same shape always gets the same dashes.
    std::stable_sort(way.begin(), way.end(), [](const auto& a, const auto& b) { return a.first < b.first; });
    for (size_t i = 0; i < way.size(); i++) {
        const POINT at = way[i].second;
        (isGap(pen.dashes, int64_t(i)) ? marks.gaps : marks.line).add(at.y, at.x, at.x + 1);
    }
}

// The outer edge of the pen.
Rounded outerEdge(const QRect& rect, double across, double down, const Pen& pen)
{
    // Without a pen the last row and column stay free as well.
    const int before = pen.inside ? 0 : pen.width / 2, behind = pen.width ? pen.width - 1 - before : -1;
    // The pen adds its width less one in each direction. A pen of 5 reaches 2 pixels out on all
    // sides; a pen of 4 reaches 2 to the left and top but 1 to the right and bottom.
    Rounded outer{pen.inside ? rect : rect.adjusted(-before, -before, behind, behind), across, down};
    if (!pen.inside) {
        // The radii grow by the average of both sides. For an ellipse 20 wide under a pen of 5,
        // the box is 24 and the radius 10 + 2 = 12, exactly half, so it stays an ellipse.
        outer.across += (pen.width - 1) / 2.0;
        outer.down += (pen.width - 1) / 2.0;
    }
    // Corners can't take more than half of a side, or opposite ones would overlap.
    outer.across = std::min(outer.across, outer.box.width() / 2.0);
    outer.down = std::min(outer.down, outer.box.height() / 2.0);
    return outer;
}

Smooth smoothRounded(const Pen& pen, const QRect& rect, double across, double down)
{
    // Only the pen is held by reference and must outlive the function; the rest is copied.
    return [=, &pen](Coverage& line, Coverage& inside) {
        const Rounded outer = outerEdge(rect, across, down, pen);
        // Radii shrink by as much as the edges move in, so the inner curves keep the same centres
        // as the outer ones.
        const auto add = [&](Coverage& to, double by, bool isHole) {
            to.addRounded(QRectF(outer.box).adjusted(by, by, -by, -by), outer.across - by, outer.down - by, isHole);
        };
        // The line lies half on the filling.
        add(inside, pen.width / 2.0, false);
        if (pen.width == 0)
            return;
        // The line is the whole outer shape with a hole cut out one pen width further in.
        add(line, 0, false);
        add(line, pen.width, true);
    };
}

// The line of a rounded shape goes round a closed way; where it begins matters for
// dashes only.
void markRounded(Marks& marks, const QRect& clip, const QRect& rect, double across, double down, const Pen& pen,
                 const Wedge* wedge)
{
    const Rounded outer = outerEdge(rect, across, down, pen);
    const Rounded inner = outer.shrunk(pen.width);
    // Dashes are counted from their beginning, however little of the shape shows.
    const bool allOfIt = !pen.dashes.empty() && std::max(rect.width(), rect.height()) <= largestCounted;
    // Only the rows and columns that show are worked out, except for dashes. Their order round the
    // shape is known only when all pixels are there. Shapes beyond the largest size are cut to the
    // clip even so, to bound the work.
    const QRect limit = allOfIt ? outer.box : clip;
    Pixels& inside = marks.inside;
    // A Run and Pixels end before their right value, while the right of a QRect is its last
    // column, hence the added 1.
    const auto add = [&](Pixels& pixels, int y, int left, int right) {
        left = std::max(left, limit.left());
        right = std::min(right, limit.right() + 1);
        if (wedge)
            wedge->add(pixels, y, left, right);
        else
            pixels.add(y, left, right);
    };
    const int first = std::max(outer.box.top(), limit.top()), last = std::min(outer.box.bottom(), limit.bottom());
    // A thin line depends on the rows above and below, so three rows move along together and each
    // is worked out once.
    Run above = outer.row(first - 1), whole = outer.row(first), below;
    for (int y = first; y <= last; y++, above = whole, whole = below) {
        below = outer.row(y + 1);
        // Without a pen the inner shape is the outer one, so the whole row counts as inside and
        // the two line pieces are empty.
        const Run free = pen.width == 1 ? thinInside(above, whole, below) : inner.row(y);
        if (free.isEmpty()) {
            // Rows without a free part run through the pen at the top or bottom, and belong to the
            // line from end to end.
            add(pen.width ? marks.line : inside, y, whole.left, whole.right);
            continue;
        }
        add(marks.line, y, whole.left, free.left);
        add(inside, y, free.left, free.right);
        add(marks.line, y, free.right, whole.right);
    }
    marks.apart = !wedge;
    if (!pen.dashes.empty())
        cutIntoDashes(marks, outer.box, pen);
}

// Where a direction from the middle meets the ellipse that the pen follows.
QPointF onEllipse(const QRect& rect, QPointF direction)
{
    const double across = (rect.width() - 1) / 2.0, down = (rect.height() - 1) / 2.0;
    // This is how many times too long the direction is. With both radii 10, (3, 4) gives 0.5 and
    // is stretched to (6, 8), whose length is 10. A side of one pixel has radius 0 and is left out
    // of the division; a direction of no length gives the middle.
    const double far = std::hypot(across ? direction.x() / across : 0, down ? direction.y() / down : 0);
    return QPointF(rect.left() + across, rect.top() + down) + (far > 0 ? direction / far : QPointF());
}

double angleOf(const QRect& rect, QPointF direction)
{
    // This is the angle on a circle before it is stretched into the ellipse, as Qt's arcs and the
    // cosines below expect. In 200 by 100, the direction (100, -50) gives 45 degrees, not the 27
    // one would measure. The minus makes it counter-clockwise with y downwards.
    return std::atan2(-direction.y() * rect.width(), direction.x() * rect.height()) * 180 / M_PI;
}

std::vector<POINT> devicePoints(const Context& context, const POINT* points, int count)
{
    std::vector<POINT> made;
    for (int i = 0; i < count; i++)
        made.push_back(context.device(points[i]));
    return made;
}

bool drawArc(HDC handle, RECT logical, POINT first, POINT last, bool pie)
{
    const std::shared_ptr<Context> context = ContextOf(handle);
    if (!context)
        return false;
    const QRect rect = context->deviceRect(logical);
    const Pen pen(*context);
    // Nothing to draw still counts as success. A pie goes on without a pen because it may have an
    // inside.
    if (rect.isEmpty() || (!pie && pen.width == 0))
        return true;
    const QRect limit = context->clip.boundingRect();
    const auto rounded = [](QPointF p) { return POINT{int(std::lround(p.x())), int(std::lround(p.y()))}; };
    const auto direction = [&](POINT p) {
        const POINT at = context->device(p);
        return QPointF(at.x - rect.left() - (rect.width() - 1) / 2.0, at.y - rect.top() - (rect.height() - 1) / 2.0);
    };
    // All goes by whole pixels from here on, so that lines and inside meet.
    const POINT middle{rect.left() + rect.width() / 2, rect.top() + rect.height() / 2};
    const POINT ends[] = {rounded(onEllipse(rect, direction(first))), rounded(onEllipse(rect, direction(last)))};
    const auto from = [&](POINT p) { return QPointF(p.x - middle.x, p.y - middle.y); };
    const Wedge wedge{QPointF(middle.x, middle.y), from(ends[0]), from(ends[1])};
    // Ends that round to the same direction mean the full ellipse, not an empty arc. This includes
    // an ellipse so small that an end falls on the middle.
    const bool whole = Wedge::turn(wedge.from, wedge.to) == 0 && QPointF::dotProduct(wedge.from, wedge.to) >= 0;
    const double start = angleOf(rect, wedge.from);
    double length = angleOf(rect, wedge.to) - start;
    // The length ends up above 0 and at most 360. From 90 degrees to 0 the difference is -90,
    // which becomes 270, the long way round counter-clockwise.
    length = whole ? 360 : length <= 0 ? length + 360 : length;

    Marks marks;
    if (pen.width <= 1) {
        markRounded(marks, limit, rect, rect.width() / 2.0, rect.height() / 2.0, pen, whole ? nullptr : &wedge);
    } else {
        // Short pieces with round ends; the inside is that of a thin line.
        Marks thin;
        // The copy is thin and follows the rectangle, so its inside reaches to the middle of the
        // real pen. Its line is thrown away. Where the inside then lies under the wide line,
        // marks.apart is still false and keepApart can cut it.
        Pen fine = pen;
        fine.width = 1;
        fine.inside = false;
        markRounded(thin, limit, rect, rect.width() / 2.0, rect.height() / 2.0, fine, whole ? nullptr : &wedge);
        marks.inside = std::move(thin.inside);
        const double across = (rect.width() - 1) / 2.0, down = (rect.height() - 1) / 2.0;
        // A piece is about 3 pixels long: radius 100 and 360 degrees make 200 pieces for a way of
        // some 628 pixels. The limits keep small arcs round and huge ones affordable.
        const int pieces = std::clamp(int(std::max(across, down) * length / 180), 8, 720);
        const QPointF centre(rect.left() + across, rect.top() + down);
        QPointF before = onEllipse(rect, wedge.from);
        for (int i = 1; i <= pieces; i++) {
            const double angle = (start + length * i / pieces) * M_PI / 180;
            const QPointF next = centre + QPointF(across * std::cos(angle), -down * std::sin(angle));
            addBand(marks.line, limit, before, next, pen.width);
            before = next;
        }
    }
    if (pie) {
        // The straight edges use the same rounded ends as the wedge, so they meet the arc. Their
        // dashes are counted afresh from the first end.
        markLines(marks, limit, pen, {ends[0], middle, ends[1], ends[1]});
        // The last pixel of a thin edge is added outright so that it reaches the arc, and it is
        // line even when the pen is dashed.
        if (pen.width == 1)
            marks.line.add(ends[1].y, ends[1].x, ends[1].x + 1);
    } else {
        // An arc has no filling, so what was marked on the way is dropped before put can look for
        // a brush.
        marks.inside = {};
    }
    const Smooth smooth = [&](Coverage& line, Coverage& inside) {
        const QSizeF radii((rect.width() - 1) / 2.0, (rect.height() - 1) / 2.0);
        const QPointF centre = rect.topLeft() + QPointF(radii.width() + pen.middle(), radii.height() + pen.middle());
        const double angle = start * M_PI / 180;
        std::vector<QPointF> way;
        // The direction and the length are negated because y grows downwards here, while start and
        // length count counter-clockwise.
        line.addArc(way, centre, radii, {std::cos(angle), -std::sin(angle)}, -length * M_PI / 180);
        if (pie) {
            way.push_back(centre);
            inside.addPolygon(way);
        }
        // A pie closes through its middle and a full ellipse on itself. Any other arc keeps two
        // open ends.
        if (pen.width > 0)
            line.addStroke(way, pen.width, pie || whole);
    };
    put(*context, pen, marks, rect, smooth, [&](QPainter& painter) {
        // Qt takes angles in sixteenths of a degree, so 90 becomes 1440. The way is one less than
        // the rectangle, to run through the middle of its last row and column.
        const QRectF way = QRectF(rect).adjusted(0, 0, -1, -1);
        if (pie)
            painter.drawPie(way, int(std::lround(start * 16)), int(std::lround(length * 16)));
        else
            painter.drawArc(way, int(std::lround(start * 16)), int(std::lround(length * 16)));
    });
    return true;
}

}

bool MoveToEx(HDC handle, int x, int y, POINT* before)
{
    const std::shared_ptr<Context> context = ContextOf(handle);
    if (!context)
        return false;
    // The position is kept in logical units and converted only when a line is drawn, so a change
    // of scale in between applies to it as well.
    const POINT old = std::exchange(context->position, POINT{x, y});
    if (before)
        *before = old;
    return true;
}

bool LineTo(HDC handle, int x, int y)
{
    const std::shared_ptr<Context> context = ContextOf(handle);
    if (!context)
        return false;
    // The position moves on before anything is drawn, even if the line turns out to be wholly
    // clipped.
    const POINT from = std::exchange(context->position, POINT{x, y});
    // Each call is a line of its own, so a dashed pattern begins again with every LineTo. Polyline
    // carries it through all its points.
    drawLines(*context, {context->device(from), context->device(POINT{x, y})});
    return true;
}

bool Polyline(HDC handle, const POINT* points, int count)
{
    const std::shared_ptr<Context> context = ContextOf(handle);
    if (!context || count < 2)
        return false;
    // The current position is neither used nor changed.
    drawLines(*context, devicePoints(*context, points, count));
    return true;
}

bool LineDDA(int x1, int y1, int x2, int y2, LINEDDAPROC call, LPARAM parameter)
{
    // There is no context and so no clip: the limit spans all coordinates and every step reaches
    // the callback. The pixels are those that a thin drawn line would take.
    const QRect everywhere(QPoint(INT32_MIN, INT32_MIN), QPoint(INT32_MAX, INT32_MAX));
    walkLine({x1, y1}, {x2, y2}, everywhere, [&](int x, int y, int64_t) { call(x, y, parameter); });
    return true;
}

bool drawPolygon(Context& context, std::span<const POINT> points, FillRule rule)
{
    if (points.size() < 2)
        return false;
    std::vector<POINT> way = devicePoints(context, points.data(), int(points.size()));
    const QRect limit = context.clip.boundingRect();
    Marks marks;
    // The inside is made from the points as given. Only afterwards is the first one repeated, so
    // that the line gets its closing edge.
    addPolygon(marks.inside, limit, way, rule);
    way.push_back(way.front());
    const Pen pen(context);
    markLines(marks, limit, pen, way);
    put(context, pen, marks, boxRound(way), smoothLines(pen, way, rule), [&](QPainter& painter) {
        painter.drawPolygon(polygonOf(way), rule == FillRule::Winding ? Qt::WindingFill : Qt::OddEvenFill);
    });
    return true;
}

bool Polygon(HDC handle, const POINT* points, int count)
{
    const std::shared_ptr<Context> context = ContextOf(handle);
    // The count is tested before the cast, as a negative one would turn into a huge size. A single
    // point passes here but fails in drawPolygon.
    return context && count > 0 && drawPolygon(*context, {points, size_t(count)}, FillRule::OddEven);
}

bool Rectangle(HDC handle, int left, int top, int right, int bottom)
{
    const std::shared_ptr<Context> context = ContextOf(handle);
    if (!context)
        return false;
    const QRect rect = context->deviceRect({left, top, right, bottom});
    const Pen pen(*context);
    Marks marks;
    if (rect.isEmpty())
        return true;
    if (pen.dashes.empty()) {
        // The negative radii stay below zero when outerEdge adds half the pen: -3 + 1 = -2 for a
        // pen of 3. So the corners get no rounding.
        markRounded(marks, context->clip.boundingRect(), rect, -pen.width, -pen.width, pen, nullptr);
    } else {
        // A dashed pen is one pixel wide, so the filling starts one pixel in. It is kept clear of
        // the gaps too, whatever the background mode.
        const QRect inside = rect.adjusted(1, 1, -1, -1) & context->clip.boundingRect();
        for (int y = inside.top(); y <= inside.bottom(); y++)
            marks.inside.add(y, inside.left(), inside.right() + 1);
        // The dashes follow the four sides in turn from the top left corner, with one count for
        // all of them. The first point is given again to close the way.
        markLines(marks, context->clip.boundingRect(), pen,
                  {{rect.left(), rect.top()},
                   {rect.right(), rect.top()},
                   {rect.right(), rect.bottom()},
                   {rect.left(), rect.bottom()},
                   {rect.left(), rect.top()}});
    }
    // The empty function says that there are no smooth edges, since the sides lie between pixels.
    // The painter's pen comes with round joins, which would blunt the corners, so they are made
    // sharp for each call.
    put(*context, pen, marks, rect, {}, [&](QPainter& painter) {
        QPen outline = painter.pen();
        outline.setJoinStyle(Qt::MiterJoin);
        painter.setPen(outline);
        painter.drawRect(wayRound(rect, pen));
    });
    return true;
}

bool RoundRect(HDC handle, int left, int top, int right, int bottom, int width, int height)
{
    const std::shared_ptr<Context> context = ContextOf(handle);
    if (!context)
        return false;
    const QRect rect = context->deviceRect({left, top, right, bottom});
    // Width and height are those of the whole corner ellipse, hence the halves. The sign is
    // dropped because a mirrored scale can make them negative.
    const double across = std::abs(context->deviceWidth(width)) / 2.0,
                 down = std::abs(context->deviceHeight(height)) / 2.0;
    const Pen pen(*context);
    Marks marks;
    markRounded(marks, context->clip.boundingRect(), rect, across, down, pen, nullptr);
    // The corners are those of the pen's outer edge.
    const double inset = pen.inside ? pen.width / 2.0 : 0;
    // A painter's radius belongs to the middle of the pen. With a corner of 10 and a pen of 4 kept
    // inside, that is 8. When paintRounded fills the outer shape instead, the distance it passes
    // is added again. Radii don't go below 0.
    put(*context, pen, marks, rect, smoothRounded(pen, rect, across, down), [&](QPainter& painter) {
        paintRounded(painter, wayRound(rect, pen), pen, [&](const QRectF& line, double outside) {
            painter.drawRoundedRect(line, std::max(0.0, across - inset + outside),
                                    std::max(0.0, down - inset + outside));
        });
    });
    return true;
}

bool Ellipse(HDC handle, int left, int top, int right, int bottom)
{
    const std::shared_ptr<Context> context = ContextOf(handle);
    if (!context)
        return false;
    const QRect rect = context->deviceRect({left, top, right, bottom});
    const Pen pen(*context);
    Marks marks;
    // Radii of half the size make the four corners meet, so the rounded rectangle is an ellipse.
    const double across = rect.width() / 2.0, down = rect.height() / 2.0;
    markRounded(marks, context->clip.boundingRect(), rect, across, down, pen, nullptr);
    put(*context, pen, marks, rect, smoothRounded(pen, rect, across, down), [&](QPainter& painter) {
        paintRounded(painter, wayRound(rect, pen), pen, [&](const QRectF& line, double) { painter.drawEllipse(line); });
    });
    return true;
}

bool Arc(HDC context, int left, int top, int right, int bottom, int x1, int y1, int x2, int y2)
{
    return drawArc(context, {left, top, right, bottom}, {x1, y1}, {x2, y2}, false);
}

bool Pie(HDC context, int left, int top, int right, int bottom, int x1, int y1, int x2, int y2)
{
    return drawArc(context, {left, top, right, bottom}, {x1, y1}, {x2, y2}, true);
}

COLORREF SetPixel(HDC handle, int x, int y, COLORREF colour)
{
    const std::shared_ptr<Context> context = ContextOf(handle);
    if (!context)
        return 0xFFFFFFFF;
    const POINT at = context->device(POINT{x, y});
    // A point outside the clip gives the same answer as a missing context, and nothing is painted.
    if (!context->clip.contains(QPoint(at.x, at.y)))
        return 0xFFFFFFFF;
    context->fill(QRect(at.x, at.y, 1, 1), colour);
    // The top byte is cut off, so a painted pixel can never return the value that means failure.
    // It is the colour asked for, not read back from the surface.
    return colour & 0xFFFFFF;
}

bool FillRect(HDC handle, const RECT* rect, HBRUSH brush)
{
    const std::shared_ptr<Context> context = ContextOf(handle);
    const std::shared_ptr<const BrushShape> shape = brushOf(brush);
    if (!context || !shape)
        return false;
    // A brush without ink paints nothing, yet the call succeeds. 0xF0 is the operation that copies
    // the brush and ignores the ground.
    if (const std::optional<Ink> ink = inkOf(*context, *shape))
        paintRegion(*context, context->deviceRect(*rect), *ink, RasterOperation(0xF0));
    return true;
}

bool FrameRect(HDC handle, const RECT* rect, HBRUSH brush)
{
    const std::shared_ptr<Context> context = ContextOf(handle);
    const std::shared_ptr<const BrushShape> shape = brushOf(brush);
    if (!context || !shape)
        return false;
    const QRect r = context->deviceRect(*rect);
    // The frame is one device pixel wide at every scale, because the inner rectangle is taken off
    // after conversion. If the rectangle is two pixels thick or less, nothing is left to take off
    // and it is filled.
    if (const std::optional<Ink> ink = inkOf(*context, *shape))
        paintRegion(*context, Region(r) - r.adjusted(1, 1, -1, -1), *ink, RasterOperation(0xF0));
    return true;
}

bool FillRgn(HDC handle, HRGN region, HBRUSH brush)
{
    const std::shared_ptr<Context> context = ContextOf(handle);
    const std::shared_ptr<const BrushShape> shape = brushOf(brush);
    if (!context || !shape || GetObjectType(region) != OBJ_REGION)
        return false;
    Region area;
    // Each rectangle is scaled on its own. Neighbours may come to overlap through rounding, so
    // they are joined into one region and painted in one go.
    for (const QRect& r : RegionOf(region))
        area |= context->deviceRect(rectOf(r));
    if (const std::optional<Ink> ink = inkOf(*context, *shape))
        paintRegion(*context, area, *ink, RasterOperation(0xF0));
    return true;
}

bool InvertRect(HDC handle, const RECT* rect)
{
    const std::shared_ptr<Context> context = ContextOf(handle);
    // 0x55 inverts the ground and doesn't look at the brush, so an empty ink will do. A second
    // call brings the old picture back.
    if (context)
        paintRegion(*context, context->deviceRect(*rect), Ink(), RasterOperation(0x55));
    return context != nullptr;
}

bool DrawFocusRect(HDC handle, const RECT* rect)
{
    const std::shared_ptr<Context> context = ContextOf(handle);
    if (!context)
        return false;
    const QRect r = context->deviceRect(*rect);
    Ink dots;
    dots.width = dots.height = 2;
    // White and black alternate like a chessboard. Under 0x5A, exclusive or, white inverts the
    // ground and black leaves it, so drawing the same rectangle again removes it.
    dots.cells = {0xFFFFFFFF, 0xFF000000, 0xFF000000, 0xFFFFFFFF};
    // The dots go with the rectangle, so that it can be taken away after scrolling.
    const POINT before = std::exchange(context->brushOrigin, {r.left(), r.top()});
    paintRegion(*context, Region(r) - r.adjusted(1, 1, -1, -1), dots, RasterOperation(0x5A));
    // The origin belongs to the context and is put back, or later patterned brushes would be
    // shifted.
    context->brushOrigin = before;
    return true;
}

}

// Lines and shapes. Lines of one pixel are walked here, since each must leave out
// its last pixel and go on with the dashes of the one before.

#include "platform/inner/draw.h"

#include <QPainter>

#include <cmath>

namespace platform {

namespace {

// Draws lines, shapes and filled areas into the context behind a handle. Most calls look the
// context up, turn logical coordinates into device ones and pass them to drawLines, drawShape or
// paintRegion; LineDDA needs no context and only reports points. Lines of one pixel go through
// ThinLine and walk straight into the surface's rows, wider lines and the shapes through a
// QPainter that Context::paint has clipped. A bad handle sets the last error here, and the caller
// then returns its own sign of failure. MoveToEx and LineTo share the context's current position,
// which is kept in logical coordinates.
std::shared_ptr<Context> contextOf(HDC handle)
{
    std::shared_ptr<Context> context = ContextOf(handle);
    if (!context)
        SetLastError(ERROR_INVALID_HANDLE);
    return context;
}

// Lengths of lines and gaps in turn.
std::vector<int> dashesOf(uint32_t style)
{
    switch (style) {
    case PS_DASH: return {18, 6};
    case PS_DOT: return {3, 3};
    case PS_DASHDOT: return {9, 6, 3, 6};
    case PS_DASHDOTDOT: return {9, 3, 3, 3, 3, 3};
    }
    // Any other style, PS_INSIDEFRAME for one, counts as solid: no lengths, and so a period of 0
    // in ThinLine.
    return {};
}

// Each pixel from the first to the last but one, the longer way step by step.
// from and to limit the steps.
template<class Visit> void walk(POINT a, POINT b, int64_t from, int64_t to, Visit visit)
{
    // In 64 bits, since the difference of two int coordinates may not fit an int.
    const int64_t dx = int64_t(b.x) - a.x, dy = int64_t(b.y) - a.y;
    const int64_t across = std::abs(dx), down = std::abs(dy), steps = std::max(across, down);
    const int64_t other = std::min(across, down);
    // With a equal to b, steps is 0 and the body never runs, so the division by 2 * steps can't be
    // one by zero.
    for (int64_t i = from; i < std::min(to, steps); i++) {
        // Rounds i * other / steps to the nearest. A half goes down if the line runs to the right
        // and up otherwise, so that both directions meet the same pixels between the ends. From
        // (0,0) to (4,2) the steps give (0,0), (1,0), (2,1), (3,1); from (4,2) back to (0,0) they
        // give (4,2), (3,1), (2,1), (1,0).
        const int64_t aside = (2 * i * other + steps - (dx > 0 ? 1 : 0)) / (2 * steps);
        const int64_t x = across >= down ? i : aside, y = across >= down ? aside : i;
        visit(int(a.x + (dx < 0 ? -x : x)), int(a.y + (dy < 0 ? -y : y)));
    }
}

// As many pixels as walk visits without limits, cut off at INT32_MAX.
int lengthOf(POINT a, POINT b) { return int(std::min<int64_t>(INT32_MAX, std::max(std::abs(int64_t(b.x) - a.x), std::abs(int64_t(b.y) - a.y)))); }

// Lines of one pixel, one after the other.
class ThinLine {
public:
    // Pen, colours and background mode are read once, here. One object has to serve a whole run of
    // joined lines, because done_ carries the dashes over the corners.
    explicit ThinLine(Context& context)
        : context_(context), operation_(RasterOperation::ofPenMode(context.rop2)),
          dashes_(dashesOf(context.pen.object->description.lopnStyle)),
          line_(context.pixel(context.pen.object->description.lopnColor)), gap_(context.pixel(context.back)),
          fillsGaps_(context.backMode == OPAQUE)
    {
        for (const int length : dashes_)
            period_ += length;
    }

    // Draws the pixels from a to just before b. The next line of a run starts with b, so a corner
    // is drawn once, which matters if the raster operation depends on what is there.
    void draw(POINT a, POINT b)
    {
        // Built from two corner points, a QRect includes both, so even a level line has a height
        // of 1 and isn't empty.
        const QRect touched = QRect(QPoint(std::min(a.x, b.x), std::min(a.y, b.y)), QPoint(std::max(a.x, b.x), std::max(a.y, b.y)));
        const Region area = context_.clip & touched;
        if (!area.isEmpty()) {
            // Only steps that can show: a line may be much longer than the surface.
            const QRect box = area.boundingRect();
            // Must choose the same axis as walk does, ties included, since the steps below are
            // counted along it.
            const bool flat = std::abs(int64_t(b.x) - a.x) >= std::abs(int64_t(b.y) - a.y);
            const int64_t start = flat ? a.x : a.y, end = flat ? b.x : b.y;
            const int64_t low = flat ? box.left() : box.top(), high = flat ? box.right() : box.bottom();
            // The box's bounds as steps from a. With x from -1000 to 1000 and a box from 0 to 799,
            // from is 1000 and to is 1799. If the line runs to the left, the box's right edge
            // comes first, hence high in from.
            const int64_t from = start <= end ? low - start : start - high, to = start <= end ? high - start : start - low;
            // Starts at the first step walked, not at 0, so that the dashes are the same however
            // much is clipped: in the example PS_DASH begins at phase 1000 % 24 = 16, still inside
            // its dash of 18.
            int64_t step = std::max<int64_t>(0, from);
            const bool whole = area.rectCount() == 1;
            walk(a, b, step, to + 1, [&](int x, int y) {
                const QPoint at(x, y);
                // If the area is a single rectangle its box says everything, which spares a search
                // in the region for each pixel. The divisor is at least 1 because solid pens have
                // a period of 0.
                if (whole ? box.contains(at) : area.contains(at))
                    put(x, y, (done_ + step) % std::max(1, period_));
                // Counts skipped pixels too. walk has its own copy of the start, so this doesn't
                // disturb its loop.
                step++;
            });
            context_.drawn(area);
        }
        // Also when nothing was visible, or the dashes of the next line would start at the wrong
        // place.
        done_ += lengthOf(a, b);
    }

private:
    // Takes the lengths off phase until it falls into one; even places are lines, odd ones gaps.
    // For PS_DASHDOT phase 16 becomes 7, then 1, which is below 3 at place 2: a line. A solid pen
    // has no lengths and keeps line_. The caller must have checked x and y against the clip, as
    // nothing here does.
    void put(int x, int y, int64_t phase)
    {
        uint32_t colour = line_;
        for (size_t i = 0; i < dashes_.size(); phase -= dashes_[i++])
            if (phase < dashes_[i]) {
                // With a transparent background a gap leaves the pixel as it was.
                if (i % 2 == 1 && !fillsGaps_)
                    return;
                colour = i % 2 ? gap_ : line_;
                break;
            }
        operation_.run(context_.surface->row(y) + x, &colour, nullptr, 1);
    }

    Context& context_;
    const RasterOperation operation_;
    const std::vector<int> dashes_;
    const uint32_t line_, gap_;
    const bool fillsGaps_;
    // Sum of dashes_, 0 for a solid pen.
    int period_ = 0;
    // Pixels of the lines before this one, visible or not.
    int64_t done_ = 0;
};

// Widths of 1 and less, 0 and negative ones too, mean one pixel whatever the scale; a wider pen
// never gets thinner than that.
int widthOf(const Context& context)
{
    const LOGPEN& pen = context.pen.object->description;
    return pen.lopnWidth.x <= 1 ? 1 : std::max(1, std::abs(context.deviceWidth(pen.lopnWidth.x)));
}

bool isNull(const Context& context) { return context.pen.object->description.lopnStyle == PS_NULL; }

// Only a pen of one pixel gets dashes; wider ones are solid in every style. Round joins reach no
// further than half the width from the line, and the margins of the callers rely on that.
QPen penFor(const Context& context, int width)
{
    const LOGPEN& description = context.pen.object->description;
    QPen pen(QColor::fromRgb(context.pixel(description.lopnColor)), width, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin);
    if (width == 1) {
        pen.setCosmetic(true);
        const std::vector<int> dashes = dashesOf(description.lopnStyle);
        if (!dashes.empty()) {
            // Round caps would lengthen each dash into its gaps. Qt measures the pattern in pen
            // widths, here pixels, and setDashPattern makes the style CustomDashLine, by which
            // drawShape knows such a pen.
            pen.setCapStyle(Qt::FlatCap);
            pen.setDashPattern(QList<qreal>(dashes.begin(), dashes.end()));
        }
    }
    return pen;
}

// Takes device coordinates. With a PS_NULL pen it draws nothing, and that is no failure to the
// callers.
void drawLines(Context& context, const std::vector<POINT>& points)
{
    if (isNull(context))
        return;
    const int width = widthOf(context);
    if (width == 1) {
        ThinLine line(context);
        for (size_t i = 1; i < points.size(); i++)
            line.draw(points[i - 1], points[i]);
        return;
    }
    // Wide lines go to Qt as one polyline, so that their corners are joined.
    QPolygonF way;
    for (const POINT p : points)
        way << QPointF(p.x, p.y);
    // Context::paint clips to this rectangle, so it has to hold the pen's half width on each side
    // as well.
    const QRect touched = way.boundingRect().toAlignedRect().adjusted(-width, -width, width, width);
    context.paint(rectOf(touched), [&](QPainter& painter) {
        painter.setPen(penFor(context, width));
        painter.drawPolyline(way);
    });
}

// Outline and inside of a closed shape. draw gets a painter with pen and brush set,
// and the rectangle that the middle of the pen follows.
void drawShape(Context& context, const QRect& rect, const std::function<void(QPainter&, const QRectF&)>& draw)
{
    if (rect.isEmpty())
        return;
    // 0 stands for no outline; widthOf itself never gives less than 1.
    const int width = isNull(context) ? 0 : widthOf(context);
    const std::optional<Ink> ink = inkOf(context, *context.brush.object);
    // Without a pen the last row and column stay free as well.
    QRectF middle = QRectF(rect).adjusted(0, 0, -1, -1);
    // Moves the line in by half the pen, so that its outer edge keeps to the rectangle: a width of
    // 5 moves each side by 2.
    if (width > 1 && context.pen.object->description.lopnStyle == PS_INSIDEFRAME) {
        const double inner = (width - 1) / 2.0;
        middle.adjust(inner, inner, -inner, -inner);
    }
    context.paint(rectOf(rect.adjusted(-width, -width, width, width)), [&](QPainter& painter) {
        // The inside comes first and without a pen, the outline later and without a brush, so that
        // the outline lies on top.
        painter.setPen(Qt::NoPen);
        if (ink) {
            if (ink->isSolid()) {
                painter.setBrush(QColor::fromRgb(ink->colour));
            } else {
                // This image only borrows the memory of ink->cells; the copy gives the brush
                // pixels of its own.
                const QImage cells(reinterpret_cast<const uchar*>(ink->cells.data()), ink->width, ink->height, ink->width * 4,
                                   QImage::Format_ARGB32_Premultiplied);
                painter.setBrush(QBrush(cells.copy()));
                // Ties the pattern to the context's origin instead of the shape, so that
                // neighbouring shapes continue it.
                painter.setBrushOrigin(context.brushOrigin.x, context.brushOrigin.y);
            }
            draw(painter, middle);
        }
        if (width == 0)
            return;
        painter.setBrush(Qt::NoBrush);
        QPen pen = penFor(context, width);
        // Qt leaves the gaps of a dashed pen open. On an opaque background a solid line in the
        // background colour goes under the dashes to fill them.
        if (pen.style() == Qt::CustomDashLine && context.backMode == OPAQUE) {
            painter.setPen(QPen(QColor::fromRgb(context.pixel(context.back)), 0));
            draw(painter, middle);
        }
        painter.setPen(pen);
        draw(painter, middle);
    });
}

// Angle of a point seen from the middle of an ellipse, in sixteenths of a degree,
// counter-clockwise, measured on the circle that the ellipse comes from.
int angleOf(const QRect& rect, POINT point)
{
    // Dividing by width and height turns the ellipse into a circle; the rectangle must not be
    // empty. In one of 200 by 100 at the origin, the corner (200, 0) becomes (0.5, -0.5), which is
    // 45 degrees or 720. y is negated below because it grows downwards here.
    const double x = (point.x - rect.left() - rect.width() / 2.0) / rect.width();
    const double y = (point.y - rect.top() - rect.height() / 2.0) / rect.height();
    return int(std::lround(std::atan2(-y, x) * 180 * 16 / M_PI));
}

// In sixteenths of a degree, as QPainter takes them; a positive length runs counter-clockwise.
struct Turn {
    int start, length;
};

// The two points come in logical coordinates, rect in device ones. The points needn't lie on the
// ellipse, as only their direction counts.
Turn turnOf(const Context& context, const QRect& rect, int x1, int y1, int x2, int y2)
{
    const int start = angleOf(rect, context.device(POINT{x1, y1})), end = angleOf(rect, context.device(POINT{x2, y2}));
    const int whole = 360 * 16;
    // Brings the difference into 0 to 5759, since % keeps the sign: from 1440 (top) to 0 (right)
    // it is -1440, and so 4320, three quarters round. Equal angles give 0, which the next line
    // takes as the whole ellipse.
    const int length = ((end - start) % whole + whole) % whole;
    return {start, length ? length : whole};
}

}

bool MoveToEx(HDC handle, int x, int y, POINT* before)
{
    const std::shared_ptr<Context> context = contextOf(handle);
    if (!context)
        return false;
    const POINT old = std::exchange(context->position, POINT{x, y});
    if (before)
        *before = old;
    return true;
}

bool LineTo(HDC handle, int x, int y)
{
    const std::shared_ptr<Context> context = contextOf(handle);
    if (!context)
        return false;
    // The position moves even if the pen draws nothing. Both ends are converted only now, so a
    // changed origin applies to the old point too.
    const POINT from = std::exchange(context->position, POINT{x, y});
    drawLines(*context, {context->device(from), context->device(POINT{x, y})});
    return true;
}

bool Polyline(HDC handle, const POINT* points, int count)
{
    // One point makes no line. Unlike LineTo, this neither uses nor moves the current position.
    const std::shared_ptr<Context> context = contextOf(handle);
    if (!context || count < 2)
        return false;
    std::vector<POINT> way;
    for (int i = 0; i < count; i++)
        way.push_back(context->device(points[i]));
    drawLines(*context, way);
    return true;
}

bool LineDDA(int x1, int y1, int x2, int y2, LINEDDAPROC call, LPARAM parameter)
{
    // No upper limit, so each step is reported. The last point is left out, and two equal points
    // cause no call.
    walk({x1, y1}, {x2, y2}, 0, INT64_MAX, [&](int x, int y) { call(x, y, parameter); });
    return true;
}

bool Polygon(HDC handle, const POINT* points, int count)
{
    const std::shared_ptr<Context> context = contextOf(handle);
    if (!context || count < 2)
        return false;
    QPolygon polygon;
    for (int i = 0; i < count; i++) {
        const POINT p = context->device(points[i]);
        // Qt closes the polygon itself. As the points are used and not the rectangle from
        // drawShape, PS_INSIDEFRAME doesn't move this outline inwards.
        polygon << QPoint(p.x, p.y);
    }
    // The outline runs through the points themselves.
    drawShape(*context, polygon.boundingRect(), [&](QPainter& painter, const QRectF&) { painter.drawPolygon(polygon, Qt::OddEvenFill); });
    return true;
}

bool Rectangle(HDC handle, int left, int top, int right, int bottom)
{
    const std::shared_ptr<Context> context = contextOf(handle);
    if (!context)
        return false;
    drawShape(*context, context->deviceRect({left, top, right, bottom}), [](QPainter& painter, const QRectF& r) { painter.drawRect(r); });
    return true;
}

bool RoundRect(HDC handle, int left, int top, int right, int bottom, int width, int height)
{
    const std::shared_ptr<Context> context = contextOf(handle);
    if (!context)
        return false;
    // width and height are those of the whole corner ellipse, while Qt wants radii: 20 gives 10.
    const double across = std::abs(context->deviceWidth(width)) / 2.0, down = std::abs(context->deviceHeight(height)) / 2.0;
    drawShape(*context, context->deviceRect({left, top, right, bottom}), [&](QPainter& painter, const QRectF& r) {
        // Radii stop at half the side, where the corners meet.
        painter.drawRoundedRect(r, std::min(across, r.width() / 2), std::min(down, r.height() / 2));
    });
    return true;
}

bool Ellipse(HDC handle, int left, int top, int right, int bottom)
{
    const std::shared_ptr<Context> context = contextOf(handle);
    if (!context)
        return false;
    drawShape(*context, context->deviceRect({left, top, right, bottom}), [](QPainter& painter, const QRectF& r) { painter.drawEllipse(r); });
    return true;
}

bool Arc(HDC handle, int left, int top, int right, int bottom, int x1, int y1, int x2, int y2)
{
    const std::shared_ptr<Context> context = contextOf(handle);
    if (!context)
        return false;
    // An arc has no inside, so it bypasses drawShape and repeats its margin and its smaller
    // rectangle.
    const QRect rect = context->deviceRect({left, top, right, bottom});
    if (rect.isEmpty() || isNull(*context))
        return true;
    const Turn turn = turnOf(*context, rect, x1, y1, x2, y2);
    const int width = widthOf(*context);
    context->paint(rectOf(rect.adjusted(-width, -width, width, width)), [&](QPainter& painter) {
        painter.setPen(penFor(*context, width));
        painter.drawArc(QRectF(rect).adjusted(0, 0, -1, -1), turn.start, turn.length);
    });
    return true;
}

bool Pie(HDC handle, int left, int top, int right, int bottom, int x1, int y1, int x2, int y2)
{
    const std::shared_ptr<Context> context = contextOf(handle);
    if (!context)
        return false;
    const QRect rect = context->deviceRect({left, top, right, bottom});
    // Must come before turnOf, which divides by the width and height; the check in drawShape would
    // be too late.
    if (rect.isEmpty())
        return true;
    const Turn turn = turnOf(*context, rect, x1, y1, x2, y2);
    drawShape(*context, rect, [&](QPainter& painter, const QRectF& r) { painter.drawPie(r, turn.start, turn.length); });
    return true;
}

COLORREF SetPixel(HDC handle, int x, int y, COLORREF colour)
{
    const std::shared_ptr<Context> context = contextOf(handle);
    if (!context)
        return 0xFFFFFFFF;
    const POINT at = context->device(POINT{x, y});
    // A pixel outside the clip is reported like a bad handle, with 0xFFFFFFFF.
    if (!context->clip.contains(QPoint(at.x, at.y)))
        return 0xFFFFFFFF;
    context->fill(QRect(at.x, at.y, 1, 1), colour);
    // Without the top byte a colour can't be mistaken for the value of failure.
    return colour & 0xFFFFFF;
}

bool FillRect(HDC handle, const RECT* rect, HBRUSH brush)
{
    const std::shared_ptr<Context> context = contextOf(handle);
    const std::shared_ptr<const BrushShape> shape = brushOf(brush);
    if (!context || !shape)
        return false;
    // A brush that yields no ink paints nothing, and the call still succeeds.
    if (const std::optional<Ink> ink = inkOf(*context, *shape))
        paintRegion(*context, context->deviceRect(*rect), *ink, RasterOperation(0xF0));
    return true;
}

bool FrameRect(HDC handle, const RECT* rect, HBRUSH brush)
{
    const std::shared_ptr<Context> context = contextOf(handle);
    const std::shared_ptr<const BrushShape> shape = brushOf(brush);
    if (!context || !shape)
        return false;
    const QRect r = context->deviceRect(*rect);
    // Taking the inner rectangle away leaves a ring one device pixel wide; the pen plays no part.
    if (const std::optional<Ink> ink = inkOf(*context, *shape))
        paintRegion(*context, Region(r) - r.adjusted(1, 1, -1, -1), *ink, RasterOperation(0xF0));
    return true;
}

bool FillRgn(HDC handle, HRGN region, HBRUSH brush)
{
    const std::shared_ptr<Context> context = contextOf(handle);
    const std::shared_ptr<const BrushShape> shape = brushOf(brush);
    // RegionOf gives an empty region for an unknown handle, so the kind has to be checked first to
    // tell that from a region that is empty.
    if (!context || !shape || GetObjectType(region) != OBJ_REGION)
        return false;
    Region area;
    // The rectangles are converted one by one and joined before painting, so that pixels where
    // they overlap are painted once.
    for (const QRect& r : RegionOf(region))
        area |= context->deviceRect(rectOf(r));
    if (const std::optional<Ink> ink = inkOf(*context, *shape))
        paintRegion(*context, area, *ink, RasterOperation(0xF0));
    return true;
}

bool InvertRect(HDC handle, const RECT* rect)
{
    const std::shared_ptr<Context> context = contextOf(handle);
    // The operation turns over what is there and needs no brush, so an empty Ink will do.
    if (context)
        paintRegion(*context, context->deviceRect(*rect), Ink(), RasterOperation(0x55));
    return context != nullptr;
}

bool DrawFocusRect(HDC handle, const RECT* rect)
{
    const std::shared_ptr<Context> context = contextOf(handle);
    if (!context)
        return false;
    const QRect r = context->deviceRect(*rect);
    Ink dots;
    dots.width = dots.height = 2;
    // A chequered pattern. Under the xor below, white cells turn a pixel's colour over and black
    // ones keep it, so a second call with the same rectangle restores the picture.
    dots.cells = {0xFFFFFFFF, 0xFF000000, 0xFF000000, 0xFFFFFFFF};
    // The dots go with the rectangle, so that it can be taken away after scrolling.
    const POINT before = std::exchange(context->brushOrigin, {r.left(), r.top()});
    paintRegion(*context, Region(r) - r.adjusted(1, 1, -1, -1), dots, RasterOperation(0x5A));
    // The origin belongs to the context, and later pattern brushes start from it, so it has to be
    // put back.
    context->brushOrigin = before;
    return true;
}

}

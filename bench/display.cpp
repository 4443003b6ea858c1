// A page of 500 shapes in a window of 1024 by 768 pixels, beside a QGraphicsView
// with the same shapes: drawing all of it, moving one, and finding the one at a point.

#include "bench/shownpage.h"

#include "base/authoring/creation.h"
#include "base/display/damage.h"
#include "base/display/geometry.h"
#include "base/display/hit.h"
#include "base/display/paint.h"
#include "base/display/pens.h"
#include "base/model/context.h"
#include "base/model/graphic.h"
#include "base/model/instance.h"
#include "base/model/loaded.h"
#include "base/tables/objectclass.h"
#include "pcode/property.h"

#include <benchmark/benchmark.h>

#include <QGraphicsItem>
#include <QGraphicsScene>
#include <QGraphicsView>

#include <random>

namespace {

constexpr int width = 1024, height = 768, shapeCount = 500;

struct Shape {
    ObjectClass kind;
    QRect box;
    int lineStyle;
    COLORREF stroke, fill;

    // Two opposite corners are enough for all kinds but the polygon, which gets four points:
    // bottom left, top middle, bottom right and the centre, so that it has a notch from below.
    // QRect counts its last pixel as inside: a box at 10 that is 20 wide has its right side at 29.
    QPolygon corners() const
    {
        if (kind != ObjectClass::IrregularPolygon)
            return {box.topLeft(), box.bottomRight()};
        return {box.bottomLeft(), {box.center().x(), box.top()}, box.bottomRight(), box.center()};
    }
};

std::vector<Shape> shapes()
{
    constexpr ObjectClass kinds[] = {ObjectClass::Rectangle, ObjectClass::Ellipse, ObjectClass::RoundedRectangle,
                                     ObjectClass::IrregularPolygon, ObjectClass::Line};
    // The generator keeps its default seed, so each call gives the same shapes in the same order.
    // Page and Scene depend on that, as they call this separately and are then compared.
    std::mt19937 random;
    const auto below = [&](int limit) { return int(random() % unsigned(limit)); };
    std::vector<Shape> all;
    for (int i = 0; i < shapeCount; i++) {
        // The braces fix the order in which the random numbers are drawn. A box starts at x 923 at
        // most and is at most 99 wide, so it ends at 1021, inside the window.
        const QRect box{below(width - 100), below(height - 100), 20 + below(80), 20 + below(80)};
        all.push_back({kinds[i % 5], box, PEN_THIN + below(3), COLORREF(below(1 << 24)), COLORREF(below(1 << 24))});
    }
    return all;
}

// The places that the moving shape goes to, and those that are asked about.
QPoint placeOf(int step) { return {step * 7 % (width - 100), step * 5 % (height - 100)}; }
// This is 251, and 251 % 5 is 1, so the moving shape is an ellipse, with shapes both before and
// after it in the list.
constexpr size_t moving = shapeCount / 2 + 1;

struct Page : ShownPage {
    Page() : ShownPage(width, height)
    {
        for (const Shape& shape : shapes())
            add(shape);
    }

    // An object is made first and then a reference to it on the current page. The references are
    // kept in the order of shapes(), so an index into objects means the same shape as that index
    // into Scene::items.
    void add(const Shape& shape)
    {
        OBJATTRS attributes;
        attributes.lineStyle = uint16_t(shape.lineStyle);
        attributes.strokeColor = shape.stroke;
        attributes.fillColor = shape.fill;
        std::vector<POINT> points;
        for (const QPoint corner : shape.corners())
            points.push_back({corner.x() * twips, corner.y() * twips});
        const uint32_t id =
            must(ask(CdbNewObject, instance, shape.kind, uint16_t(points.size()), points.data(), &attributes, 0));
        const Reference page(LayerNewRefVALUE(findThread(instance)->page));
        objects.push_back(must(ask(CdbCreateGraphicRef, *page, shape.kind, ObjectBy::Id, id)));
    }

    std::vector<VALUE> objects;
};

Page& page()
{
    // Made at the first call and never deleted, so no destructor of it runs while the process
    // ends. The benchmarks call this before their loops, which keeps the building out of the
    // timing.
    static Page& made = *new Page;
    return made;
}

// Drawn straight into a picture, so that neither side pays for the way to the screen.
struct Scene {
    Scene() : scene(0, 0, width, height), view(&scene), picture(width, height, QImage::Format_RGB32)
    {
        const auto colour = [](COLORREF c) { return QColor(GetRValue(c), GetGValue(c), GetBValue(c)); };
        for (const Shape& shape : shapes()) {
            const QPen pen(colour(shape.stroke), displayWidthOfPen(shape.lineStyle));
            const QBrush brush(colour(shape.fill));
            // The item's own box starts at the origin and setPos puts it in its place, so a later
            // move needs nothing but another setPos.
            const QRect box({}, shape.box.size());
            QPainterPath rounded;
            // The radius is a sixth of the shorter side: a box of 60 by 42 gets 7.
            rounded.addRoundedRect(box, std::min(box.width(), box.height()) / 6.0,
                                   std::min(box.width(), box.height()) / 6.0);
            switch (shape.kind) {
            case ObjectClass::Rectangle:
                items.push_back(scene.addRect(box, pen, brush));
                break;
            case ObjectClass::Ellipse:
                items.push_back(scene.addEllipse(box, pen, brush));
                break;
            case ObjectClass::RoundedRectangle:
                items.push_back(scene.addPath(rounded, pen, brush));
                break;
            case ObjectClass::Line:
                items.push_back(scene.addLine({box.topLeft(), box.bottomRight()}, pen));
                break;
            default:
                // The corners are in page coordinates, so they are taken back to the origin before
                // setPos moves the item out again.
                items.push_back(scene.addPolygon(shape.corners().translated(-shape.box.topLeft()), pen, brush));
            }
            items.back()->setPos(shape.box.topLeft());
        }
        // Without a frame and scroll bars the viewport fills all 1024 by 768 pixels, the size of
        // both the scene and the picture.
        view.setFrameStyle(QFrame::NoFrame);
        view.setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
        view.setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
        view.resize(width, height);
    }

    // The target offset says where the corner of the area lands. Passing the area's own corner
    // keeps its pixels at the same place in the picture as in the viewport.
    void paint(const QRegion& area) { view.viewport()->render(&picture, area.boundingRect().topLeft(), area); }

    QGraphicsScene scene;
    QGraphicsView view;
    QImage picture;
    std::vector<QGraphicsItem*> items;
};

void repaint(benchmark::State& state)
{
    const CDBID instance = page().instance;
    for (auto _ : state) {
        // The damage is made anew in each round, so that later rounds have as much to draw as the
        // first.
        DamageWholeLevel(findInstance(instance), Level::Background);
        must(ask(CdbSyncScreens, instance));
    }
}
BENCHMARK(repaint);

void repaintInQt(benchmark::State& state)
{
    Scene scene;
    for (auto _ : state)
        scene.paint(scene.picture.rect());
}
BENCHMARK(repaintInQt);

void repaintInQtSmooth(benchmark::State& state)
{
    Scene scene;
    scene.view.setRenderHint(QPainter::Antialiasing);
    for (auto _ : state)
        scene.paint(scene.picture.rect());
}
BENCHMARK(repaintInQtSmooth);

void moveOne(benchmark::State& state)
{
    // This is the page that repaint and hitTest use too, and the shape stays where the last step
    // left it.
    const Page& shown = page();
    int step = 0;
    for (auto _ : state) {
        const QPoint to = placeOf(step++) * twips;
        must(setProperty(shown.instance, shown.objects[moving], Property::Position, packPoint(to.x(), to.y())));
    }
}
BENCHMARK(moveOne);

void moveOneInQt(benchmark::State& state, bool smooth)
{
    Scene scene;
    scene.view.setRenderHint(QPainter::Antialiasing, smooth);
    QGraphicsItem& item = *scene.items[moving];
    int step = 0;
    for (auto _ : state) {
        // The old place has to be read before setPos, or the shape would remain in the picture
        // there. The rectangles are widened to whole pixels, and the region holds just the two of
        // them, not the space between.
        const QRegion before = item.sceneBoundingRect().toAlignedRect();
        item.setPos(placeOf(step++));
        scene.paint(before | item.sceneBoundingRect().toAlignedRect());
    }
}
BENCHMARK_CAPTURE(moveOneInQt, stepped, false);
BENCHMARK_CAPTURE(moveOneInQt, smooth, true);

void hitTest(benchmark::State& state)
{
    const CDBID instance = page().instance;
    const OP layer = findThread(instance)->page->record;
    int step = 0;
    for (auto _ : state) {
        // The places are counted in pixels, while the page works in twips. The steps start at zero
        // as in hitTestInQt, so both ask about the same places.
        const QPoint at = placeOf(step++) * twips;
        HITINFO hit;
        hit.point = {at.x(), at.y()};
        benchmark::DoNotOptimize(must(HitTestView(layer, instance, &hit)));
    }
}
BENCHMARK(hitTest);

void hitTestInQt(benchmark::State& state)
{
    Scene scene;
    int step = 0;
    for (auto _ : state)
        benchmark::DoNotOptimize(scene.scene.itemAt(placeOf(step++), {}));
}
BENCHMARK(hitTestInQt);

}

int main(int argc, char** argv) { return runBenchmarks(argc, argv); }

/*
 * Compares hit testing with what is painted. One case draws shapes in colours of their own and
 * asks for the object at every second pixel; the others set up a few boxes and check levels,
 * visibility, groups and the distance that still counts as a hit. The questions go through hitAt
 * in twips, while pictures are read in pixels.
 */
#include "tests/base/display/window.h"

#include "base/display/geometry.h"
#include "base/display/hit.h"
#include "base/model/requests.h"

namespace {

// The caller may fill in other fields first, since only the point is overwritten; that is how the
// group test asks for its second kind of answer.
HITINFO hitAt(const TestBook& book, POINT point, HITINFO hit = {})
{
    hit.point = point;
    must(HitTestView(book.enter().page, book.instance, &hit));
    return hit;
}

uint32_t idOf(const TestBook& book, const Reference& object) { return uint32_t(book.get(*object, Property::IdNumber)); }

}

TEST_CASE("a point hits the object that coloured it, and nothing far from all")
{
    constexpr SIZE size{320, 200};
    constexpr int tolerance = 3;
    TestBook book;
    std::map<COLORREF, uint32_t> idOfColour;
    for (size_t i = 0; i < std::size(shapeClasses); i++) {
        OBJATTRS attributes = TestBook::plainAttributes();
        // At 20 steps of red apart, the colours stay distinct for up to 13 shapes; past 255 they
        // would wrap round.
        attributes.strokeColor = attributes.fillColor = RGB(20 * int(i), 0, 0);
        attributes.lineStyle = PEN_THIN + 1;
        attributes.lineEnds[1] = MAKEWORD(LINEEND_SOLID_HEAD, 40);
        const int left = 150 + int(i % 5) * 800, top = 150 + int(i / 5) * 1200;
        const Reference shape = newShape(book, shapeClasses[i], {left, top, left + 1000, top + 1000}, attributes);
        setBounds(book, *shape, {left, top, left + 1100, top + 1400});
        // The picture has red in the third byte and full alpha on top, unlike a COLORREF, whose
        // red is lowest.
        idOfColour[0xFF000000 | uint32_t(20 * i) << 16] = idOf(book, shape);
    }
    const TestPicture picture = PageWindow(book, size, ImageModel::TwoImages).pixels();

    std::map<uint32_t, int> hitsOfId;
    std::string wrong;
    for (int y = tolerance; y < size.cy - tolerance; y++) {
        for (int x = tolerance + y % 2; x < size.cx - tolerance; x += 2) {
            const HITINFO hit = hitAt(book, {x * twipsPerPixel, y * twipsPerPixel});
            // An edge may go either way: to whatever lies within the tolerance. Beside one, anything may be hit.
            const bool blank = !idOfColour.contains(picture.at(x, y));
            bool fits = false;
            for (int dy = -tolerance; dy <= tolerance; dy++) {
                for (int dx = -tolerance; dx <= tolerance; dx++) {
                    const auto id = idOfColour.find(picture.at(x + dx, y + dy));
                    // An unpainted neighbour excuses a miss, a painted one excuses a hit on its
                    // own object.
                    fits |= id == idOfColour.end() ? !hit.found : blank || (hit.found && hit.objectId == id->second);
                }
            }
            if (!fits && wrong.size() < 200)
                wrong += " " + std::to_string(x) + "," + std::to_string(y);
            hitsOfId[hit.foundId]++;
        }
    }
    CHECK(wrong == "");
    for (const auto& [colour, id] : idOfColour) {
        CAPTURE(id);
        // Guards against an object that is missed entirely while blank neighbours excuse it.
        CHECK(hitsOfId[id] > 80);
    }
}

TEST_CASE("two pixels beside a rectangle still hit it, three don't")
{
    TestBook book;
    (void)newBox(book, {300, 300, 900, 900}, 0);
    // The box ends at 900: 930 is two pixels of 15 twips beyond, 945 is three.
    CHECK(hitAt(book, {930, 600}).found);
    CHECK(!hitAt(book, {945, 600}).found);
}

TEST_CASE("hits go by level, and pass through what doesn't show")
{
    constexpr RECT place{300, 300, 900, 900};
    constexpr POINT inside{600, 600};
    TestBook book;
    must(ask(CdbViewBkgnd, book.instance));
    const Reference ground = newBox(book, place, 0), direct = newBox(book, place, 0);
    book.set(*direct, Property::DrawDirect, 1);
    book.show(0);
    const Reference lower = newBox(book, place, 0), upper = newBox(book, place, 0);

    // From the top down: each round hides the object just hit, so the next round must reach the
    // one below. The object drawn directly belongs to the background but lies over the page's.
    for (const Reference* next : {&direct, &upper, &lower, &ground}) {
        const HITINFO hit = hitAt(book, inside);
        const bool onPage = next == &upper || next == &lower;
        CHECK(hit.objectId == idOf(book, *next));
        CHECK(hit.layerClass == (onPage ? ObjectClass::Page : ObjectClass::Background));
        CHECK(hit.selected == (next == &upper));
        CHECK(hit.bounds == place);
        book.set(**next, next == &lower ? Property::ReaderVisible : Property::Visible, 0);
    }
    CHECK(!hitAt(book, inside).found);
}

TEST_CASE("a member is hit with its outermost group, or in its name")
{
    TestBook book;
    const auto group = [&](const Reference& a, const Reference& b) {
        const uint32_t ids[] = {idOf(book, a), idOf(book, b)};
        const IdList list{ids};
        book.send(*book.shownPage(), StoreMessage::GroupByIds, 2, &list);
        return must(askReference(CdbParentVALUE, *a));
    };
    const Reference member = newBox(book, {300, 300, 600, 600}, 0);
    const Reference outer =
        group(group(member, newBox(book, {900, 300, 1200, 600}, 0)), newBox(book, {0, 900, 300, 1200}, 0));

    const HITINFO plain = hitAt(book, {450, 450});
    CHECK(plain.objectId == idOf(book, member));
    // In a plain test innerId carries the outermost group; with detailsFilled set beforehand,
    // objectId does.
    CHECK(plain.innerId == idOf(book, outer));
    HITINFO forGroups;
    forGroups.detailsFilled = true;
    CHECK(hitAt(book, {450, 450}, forGroups).objectId == idOf(book, outer));
    // The point lies in the gap between two boxes of the group, and a group's bounds alone aren't
    // hit.
    CHECK(!hitAt(book, {750, 450}).found);
    book.set(*outer, Property::Visible, 0);
    CHECK(!hitAt(book, {450, 450}).found);
}

/*
 * Checks that windows on a book show the right pixels after changes, for each image model. The
 * main test lets a Workshop make random changes while some of its windows drop their paint
 * requests, then syncs them and compares each with a reference window that is painted afresh at
 * the same place, scroll and zoom. The other tests pin down single cases with known pixels: how
 * much is repainted, held painting, hidden objects, page sizes and printing. Positions are set in
 * page units, 15 to a pixel, but read in pixels.
 */
#include "tests/base/display/window.h"

#include "base/display/geometry.h"
#include "base/model/properties.h"
#include "base/model/requests.h"
#include "base/model/selection.h"
#include "base/model/shapes.h"
#include "common/guards.h"
#include "tests/base/pictures.h"
#include "tools/longloops.h"

#include <random>

namespace {

constexpr COLORREF white = RGB(255, 255, 255), green = RGB(0, 128, 0);
// Smaller than the Workshop's page of 240 by 180 pixels, so that part of the page lies outside the
// window.
constexpr SIZE windowSize{200, 150};

struct Place {
    int page = 0;
    bool backgroundAlone = false;
};

// The page comes first because the request for the background names none.
void go(CDBID instance, Place place)
{
    must(ask(CdbViewPage, instance, PageBy::Index, place.page));
    if (place.backgroundAlone)
        must(ask(CdbViewBkgnd, instance));
}

// Three windows on a book whose first two pages share a background, and somebody who changes all of it.
class Workshop {
public:
    Workshop(unsigned seed, ImageModel model, Images images) : random_(seed)
    {
        book_.set(*book_.book(), Property::Size, 240 * twipsPerPixel, 180 * twipsPerPixel);
        (void)book_.addPage();
        (void)book_.addPage(true);
        for (Viewer& viewer : viewers_)
            viewer.window.emplace(book_, windowSize, model, images);
        reference_.emplace(book_, windowSize, ImageModel::NoImage);
        // The reference drops its paint requests while the book changes. Only drawnFromNothing()
        // lets it paint.
        reference_->locked = true;
        // The other two windows start on page 0, as their Place says by default. From here on
        // place has to follow each move of a window, or the reference would draw the wrong page.
        go(viewers_[2].window->instance, viewers_[2].place = {1});
        viewers_[1].window->scroll = {27, 13};
        viewers_[1].window->uncover();
        viewers_[2].window->zoom = 2;
        viewers_[2].window->uncover();
    }

    // Some changes, of which a window may hear nothing until the end.
    void step()
    {
        // A locked window drops its requests for good, they aren't queued. What it missed has to
        // come back through the sync at the end of the step.
        for (Viewer& viewer : viewers_)
            viewer.window->locked = oneIn(4);
        for (int changes = pick(1, 3); changes > 0; changes--)
            change();
        for (Viewer& viewer : viewers_) {
            // Unlocked before the corner is uncovered, so that this paints while the window may
            // still be owed other damage.
            viewer.window->locked = false;
            const RECT corner{0, 0, pick(1, 100), pick(1, 100)};
            if (oneIn(6))
                viewer.window->uncover(&corner);
        }
        for (Viewer& viewer : viewers_)
            viewer.window->sync();
    }

    // Of the first window that differs from a picture drawn from nothing.
    std::string difference()
    {
        // A window's index is its distance from the start of the array, and a pixel's index splits
        // into column and row: 450 in a picture 200 wide is reported as 50,2.
        for (const Viewer& viewer : viewers_) {
            const TestPicture shown = viewer.window->onScreen(), wanted = drawnFromNothing(viewer);
            const auto at = std::ranges::mismatch(shown.pixels, wanted.pixels).in1 - shown.pixels.begin();
            // Without a mismatch the index equals the number of pixels.
            if (size_t(at) < shown.pixels.size())
                return "window " + std::to_string(&viewer - viewers_) + " at " + std::to_string(at % shown.width) + ","
                    + std::to_string(at / shown.width) + " after" + std::exchange(log_, "");
        }
        // Emptied after each step that matches, so a report lists only the changes of the step
        // that went wrong.
        log_.clear();
        return "";
    }

private:
    // The window is optional because a PageWindow has no default constructor and can't be copied;
    // it is built in place.
    struct Viewer {
        std::optional<PageWindow> window;
        Place place;
    };
    // The place is kept because removing and grouping work on the layer that the book's instance
    // shows.
    struct Thing {
        Reference object;
        Place place;
    };

    // Both ends are included. All chance comes through here from the one seeded generator, which
    // is what makes a run repeatable.
    int pick(int low, int high) { return std::uniform_int_distribution(low, high)(random_); }
    bool oneIn(int n) { return pick(1, n) == 1; }
    COLORREF colour() { return COLORREF(pick(0, 0xFFFFFF)); }
    int pattern() { return oneIn(2) ? pick(1, PATTERN_LAST_STOCK) : pick(PATTERN_NONE, PATTERN_SOLID_STROKE); }
    LineEnd lineEnd()
    {
        return {uint8_t(oneIn(2) ? 0 : pick(LINEEND_FILLED_HEAD, LINEEND_SOLID_TAIL)), uint8_t(pick(5, 30))};
    }
    // Page 2, which has a background of its own, comes up one time in five, and the other two
    // share the rest. One time in four it is the background alone.
    Place place() { return {oneIn(5) ? 2 : pick(0, 1), oneIn(4)}; }
    // The page measures 3600 by 2700 units, so shapes can stick out at the left and top, and with
    // the sides from box() also at the right and bottom.
    POINT point() { return {pick(-400, 3200), pick(-400, 2400)}; }
    RECT box()
    {
        const auto [x, y] = point();
        // Some are smaller than their pen and their arrowheads.
        const auto side = [&] { return oneIn(6) ? pick(0, 60) : pick(20, 1300); };
        return {x, y, x + side(), y + side()};
    }

    // Call it only after the windows are synced. It changes nothing of the viewer, only moves the
    // reference to where the viewer is.
    TestPicture drawnFromNothing(const Viewer& viewer)
    {
        go(reference_->instance, viewer.place);
        reference_->scroll = viewer.window->scroll;
        reference_->zoom = viewer.window->zoom;
        // Has to come before the reference paints, or the picture could rest on lists kept from
        // earlier drawing.
        ViewsInvalidateLists();
        // Lasts until the return, so the picture is taken while unlocked and the reference is
        // locked again afterwards.
        const Replaced unlocked(reference_->locked, false);
        reference_->uncover();
        return reference_->onScreen();
    }

    void addShape()
    {
        const Place where = place();
        // New objects land on the layer that the book's own instance shows, which has nothing to
        // do with where the windows are.
        go(book_.instance, where);
        if (oneIn(5)) {
            things_.push_back({oneIn(2) ? newPicture(book_) : newPaintObject(book_, 8, pick(9, 70)), where});
            // Pictures and paint objects are made without a box, so they are moved to a random
            // position afterwards.
            return changeThing(0, *things_.back().object);
        }
        OBJATTRS attributes = TestBook::plainAttributes();
        attributes.pattern = uint16_t(pattern());
        attributes.lineStyle = uint16_t(pick(PEN_NONE, PEN_WIDEST));
        attributes.strokeColor = colour();
        attributes.fillColor = colour();
        attributes.transparent = oneIn(4);
        attributes.drawDirect = oneIn(4);
        attributes.borderValue = uint16_t(pick(0, 5));
        // Record fields are drawn only while the background is shown alone.
        const ObjectClass field = where.backgroundAlone && oneIn(2) ? ObjectClass::RecordField : ObjectClass::Field;
        // Each chance is taken only when the one before it failed. Of the objects that get here
        // about 1 in 12 is a button, 1 in 13 a stage, 1 in 6 a field, and the other two thirds
        // come from shapeClasses.
        const ObjectClass shape = oneIn(12) ? ObjectClass::Button
            : oneIn(12)                     ? ObjectClass::Stage
            : oneIn(5)                      ? field
                                            : shapeClasses[pick(0, std::size(shapeClasses) - 1)];
        things_.push_back({newShape(book_, shape, box(), attributes), where});
        if (shape == field)
            book_.set(*things_.back().object, Property::Text, "Words that fill a field, and then some more");
    }

    void removeThing(size_t index)
    {
        go(book_.instance, things_[index].place);
        // The object may not stay selected while it is removed.
        must(ask(CdbSendSelect, book_.instance, SelectCommand::SelectNone, 0, 0));
        const OP object = CdbObjectOfVALUE(*things_[index].object);
        const uint16_t offset = nearOffsetOf(object);
        book_.send(*Reference(LayerNewRefVALUE(book_.thread().layer())), StoreMessage::RemoveObject, offset);
        // The entry goes last, since its reference is what finds the object up to here.
        things_.erase(things_.begin() + ptrdiff_t(index));
    }

    // With the one before it, when they lie on the same layer.
    void groupThings(size_t index)
    {
        // The first entry has none before it. Things made one after the other often lie on
        // different layers, and then nothing happens.
        if (index == 0 || !CdbSameVALUEP(*things_[index - 1].object, *things_[index].object, Same::Parent))
            return;
        go(book_.instance, things_[index].place);
        const uint32_t ids[] = {uint32_t(book_.get(*things_[index - 1].object, Property::IdNumber)),
                                uint32_t(book_.get(*things_[index].object, Property::IdNumber))};
        const IdList list{ids};
        book_.send(*Reference(LayerNewRefVALUE(book_.thread().layer())), StoreMessage::GroupByIds, 2, &list);
        // The earlier entry now stands for the group, found as the new parent of the later member.
        // So this has to come before the later entry is erased; the members themselves are no
        // longer in the list.
        things_[index - 1].object = must(askReference(CdbParentVALUE, *things_[index].object));
        things_.erase(things_.begin() + ptrdiff_t(index));
    }

    // Any that its class has and a single number sets.
    void changeAny(VALUE object)
    {
        const std::vector<PropertyListEntry> all = standardPropertiesOf(classOfReference(object));
        const StdPropDesc& property = *StdPropByNumber(all[size_t(pick(0, int(all.size()) - 1))].standard);
        const std::span<const StdPropEnum> choices = property.choices;
        const bool isColour = property.type == PropertyType::Color || property.type == PropertyType::RgbColor;
        // Too many would hide, and the last takes a film.
        constexpr Property others[] = {Property::Visible, Property::ReaderVisible, Property::OverlayOpen};
        // Visible and ReaderVisible have kinds of their own in changeThing(), which hide only one
        // time in three.
        if (!(property.flags & PROP_SETTABLE) || std::ranges::count(others, property.number))
            return;
        // A colour gets any RGB value, a property with choices one of them, and a plain number 0
        // to 60. Other types are left alone.
        if (isColour || property.type == PropertyType::Number || !choices.empty())
            (void)setProperty(book_.instance, object, property.number,
                              isColour              ? ARG(colour())
                                  : choices.empty() ? pick(0, 60)
                                                    : choices[size_t(pick(0, int(choices.size()) - 1))].value);
    }

    // What a class doesn't have is refused, and that is all right.
    void changeThing(int kind, VALUE object)
    {
        // The status is dropped on purpose, because the object can be of any class on the list,
        // groups included.
        const auto set = [&](Property property, Argument first, Argument second = {}) {
            (void)setProperty(book_.instance, object, property, first, second);
        };
        const POINT to = point();
        const RECT bounds = box();
        const LineEnd start = lineEnd(), end = lineEnd();
        switch (kind) {
        case 0:
            return set(Property::Position, packPoint(to.x, to.y));
        case 1:
            return set(Property::Bounds, packPoint(bounds.left, bounds.top), packPoint(bounds.right, bounds.bottom));
        case 2:
            set(Property::UseChromakey, oneIn(2));
            set(Property::BorderWidth, pick(0, 120));
            // One time in three the fill is the key colour itself, so that chromakey, switched on
            // half the time just above, has something to act on.
            return set(Property::FillColor, oneIn(3) ? testKey : colour());
        case 3:
            return set(Property::BorderStyle, pick(0, 25));
        case 4:
            return set(Property::Pattern, pattern());
        case 5:
            return set(oneIn(2) ? Property::Text : Property::Caption, oneIn(2) ? "Other words" : "");
        case 6:
            return set(Property::Visible, !oneIn(3));
        case 7:
            return set(Property::LineEnds, &start, &end);
        case 8:
            return set(Property::Vertex, packPoint(to.x, to.y), pick(0, 1));
        case 9:
            return set(Property::ReaderVisible, !oneIn(3));
        case 10:
            (void)sendMessage(book_.instance, object, StoreMessage::Transform, pick(0, 6));
            return;
        // Kinds 11 to 14 all come here, so about a quarter of the changes to a thing are to any
        // property of its class.
        default:
            changeAny(object);
        }
    }

    void change()
    {
        // Below 12 things each change adds one. From then on, of 22 kinds 15 change a thing, 2
        // add, 1 removes, 1 groups, 1 changes the background and 2 send a window elsewhere.
        const int kind = things_.size() < 12 ? 15 : pick(0, 21);
        // With an empty list this is 0 and goes unused, as kind 15 only adds.
        const auto index = size_t(pick(0, std::max(0, int(things_.size()) - 1)));
        log_ += " " + std::to_string(kind);
        if (kind < 15) {
            // The log reads like " 3/12": kind 3, done to an object of class 12. It has to be
            // written first, as the change could fail.
            log_ += "/" + std::to_string(int(classOfReference(*things_[index].object)));
            changeThing(kind, *things_[index].object);
        } else if (kind < 17) {
            addShape();
        } else if (kind == 17) {
            removeThing(index);
        } else if (kind == 18) {
            groupThings(index);
        } else if (kind == 19) {
            book_.set(*book_.background(), Property::FillColor, colour());
            book_.set(*book_.background(), Property::Pattern, pattern());
        } else {
            Viewer& viewer = viewers_[pick(0, 2)];
            go(viewer.window->instance, viewer.place = place());
        }
    }

    std::mt19937 random_;
    // Stands before the windows and references, so that it is destroyed after them.
    TestBook book_;
    Viewer viewers_[3];
    std::optional<PageWindow> reference_;
    std::vector<Thing> things_;
    std::string log_;
};

}

TEST_CASE("after any change, each window shows what would be drawn from nothing")
{
    const int steps = stepsOr(100);
    unsigned seed = 0;
    for (const ImageModel model : {ImageModel::TwoImages, ImageModel::OneImage, ImageModel::NoImage}) {
        for (const Images images : {Images::Own, Images::Shared}) {
            CAPTURE(seed);
            // The seed rises only after its use, so the captured one belongs to this run. The six
            // combinations get seeds 0 to 5.
            Workshop workshop(seed++, model, images);
            for (int step = 0; step < steps; step++) {
                CAPTURE(step);
                workshop.step();
                // Stops at the first difference, since later steps would only repeat it.
                REQUIRE(workshop.difference() == "");
            }
        }
    }
}

TEST_CASE("a change asks for no more than its own pixels, and no change for none")
{
    TestBook book;
    const Reference box = newBox(book, {300, 300, 600, 600}, green);
    PageWindow window(book, windowSize, ImageModel::TwoImages);
    window.sync();
    // Forgets the requests of the first painting. The sync that follows finds no change and must
    // add none.
    window.requested.clear();
    window.sync();
    book.set(*box, Property::Position, packPoint(450, 300));
    // The box moves from pixels 20 to 40 across to 30 to 50. One request covers both places, with
    // one pixel more at the right and bottom.
    CHECK(window.requested == std::vector<RECT>{{20, 20, 51, 41}});
}

TEST_CASE("while painting is held, damage waits")
{
    TestBook book;
    const PageWindow window(book, windowSize, ImageModel::TwoImages);
    CHECK(must(ask(CdbDisplayState, window.instance, DISPLAY_SET | DISPLAY_PAINTING_HELD, 0)) == DISPLAY_PAINTING_HELD);
    (void)newBox(book, {300, 300, 600, 600}, green);
    window.uncover();
    // The box covers pixels 20 to 40, so this point is inside it and still shows the page.
    CHECK(window.at(30, 30) == white);
    CHECK(must(ask(CdbDisplayState, window.instance, DISPLAY_CLEAR | DISPLAY_PAINTING_HELD, 0)) == 0);
    window.sync();
    CHECK(window.at(30, 30) == green);
}

TEST_CASE("what is hidden from readers shows only in the window of an author, though they share their images")
{
    TestBook book;
    book.set(*newBox(book, {300, 300, 600, 600}, green), Property::ReaderVisible, 0);
    const PageWindow reader(book, windowSize, ImageModel::TwoImages, Images::Shared);
    const PageWindow author(book, windowSize, ImageModel::TwoImages, Images::Shared);
    must(ask(CdbDisplayState, author.instance, DISPLAY_SET | DISPLAY_AUTHOR_MODE, 0));
    // The author's window draws first. If the shared images simply kept the hidden box, the
    // reader's repaint would then show it.
    author.sync();
    reader.uncover();
    CHECK(author.at(30, 30) == green);
    CHECK(reader.at(30, 30) == white);
}

TEST_CASE("a background alone has the scroll bars of its record fields, though its image was drawn for a page")
{
    TestBook book;
    // The field has to be made on the background, and the book is sent back to the page before the
    // window opens.
    go(book.instance, {0, true});
    constexpr int scrolling = 2;
    book.set(*book.newObject(ObjectClass::RecordField, {300, 300, 1500, 1500}), Property::BorderStyle, scrolling);
    go(book.instance, {});
    const PageWindow window(book, windowSize, ImageModel::TwoImages);
    go(window.instance, {0, true});
    // Taken before anything forces a fresh drawing, so it shows what the window made of the image
    // drawn for the page.
    const TestPicture shown = window.pixels();
    IMDraw();
    window.uncover();
    CHECK(shown.pixels == window.pixels().pixels);
}

TEST_CASE("a page that has grown is drawn to its new edges, and the client is told")
{
    TestBook book;
    book.set(*book.book(), Property::Size, 1500, 1500);
    (void)newBox(book, {2000, 300, 2600, 600}, green);
    const PageWindow window(book, windowSize, ImageModel::TwoImages);
    SIZE told;
    book.client = [&](Notice notice, ARG width, ARG height) {
        if (notice == Notice::PageSizeChanged)
            told = {LONG(width), LONG(height)};
        return 1;
    };
    book.set(*book.book(), Property::Size, 3000, 2400);
    CHECK(told == SIZE{3000, 2400});
    // Pixel (150, 30) is (2250, 450) in page units, inside the box and outside the old page.
    CHECK(window.at(150, 30) == green);
}

TEST_CASE("a page that claims to be larger than any has images no larger than those of the largest")
{
    TestBook book;
    book.set(*book.book(), Property::Size, -1, 300);
    // The lists are looked at after the book is opened again with this width. They stop it at
    // 32767 and leave the height of 300 alone.
    book.reopen();
    CHECK(findInstance(book.instance)->view->lists->sizeTwips == SIZE{INT16_MAX, 300});
}

TEST_CASE("a printer gets all levels in their order, and the window what it was owed")
{
    TestBook book;
    PageWindow window(book, windowSize, ImageModel::TwoImages);
    // The window misses both boxes, so it is owed damage when printing starts.
    window.locked = true;
    book.set(*newBox(book, {300, 300, 900, 900}, RGB(255, 0, 0)), Property::DrawDirect, 1);
    (void)newBox(book, {600, 600, 1200, 1200}, green);

    const HDC paper = CreateCompatibleDC(0);
    const HBITMAP sheet = CreateBitmap(100, 100, 1, 32, nullptr);
    SelectObject(paper, sheet);
    // Printing also arrives as a paint notice, which a locked window would drop.
    window.locked = false;
    const RECT page{0, 0, TestBook::pageWidth, TestBook::pageHeight};
    must(ask(CdbPaintClient, window.instance, &page, paper, PRINT_ON, 0));
    CHECK(GetPixel(paper, 5, 5) == white);
    // The boxes cover pixels 20 to 60 and 40 to 80 and overlap here. The older red one wins
    // because it is drawn direct, on a level above the green one.
    CHECK(GetPixel(paper, 50, 50) == GammaGreyColor(RGB(255, 0, 0)));
    CHECK(GetPixel(paper, 70, 70) == GammaGreyColor(green));
    // The bitmap is still selected into this context and can't be deleted before it.
    DeleteDC(paper);
    DeleteObject(sheet);

    // Printing covered the same area but mustn't count as painting the window.
    window.sync();
    CHECK(window.at(70, 70) == green);
}

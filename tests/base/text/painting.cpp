// What fields look like, and that a window which repaints only its damage shows just that.

#include "tests/base/text/fieldbook.h"

#include "base/display/fontcache.h"
#include "base/model/undo.h"
#include "base/text/inner/painting.h"
#include "tests/base/sheet.h"
#include "tools/longloops.h"

#include <random>

namespace {

// Copies a picture pixel by pixel into a QImage, the form that looksLike, Sheet and QPainter take
// here. The high byte is set to FF because Format_RGB32 expects opaque pixels.
QImage imageOf(const TestPicture& picture)
{
    QImage image(picture.width, picture.height, QImage::Format_RGB32);
    for (int y = 0; y < picture.height; y++)
        for (int x = 0; x < picture.width; x++)
            image.setPixel(x, y, 0xFF000000 | picture.at(x, y));
    return image;
}

// Somebody who types into a field, points at it and changes it, while a second window looks on.
class Typist {
public:
    // One seed decides the text, the sizes, the scrolling and all later steps, so a failing seed
    // can be run again in the same build. The settings made before window_ exists go through the
    // instance of book_, see set().
    Typist(unsigned seed, ImageModel model, ObjectClass kind) : random_(seed), book_(words(150), 6, kind)
    {
        // At 15 units to a pixel, 3600 by 2700 is a page of 240 by 180 pixels, the size of the
        // windows. The field's own size is rarely a multiple of 15, so its edges often fall
        // between pixels.
        book_.set(*book_.book(), Property::Size, 3600, 2700);
        set(Property::Size, 2400 + pick(0, 30), 1500 + pick(0, 230));
        set(Property::BorderStyle, int(BORDER_SCROLLING));
        // A second object besides the field. change() moves it about, so that it comes to overlap
        // the field and uncovers it again.
        box_ = newBox(book_, {3000, 100, 3400, 500}, RGB(255, 255, 0));
        window_.emplace(book_, SIZE{240, 180}, model);
        // Half of the windows start scrolled in each direction, so page and window coordinates
        // don't simply coincide.
        window_->scroll = {pick(0, 1) * 7, pick(0, 1) * 33};
        window_->uncover();
        // The test runs two turns for each kind, with seeds counted from 0, so the second turn has
        // the odd seed and gets the onlooker. It must follow edits that were made through the
        // other window.
        if (seed % 2)
            onlooker_.emplace(book_, SIZE{240, 180}, model, Images::Shared);
        must(ask(CdbDisplayState, window_->instance, DISPLAY_SET | DISPLAY_HOTWORDS_SHOWN, 0));
    }

    // Makes one or two changes and only then lets the window catch up, so that the damage of two
    // changes can also meet in one repaint.
    void step()
    {
        // One step in four keeps the window locked during the changes. It has to be unlocked again
        // before sync(), or difference() would compare a window that couldn't catch up.
        window_->locked = pick(0, 3) == 0;
        // pick(0, 9) is 0 once in ten times, so nine of ten changes are a user's actions and one
        // is a new property.
        for (int changes = pick(1, 2); changes > 0; changes--)
            pick(0, 9) ? act() : change();
        window_->locked = false;
        window_->sync();
    }

    // Compares what the repaints of damage have left in each window with a complete repaint of the
    // same window. Answers an empty string when they agree, otherwise the actions that led to the
    // difference, with both pictures handed to looksLike.
    std::string difference()
    {
        must(enterContext(window_->instance));
        for (const std::optional<PageWindow>* window : {&window_, &onlooker_}) {
            if (!*window)
                continue;
            // Has to be read before everything is marked as damaged, because uncover() paints over
            // these pixels.
            const TestPicture shown = (*window)->pixels();
            must(ask(CdbDisplayState, (*window)->instance, DISPLAY_SET | DISPLAY_DAMAGE_ALL, 0));
            (*window)->uncover();
            if (const TestPicture whole = (*window)->pixels(); shown.pixels != whole.pixels) {
                looksLike(imageOf(shown), "shown");
                looksLike(imageOf(whole), "whole");
                return "pixels after" + log_;
            }
        }
        // The comma expression empties the log and answers "". The next failure thus lists only
        // the actions since the last comparison that agreed.
        return std::exchange(log_, ""), "";
    }

    // Those that the edits have left, and those of a whole layout.
    std::pair<std::string, std::string> lines()
    {
        must(enterContext(window_->instance));
        CurrentText text(book_.record(), WithLayout::Yes);
        // Must be described before layoutLines(), which replaces the lines that the edits have
        // left by newly computed ones.
        const std::string left = describeLines(text);
        REQUIRE(text.layoutLines() == Status::Ok);
        return {left, describeLines(text)};
    }

private:
    // Both ends are included: pick(0, 3) == 0 is true once in four times.
    int pick(int low, int high) { return std::uniform_int_distribution(low, high)(random_); }
    // Needs at least one item. An item that is listed twice comes twice as often, as 0u does among
    // the keys of a mouse press.
    template<class T> T oneOf(std::initializer_list<T> all) { return all.begin()[pick(0, int(all.size()) - 1)]; }
    // One point in three has x = 2600. That is 200 more than the field's least width, as the
    // scroll bar in pointing.cpp is pressed at 3200 when the width is 3000.
    ARG point() { return packPoint(pick(0, 2) ? pick(200, 2800) : 2600, pick(100, 2200)); }

    // Mixes what makes line breaking hard: blanks, a hyphen, a tab, both kinds of line end,
    // letters beyond ASCII and a word with no place to break. A count of 0 gives an empty text,
    // which change() can ask for.
    std::string words(int count)
    {
        std::string all;
        while (count-- > 0)
            all +=
                oneOf({"a ", "fjord ", "well-", "\xC5ngstr\xF6m ", "1.5\t", "\r\n", "\n", "unbreakablewordsgoonandon"});
        return all;
    }

    // Changes a property of the field and logs its number. The result is dropped on purpose:
    // random values may be refused, and the field must be shown correctly then too.
    void set(Property property, Argument first, Argument second = {})
    {
        log_ += " set " + std::to_string(int(property));
        (void)setProperty(window_ ? window_->instance : book_.instance, *book_.field, property, first, second);
    }
    // Sends one input to the field that has the focus in window_, and logs it as
    // command(first,keys). An input that is refused is no failure here.
    void send(FocusCommand command, ARG first, ARG keys = 0)
    {
        log_ += Format(" %d(%d,%d)", command, first, keys);
        (void)ask(CdbSendFocus, window_->instance, command, first, keys);
    }

    // One action of a user. Nineteen times in twenty the field is first given focus level 2,
    // otherwise 0 or 1, so input also arrives while the field isn't fully in focus.
    void act()
    {
        using enum FocusCommand;
        (void)book_.tryFocus(window_->instance, FocusLevel(pick(0, 19) ? 2 : pick(0, 1)));
        // The size is 10 to 24 pixels, as a negative number of units. Styles end at 0x5F because
        // bits 5 and 6 are subscript and superscript: up to 0x5F they are never both set, from
        // 0x60 on they would be.
        const FDESC font{
            .faceName = "Times New Roman", .size = int16_t(-15 * pick(10, 24)), .style = uint8_t(pick(0, 0x5F))};
        // Cases 10 and 11 fall to the default, so scrolling is as frequent as typing a character.
        // Mouse events come in any order, also a move or a release without a press.
        switch (pick(0, 11)) {
        case 0:
        case 1:
            return send(Character, oneOf({'f', 'W', ' ', '-', '\t', '\r'}));
        case 2:
        case 3:
            return send(KeyDown, oneOf({8, 46, 33, 34, 35, 36, 37, 38, 39, 40}), oneOf({0u, MK_SHIFT, MK_CONTROL}));
        case 4:
            return send(pick(0, 3) ? MouseDown : DoubleClick, point(), oneOf({0u, 0u, MK_SHIFT}));
        case 5:
            return send(MouseMove, point());
        case 6:
            // The edge is made up here, where a real drag would pass on what MouseMove has
            // answered.
            return send(MouseTick, pick(0, 2));
        case 7:
            return send(MouseUp, point());
        case 8:
            log_ += " format";
            return (void)ask(CdbSetFocusProp, window_->instance, Property::SelectionFormat, toArg(&font), 0);
        case 9:
            log_ += " undo";
            return (void)ask(CdbSendUndo, window_->instance, UndoCommand::Undo);
        default:
            // Scrolls by up to three lines either way. The lower bound matters: a negative value
            // doesn't mean the top but the last line, as the scroll bar test in pointing.cpp
            // shows.
            return set(Property::Scroll, std::max(book_.topLine() + pick(-3, 3), 0));
        }
    }

    // Changes a property that affects layout or painting. Three of the ten cases fall to the
    // default and set one of the flags, which is switched on once in three times.
    void change()
    {
        const Property flag = oneOf({Property::Transparent, Property::DrawDirect, Property::DrawTextDirect,
                                     Property::Baselines, Property::UseWindowsColors});
        switch (pick(0, 9)) {
        case 0:
            // Half of these changes go back to 1902, so that the field doesn't stay a single line
            // or a list for long.
            return set(Property::FieldType, pick(0, 1) ? 1902 : pick(1903, 1906));
        case 1:
            return set(Property::TextAlignment, pick(0, 3));
        case 2:
            return set(Property::BorderStyle, pick(0, 1) ? 2 : pick(0, 5));
        case 3:
            // The low word is the first character and the high word the length. The range may
            // reach beyond the text.
            return set(Property::MakeHotword, MAKELONG(pick(0, 200), pick(1, 30)));
        case 4:
            log_ += " box";
            // Goes to the book directly, since set() changes only the field, and therefore writes
            // its own log entry.
            return (void)book_.set(*box_, Property::Position, packPoint(pick(2000, 3300), pick(0, 2400)));
        case 5:
            return set(Property::Text, words(pick(0, 150)).c_str());
        case 6:
            return set(Property::FillColor, pick(0, 0xFFFFFF));
        default:
            return set(flag, pick(0, 2) == 0);
        }
    }

    // Must stay in front of book_: members are initialized in the order of declaration, and the
    // text for book_ is already drawn from random_.
    std::mt19937 random_;
    FieldBook book_;
    Reference box_;
    // Declared after book_, so that the windows are destroyed before the book they show.
    std::optional<PageWindow> window_, onlooker_;
    std::string log_;
};

}

// Three image models, two kinds of field and two turns make twelve typists with the seeds 0 to 11.
// Each one is compared after every step, so a failure points to the one or two actions before it.
TEST_CASE("after any typing, pointing and scrolling, a window shows what a whole paint would")
{
    const int steps = stepsOr(50);
    unsigned seed = 0;
    for (const ImageModel model : {ImageModel::TwoImages, ImageModel::OneImage, ImageModel::NoImage})
        for (const ObjectClass kind : {ObjectClass::Field, ObjectClass::RecordField})
            for (int turn = 0; turn < 2; turn++) {
                CAPTURE(seed);
                Typist typist(seed++, model, kind);
                for (int step = 0; step < steps; step++) {
                    CAPTURE(step);
                    typist.step();
                    REQUIRE(typist.difference() == "");
                    // Not every time: a whole layout also makes the next paint a whole one.
                    if (step % 4 != 0)
                        continue;
                    // Reached at steps 0, 4, 8 and so on, 13 times in 50 steps. It shows that
                    // laying out only what an edit touches ends in the same lines as laying out
                    // everything.
                    const auto [left, whole] = typist.lines();
                    REQUIRE(left == whole);
                }
            }
}

TEST_CASE("typing asks for its line only, and scrolling by a line keeps the pixels of the others")
{
    const FieldBook book("one\r\ntwo\r\nthree\r\nfour\r\nfive", 4);
    PageWindow window(book, {200, 150}, ImageModel::TwoImages);
    // The first line takes five characters with its line end, so 6 is behind the t of "two".
    book.select(6, 6);
    // Forgets what opening and selecting have asked for, so that only the typed letter counts
    // below.
    window.requested.clear();
    book.type("x");
    window.sync();
    REQUIRE(window.requested.size() == 1);
    // The text begins at pixel 21 and each line is 15 high, so 36 to 51 is exactly the second
    // line.
    CHECK((window.requested[0].top == 36 && window.requested[0].bottom == 51));

    // Behind the back of the display: what is drawn from now on gives itself away.
    fieldOf(book.record()).fillColor = RGB(255, 0, 0);
    // The lines move up by one. Three of the four visible ones can be copied, and only the last
    // has to be drawn.
    book.set(*book.field, Property::Scroll, 1);
    window.sync();
    // Both points lie to the right of the letters. 43 is in the second row, whose pixels were
    // moved and are still white; 75 is in the fourth, from 66 to 81, which was drawn anew in red.
    CHECK((window.at(90, 43) == RGB(255, 255, 255) && window.at(90, 75) == RGB(255, 0, 0)));
}

TEST_CASE("on paper a field shows its lines without the selection, and the screen has its own again afterwards")
{
    const FieldBook book("one two three four five six", 2);
    PageWindow window(book, {150, 80}, ImageModel::TwoImages);
    book.focus(window.instance);
    // Selects characters 8 to 13, the word "three", which wraps to the start of the second line.
    must(ask(CdbSetFocusProp, window.instance, Property::CaretAndAnchor, MAKELONG(8, 13), 0));
    const TestPicture before = window.pixels();

    const HDC screen = GetDC(window.window), paper = CreateCompatibleDC(screen);
    // Made for the screen and not for paper: a new memory device holds a monochrome bitmap, and
    // one compatible with it would have no colours.
    const HBITMAP sheet = CreateCompatibleBitmap(screen, 150, 80);
    SelectObject(paper, sheet);
    const RECT page{0, 0, 150 * 15, 80 * 15};
    // Printing takes its fonts from this cache, so it has to exist around the paint call and is
    // freed right after it.
    REQUIRE(CreatePrinterFontCache(screen));
    must(ask(CdbPaintClient, window.instance, &page, paper, PRINT_ON | PRINT_COLOURS, 0));
    FreePrinterFonts(screen);
    int ink = 0;
    for (int x = 21; x < 61; x++)
        for (int y = 36; y < 51; y++)
            ink += GetPixel(paper, x, y) == 0;
    // The area is that of "three", five letters of 8 pixels by 15, or 600 pixels. More than 40
    // black ones show that the word was printed, and fewer than 200 that no dark selection lies
    // behind it.
    CHECK((ink > 40 && ink < 200));
    // The device goes first, because a bitmap can't be deleted while it is selected into one.
    DeleteDC(paper);
    DeleteObject(sheet);

    // Forces a complete repaint, so that a font or a state left over from printing would show in
    // the comparison.
    must(ask(CdbDisplayState, window.instance, DISPLAY_SET | DISPLAY_DAMAGE_ALL, 0));
    window.uncover();
    CHECK(window.pixels().pixels == before.pixels);
    ReleaseDC(window.window, screen);
}

TEST_CASE("selection and caret lie on the letters of any face, at any zoom")
{
    // Three faces side by side, one row for each zoom. A tile of 420 by 160 has room for the
    // larger window of 416 by 156.
    Sheet sheet({420, 160}, 3, 2);
    for (const int zoom : {1, 2})
        for (const char* face : {"Arial", "Times New Roman", "Courier New"}) {
            const FieldBook book("Wavy fjords, \xC5ngstr\xF6m and H2O at x2 fill a justified line.\r\nTab\t1.5");
            book.set(*book.field, Property::Bounds, packPoint(60, 60), packPoint(3000, 1100));
            book.set(*book.field, Property::FontFace, face);
            book.set(*book.field, Property::TextAlignment, int(ALIGN_JUSTIFIED));
            // Formats the characters from one position up to, but not including, another.
            // typewriter() brings its own face, so the face under test has to be set afterwards.
            const auto restyle = [&](int from, int to, int pixels, uint8_t style, std::optional<COLORREF> color = {}) {
                FDESC font = FieldBook::typewriter(pixels, style);
                font.setFace(face);
                book.format(from, to, font, color);
            };
            // The ranges are "fjords", the 2 of "H2O", the 2 of "x2" and "justified", so the line
            // mixes slants, heights and widths.
            restyle(5, 11, 20, FDESC::Italic, RGB(200, 0, 0));
            restyle(27, 28, 13, FDESC::Subscript);
            restyle(34, 35, 13, FDESC::Superscript);
            restyle(43, 52, 13, FDESC::Bold | FDESC::Underline);

            PageWindow window(book, {208 * zoom, 78 * zoom}, ImageModel::TwoImages);
            window.zoom = zoom;
            book.focus(window.instance);
            // From inside "fjords" to inside "fill": the selection begins and ends within a word
            // and crosses three of the formatted ranges.
            must(ask(CdbSetFocusProp, window.instance, Property::CaretAndAnchor, MAKELONG(8, 38), 0));
            window.uncover();
            QImage image = imageOf(window.pixels());
            const TEXTSELSTATE& state = findInstance(window.instance)->text;
            // Paints the caret into the picture from its stored place and size, one page pixel
            // wide at either zoom. The temporary painter is finished at the end of the statement,
            // before the image is added to the sheet.
            QPainter(&image).fillRect(PXTtoCXT(state.caretPlace.x) * zoom, PYTtoCYT(state.caretPlace.y) * zoom, zoom,
                                      state.caretSize.cy / 15 * zoom, Qt::green);
            sheet.add(image);
        }
    CHECK(looksLike(sheet.image, "text-selected"));
}

TEST_CASE("borders, bars, lists and hotwords look as they should")
{
    using Setting = std::pair<Property, ARG>;
    constexpr Property border = Property::BorderStyle, type = Property::FieldType;
    const struct {
        std::vector<Setting> settings;
        // The height at which the button is pressed, or 0 for no press. No release follows, so the
        // picture shows the bar while the button is down.
        int pressAt = 0;  // on the scroll bar
    } cases[] = {
        {{}},
        {{{border, 1}, {Property::FillColor, RGB(255, 255, 160)}, {Property::TextAlignment, ALIGN_CENTER}}},
        {{{border, 3}, {Property::Baselines, 1}, {Property::Spacing, 1}}},
        {{{border, 4}, {Property::Transparent, 1}, {Property::TextAlignment, ALIGN_RIGHT}}},
        {{{border, 5}, {Property::StrokeColor, RGB(0, 110, 0)}}},
        {{{border, 2}, {Property::Scroll, 1}}},
        {{{border, 2}, {Property::Enabled, 0}}},
        {{{border, 2}}, 1400},
        {{{border, 2}}, 1000},
        {{{border, 2}}, 400},
        {{{border, 2}, {type, 1906}, {Property::StrokeColor, RGB(255, 0, 0)}}},
        {{{border, 2}, {type, 1905}, {Property::UseWindowsColors, 1}}},
    };
    // Twelve cases in two control styles fill the 24 places.
    Sheet sheet({122, 104}, 6, 4);
    for (const int look : {2, 1})
        for (const auto& c : cases) {
            const FieldBook book("A frame that wraps, colour,\r\nline, dots\r\nand pressed\r\n1\r\n2\r\n3\r\n4\r\n5");
            book.set(*book.book(), Property::ControlStyle, look);
            book.set(*book.field, Property::Bounds, packPoint(15, 15), packPoint(1755, 1500));
            book.set(*book.field, Property::FontFace, "Arial");
            // Each hotword's text names its look: "frame that wraps" has style 2, "colour" 3,
            // "line" 4, "dots" 5, and "pressed" style 1 and is inverted. The ranges are counted in
            // characters, with two for each line end, so a change of the text moves them.
            for (const auto& [range, style] :
                 {std::pair(MAKELONG(2, 16), 2), std::pair(MAKELONG(20, 6), 3), std::pair(MAKELONG(29, 4), 4),
                  std::pair(MAKELONG(35, 4), 5), std::pair(MAKELONG(45, 7), 1)}) {
                // Making a hotword answers its id, by which its own properties can then be set.
                const auto id = uint32_t(book.set(*book.field, Property::MakeHotword, range));
                book.set(*book.object(ObjectClass::Hotword, id), Property::HotwordStyle, style);
                book.set(*book.object(ObjectClass::Hotword, id), Property::Invert, style == 1);
            }
            PageWindow window(book, {120, 102}, ImageModel::TwoImages);
            must(ask(CdbDisplayState, window.instance, DISPLAY_SET | DISPLAY_HOTWORDS_SHOWN, 0));
            book.focus(window.instance);
            for (const auto& [property, value] : c.settings)
                book.set(*book.field, property, value);
            const uint32_t lines[] = {1, 3};
            // Comes after the settings of the case, as these may first turn the field into a list.
            book.set(*book.field, Property::SelectedTextlines, lines, 2);
            if (c.pressAt)
                must(ask(CdbSendFocus, window.instance, FocusCommand::MouseDown, packPoint(1700, c.pressAt), 0));
            // The press at 400 is followed by a move to 900, so this picture shows the bar in the
            // middle of a drag.
            if (c.pressAt == 400)
                must(ask(CdbSendFocus, window.instance, FocusCommand::MouseMove, packPoint(1700, 900), 0));
            window.sync();
            sheet.add(imageOf(window.pixels()));
        }
    CHECK(looksLike(sheet.image, "fields"));
}

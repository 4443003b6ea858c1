// Buttons, in a real book.

#include "base/model/button.h"

#include "base/model/controls.h"
#include "base/model/focus.h"
#include "base/model/stylemaps.h"
#include "base/tables/notice.h"
#include "common/guards.h"
#include "tests/base/graphics/shapes.h"
#include "tests/base/resources.h"
#include "tests/base/sheet.h"
#include "tests/base/walker.h"

namespace {

// As scripts number them.
enum BorderStyle {
    rectangle = 0,
    checkBox = 10,
    radioButton = 11,
    pushButton = 12,
    checkBox3D = 13,
    label = 23,
    commandButton = 24
};
// Mixes numbers that the enum names with some it doesn't, such as 1, 3, 9, 14 and 25. Their order
// is also the order in which pictures go onto the first sheet, so a number added in the middle
// moves what comes behind it.
constexpr int allBorderStyles[] = {1, 0, 9, 3, 10, 11, 12, 13, 14, 23, 24, 25};

struct ButtonBook : ShapeBook {
    // The default bounds are 1200 by 360 units. At 15 units to a pixel that is 80 by 24 pixels,
    // which leaves 6 pixels each way in a cell of 86 by 30. The caption has both a marked letter
    // and a doubled ampersand.
    Reference button(int borderStyle, const char* caption = "&Go && on", RECT bounds = {300, 300, 1500, 660})
    {
        OBJATTRS attributes = plainAttributes();
        attributes.font.setFace("Arial");
        attributes.caption = caption;
        // Callers pass the number a script would use, but the object is made with a face, so the
        // number is looked up first.
        attributes.face = StyleMapLookup(buttonStyles, uint16_t(borderStyle));
        return newObject(ObjectClass::Button, bounds, attributes);
    }
    std::string textOf(const Reference& button, Property property)
    {
        // The answer comes by way of the packet, so get has to run before the text is read.
        // Nesting the calls keeps that order.
        return values.text(valueIn(get(*button, property, &values.packet)));
    }
    // Counts the fonts of the whole book, not those of one button: one is left even when the only
    // button has been freed.
    int fontCount() const { return BookFontTableCount(enter().book); }
};

}

TEST_CASE("every face looks as it should in every state")
{
    // The name disabled stands for the property Enabled, because the loop below writes false to
    // that one and true to the others.
    constexpr Property checked = Property::Checked, pressed = Property::Invert, disabled = Property::Enabled,
                       transparent = Property::Transparent, desktop = Property::UseWindowsColors;
    const std::vector<Property> states[] = {{},
                                            {checked},
                                            {pressed},
                                            {checked, pressed},
                                            {checked, disabled},
                                            {checked, transparent},
                                            {checked, desktop},
                                            {checked, desktop, pressed},
                                            {checked, desktop, disabled}};
    for (const auto& [look, name] : {std::pair(1, "buttons-outlined"), std::pair(2, "buttons-chiselled")}) {
        ButtonBook book;
        book.set(*book.book(), Property::ControlStyle, look);
        // One cell for each pair of state and style. The states change fastest, so nine pictures
        // in a row belong to one style.
        Sheet sheet({86, 30}, std::size(states), std::size(allBorderStyles));
        for (const int style : allBorderStyles)
            for (const auto& state : states) {
                // A new button for each picture, so that no flag of the state before is left on
                // it.
                const Reference button = book.button(style);
                for (const Property flag : state)
                    book.set(*button, flag, flag != disabled);
                sheet.add(rendered(book, *button));
            }
        CHECK(looksLike(sheet.image, name));
    }
}

TEST_CASE("captions stand where they are told to, across and downwards")
{
    ButtonBook book;
    // Positions run from 0 to Hidden, which makes seven pictures for each of the five styles. The
    // bounds of 1200 by 1200 units are 80 by 80 pixels.
    Sheet sheet({86, 86}, 7, 5);
    // The first pair is written with its type so that the type of the list can be deduced; the
    // bare braces behind it can't supply one.
    for (const auto& [style, downwards] :
         {std::pair(checkBox3D, false), {label, false}, {pushButton, false}, {radioButton, true}, {rectangle, true}})
        for (int position = 0; position <= int(CaptionPosition::Hidden); ++position) {
            const Reference button = book.button(style, "C&ap", {300, 300, 1500, 1500});
            book.set(*button, Property::CaptionPosition, position);
            book.set(*button, Property::VerticalText, downwards);
            sheet.add(rendered(book, *button));
        }
    CHECK(looksLike(sheet.image, "captions"));
}

TEST_CASE("pictures stand beside the caption, and each state shows its own")
{
    ButtonBook book;
    const auto picture = [&](COLORREF color, SIZE size) {
        // Black where x is below 4 and in the last 4 values of y, so a picture of 20 by 20 keeps
        // 16 by 16 pixels of its color. The uneven edge makes a shifted, turned or cropped picture
        // tell itself apart.
        const GlobalBlock data = bitmapData(size, [&](int x, int y) { return x < 4 || y >= size.cy - 4 ? 0 : color; });
        // The source below holds just the handle, so this block has to live until the import has
        // returned.
        const ResourceDataSource source{.block = data.handle()};
        RESREF added;
        must(ask(ResMgrImport, &added, book.thread().book->number, ResourceType::Bitmap, nullptr,
                 ResourceSource::BlockOrFile, toArg(&source)));
        return added;
    };
    // Equal in size and different in color, so the color that is drawn tells which slot was
    // chosen.
    const std::pair<Property, RESREF> pictures[] = {{Property::NormalGraphic, picture(RGB(255, 0, 0), {20, 20})},
                                                    {Property::InvertGraphic, picture(RGB(0, 0, 255), {20, 20})},
                                                    {Property::DisabledGraphic, picture(RGB(128, 128, 128), {20, 20})},
                                                    {Property::CheckedGraphic, picture(RGB(0, 160, 0), {20, 20})}};
    const RESREF large = picture(RGB(255, 200, 0), {100, 100});

    // Twelve cells for each style: seven caption positions, then the five calls of add that follow
    // them.
    Sheet sheet({86, 56}, 12, 4);
    for (const int style : {checkBox3D, label, pushButton, rectangle}) {
        // Fills the four slots before it sets the property under test. With a third argument that
        // one picture goes into each slot, whatever the state; otherwise each slot gets its own
        // from the table.
        const auto add = [&](Property property, ARG value, const RESREF* normal = nullptr) {
            const Reference button = book.button(style, "C&ap", {300, 300, 1500, 1050});
            for (const auto& [state, resource] : pictures)
                book.set(*button, state, 0, normal ? normal : &resource);
            book.set(*button, property, value);
            sheet.add(rendered(book, *button));
        };
        for (int position = 0; position <= int(CaptionPosition::Hidden); ++position)
            add(Property::CaptionPosition, position);
        add(Property::Invert, true);
        add(Property::Enabled, false);
        add(Property::Checked, true);
        // At 100 by 100 pixels the picture is larger than the button of 80 by 50, so it shows the
        // difference between stretching and not stretching.
        add(Property::StretchGraphic, false, &large);
        add(Property::StretchGraphic, true, &large);
    }
    CHECK(looksLike(sheet.image, "button-pictures"));
}

TEST_CASE("the overflow counts the characters that don't fit, and no ampersand that only marks one")
{
    // Room for 40 pixels, and each character has 8.
    const struct {
        BorderStyle style;
        const char* caption;
        // In characters as drawn. "abcde&f&&" draws a, b, c, d, e, f and one ampersand, which is
        // 7, and 5 fit, so 2 are over. A single ampersand counts for nothing, even at the end.
        // With the same five letters a push button or label has room for one less, and a check box
        // for two less.
        int overflow;
    } cases[] = {{rectangle, "", 0},          {rectangle, "&abcde&", 0}, {rectangle, "abcd&&", 0},
                 {rectangle, "abcde&f&&", 2}, {pushButton, "abcde", 1},  {label, "abcde", 1},
                 {checkBox, "abcde", 2}};
    ButtonBook book;
    for (const auto& c : cases) {
        // The index of the case. It needs c to be a reference into the array; the address of a
        // copy would give no index.
        CAPTURE(&c - cases);
        const Reference button = book.button(c.style, c.caption, {0, 0, 41 * 15, 600});
        // The helper makes its buttons with Arial. The counts hold only for a face whose
        // characters are equally wide.
        book.set(*button, Property::FontFace, "Courier New");
        CHECK(book.get(*button, Property::TextOverflow) == c.overflow);
    }
}

TEST_CASE("a click toggles only check boxes and radio buttons")
{
    ButtonBook book;
    for (const int style : allBorderStyles) {
        CAPTURE(style);
        const Reference button = book.button(rectangle);
        book.set(*button, Property::Checked, true);
        // Setting the style clears the check, even where the number is 0 and the button was a
        // rectangle already.
        book.set(*button, Property::BorderStyle, style);
        CHECK(book.get(*button, Property::BorderStyle) == style);
        CHECK(book.get(*button, Property::Checked) == 0);

        // From the cleared state the mnemonic checks the four toggling styles and leaves the
        // others at 0. The toggle after it takes the check off again, so 0 is then right for each
        // style.
        book.send(*button, StoreMessage::Mnemonic);
        CHECK(book.get(*button, Property::Checked) == (style == 10 || style == 11 || style == 13 || style == 14));
        book.set(*button, Property::ClickToggle);
        CHECK(book.get(*button, Property::Checked) == 0);
    }
}

TEST_CASE("of the radio buttons in a group one is checked")
{
    ButtonBook book;
    const Reference one = book.button(radioButton), two = book.button(radioButton), box = book.button(checkBox);
    book.set(*book.group({one, two, box}), Property::AutoRadioButtons, true);
    book.set(*box, Property::Checked, true);
    book.set(*one, Property::Checked, true);
    // The first toggle checks two and takes the check from one. The second finds two checked and
    // leaves it so, since a click can't clear a radio button. The check box is in the same group
    // but keeps its own check.
    book.set(*two, Property::ClickToggle);
    book.set(*two, Property::ClickToggle);
    CHECK(book.get(*one, Property::Checked) == 0);
    CHECK(book.get(*two, Property::Checked) == 1);
    CHECK(book.get(*box, Property::Checked) == 1);
}

TEST_CASE("a button keeps its caption and font in the book, and takes them along when it goes")
{
    ButtonBook book;
    book.save();
    const Reference button = book.button(pushButton);
    const FDESC italic{.style = FDESC::Italic};
    book.set(*button, Property::Caption, "Next page");
    book.set(*button, Property::FontFace, "Times New Roman");
    // A face that isn't there leaves the one before in place, as the comparison with Times New
    // Roman below expects.
    book.set(*button, Property::FontFace, "No such face");
    book.set(*button, Property::FontSize, 18);
    book.set(*button, Property::FontStyle, &italic);
    // Changes one bit of the style and not the whole, so the italic set just before has to survive
    // beside the strikeout.
    book.set(*button, Property::FontDescriptor, nullptr, MAKELONG(uint16_t(StyleChange::Strikeout), 1));
    const QImage before = rendered(book, *button);

    book.reopen();
    FDESC font;
    book.get(*button, Property::FontStyle, &font);
    CHECK((font.style & FDESC::Emphasis) == (FDESC::Italic | FDESC::Strikeout));
    // Sizes are set in points and read back as negative twentieths of a point: 18 * 20 is 360. The
    // cast brings back the sign of the 16-bit value.
    CHECK(int16_t(book.get(*button, Property::FontSize)) == -360);
    CHECK(book.textOf(button, Property::FontFace) == "Times New Roman");
    CHECK(book.textOf(button, Property::Caption) == "Next page");
    CHECK(rendered(book, *button) == before);
    CHECK(checkBook(book.file()) == "");
    // One font of the button and one that stays when the button is freed. The fonts it had between
    // the steps above must have left the table.
    CHECK(book.fontCount() == 2);

    book.free(button);
    CHECK(book.fontCount() == 1);
}

TEST_CASE("what a button can't have is refused")
{
    const FDESC raised{.style = FDESC::Superscript};
    const RESREF menu{ResourceType::Menu, 100, 1};
    const struct {
        // The cases run one after another on the same button, so a size that is accepted stays for
        // those behind it. 1024 and 1025 stand on both sides of the limit.
        Property property;
        Argument first, second;
        Status status;
    } cases[] = {
        // clang-format off
        {Property::BorderStyle, 2, 0, Status::BadValue},     {Property::FontSize, 1024, 0, Status::Ok},
        {Property::FontSize, 1025, 0, Status::OutOfRange},   {Property::FontStyle, &raised, 0, Status::BadValue},
        {Property::CaptionPosition, 7, 0, Status::BadValue}, {Property::NormalGraphic, 0, &menu, Status::WrongResourceType},
        {Property::LineStyle, 5, 0, Status::NotSupported},
        // clang-format on
    };
    ButtonBook book;
    const Reference button = book.button(pushButton);
    for (const auto& c : cases) {
        CAPTURE(&c - cases);
        CHECK(book.trySet(button, c.property, c.first, c.second) == c.status);
    }
}

TEST_CASE("a press by the mouse needs an enabled button, and is no change to the book")
{
    ButtonBook book;
    const Reference enabled = book.button(pushButton), disabled = book.button(pushButton);
    book.set(*disabled, Property::Enabled, false);
    // Making the buttons and disabling one are changes themselves, so the mark is cleared before
    // the presses.
    must(ObjClearFileDirty(book.file()));
    book.set(*enabled, Property::Pressed, true);
    book.set(*disabled, Property::Pressed, true);
    CHECK(book.get(*enabled, Property::Invert) == 1);
    CHECK(book.get(*disabled, Property::Invert) == 0);
    CHECK((must(ObjGetFileState(book.file())) & OBJ_DIRTY) == 0);
}

TEST_CASE("the client is told where the focus rectangle of a button lies")
{
    ButtonBook book;
    book.set(*book.book(), Property::ControlStyle, 2);
    RECT told;
    book.client = [&](Notice notice, ARG rect, ARG) {
        // Other notices leave the last rectangle as it was, so told can be checked after calls
        // that send several.
        told = notice == Notice::FocusRectangle ? *pointerIn<RECT>(rect) : told;
        return 1;
    };
    const auto focus = [&](const Reference& button) {
        const ARG id = book.get(*button, Property::IdNumber);
        must(ask(CdbSetFocus, book.instance, FocusMode::OnPage, id, uint16_t(FocusLevel::WithCaret)));
    };

    const Reference push = book.button(pushButton), plain = book.button(rectangle, "iii");
    focus(push);
    // The bounds of 300, 300, 1500 and 660 units are 20, 20, 100 and 44 pixels; right and bottom
    // lie one further. Moving by 150 units then shifts the rectangle by 10 pixels without a new
    // call for the focus.
    CHECK(told == RECT{20, 20, 101, 45});
    book.send(*push, StoreMessage::MoveBy, 150, 0);
    CHECK(told == RECT{30, 20, 111, 45});
    focus(plain);
    // Here the rectangle encloses the caption in the middle of the button, not the button itself.
    // Without a caption it becomes empty.
    CHECK(told == RECT{55, 24, 66, 41});
    book.set(*plain, Property::Caption, "");
    CHECK(told == RECT{});
}

TEST_CASE("the book's check finds a damaged button, and forgets a picture that is gone")
{
    ButtonBook book;
    const Reference button = book.button(pushButton);
    book.set(*button, Property::StretchGraphic, true);
    // Both references lead straight into the book's memory, so what is written through them passes
    // none of the checks that setting a property makes.
    ButtonRecord& record = recordOf<ButtonRecord>(button);
    ButtonPictures& pictures = *static_cast<ButtonPictures*>(ObjNearToOP(&record, record.pictures));
    // The value is in place just while the check runs. The finding is made before damaged goes out
    // of scope and puts the old value back, so the next call starts from a sound record.
    const auto findingWith = [&](auto& field, auto value) {
        const Replaced<std::decay_t<decltype(field)>> damaged(field, value);
        return checkBook(book.file());
    };
    CHECK(findingWith(record.font, uint16_t{2}) == "class 9: kind 1 in FDESC; ");
    CHECK(findingWith(record.caption, uint16_t{0xFFF0}) == "class 9: kind 1; ");
    CHECK(findingWith(pictures.version, uint16_t{515}) == "class 9: kind 6; ");

    // The slot now names a picture that the book doesn't have. A plain check reports it and leaves
    // it; the check that may repair clears the slot, after which the button no longer says that it
    // uses 101.
    pictures.slots[ButtonPictures::Checked].storedId = 101;
    CHECK(book.send(*button, StoreMessage::UsesResource, ResourceType::Cursor, 101) == 1);
    CHECK(checkBook(book.file()) == "class 9: kind 4 in DIBDESC; ");
    CHECK(checkBook(book.file(), WALK_MAY_REPAIR) == "");
    CHECK(book.send(*button, StoreMessage::UsesResource, ResourceType::Cursor, 101) == 0);
}

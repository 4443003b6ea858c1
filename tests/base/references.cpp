/*
 * Turns texts into references to books, layers and objects and back into texts, and compares the
 * outcome with what is expected. A small book with fixed names and ids is the ground for this; its
 * conversion answers with the error code as text when either direction fails, so one table covers
 * successes and refusals. Further tests narrow the type that a text may become and ask for the
 * text of an object from another book or after it was marked stale. Ids in the answers depend on
 * the order in which the book's parts are created.
 */
#include "scripts.h"

#include "base/tables/objectclass.h"
#include "base/value/convert.h"
#include "pcode/property.h"
#include "platform/text.h"

namespace {

// Pages "front", one without a name and "last"; on the first, an ellipse and the button "Go on".
struct SmallBook : TestBook {
    // The order gives the ids that the tests quote: pages 0, 1 and 2, the ellipse 0 and the button
    // 1. Adding something in between would shift them.
    SmallBook()
    {
        save();
        (void)addPage();
        set(*addPage(), Property::Name, "last");
        set(*page(0), Property::Name, "front");
        set(*background(), Property::Name, "plain");
        (void)newObject(ObjectClass::Ellipse, {0, 0, 600, 600});
        set(*newObject(ObjectClass::Button, {0, 0, 600, 600}), Property::Name, "Go on");
    }

    // With "@" for the book's own path, in both.
    std::string convert(TypeCode type, std::string text, uint16_t form) const
    {
        // Only the first "@" is replaced, here and on the way back, so a text can name the book
        // once. The path differs between machines, and the expected answers must not.
        if (const size_t at = text.find('@'); at != text.npos)
            text.replace(at, 1, path);
        BookClient client(*this);
        VALUE value;
        newString(&client, &value, text);
        // The second call runs only if the first succeeded, so the code belongs to the step that
        // failed.
        if (!VALUEfromSTRING(&client, type, &value, value) || !OBJECTname(&client, &value, value, form))
            return std::to_string(client.code);
        text = textOf(&client, value);
        const size_t at = text.find(path);
        return at == text.npos ? text : text.replace(at, path.size(), "@");
    }
};

}

TEST_CASE("texts name books, layers and objects, and what they name has a text")
{
    // An answer of four digits is an error code. Numbers count from 1 and ids from 0, so "page 3"
    // is id 2, and an id of 0.6 is rounded to 1. 65537 and 4294967296 are there because cut to 16
    // or 32 bits they would become 1 and 0, which exist.
    const struct {
        KIND kind;
        const char* text;
        uint16_t form;
        std::string_view answer;
    } cases[] = {
        {KindBook, " book\t\"@\" ", NameByIds, "Book \"@\""},
        {KindBook, "book", 0, "8150"},
        {KindBook, "book x", 0, "8150"},
        {KindBook, "book \"@\" more", 0, "8150"},
        {KindBook, "", 0, "8150"},

        {KindLayer, "page 3", NameByIds, "Page id 2 of Book \"@\""},
        {KindLayer, "page \"2\"", NameForUser, "Page 2"},
        {KindLayer, "PAGE ID 2 OF BOOK \"@\"", NameWithNames, "Page \"last\""},
        {KindLayer, "page id 0.6", NameWithNames, "Page id 1"},
        {KindLayer, "page last", NameWithNames | NameWithBook, "Page \"last\" of Book \"@\""},
        {KindLayer, "this page of book \"nowhere\"", NameForUser, "Page \"front\""},
        {KindLayer, "background \"plain\"", NameByIds, "Background id 0 of Book \"@\""},
        {KindLayer, "page 4", 0, "8011"},
        {KindLayer, "page 65537", 0, "8011"},
        {KindLayer, "page \"none\"", 0, "8012"},
        {KindLayer, "page id 4294967296", 0, "8186"},
        {KindLayer, "background none", 0, "8023"},
        {KindLayer, "background id 1", 0, "8026"},
        {KindLayer, "page 1 of", 0, "8149"},
        {KindLayer, "page id", 0, "8149"},

        {KindGraphic, "button id 1", NameWithLayer, "Button id 1 of Page id 0"},
        {KindGraphic, "Button \"go on\" of page 1 of book \"@\"", NameForUser, "Button \"Go on\" of Page \"front\""},
        {KindGraphic, "ellipse id 0", NameUnique, "Ellipse id 0 of Page id 0 of Book \"@\""},
        {KindGraphic, "viewer id 0", NameWithLayer, "Viewer id 0 of Book \"@\""},
        {KindGraphic, "button id 0", 0, "8152"},
        {KindGraphic, "ellipse \"Go on\"", 0, "8032"},
        {KindGraphic, "button id 7", 0, "8162"},
        {KindGraphic, "button \"Go on\" of page 2", 0, "8032"},
        {KindGraphic, "button id 1 of", 0, "8040"},
        {KindGraphic, "button id 1 off page 1", 0, "8040"},
        {KindGraphic, "button id 1 of page 9", 0, "8040"},
        {KindGraphic, "thing id 1", 0, "8040"},
        {KindGraphic, "", 0, "8151"},

        {KindResource, "thing \"a\"", 0, "8293"},
    };
    const SmallBook book;
    // Taken before the conversions and compared after them: neither a success nor a refusal may
    // leave a reference to the page behind.
    const uint32_t held = book.thread().page->references;
    for (const auto& c : cases) {
        CAPTURE(std::string(c.text));
        CHECK(book.convert(c.kind, c.text, c.form) == c.answer);
    }
    CHECK(book.thread().page->references == held);
}

TEST_CASE("a text becomes an object only where the type allows its class")
{
    const SmallBook book;
    BookClient client(book);
    // Here the type is a demand and not just a kind: an ellipse that exists is still refused as a
    // button, and a background as a page. A list is converted item by item, separated by commas.
    const auto convert = [&](TypeCode type, const char* text) {
        VALUE value;
        newString(&client, &value, text);
        return VALUEas(&client, type, &value, value) ? client.textOf(value) : std::to_string(client.code);
    };
    CHECK(convert(TypeCode::Button, "button \"Go on\"") == "Button id 1 of Page id 0");
    CHECK(convert(TypeCode::Button, "ellipse id 0") == "8234");
    CHECK(convert(TypeCode::Page, "this background") == "8025");
    CHECK(convert(TypeCode::Objects, "ellipse id 0,button id 1")
          == "Ellipse id 0 of Page id 0,Button id 1 of Page id 0");
}

TEST_CASE("an object that has been deleted, or lies in another book, still has a text")
{
    SmallBook book;
    const TestBook other;
    BookClient client(book), stranger(other);
    const Reference button = book.object(ObjectClass::Button, 1);
    // Seen from another book, the text must name the book as well, or it would point to an object
    // of the reader's own.
    CHECK(stranger.textOf(*button) == "Button id 1 of Page id 0 of Book \"" + book.path + '"');
    const OP record = CdbObjectOfVALUE(*button);
    // Marks the reference as one to a deleted object, without deleting the button itself. Only the
    // start of the text is compared, the part with class and id.
    GraphicRefMarkStale(record, nearOffsetOf(record));
    CHECK(client.textOf(*button).starts_with("Button id 1"));
}

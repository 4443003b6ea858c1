// References to objects: how they are found, counted and kept true.

#include "base/model/selection.h"
#include "base/tables/notice.h"
#include "base/tables/objectclass.h"
#include "tests/base/book.h"
#include "tests/base/value/client.h"

namespace {

constexpr RECT somewhere{0, 0, 600, 300};

// The result stays unwrapped, so that a test can check the status of a search that must fail.
Result<Reference> named(VALUE container, ObjectClass objectClass, const char* name)
{
    return askReference(CdbCreateGraphicRef, container, objectClass, ObjectBy::Name, toArg(name));
}

// The book has no parent, which shows as an empty reference and not as a failure.
Reference parentOf(const Reference& child) { return must(askReference(CdbParentVALUE, *child)); }

}

TEST_CASE("an object is found by its class and name or id, in groups too, and has one reference")
{
    TestBook book;
    const Reference page = book.shownPage();
    const Reference box = book.newObject(ObjectClass::Rectangle, somewhere);
    const Reference oval = book.newObject(ObjectClass::Ellipse, somewhere);
    book.set(*box, Property::Name, "twin");
    book.set(*oval, Property::Name, "twin");
    must(ask(CdbSendSelect, book.instance, SelectCommand::SelectAll, 0, 0));
    must(ask(CdbSendSelect, book.instance, SelectCommand::Group, 0, 0));
    must(ask(CdbSendSelect, book.instance, SelectCommand::SelectNone, 0, 0));
    const Reference line = book.newObject(ObjectClass::Line, somewhere);
    const Reference group = parentOf(box);

    CHECK(*must(named(*page, ObjectClass::Ellipse, "TWIN")) == *oval);
    CHECK(*must(named(*group, ObjectClass::Rectangle, "twin")) == *box);
    // WrongKind means that the name or id belongs to an object of another class, as twin and id 0
    // do here. Id 3 is the line, but it lies outside the group, so a search there ends with
    // NotFound.
    CHECK(named(*page, ObjectClass::Line, "twin").status() == Status::WrongKind);
    CHECK(named(*page, ObjectClass::Line, nullptr).status() == Status::NotFound);
    CHECK(ask(CdbCreateGraphicRef, *page, ObjectClass::Line, ObjectBy::Id, 0).status() == Status::WrongKind);
    CHECK(ask(CdbCreateGraphicRef, *group, ObjectClass::Line, ObjectBy::Id, 3).status() == Status::NotFound);

    CHECK(classOfReference(*group) == ObjectClass::Group);
    CHECK(*parentOf(group) == *page);
    CHECK(*parentOf(page) == *book.background());
    CHECK(*parentOf(book.background()) == *book.book());
    CHECK(!parentOf(book.book()));
    // The line's parent is the page, the box's is the group. A layer includes what is in its
    // groups, so box and page share one; the background is another.
    CHECK((CdbSameVALUEP(*box, *oval, Same::Parent) && !CdbSameVALUEP(*box, *line, Same::Parent)));
    CHECK((CdbSameVALUEP(*box, *page, Same::Layer) && !CdbSameVALUEP(*box, *book.background(), Same::Layer)));

    VALUE again;
    REQUIRE(CdbRefOfObject(CdbObjectOfVALUE(*oval), &again));
    CHECK(*Reference(again) == *oval);
}

TEST_CASE("a reference tells id and class without its page, and nothing after its last count")
{
    TestBook book;
    Client scripts;
    book.addPage();
    // Takes id 0, so that the ellipse gets 1, which can't be mistaken for an unset zero.
    book.newObject(ObjectClass::Rectangle, somewhere);
    Reference box = book.newObject(ObjectClass::Ellipse, somewhere);
    book.show(1);
    LayerPurgeAll();
    CHECK(book.get(*box, Property::IdNumber) == 1);
    CHECK(scripts.text(valueIn(book.get(*box, Property::Object, &scripts.packet))) == "Ellipse");
    // Proves that the purge has unloaded the page and that the two questions above didn't load it
    // again. Visible must be asked after this, since it may.
    CHECK(!layerEntryOf(*box)->record);
    CHECK(book.get(*box, Property::Visible) == 1);

    // The bare word holds no count, so clearing box drops the last one. A stale reference is
    // NotFound, a value that is no reference WrongKind.
    const VALUE word = *box;
    box = {};
    CHECK(CdbRefVALUE(word) == noValue);
    CHECK(getProperty(book.instance, word, Property::Visible).status() == Status::NotFound);
    CHECK(getProperty(book.instance, emptyValue, Property::Visible).status() == Status::WrongKind);
}

TEST_CASE("the main viewer is found in its book, also after the file was closed")
{
    TestBook book;
    book.save();
    // Neither name nor id is given: book and class alone lead to the main viewer.
    const Reference viewer = must(
        askReference(RefDescResolve, ReferenceDescription{.book = *book.book(), .objectClass = ObjectClass::Viewer}));
    book.set(*viewer, Property::Name, "main");
    book.save();
    book.close();
    CHECK(book.nameOf(*viewer) == "main");
    CHECK(*must(named(*parentOf(viewer), ObjectClass::Viewer, "Main")) == *viewer);
}

TEST_CASE("a set through a reference is painted at once, unless nobody can see it")
{
    TestBook book;
    const Reference box = book.newObject(ObjectClass::Rectangle, somewhere);
    const auto paints = [&](Property property, Argument value) {
        // Without this, a paint from an earlier set would count too.
        book.notices.clear();
        book.set(*box, property, value);
        return std::ranges::count(book.notices, Notice::Paint) != 0;
    };
    CHECK(paints(Property::FillColor, RGB(255, 0, 0)));
    CHECK(!paints(Property::Name, "box"));
    // Unlike a set through the selection, one through a reference leaves no undo entry.
    CHECK(book.thread().undo.entries.empty());

    must(ask(CdbExclusiveLock, book.instance, 1));
    CHECK(getProperty(book.instance, *box, Property::Visible).status() == Status::Failed);
    must(ask(CdbExclusiveLock, book.instance, 0));
}

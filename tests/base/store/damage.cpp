// Books that are damaged, and memory that runs out.

#include "base/books/check.h"
#include "base/books/inner/resources.h"
#include "base/books/inner/userproplist.h"
#include "base/display/embeddedfonts.h"
#include "base/display/inner/objects.h"
#include "base/model/blocks.h"
#include "base/model/graphic.h"
#include "base/model/layer.h"
#include "base/model/resourcedata.h"
#include "base/model/shapes.h"
#include "base/model/textrecords.h"
#include "base/store/classtableparts.h"
#include "base/tables/objectclass.h"
#include "common/guards.h"
#include "platform/test.h"
#include "platform/worklimit.h"
#include "tests/base/scripts.h"
#include "tests/base/walker.h"
#include "tools/longloops.h"

#include <fstream>

namespace {

// Opens the book, shows its pages and looks at an object, as far as that goes.
Status leafThrough(CDBID instance, const std::string& path)
{
    // A book that can't be opened returns here, before the guard below exists, so nothing is
    // closed that wasn't opened.
    TRY(ask(CdbFileOpen, instance, path.c_str()));
    // Runs on every return from here on. The references below are declared later and so are
    // released before the book is closed.
    const AtExit close([&] {
        (void)ask(CdbViewNone, instance);
        must(ask(CdbFileClose, instance, 1));
    });
    TRY(ask(CdbViewPage, instance, PageBy::Last, 0));
    // Going on from the last page leads round to the page that holds the oval.
    TRY(ask(CdbViewPage, instance, PageBy::NextUnskipped, 0));
    const Reference page(LayerNewRefVALUE(findThread(instance)->page));
    TRY_SET(const Reference oval,
            askReference(CdbCreateGraphicRef, *page, ObjectClass::Ellipse, ObjectBy::Name, toArg("oval")));
    TRY(askReference(CdbParentVALUE, *oval));
    return setProperty(instance, *oval, Property::FillColor, RGB(1, 2, 3)).status();
}

// Two pages, the first with an ellipse named "oval" and a button in one group. The book is saved,
// so that tests can close it and open it again by its path; leafThrough relies on the name.
struct SmallBook : TestBook {
    SmallBook()
    {
        set(*newObject(ObjectClass::Ellipse, {0, 0, 300, 300}), Property::Name, "oval");
        newObject(ObjectClass::Button, {0, 0, 300, 300});
        must(ask(CdbSendSelect, instance, SelectCommand::SelectAll, 0, 0));
        must(ask(CdbSendSelect, instance, SelectCommand::Group, 0, 0));
        addPage(true);
        save();
    }
};

// A near block of so many equal elements.
template<class E> uint16_t repeated(OP anyOfSegment, E element, size_t count)
{
    const uint16_t block = must(newNearBlock(anyOfSegment, count * sizeof element));
    std::fill_n(static_cast<E*>(ObjNearToOP(anyOfSegment, block)), count, element);
    return block;
}

void shareSourceName(const TestBook& book)
{
    // Lists one name of 30,000 bytes 15,000 times. Both blocks together take 60,000 bytes, but
    // reading the name anew for each entry would mean 450 million.
    ClassTableRecord& table = storedTable(*book.thread().book->classes);
    const uint16_t name = repeated(&table, 'a', 30'000);
    // The block is all letters, so its last byte is made the zero that ends the name.
    static_cast<char*>(ObjNearToOP(&table, name))[29'999] = 0;
    table.sourceCount = 15'000;
    table.sources = repeated(&table, Stored<uint16_t>(name), table.sourceCount);
    touchQuietly(&table);
}

void shareFontData(const TestBook& book)
{
    // All 8000 entries lead to one font of 4,000,000 bytes, which would come to 32 billion bytes
    // if it were read for each of them.
    constexpr uint16_t count = 8000;
    const std::vector<std::byte> font(4'000'000);
    must(IconResNew(book.file(), ResourceType::Font, nullptr, uint32_t(font.size()), font.data()));
    const RecordLock lock = must(lockRecord(book.file(), must(ResMgrGetTypeDir(book.file(), ResourceType::Font))));
    auto* const table = must(lock.as<ResourceTableRecord>());
    // Both lists grow before the count is raised, so that the table doesn't claim entries it has
    // no room for. The entries are looked up after that, as growing may have moved them.
    must(ObjReallocNearHandle(table, table->entryList, count * sizeof(ResourceEntry)));
    must(ObjReallocNearHandle(table, table->nameList, count * sizeof(ResourceNameEntry)));
    table->capacity = table->count = count;
    const Table parts = must(tableAt(table));
    for (uint16_t i = 1; i < count; i++) {
        parts.entries[i] = parts.entries[0];
        // Set after the copy, which would otherwise overwrite it. The numbers have to differ,
        // while everything else in the entry stays shared.
        parts.entries[i].id = uint16_t(parts.entries[0].id + i);
    }
    touchQuietly(table);
}

void sharePropertyName(const TestBook& book)
{
    // With 8000 entries for one name of 500,000 letters, comparing or copying the name each time
    // would touch 4 billion bytes.
    constexpr uint16_t count = 8000;
    const OP page = book.enter().page;
    const std::string name(500'000, 'a');
    uint16_t list = noNearHandle;
    REQUIRE(storeUserProp(page, list, name.c_str(), uint16_t(nameHash(name)), std::as_bytes(std::span("value")))
            == Status::Ok);
    must(ObjReallocNearHandle(page, list, userPropListBytes(count)));
    auto* const head = static_cast<UserPropHead*>(ObjNearHandleToOP(page, list));
    head->capacity = head->count = count;
    const auto entries = must(userPropEntries(page, list));
    // Fills from a copy, because entries[0] is itself in the range that is being written.
    std::ranges::fill(entries, UserPropEntry(entries[0]));
    layerOf(page).userProperties = list;
    touchQuietly(page);
}

// One object is listed thousands of times. Its own script and its shared one have as many handlers.
void listObjectAgain(const TestBook& book)
{
    constexpr uint16_t count = 8000;
    const Reference object = book.newObject(ObjectClass::Button, {0, 0, 300, 300});
    // The two scripts get different prefixes, so their handlers are a0 to a999 and b0 to b999.
    // Listed 8000 times, the object would have 16 million handlers to go through.
    const auto handlers = [](const char* prefix) {
        std::string text;
        for (int i = 0; i < 1000; i++)
            text += Format("to handle %s%d\r\nend\r\n", prefix, i);
        return text;
    };
    setScript(book, *object, handlers("a"));
    const Script script(*object, handlers("b"));
    SharedScriptHead head{};
    // The head tells how long the compiled script behind it is, and the two are joined into one
    // block for the resource.
    head.compiledSize = script.compiledSize;
    const GlobalBlock data =
        must(joinInBlock({std::as_bytes(std::span(&head, 1)), LockedGlobal(script.compiled).bytes()}));
    const uint16_t id = must(IconResNew(book.file(), ResourceType::SharedScript, nullptr, uint32_t(data.bytes().size()),
                                        data.bytes().data()));
    const RESREF shared{ResourceType::SharedScript, id, book.thread().book->number};
    book.set(*object, Property::SharedScript, 0, &shared);

    const OP page = book.enter().page;
    OBJTABLE& table = *objectTableOfLayer(page);
    must(ObjReallocNearHandle(page, table.members, count * sizeof(uint16_t)));
    table.capacity = table.count = count;
    // Each member is the offset of the same button, so the list is longer than the number of
    // objects on the page.
    std::ranges::fill(membersOfLayer(page), Stored<uint16_t>(nearOffsetOf(CdbObjectOfVALUE(*object))));
    book.set(*book.book(), Property::WidgetStamp, 1);  // the lists of all pages are to be made anew
}

}

TEST_CASE("whichever allocation fails, a book is made or opened whole or not at all")
{
    SmallBook book;
    book.close();
    const BookDefaults defaults{.width = 600, .height = 600, .font = TestBook::plainFont()};
    for (int failing = 1; failing < 60; failing++) {
        CAPTURE(failing);
        TestFailAllocation(failing);
        (void)leafThrough(book.instance, book.path);
        // Set anew, because opening the book has used up part of the count or all of it. Making a
        // book thus meets its own failure at the same number.
        TestFailAllocation(failing);
        const auto made = ask(CdbFileNew, book.instance, &defaults, 0);
        TestFailAllocation(0);
        if (made) {
            CHECK(checkBook(book.file()) == "");
            book.close();
        }
        // A book that was opened or made halfway must not stay loaded, or the next round would
        // start with it.
        REQUIRE(loadedBooks().empty());
    }
}

TEST_CASE("whichever byte of a book's records is changed, it is shown or ends with a status")
{
    SmallBook book;
    const StoreContext context = book.enter();
    // Each of these segments from its first record on.
    std::vector<std::pair<std::string, size_t>> parts;
    // For each record the 20 bytes from 14 before it are kept as a pattern to find it by in the
    // file. They have to be read while the book is open.
    for (const auto& [record, size] : {std::pair(context.book, 100),
                                       {book.thread().book->viewers, 160},
                                       {context.page, 330},
                                       {context.background, 130}})
        parts.emplace_back(std::string(static_cast<char*>(record) - 14, 20), size);
    book.close();
    // The unchanged book has to pass, or the refusals counted below would say nothing about the
    // changed bytes.
    REQUIRE(leafThrough(book.instance, book.path) == Status::Ok);

    const TestAnswers before = TestAnswer([](const TestQuestion& question) {
        CHECK(question.text.find("internal error") == question.text.npos);
        return question.usual;
    });
    std::fstream file(std::getenv("VELLUMIA_HOME") + ("/" + book.path.substr(book.path.rfind('\\') + 1)),
                      std::ios::in | std::ios::out | std::ios::binary);
    const std::string bytes(std::istreambuf_iterator<char>(file), {});
    int refused = 0;
    for (const auto& [start, size] : parts) {
        const size_t first = bytes.rfind(start);
        REQUIRE(first != bytes.npos);
        // The size is cut to what the file still holds behind the pattern's twelfth byte, so that
        // no place lies beyond the end.
        for (const size_t behind : placesToTry(std::min(size, bytes.size() - first - 12), 5)) {
            const size_t place = first + 12 + behind;
            CAPTURE(place - first);
            // Odd places lose or gain their highest bit, and even ones change two low bits: 0x14
            // becomes 0x94 or 0x12. The flush is needed because the book is opened through another
            // handle.
            file.seekp(std::streamoff(place)).put(char(bytes[place] ^ (place % 2 ? 0x80 : 0x06))).flush();
            refused += leafThrough(book.instance, book.path) != Status::Ok;
            // Puts the byte back, so that each attempt sees a single change.
            file.seekp(std::streamoff(place)).put(bytes[place]).flush();
            REQUIRE(loadedBooks().empty());
        }
    }
    TestAnswer(before);
    // If no change was ever refused, the bytes would have missed everything that is checked.
    CHECK(refused > 0);
}

TEST_CASE("an object that names another record as its part takes nobody with it")
{
    // These have to be constants, since the lambdas in the table become plain function pointers
    // and can't capture.
    constexpr uint16_t pageOffset = 20, pageHandle = 0;
    const struct {
        std::string name;
        void (*damage)(OP object, OP neighbour);
        ObjectClass objectClass = ObjectClass::AngledLine;
    } cases[] = {
        {"script is itself", [](OP object, OP) { scriptedOf(object).script = nearOffsetOf(object); }},
        {"script is the page", [](OP object, OP) { scriptedOf(object).script = pageOffset; }},
        {"vertices are a neighbour", [](OP object, OP other) { vertexListOf(object)->block = nearOffsetOf(other); }},
        {"rare data are the page", [](OP object, OP) { scriptedOf(object).rareData = pageHandle; }},
        {"user properties are a value of theirs",
         [](OP object, OP) {
             // The list is made to name itself as the value of its first entry. Whoever frees the
             // values first would then free the list while still going through it.
             uint16_t list = noNearHandle;
             for (const char* const name : {"a", "b"})
                 REQUIRE(storeUserProp(object, list, name, 0, std::vector<std::byte>(9)) == Status::Ok);
             (*userPropEntries(object, list))[0].value = list;
             scriptedOf(object).userProperties = list;
         }},
        {"text is a neighbour", [](OP object, OP other) { fieldOf(object).text = nearOffsetOf(other); },
         ObjectClass::Field},
        {"text lies in the page", [](OP object, OP) { fieldOf(object).text = pageOffset + 2; }, ObjectClass::Field},
    };
    for (const auto& c : cases) {
        CAPTURE(c.name);
        const TestBook book;
        const Reference neighbour = book.newObject(ObjectClass::Ellipse, {0, 0, 300, 300});
        const OP object = CdbObjectOfVALUE(*book.newObject(c.objectClass, {0, 0, 300, 300}));
        const OP page = book.enter().page, other = CdbObjectOfVALUE(*neighbour);
        c.damage(object, other);
        // Noted before the removal, since a freed or overwritten record would show as a changed
        // number.
        const uint32_t pageNumber = layerOf(page).id, otherId = scriptedOf(other).id;
        // The object leaves the lists of the page before its block is freed, so that the page
        // doesn't list a block that is gone.
        must(sendMessage(page, StoreMessage::RemoveObject, nearOffsetOf(object)));
        must(ask(ObjFreeNear, page, nearOffsetOf(object)));
        CHECK(principalOf(page) == page);
        CHECK(storedBytesFrom(other) != 0);
        CHECK(layerOf(page).id == pageNumber);
        CHECK(scriptedOf(other).id == otherId);
    }
}

TEST_CASE("an owner beyond the end of the page is no group")
{
    const TestBook book;
    const OP object = CdbObjectOfVALUE(*book.newObject(ObjectClass::Ellipse, {0, 0, 300, 300}));
    // The offset lies beyond the end of the page, so the search for a group has to compare it with
    // the size before it reads there.
    scriptedOf(object).owner = 0xF000;
    CHECK(outermostGroup(object) == nullptr);
}

TEST_CASE("a small part of a page that says it is a page isn't worked on as one")
{
    const TestBook book;
    const OP page = book.enter().page;
    for (const ObjectClass layer : {ObjectClass::Page, ObjectClass::Background}) {
        // Eight bytes are far too few for a page, but the block carries the class of one. Freeing
        // it by its class would read and free things outside it, so Damaged is the right answer.
        const uint16_t part = must(ObjNewNearHandle(page, uint16_t(layer), 8u));
        CHECK(ObjFreeNearHandle(page, part).status() == Status::Damaged);
    }
}

TEST_CASE("what a small book names thousands of times keeps nobody waiting")
{
    const struct {
        const char* what;
        void (*share)(const TestBook& book);
    } cases[] = {
        {"the name of a library", shareSourceName},
        {"a font", shareFontData},
        {"the name of a property", sharePropertyName},
        {"an object with handlers", listObjectAgain},
    };
    for (const auto& [what, share] : cases) {
        CAPTURE(what);
        SmallBook book;
        share(book);
        book.save();
        book.close();
        // Opening, showing and checking share these four seconds. The book may also be refused, as
        // long as that doesn't take longer.
        const WorkLimit limit(std::chrono::seconds(4));
        if (ask(CdbFileOpen, book.instance, book.path.c_str())) {
            (void)ask(CdbViewPage, book.instance, PageBy::Index, 0);
            std::string lines;
            (void)findProblems(book.file(), &lines);
        }
        CHECK(!limit.isOver());
    }
}

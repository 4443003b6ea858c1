// What must not get lost: a change that is the only one since the last save, and data that
// lies outside of its owner's segment.

#include "tests/base/editing.h"
#include "tests/base/resources.h"

#include "base/books/inner/saving.h"
#include "base/model/requests.h"
#include "base/model/textrecords.h"
#include "base/model/userproperties.h"
#include "base/store/books.h"
#include "base/store/trust.h"
#include "common/guards.h"

#include <filesystem>
#include <fstream>

namespace {

Reference mainViewer(const TestBook& book)
{
    return must(askReference(CdbCreateGraphicRef, *book.book(), ObjectClass::Viewer, ObjectBy::Id, 0));
}

// Gives the owner a property of 40000 bytes, which is kept in a block outside of the owner's
// segment. The request points into the local string, so the string has to live until the property
// is set.
void giveHugeProperty(OP owner)
{
    const std::string large(40000, 'x');
    const auto request = USERPROPREQ::ofBytes("large", large.data(), large.size());
    must(setProperty(owner, Property::UserProperty, &request));
}

// Counts the blocks by asking the file for the ids 1 to 19, without regard to any owner. So it
// also sees a block whose owner is gone, which a walk along the owners would miss.
size_t hugeBlocksInFile(ObjFile file)
{
    size_t count = 0;
    for (uint16_t id = 1; id < 20; id++)
        count += TestWalker(file).hasHugeData(id, 1);
    return count;
}

// Builds the path of a file beside the book in the home directory. A book path ending in "\a.vlk"
// with the end " (not saved).vlk" gives "a (not saved).vlk" there. VELLUMIA_HOME has to be set.
std::string fileOf(const TestBook& book, const std::string& end)
{
    const std::string name = book.path.substr(book.path.rfind('\\') + 1);
    return std::getenv("VELLUMIA_HOME") + ("/" + name.substr(0, name.rfind('.'))) + end;
}

}

TEST_CASE("a single change to a layer, a viewer or the lists is saved")
{
    using enum Property;
    ResourceBook book;
    for (int i = 0; i < 3; i++) {
        (void)book.addPage();
        (void)book.newObject(ObjectClass::Rectangle, {0, 0, 300, 300});
    }
    must(book.add(ResourceType::Bitmap, plainBitmap(0)));
    // Two pages share a name on purpose: once the first gives it up, a search for it must lead to
    // the second.
    book.set(*book.page(1), Name, "twin");
    book.set(*book.page(2), Name, "twin");
    // A property of no bytes at a null address is a request to delete it.
    const auto note = USERPROPREQ::ofBytes("note", "a", 1), noNote = USERPROPREQ::ofBytes("note", nullptr, 0);
    book.set(*book.page(1), UserProperty, &note);
    // From here on the book has nothing unsaved, so the first change below stands alone.
    book.save();

    // Makes one change between two openings of the book. If the change didn't mark the book as
    // changed, it would be lost in the reopening and read() would give the old value. The REQUIRE
    // keeps a change without any effect from passing unnoticed.
    const auto isSaved = [&](const char* what, auto change, auto read) {
        CAPTURE(what);
        const auto before = read();
        change();
        const auto after = read();
        REQUIRE(after != before);
        book.reopen();
        CHECK(read() == after);
        CHECK(book.findings() == "");
    };
    // The owner is a function, so that its reference is fetched anew for each access, before and
    // after the reopening.
    const auto isSet = [&](const char* what, auto owner, Property property, ARG value) {
        isSaved(
            what, [&] { book.set(*owner(), property, value); }, [&] { return book.get(*owner(), property); });
    };
    const auto background = [&] { return book.background(); };
    const auto viewer = [&] { return mainViewer(book); };
    isSet("backdrop style", background, BackdropStyle, 1);
    isSet("another backdrop style", background, BackdropStyle, 2);
    isSet("viewer's setting", viewer, MatColor, 0x112233);
    isSet("viewer's limit", viewer, MinimumSizeValue, MAKELONG(20, 30));
    isSaved(
        "viewer's name", [&] { book.set(*viewer(), Name, "main"); }, [&] { return book.nameOf(*viewer()); });
    isSaved(
        "backdrop",
        [&] {
            const RESREF picture{.type = ResourceType::Bitmap, .id = 100, .book = book.number()};
            book.set(*background(), Backdrop, 0, &picture);
        },
        [&] {
            RESREF picture;
            return book.get(*background(), Backdrop, &picture);
        });
    isSaved(
        "deleted user property", [&] { book.set(*book.page(1), UserProperty, &noNote); },
        [&] { return book.get(*book.page(1), UserPropertySize, "note"); });
    isSaved(
        "drawing order", [&] { book.send(*book.page(0), StoreMessage::ReorderById, Reorder::ToFront, 0); },
        [&] { return book.send(*book.page(0), StoreMessage::FindMemberId, FindBy::Position, 0); });
    isSaved(
        "name that another page keeps", [&] { book.set(*book.page(1), Name, ""); },
        [&] { return book.send(*book.book(), StoreMessage::FindPage, PageBy::Name, "twin"); });
    isSaved(
        "deleted page", [&] { book.send(*book.book(), StoreMessage::DeletePage, 3); },
        [&] { return book.get(*background(), PageCount); });
}

TEST_CASE("the walk meets the huge data of all that can have some, and it goes with its owner")
{
    EditedBook book;
    must(ask(CdbViewBkgnd, book.instance));
    // Record fields belong to the background, so that is the layer shown while they are drawn.
    const uint32_t fields[] = {book.draw(ObjectClass::RecordField), book.draw(ObjectClass::RecordField)};
    (void)book.addPage();
    book.show(1);
    giveHugeProperty(book.at(book.draw(ObjectClass::Rectangle)));
    giveHugeProperty(book.layer());
    for (const uint32_t id : fields) {
        const Reference field =
            must(askReference(CdbCreateGraphicRef, *book.shownPage(), ObjectClass::RecordField, ObjectBy::Id, id));
        // The hotword covers the characters 0 to 4, the whole of "word". The answer is the id of
        // the new hotword, by which it is found on the page and given its own huge property.
        book.set(*field, Property::Text, "word");
        giveHugeProperty(book.at(uint32_t(book.set(*field, Property::MakeHotword, MAKELONG(0, 4)))));
    }
    giveHugeProperty(CdbObjectOfVALUE(*mainViewer(book)));
    const auto hidden = OH(book.send(*book.book(), StoreMessage::FindPage, PageBy::Hidden));
    giveHugeProperty(must(lockRecord(book.file(), hidden)).op());

    // Compares what the walk meets with what the file has. A forgotten owner makes the first
    // number too small, a block left behind makes the second too large.
    const auto expect = [&](size_t blocks) {
        TestWalker walker(book.file());
        REQUIRE(walker.collect());
        CHECK(walker.hugeData.size() == blocks);
        CHECK(hugeBlocksInFile(book.file()) == blocks);
    };
    // The rectangle, the page, two hotwords, the viewer and the hidden page.
    expect(6);

    const OP background = book.enter().background;
    must(sendMessage(background, StoreMessage::RemoveObject, nearOffsetOf(findObjectOfLayer(background, fields[0]))));
    // Removing the field from the background leaves its text on the page. It is this step that
    // drops the text with its hotword, and the hotword's block with it.
    must(BackgroundSyncRecordFields(background, book.layer(), HIWORD(handleOfRecord(book.layer())), 0));
    expect(5);
    auto& text = *static_cast<TEXTBLOCK*>(ObjNearToOP(book.layer(), recordTextsOfPage(book.layer())[0]));
    // Spoils the text's runs for one check and puts them back, since the test goes on with this
    // page.
    const uint16_t runs = std::exchange(text.runs, 0x7777);
    CHECK(book.findings() != "");
    text.runs = runs;
    CHECK(book.findings() == "");

    book.show(0);
    book.send(*book.book(), StoreMessage::DeletePage, 1);
    // The page took its own block, the rectangle's and the remaining hotword's along. The viewer's
    // and the hidden page's are left.
    expect(2);
}

TEST_CASE("a page without any room is still shown after the book's shared scripts have changed")
{
    EditedBook book;
    (void)book.addPage();
    book.show(1);
    // Large blocks fill the page quickly, the small ones after them take what is left, until not
    // even 8 bytes can be had.
    while (ask(ObjNewNear, book.layer(), uint16_t(ObjectClass::MemoryBlock), 4000u)) {}
    while (ask(ObjNewNear, book.layer(), uint16_t(ObjectClass::MemoryBlock), 8u)) {}
    must(BookBumpCounter(book.enter().book));
    book.reopen();
    book.show(1);
}

TEST_CASE("while the session waits for the user, a copy has what he hasn't saved, and the book is as it was")
{
    const Replaced<bool (*)()> isKept(
        bookTrust.mayKeepUnsaved, +[] { return true; });
    TestBook own, saved;
    own.save();
    saved.save();
    own.set(*own.page(0), Property::Name, "mine");
    own.set(*own.book(), Property::OpenReadOnly, 1);
    saved.set(*saved.page(0), Property::Name, "saved");
    const std::string copy = fileOf(own, " (not saved).vlk"), copyOfSaved = fileOf(saved, " (not saved).vlk");
    {
        // The copies exist as long as this object does, and go at the end of its block.
        const KeepsUnsaved untilAnswered;
        {
            const TestBook kept(pathInHome(copy.substr(copy.rfind('/') + 1)));
            CHECK(kept.nameOf(*own.page(0)) == "mine");
            CHECK(kept.get(*kept.book(), Property::OpenReadOnly) == 0);  // he goes on with it
        }
        CHECK(own.get(*own.book(), Property::OpenReadOnly) == 1);
        // Making the copy must not count as saving: the book itself is still changed.
        CHECK(isChanged(*bookEntryOf(*own.book())));
        CHECK(std::filesystem::exists(copyOfSaved));
        // Once a book is saved its copy has no more use, and goes before the guard does.
        saved.save();
        CHECK(!std::filesystem::exists(copyOfSaved));
        {
            // A second guard within the first must not take the copy away when it ends.
            const KeepsUnsaved askedAgain;
        }
        CHECK(std::filesystem::exists(copy));
    }
    CHECK(!std::filesystem::exists(copy));
    {
        const KeepsUnsaved untilAnswered;
        // The copy is no longer as it was written, so the end of the guard has to leave it alone.
        std::ofstream(copy, std::ios::app) << "somebody has opened it and goes on there";
    }
    CHECK(std::filesystem::exists(copy));

    // As much again must be left, or he couldn't save the book itself.
    std::filesystem::resize_file(fileOf(own, ".vlk"), uint64_t{8} << 40);
    // The book's file now has a length of 8 TiB, so there isn't room for a copy and as much again.
    // The first name is still taken by the copy that was kept, hence the 2 in the name looked for.
    const KeepsUnsaved untilAnswered;
    CHECK(!std::filesystem::exists(fileOf(own, " (not saved 2).vlk")));
}

// Pages that come from another book, and the search for those who use a resource.

#include "tests/base/store/model.h"

#include "base/display/resourceproperties.h"
#include "base/display/resourcerequests.h"
#include "base/model/handlers.h"
#include "base/model/objectstreams.h"
#include "base/model/textrecords.h"
#include "base/model/viewer.h"
#include "base/store/resourceusers.h"
#include "base/value/stack.h"
#include "common/guards.h"
#include "platform/draw.h"
#include "platform/endrequest.h"
#include "platform/image.h"
#include "platform/memory.h"

namespace {

using Pages = MergeRequest::Pages;

// The source is named by its path, so a source book has to be saved before its changes can come
// along. first and last count from 1 and include both ends, while at is the index from 0 that the
// first copy gets: pages 3 to 4 at 1 become the pages with index 1 and 2.
Status merge(const TestBook& into, const TestBook& from, Pages pages, int at, int first = 0, int last = 0)
{
    const MergeRequest request{pages, from.path.c_str(), uint16_t(at), uint16_t(first), uint16_t(last)};
    return ask(CdbFileMerge, into.instance, &request).status();
}

// The model's side of an import that has succeeded: the copies have the next numbers.
void mergeModel(ModelBook& into, const ModelBook& from, size_t at, size_t first, size_t count)
{
    std::map<uint32_t, uint32_t> newBackgrounds;
    for (size_t i = 0; i < count; i++) {
        Thing page = from.pages[first + i];
        into.show(int(at + i));
        // emplace succeeds just for the first page on a background, so the model gains one copy
        // however many pages share it. The new ids come from the book, which is why the page is
        // shown first. A second copy made by the book would show in verify as a different number
        // of backgrounds.
        if (newBackgrounds.emplace(page.background, into.thread().background->id).second)
            into.backgrounds.emplace_back(*std::ranges::find(from.backgrounds, page.background, &Thing::id)).id =
                into.thread().background->id;
        page.id = into.thread().page->id;
        page.background = newBackgrounds[page.background];
        into.pages.insert(into.pages.begin() + long(at + i), page);
    }
}

RESREF newBitmap(const TestBook& book, uint8_t shade, int side = 2)
{
    // CreateBitmap copies the pixels, so the vector may die with this statement. A side of 200
    // gives 40,000 pixels of 4 bytes, or 160,000 bytes.
    const HBITMAP pixels = CreateBitmap(side, side, 1, 32, std::vector<uint32_t>(size_t(side * side), shade).data());
    const ResourceConversion conversion{.source = pixels, .form = PictureForm::Handle};
    RESREF made;
    book.enter();
    must(ask(ResMgrAddResource, &made, book.thread().book->number, ResourceType::Bitmap, nullptr,
             ResourceSource::Converted, toArg(&conversion)));
    DeleteObject(pixels);
    return made;
}

// One bitmap as a backdrop, on a button, for dragging an object in a group, in a field and in a record field.
struct PictureBook : EditedBook {
    // Ids follow the order of drawing in a layer: the button is 0, the rectangles are 1 and 2,
    // their group is 3 and the field is 4. The import test looks up object 4 by its number, so a
    // further object belongs after these.
    PictureBook()
    {
        save();
        // Nothing uses this first bitmap. It takes an id ahead of the picture, so that the copy in
        // a book without bitmaps gets another id and a user that still holds the old one is
        // noticed.
        newBitmap(*this, 1);
        picture = newBitmap(*this, 2);
        set(*background(), Property::Backdrop, 0, &picture);
        must(ask(CdbViewBkgnd, instance));
        draw(ObjectClass::RecordField);
        show(0);
        set(*object(ObjectClass::Button, draw(ObjectClass::Button)), Property::CheckedGraphic, 0, &picture);
        drawBoxes(2);
        set(*object(ObjectClass::Rectangle, 1), Property::DragImage, 0, &picture);
        group({1, 2});
        OBJATTRS attributes = plainAttributes();
        attributes.font.size = -333;
        const uint32_t field = draw(ObjectClass::Field, {{0, 0}, {900, 900}}, attributes);
        send(*object(ObjectClass::Field, field), StoreMessage::InsertGraphic, &picture, 0);
        send(*object(ObjectClass::RecordField, 0), StoreMessage::InsertGraphic, &picture, 0);
        addPage();
        const auto viewer = send(*book(), StoreMessage::NewViewer, ObjectClass::Viewer, 0);
        const Reference notes =
            must(askReference(CdbCreateGraphicRef, *book(), ObjectClass::Viewer, ObjectBy::Id, viewer));
        set(*notes, Property::Name, "notes");
        set(*notes, Property::Caption, "Notes");
        save();
    }

    RESREF picture;
};

// Their classes.
std::vector<ObjectClass> usersOf(const TestBook& book, const RESREF& resource)
{
    BookClient client(book);
    VALUE value;
    REQUIRE(VALUEnewRESOURCE(&client, &value, *book.book(), resource.type, ResourceBy::Id, resource.id));
    const VALUE list = CdbResourceUsedBy(value, *book.book(), &client, book.instance);
    std::vector<ObjectClass> classes;
    for (uint32_t i = 0; i < STACKgetSize(&client, list); i++) {
        REQUIRE(STACKelement(&client, &value, list, i));
        classes.push_back(classOf(CdbObjectOfHeapVALUE(&client, value)));
    }
    // Sorting makes the result independent of the order in which users are found. Duplicates stay,
    // so the length can be compared with the reference count.
    std::ranges::sort(classes);
    return classes;
}

// What a failed import must leave as it was.
std::string holdings(const EditedBook& book)
{
    // The counts are strung together and compared as one text, so a change in a number shows, but
    // not a change in what the counted things contain. For huge data the ids 1 to 99 are tried,
    // with no buffer, just to see whether they exist.
    std::string all = std::to_string(BookFontTableCount(book.enter().book)) + " fonts";
    const ResMgrEnumCallback goOn = [](const RESREF*, void*, VALUE) { return 1; };
    for (const ResourceType type : {ResourceType::Bitmap, ResourceType::Script, ResourceType::ScriptText})
        all += " " + std::to_string(must(ask(ResMgrEnum, type, book.thread().book->number, goOn, nullptr, 0)));
    for (uint16_t number = 1; number <= uint16_t(ObjectClass::Viewer); number++)
        if (const auto count = countObjectsOfClass(book.enter().book, ObjectClass(number)))
            all += " " + std::to_string(*count);
    for (uint16_t id = 1; id < 100; id++)
        all += ask(HugeGetData, book.file(), id, nullptr, 0) ? "h" : "";
    return all;
}

}

TEST_CASE("imported pages are what they were, on copies of the backgrounds that they use")
{
    ModelBook from(7), into(8);
    from.addPages(8);
    from.addAllClasses();
    for (int i = 0; i < 200; i++)
        from.change();
    from.save();
    into.addPages(2);
    // There are three pages now, so this is the last, with index 2. The reference stays with the
    // page when two others are put before it, and its index becomes 4.
    const Reference last = into.page(2);

    // One end lies past the last page, the other is page 0, which is none because pages count from
    // 1. The model is not told of either call, so a trace of them would show in verify.
    CHECK(merge(into, from, Pages::Range, 0, 3, int(from.pages.size()) + 1) == Status::OutOfRange);
    CHECK(merge(into, from, Pages::Range, 0, 0, 1) == Status::OutOfRange);
    must(Result<void>(merge(into, from, Pages::Range, 1, 3, 4)));
    CHECK(layerEntryOf(*last)->index == 4);
    // Pages 3 to 4 of the request are index 2 and count 2 for the model.
    mergeModel(into, from, 1, 2, 2);
    into.verify();
    // The store is given a pointer to this local variable, so it has to be taken back before the
    // next import, which would otherwise be cancelled too. The model skips the cancelled import,
    // and verify then finds what it may have left.
    std::atomic<uint8_t> bothShiftKeys{1};
    SetBreakFlag(&bothShiftKeys);
    CHECK(merge(into, from, Pages::All, 2) == Status::Cancelled);
    SetBreakFlag(nullptr);
    must(Result<void>(merge(into, from, Pages::All, 2)));
    mergeModel(into, from, 2, 0, from.pages.size());
    from.verify();
    into.verify();
    for (int i = 0; i < 100; i++)
        into.change();
    into.goOnWithCopy(true);
    into.verify();

    // This comes last because the counter no longer fits the book, which is not verified again. So
    // near the end of the 32-bit numbers, the import has to be refused.
    bookOf(into.enter().book).backgrounds.nextNumber = 0xFFFF0000;
    CHECK(merge(into, from, Pages::All, 0) == Status::TooLarge);
}

TEST_CASE("resources, fonts and viewers come along, and each resource knows its users")
{
    using enum ObjectClass;
    const std::vector users = {Background, Rectangle, Button, Field, RecordField};
    PictureBook from;
    CHECK(usersOf(from, from.picture) == users);

    EditedBook into;
    must(Result<void>(merge(into, from, Pages::All, 0)));
    // Pictures of buttons and texts lie in blocks of their own, which move.
    into.show(0);
    // The offset is kept to prove that the field moves. The block of 600 bytes, made and freed at
    // once, disturbs the storage of the layer before the compacting save. If the field stayed in
    // place, the checks of its picture and font would say nothing about moved blocks.
    const uint16_t field = into.offset(4);
    must(ask(ObjFreeNear, into.layer(), must(ask(ObjNewNear, into.layer(), 0, 600))));
    into.path = pathInHome("pictures.vlk");
    must(ask(CdbFileSaveAs, into.instance, SaveAsRequest{.path = into.path.c_str(), .compact = true}));
    into.revert();
    CHECK(into.offset(4) != field);
    RESREF copy;
    into.get(*into.background(), Property::Backdrop, &copy);
    CHECK(copy.id != from.picture.id);
    CHECK(usersOf(into, copy) == users);
    CHECK(must(ask(ResMgrGetRefCnt, copy.type, copy.id, copy.book)) == users.size());
    FDESC font;
    BookFontGetDesc(fieldOf(into.at(4)).font, &font);
    CHECK(font.size == -333);
    CHECK(into.findings() == "");

    must(Result<void>(merge(into, from, Pages::All, 0)));
    CHECK(into.recordsOf(Viewer) == 2);
    CHECK(askReference(CdbCreateGraphicRef, *into.book(), Viewer, ObjectBy::Name, toArg("notes")));
}

TEST_CASE("an object that claims a font as its drag image brings none along")
{
    EditedBook from, into;
    from.drawBoxes(1);
    const std::string font("no letters");
    must(IconResNew(from.file(), ResourceType::Font, nullptr, uint32_t(font.size()), font.data()));
    // Type and id are written straight into the record, past the property that sets a drag image.
    // Both ways into a book, the import of a file and the reading of transferred objects, have to
    // refuse the result.
    RareData* const rare = must(GraphicRareEnsure(from.at(0)));
    rare->dragImageType = uint16_t(ResourceType::Font);
    rare->dragImageId = 101;
    from.save();
    const GlobalBlock object = must(XferWriteSelection(std::array{from.at(0)}));
    CHECK(merge(into, from, Pages::All, 0) == Status::Damaged);
    CHECK(XferReadObjects(into.layer(), object.handle(), Arrival::Pasted).status() == Status::Damaged);
}

TEST_CASE("a large resource keeps its data when a compacting save gives huge data other ids")
{
    EditedBook book;
    book.save();
    // These 10 bytes take an id for huge data before the bitmap does, and nothing here refers to
    // them. The data of the bitmap can thus change its id in the compacting save, while the bitmap
    // is still asked for by the same resource id.
    must(HugeNewData(book.file(), 10));
    const uint16_t id = newBitmap(book, 7, 200).id;
    const auto bytes = [&] {
        const HGLOBAL data = must(ask(ResMgrExtract, ResourceType::Bitmap, id, book.thread().book->number));
        const AtExit free([&] { GlobalFree(data); });
        return std::string(static_cast<const char*>(GlobalLock(data)), GlobalSize(data));
    };
    const std::string before = bytes();
    book.path = pathInHome("large.vlk");
    must(ask(CdbFileSaveAs, book.instance, SaveAsRequest{.path = book.path.c_str(), .compact = true}));
    book.revert();
    CHECK((bytes() == before));
}

TEST_CASE("on another background, texts go to the record fields of the same names, and the others in their order")
{
    const auto addFields = [](EditedBook& book, std::vector<const char*> names) {
        must(ask(CdbViewBkgnd, book.instance));
        for (const char* const name : names)
            book.set(*book.object(ObjectClass::RecordField, book.draw(ObjectClass::RecordField)), Property::Name, name);
        book.show(0);
    };
    EditedBook from;
    addFields(from, {"a", "b"});
    from.set(*from.object(ObjectClass::RecordField, 0), Property::Text, "A");
    from.set(*from.object(ObjectClass::RecordField, 1), Property::Text, "B");
    from.save();
    // The source has A in field a and B in field b. With x, B, a both texts find their names,
    // whatever the case of the letters, and x stays empty. With b, x, y the text A has no namesake
    // and takes the first field that is left, x. With b alone no field is left, and A is dropped.
    const struct {
        std::vector<const char*> names;
        std::string texts;
    } cases[] = {{{"x", "B", "a"}, ",B,A,"}, {{"b", "x", "y"}, "B,A,,"}, {{"b"}, "B,"}};
    for (const auto& c : cases) {
        EditedBook into;
        addFields(into, c.names);
        must(Result<void>(merge(into, from, Pages::RangeWithoutBackground, 0, 1, 1)));
        into.show(0);
        // The texts of a page have to lie in the order of their field ids. In the first case A
        // comes first in the source but goes to field 2, and B goes to field 1, so keeping the
        // order of the source would break this.
        CHECK(std::ranges::is_sorted(recordTextsOfPage(into.layer()), {}, [&](uint16_t text) {
            return must(storedNear<RecordTextBlock>(into.layer(), text))->recordFieldId.get();
        }));
        BookClient client(into);
        std::string texts;
        for (uint32_t id = 0; id < c.names.size(); id++) {
            const ARG text = into.get(*into.object(ObjectClass::RecordField, id), Property::Text, &client);
            texts += client.textOf(VALUE{uint32_t(text)}) + ",";
        }
        CHECK(texts == c.texts);
        CHECK(into.get(*into.book(), Property::BackgroundCount) == 1);
        CHECK(into.findings() == "");
    }
}

TEST_CASE("whichever allocation of an import fails, nothing of it stays")
{
    ModelBook withScripts(5);
    withScripts.addPages(2);
    withScripts.addAllClasses();
    withScripts.save();
    PictureBook withPictures;
    const std::pair<const TestBook*, Pages> cases[] = {
        {&withScripts, Pages::All}, {&withScripts, Pages::RangeWithoutBackground}, {&withPictures, Pages::All}};
    for (const auto& [from, pages] : cases) {
        CAPTURE(int(pages));
        int failures = 0;
        // Each round lets a later allocation fail, in a new target, so that leftovers of one
        // failure cannot blur the next.
        for (int failing = 1; failing < 40; failing++) {
            CAPTURE(failing);
            ModelBook into(1);
            const std::string before = holdings(into);
            TestFailAllocation(failing);
            const Status status = merge(into, *from, pages, 1, 1, 3);
            // Switched off before the checks, whose own allocations must not fail.
            TestFailAllocation(0);
            // It refuses a segment that nobody refers to.
            REQUIRE(into.trySaveAs(pathInHome("nothing.vlk"), true) == Status::Ok);
            // An import may get over a failed allocation, so success at one number does not mean
            // success at the higher ones, and the loop goes on.
            if (status == Status::Ok)
                continue;
            failures++;
            REQUIRE(holdings(into) == before);
            into.verify();
        }
        // Without this, the loop would also pass if no allocation of the import were ever made to
        // fail.
        CHECK(failures >= 4);
    }
}

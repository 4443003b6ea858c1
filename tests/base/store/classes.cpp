// Class tables, delivery, and what can be asked about classes.

#include "base/model/builtins.h"
#include "base/model/graphic.h"
#include "base/objfile/format.h"
#include "base/store/classfacts.h"
#include "base/store/classtable.h"
#include "base/store/sources.h"
#include "base/tables/objectclass.h"
#include "platform/draw.h"
#include "platform/image.h"
#include "tests/base/book.h"
#include "tests/base/value/client.h"
#include "tests/base/walker.h"
#include "tests/boxes.h"
#include "util/names.h"

namespace {

Result<ObjectClass> enter(const TestBook& book, CLASSINFO info, const char* source = nullptr)
{
    STATUS status;
    CLASSDESC desc{
        .table = book.enter().classes, .sourceName = source, .linked = true, .sourceKind = SourceKind::Library};
    info.status = &status;
    CdbClassTblRegister(0, &info, &desc);
    TRY(status);
    return desc.number;
}

OP newRecord(const TestBook& book, ObjectClass objectClass, uint32_t size)
{
    const OP page = book.enter().page;
    return ObjNearToOP(page, must(ask(ObjNewNear, page, uint16_t(objectClass), size)));
}

}

TEST_CASE("a book has the built-in classes under their numbers, and opening it changes nothing")
{
    TestBook book;
    book.reopen();
    const OP record = book.enter().book;
    const std::pair<const char*, int> classes[] = {{"book", 1},        {"Page", 5},       {"RoundedRectangle", 13},
                                                   {"*ClassTbl*", 58}, {"*VlxBase*", 60}, {"Viewer", 38}};
    for (const auto& [name, number] : classes)
        CHECK(must(CdbClassNumberFromName(record, name)) == number);
    CHECK(CdbClassNumberFromName(record, "Teapot").status() == Status::UnknownClass);
    STATUS status;
    CHECK(CdbLookupClassOfVALUE(&status, *book.book(), "Teapot") == noSuchClass);
    CHECK(must(countObjectsOfClass(record, ObjectClass::Page)) == 1);
    CHECK(!book.get(*book.book(), Property::IsChanged));
    CHECK(checkBook(book.file()) == "");
}

TEST_CASE("delivery calls only the record's own class, and not for a record that is too short")
{
    TestBook book;
    const OP plain = newRecord(book, must(enter(book, {.name = "Plain", .parentName = "Rectangle"})), 40);
    CHECK(must(sendMessage(plain, StoreMessage::GetClass)) == 61);
    CHECK(must(getProperty(plain, Property::ClassNumber)) == 0);
    CHECK(getProperty(newRecord(book, ObjectClass::Rectangle, 20), Property::Visible).status() == Status::Damaged);
    CHECK(sendMessage(plain, nearOffsetOf(plain) + 2, StoreMessage::GetClass).status() == Status::Damaged);
}

TEST_CASE("a property is looked for up to the grandparent")
{
    TestBook book;
    Client scripts;
    constexpr PropTemplate flavour{"flavour", Property{0x9100}, PropertyType::Text};
    const PropertyListEntry old[] = {flavour, Property::TextAlignment}, young[] = {Property::Name};
    must(enter(book, {.name = "Old", .properties = old}));
    must(enter(book, {.name = "Middle", .parentName = "Old"}));
    const OP record =
        newRecord(book, must(enter(book, {.name = "Young", .parentName = "Middle", .properties = young})), 4);

    CHECK(must(CdbClassFindPropByName(record, ObjectClass{}, "FLAVOUR")) == flavour.number);
    CHECK(CdbClassFindPropByName(record, ObjectClass{}, "bounds").status() == Status::NotSupported);
    CHECK(CdbClassPropType(record, ObjectClass{99}, Property::Name).status() == Status::UnknownClass);
    const Property except[] = {Property::TextAlignment, {}};
    CHECK(scripts.text(must(CdbClassPropList(record, &scripts.packet, except))) == "name,flavour");

    const VALUE choices = must(CdbClassPropEnumPairs(record, &scripts.packet, Property::TextAlignment));
    const std::pair<const char*, VALUE> cases[] = {
        {"CENTER", makeValue(KindInteger, 2)}, {"3", makeValue(KindInteger, 3)}, {"7", noValue}, {"askew", noValue}};
    for (const auto& [text, value] : cases)
        CHECK(CdbClassPropEnumValue(&scripts.packet, choices, scripts.string(text)) == value);
}

TEST_CASE("classes of several sources may have one name, and the table holds 189 at most")
{
    TestBook book;
    const OP record = book.enter().book;
    const std::string longest(30, 'x');
    const auto uniqueName = [&](const std::string& name, const char* source) {
        return std::string(must(uniqueNameOfClass(record, must(enter(book, {.name = name.c_str()}, source)))));
    };
    CHECK(uniqueName("Dial", "A.DLL") == "Dial");
    CHECK(uniqueName("Dial", "B.DLL") == "Dial1");
    CHECK(uniqueName("Dial", "C.DLL") == "Dial2");
    CHECK(uniqueName("Dial", "B.DLL") == "Dial1");
    CHECK(uniqueName(longest, "A.DLL") == longest);
    CHECK(uniqueName(longest, "B.DLL") == longest.substr(1) + "1");
    CHECK(CdbLookupNumber(SYM_TOOLS, "dial1") == 62 + 50);

    for (int number = 66; number <= 189; number++)
        CHECK(must(enter(book, {.name = ("c" + std::to_string(number)).c_str()})) == ObjectClass(number));
    CHECK(!enter(book, {.name = "OneMore"}));
    CdbClassEntryRemove(storeContext.classes, ClassEntryByName(storeContext.classes, "c70"));
    CHECK(must(enter(book, {.name = "OneMore"})) == ObjectClass(70));
    CHECK(checkBook(book.file()) == "");
}

TEST_CASE("a class must fit the objects that the book has of it")
{
    TestBook book;
    Boxes boxes;
    const ObjectClass number = must(enter(book, {.version = 2, .extraBytes = 8, .name = "Dial"}));
    CHECK(enter(book, {.version = 2, .extraBytes = 10, .name = "Dial"}).status() == Status::ExtensionNotLoaded);
    CHECK(enter(book, {.version = 1, .extraBytes = 8, .name = "Dial"}).status() == Status::ExtensionNotLoaded);
    CHECK(must(enter(book, {.version = 3, .extraBytes = 10, .name = "Dial"})) == number);
    CHECK(!boxes.told("internal error"));
}

TEST_CASE("a source is unlinked only without objects, and when all instances agree")
{
    TestBook book;
    static int removed;
    const auto countRemovals = [](STATUS*, OP, StoreMessage message, ARG, ARG) -> ARG {
        return removed += message == StoreMessage::ClassRemoved;
    };
    const ObjectClass dial = must(enter(book, {.name = "Dial", .handlers = {countRemovals}}, "DIAL.DLL"));
    const OP record = storeContext.book;
    must(addSourceName(storeContext.classes, "DIAL.DLL"));
    const SourceDescription source{"C:\\Tools\\dial.dll"};
    CHECK(must(ClassTblLinkSource(record, source)) == Linked::Already);

    must(ClassEntryAddUse(record, dial));
    CHECK(must(ClassTblUnlinkSource(record, source)) == Unlinked::InUse);
    must(ClassEntryRelease(record, dial));
    book.client = [](Notice, ARG, ARG) { return 0; };
    CHECK(ClassTblUnlinkSource(record, source).status() == Status::ExtensionNotLoaded);
    CHECK(removed == 0);

    book.client = nullptr;
    CHECK(must(ClassTblUnlinkSource(record, source)) == Unlinked::Done);
    CHECK(removed == 1);
    Boxes boxes;
    CHECK(must(ClassTblUnlinkSourceNotify(record, source)) == Unlinked::NotLinked);
    CHECK(boxes.told("It is not currently installed."));
}

TEST_CASE("a system book may have no extensions")
{
    TestBook book;
    book.save();
    must(enter(book, {.name = "Dial"}));
    book.save();
    book.close();
    findInstance(book.instance)->opensSystemBooks = true;
    CHECK(ask(CdbFileOpen, book.instance, book.path.c_str()).status() == Status::ExtensionsNotAllowed);
    findInstance(book.instance)->opensSystemBooks = false;
    CHECK(ask(CdbFileOpen, book.instance, book.path.c_str()).status() == Status::ExtensionNotLoaded);
}

TEST_CASE("whichever byte of a class table is changed, it loads or ends with a status")
{
    TestBook book;
    const Boxes boxes;
    const ObjFile file = book.file();
    CLASSTABLE* const table = book.enter().classes;
    const RecordLock stored = must(lockNear(table->record, nearOffsetOf(table->record)));
    const auto entries = classEntriesOf(table);
    std::vector<uint8_t*> bytes;
    for (const auto& [start, size] :
         {std::pair<void*, size_t>{stored.op(), 14}, {entries[3], 38}, {entries.back(), 38}})
        for (size_t i = 0; i < size; i++)
            bytes.push_back(static_cast<uint8_t*>(start) + i);
    for (uint8_t* const byte : bytes)
        for (const uint8_t bits : {0x02, 0x80}) {
            const ObjFile copy = must(ObjFileNewTemp(currentBookType));
            *byte ^= bits;
            const OH handle = must(ObjCopySeg(file, handleOfRecord(stored.op()), copy));
            *byte ^= bits;
            must(ObjSetHdrLong(copy, HDR_CLASS_TABLE, handle));
            if (const auto loaded = ClassTblLoad(copy, Extensions::Allowed)) {
                CHECK(*loaded);
                ClassTblDelete(*loaded);
            }
            must(ask(ObjFileClose, copy, 1));
        }
    CHECK(!boxes.told("internal error"));
}

TEST_CASE("a flat placeholder is hit within one pixel, a point never")
{
    TestBook book;
    const OP object = newRecord(book, ObjectClass{60}, 56);
    const struct {
        RECT16 bounds;
        POINT16 point;
        bool hits;
    } cases[] = {
        {{100, 100, 400, 100}, {200, 114}, true},
        {{100, 100, 400, 100}, {200, 115}, false},
        {{100, 100, 100, 400}, {114, 200}, true},
        {{100, 100, 100, 100}, {100, 100}, false},
    };
    for (const auto& c : cases) {
        graphicOf(object).bounds = c.bounds;
        CHECK(must(sendMessage(object, StoreMessage::HitTestObject, packPoint(c.point))) == c.hits);
    }
}

TEST_CASE("a placeholder is drawn as a crossed rectangle")
{
    TestBook book;
    const Reference object = book.newObject(ObjectClass{60}, {0, 0, 600, 600});
    const HBITMAP bitmap = HBITMAP(book.get(*object, Property::RenderedBitmap, RGB(0, 255, 0)));
    const HDC pixels = CreateCompatibleDC(0);
    SelectObject(pixels, bitmap);
    const auto hasInk = [&](int x, int y) {
        return std::ranges::any_of(std::array{-1, 0, 1, 2}, [&](int dx) { return GetPixel(pixels, x + dx, y) == 0; });
    };
    CHECK((hasInk(10, 10) && hasInk(30, 10) && hasInk(0, 20) && !hasInk(20, 10)));
    DeleteDC(pixels);
    DeleteObject(bitmap);
}

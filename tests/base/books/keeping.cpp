// What must not get lost: a change that is the only one since the last save, and data that
// lies outside of its owner's segment.

#include "tests/base/editing.h"
#include "tests/base/resources.h"

#include "base/books/inner/saving.h"
#include "base/model/requests.h"
#include "base/model/textrecords.h"
#include "base/model/userproperties.h"
#include "base/store/trust.h"
#include "common/guards.h"
#include "platform/test.h"

#include <sys/wait.h>

#include <filesystem>
#include <fstream>

namespace {

Reference mainViewer(const TestBook& book)
{
    return must(askReference(CdbCreateGraphicRef, *book.book(), ObjectClass::Viewer, ObjectBy::Id, 0));
}

void giveHugeProperty(OP owner)
{
    const std::string large(40000, 'x');
    const auto request = USERPROPREQ::ofBytes("large", large.data(), large.size());
    must(setProperty(owner, Property::UserProperty, &request));
}

size_t hugeBlocksInFile(ObjFile file)
{
    size_t count = 0;
    for (uint16_t id = 1; id < 20; id++)
        count += TestWalker(file).hasHugeData(id, 1);
    return count;
}

const auto mayKeep = [] { return true; };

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
    book.set(*book.page(1), Name, "twin");
    book.set(*book.page(2), Name, "twin");
    const auto note = USERPROPREQ::ofBytes("note", "a", 1), noNote = USERPROPREQ::ofBytes("note", nullptr, 0);
    book.set(*book.page(1), UserProperty, &note);
    book.save();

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
    const uint32_t fields[] = {book.draw(ObjectClass::RecordField), book.draw(ObjectClass::RecordField)};
    (void)book.addPage();
    book.show(1);
    giveHugeProperty(book.at(book.draw(ObjectClass::Rectangle)));
    giveHugeProperty(book.layer());
    for (const uint32_t id : fields) {
        const Reference field =
            must(askReference(CdbCreateGraphicRef, *book.shownPage(), ObjectClass::RecordField, ObjectBy::Id, id));
        book.set(*field, Property::Text, "word");
        giveHugeProperty(book.at(uint32_t(book.set(*field, Property::MakeHotword, MAKELONG(0, 4)))));
    }
    giveHugeProperty(CdbObjectOfVALUE(*mainViewer(book)));
    const auto hidden = OH(book.send(*book.book(), StoreMessage::FindPage, PageBy::Hidden));
    giveHugeProperty(must(lockRecord(book.file(), hidden)).op());

    const auto expect = [&](size_t blocks) {
        TestWalker walker(book.file());
        REQUIRE(walker.collect());
        CHECK(walker.hugeData.size() == blocks);
        CHECK(hugeBlocksInFile(book.file()) == blocks);
    };
    expect(6);

    const OP background = book.enter().background;
    must(sendMessage(background, StoreMessage::RemoveObject, nearOffsetOf(findObjectOfLayer(background, fields[0]))));
    must(BackgroundSyncRecordFields(background, book.layer(), HIWORD(handleOfRecord(book.layer())), 0));
    expect(5);
    auto& text = *static_cast<TEXTBLOCK*>(ObjNearToOP(book.layer(), recordTextsOfPage(book.layer())[0]));
    const uint16_t runs = std::exchange(text.runs, 0x7777);
    CHECK(book.findings() != "");
    text.runs = runs;
    CHECK(book.findings() == "");

    book.show(0);
    book.send(*book.book(), StoreMessage::DeletePage, 1);
    expect(2);
}

TEST_CASE("a page without any room is still shown after the book's shared scripts have changed")
{
    EditedBook book;
    (void)book.addPage();
    book.show(1);
    while (ask(ObjNewNear, book.layer(), uint16_t(ObjectClass::MemoryBlock), 4000u)) {}
    while (ask(ObjNewNear, book.layer(), uint16_t(ObjectClass::MemoryBlock), 8u)) {}
    must(BookBumpCounter(book.enter().book));
    book.reopen();
    book.show(1);
}

TEST_CASE("a copy of what isn't saved leaves room to save it, and a large one is seldom written")
{
    const Replaced<bool (*)()> isKept(bookTrust.mayKeepUnsaved, mayKeep);
    TestBook own, small;
    own.save();
    small.save();
    const auto keptOf = [&](const TestBook& book, const std::string& end = " (not saved).vlk") -> std::string {
        std::ifstream copy(fileOf(book, end));
        const std::string bytes(std::istreambuf_iterator<char>(copy), {});
        for (const char* name : {"third", "second", "first"})
            if (bytes.find(name) != bytes.npos)
                return name;
        return "";
    };
    const auto keptAfter = [&](int seconds) {
        TestClock(seconds * 1000);
        TestPump(1);
        siginfo_t ended;
        waitid(P_ALL, 0, &ended, WEXITED | WNOWAIT);
        return keptOf(own);
    };
    own.set(*own.page(0), Property::Name, "first");
    std::filesystem::resize_file(fileOf(own, ".vlk"), uint64_t{8} << 40);
    const KeepsUnsaved untilAnswered;
    CHECK(keptAfter(0) == "");
    std::filesystem::resize_file(fileOf(own, ".vlk"), 40 << 20);
    CHECK(keptAfter(11) == "first");
    own.set(*own.page(0), Property::Name, "second");
    small.set(*small.page(0), Property::Name, "second");
    CHECK(keptAfter(11) == "first");
    CHECK(keptOf(small) == "second");  // it doesn't wait for the large one
    CHECK(keptAfter(40) == "second");

    std::ofstream(fileOf(own, " (not saved).vlk"), std::ios::app) << "somebody has opened it and goes on there";
    own.set(*own.page(0), Property::Name, "third");
    CHECK(keptAfter(50) == "second");
    CHECK(keptOf(own, " (not saved 2).vlk") == "third");
}

TEST_CASE("what isn't saved is kept in the user's home once the book's folder takes no file, and never nowhere")
{
    const Replaced<bool (*)()> isKept(bookTrust.mayKeepUnsaved, mayKeep);
    const std::string home = std::getenv("HOME");
    TestBook made;
    made.save();
    std::filesystem::create_directory(home + "/stick");
    std::filesystem::copy_file(fileOf(made, ".vlk"), home + "/stick/diary.vlk");
    TestBook own(pathInHome("stick\\diary.vlk"));
    const auto keptAfter = [&](const char* change, int64_t room) {
        own.set(*own.page(0), Property::Name, change);
        TestFullDisk(room);
        TestClock(11'000);
        TestPump(1);
        siginfo_t ended;
        waitid(P_ALL, 0, &ended, WEXITED | WNOWAIT);
        TestFullDisk(-1);
        return std::pair(std::filesystem::exists(home + "/stick/diary (not saved).vlk"),
                         std::filesystem::exists(home + "/diary (not saved).vlk"));
    };
    const KeepsUnsaved untilAnswered;
    CHECK(keptAfter("first", -1) == std::pair(true, false));
    std::filesystem::create_symlink("/proc/version", home + "/stick/.new");
    CHECK(keptAfter("second", 0) == std::pair(true, false));
    CHECK(keptAfter("third", -1) == std::pair(true, true));
    CHECK(keptAfter("fourth", -1) == std::pair(false, true));
}

TEST_CASE("what the user gives up as the session ends is in his trash as it was, or as the last copy has it")
{
    const Replaced<bool (*)()> isKept(bookTrust.mayKeepUnsaved, mayKeep);
    TestBook own;
    own.save();
    own.set(*own.page(0), Property::Name, "copied");
    const KeepsUnsaved untilAnswered;
    siginfo_t ended;
    waitid(P_ALL, 0, &ended, WEXITED | WNOWAIT);
    own.set(*own.page(0), Property::Name, "given up");
    const std::filesystem::path trash = std::getenv("HOME") + std::string("/Trash");
    for (const auto& [end, wanted] : {std::pair(" (not saved 2).vlk", "given up"), {" (not saved).vlk", "copied"}}) {
        throwAwayChanges(*own.book());
        std::ifstream copy(trash / "files" / std::filesystem::path(fileOf(own, end)).filename());
        CHECK(std::string(std::istreambuf_iterator<char>(copy), {}).find(wanted) != std::string::npos);
        std::filesystem::remove_all(trash);
        TestFullDisk(0);
    }
    TestFullDisk(-1);
}

TEST_CASE("a save that runs while a copy of what isn't saved is written takes nothing from that")
{
    const Replaced<bool (*)()> isKept(bookTrust.mayKeepUnsaved, mayKeep);
    TestBook own;
    const std::string film = "a film";
    const uint16_t id = must(HugeNewData(own.file(), uint32_t(film.size())));
    must(HugePutData(own.file(), id, film.data(), uint32_t(film.size())));
    own.save();
    own.set(*own.page(0), Property::Name, "changed");
    const KeepsUnsaved untilAnswered;
    pid_t writer = 0;
    std::ifstream("/proc/thread-self/children") >> writer;
    REQUIRE(writer > 0);
    kill(writer, SIGSTOP);
    must(HugeFreeData(own.file(), id));
    must(ObjFileSave(own.file(), 0, 0));
    kill(writer, SIGCONT);
    siginfo_t ended;
    waitid(P_PID, id_t(writer), &ended, WEXITED | WNOWAIT);
    std::ifstream copy(fileOf(own, " (not saved).vlk"));
    const std::string bytes(std::istreambuf_iterator<char>(copy), {});
    CHECK((bytes.empty() || bytes.find(film) != bytes.npos));
}

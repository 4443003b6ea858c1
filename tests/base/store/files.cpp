// Books of instances: made, opened, shared, saved and closed.

#include "base/model/stored.h"
#include "base/objfile/format.h"
#include "base/store/trust.h"
#include "base/tables/notice.h"
#include "base/tables/objectclass.h"
#include "common/guards.h"
#include "platform/control.h"
#include "platform/test.h"
#include "platform/text.h"
#include "tests/base/book.h"
#include "tests/base/walker.h"

#include <filesystem>

namespace {

// A book with so many pages that nobody has open.
std::string savedBook(int pages)
{
    TestBook book;
    while (book.pageCount() < pages)
        book.addPage();
    book.save();
    return book.path;
}

// Instances share a loaded book with its unsaved changes, so this tells what is in the file only
// when nobody has the book loaded.
int pagesInFile(const std::string& path) { return TestBook(path).pageCount(); }

// Loads it for a reference, and gives it one more page.
Reference changeUnseen(const TestBook& through, const std::string& path)
{
    // No instance shows this book, it is loaded for the reference alone. The instance of the other
    // book merely carries the calls.
    Reference other = must(askReference(CdbCreateBookRef, through.instance, path.c_str()));
    through.send(*other, StoreMessage::NewPage, 0, 1);
    return other;
}

// The type is what the copy claims to be, so a test can have a file of any version made from a
// book of today.
void copyAs(const TestBook& book, const std::string& path, uint32_t type)
{
    must(ask(ObjFileCOPY, book.file(), path.c_str(), 1, 0, type, 0));
}

// Both callbacks add to it, and the tests empty it first. A book that is asked about twice gives
// its path twice, which fails a comparison with one path.
std::string asked;
// What both callbacks answer. It has to be set before the call that asks.
int reply;

int askUser(const char* path, SaveKind, const char*)
{
    asked += path;
    return reply;
}

// The query passes its arguments in another form than the clearing of references does, but the
// answer is the same.
int queryUser(const char* path, VALUE, SaveKind kind) { return askUser(path, kind, ""); }

}

TEST_CASE("two instances share a book, and its file is closed with the last of them")
{
    TestStore store;
    const std::string path = savedBook(1);
    // Counts the entries for open files. The listing itself is open meanwhile and counts too, but
    // it does so both times, so the comparison holds.
    const auto openFiles = [] { return std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {}); };
    const auto before = openFiles();
    {
        // The second instance spells the path in capitals and must still find the loaded book,
        // since case makes no difference in file names.
        TestBook first(path), second(CharUpper(std::string_view(path)));
        CHECK(*first.book() == *second.book());
        first.addPage();
        first.close();
        // The page that was added through the first instance is still there once that instance has
        // left.
        CHECK(second.pageCount() == 2);
        must(ask(CdbViewNone, second.instance));
        must(ask(CdbFileClose, second.instance, 0));
        CHECK(loadedBooks().empty());
    }
    CHECK(openFiles() == before);
    CHECK(pagesInFile(path) == 2);
}

TEST_CASE("what can't be done with a book ends with its status")
{
    TestBook book;
    const std::string other = savedBook(1);
    char buffer[bookPathSize];
    // The instance has a book already, and has to close it before it can open another.
    CHECK(ask(CdbFileOpen, book.instance, other.c_str()).status() == Status::WrongState);
    CHECK(ask(CdbFileSave, book.instance, 0, SaveOptions()).status() == Status::NeverSaved);
    CHECK(ask(CdbFilePath, book.instance, buffer, int(sizeof buffer)).status() == Status::BufferTooSmall);
    must(ask(CdbViewNone, book.instance));
    // Closing as other tests do it is refused here, because this book has never been saved and so
    // has no file to go to.
    CHECK(ask(CdbFileClose, book.instance, 0).status() == Status::BadValue);
    book.close();
    CHECK(ask(CdbCreateBookRef, book.instance, nullptr).status() == Status::WrongState);
    CHECK(ask(CdbFileOpen, book.instance, pathInHome("missing.vlk").c_str()).status() == Status::BadArgument);

    book.path = other;
    book.open();
    const MergeRequest itself{.path = other.c_str()};
    CHECK(ask(CdbFileMerge, book.instance, &itself).status() == Status::MergeWithItself);
    TestBook system;
    // The first instance still has the file open as an ordinary book. This one would open it as a
    // system book, and it can't be both at once.
    findInstance(system.instance)->opensSystemBooks = true;
    CHECK(ask(CdbCreateBookRef, system.instance, other.c_str()).status() == Status::AlreadyOpen);
}

TEST_CASE("a book of an older version opens and is saved as one of ours, unless it is too old")
{
    TestBook book;
    const std::string path = pathInHome("old.vlk");
    // The same copy is made twice over the same path, with different type numbers. One is known
    // but too old, the other is no book's.
    for (const auto& [type, status] : {std::pair(0x02000002u, Status::BookTooOld), {0x0A000001u, Status::NotABook}}) {
        copyAs(book, path, type);
        CHECK(ask(CdbCreateBookRef, book.instance, path.c_str()).status() == status);
    }
    copyAs(book, path, 0x08900001);
    {
        TestBook old(path);
        old.addPage();
        old.save();
    }
    // Saving has turned the copy, whose type was 0x08900001, into a book of the current type.
    CHECK(must(ask(ObjFileType, path.c_str())) == currentBookType);
}

TEST_CASE("lists of the first form are rebuilt when their book is opened")
{
    TestBook book;
    book.addPage();
    book.addPage();
    book.save();
    {
        const OP record = book.enter().book;
        // The place of the first chunk's handle in the directory, the bytes before a chunk's first
        // entry, and the size of an entry in the first form.
        constexpr int firstChunk = 8, head = 5, oldEntry = 12;
        const OH handle = loadNumber<OH>(ObjNearToOP(record, bookOf(record).pages.directory + firstChunk));
        const RecordLock chunk = must(lockRecord(book.file(), handle));
        auto* const bytes = static_cast<uint8_t*>(chunk.op());
        // This bit tells the two forms apart. Without it the chunk is read as a list of the first
        // form.
        bytes[0] &= ~2;
        // Moves the entries of the three pages together: they stood sizeof(ListEntry) apart and
        // now begin at bytes 5, 17 and 29. Going from front to back, no entry is overwritten
        // before it has been moved, and memmove allows an entry to overlap its new place.
        for (size_t i = 0; i < 3; i++)
            std::memmove(bytes + head + i * oldEntry, bytes + head + i * sizeof(ListEntry), oldEntry);
        touchQuietly(bytes);
    }
    // The chunk's lock is gone by now. Opening has to notice the old form and rebuild the list, so
    // that page 2 is found by its number and the check has nothing to tell.
    book.reopen();
    CHECK(book.get(*book.page(2), Property::IdNumber) == 2);
    CHECK(checkBook(book.file()) == "");
}

TEST_CASE("a save that fails keeps the book open and changed")
{
    TestBook book;
    book.save();
    book.addPage();
    must(ask(CdbViewNone, book.instance));
    // With 0 no more can be written, and -1 takes the limit away again.
    TestFullDisk(0);
    // The close fails because it saves first. The book stays with its instance, so the same call
    // works once there is room, and the file then has both pages.
    CHECK(!ask(CdbFileClose, book.instance, 0));
    TestFullDisk(-1);
    must(ask(CdbFileClose, book.instance, 0));
    CHECK(pagesInFile(book.path) == 2);
}

TEST_CASE("a copy replaces a loaded book only when nobody shows it or has changed it")
{
    TestBook book;
    const std::string path = savedBook(3);
    const auto copy = [&](bool overwrite) {
        return ask(CdbFileSaveAs, book.instance, SaveAsRequest{.path = path.c_str(), .overwrite = overwrite}).status();
    };
    {
        const TestBook shown(path);
        CHECK(copy(true) == Status::TargetIsOpen);
    }
    const Reference target = changeUnseen(book, path);
    // The existing file is reported before anything else when overwriting isn't allowed, though
    // the target is loaded and changed too.
    CHECK(copy(false) == Status::TargetExists);
    CHECK(copy(true) == Status::TargetIsOpen);
    // Once saved, the target is still loaded, but nothing of it would be lost, so the copy may
    // take its place.
    must(ask(CdbFileSave, *target, 0, SaveOptions()));
    // A reference to a page of the old contents, taken to see what becomes of it when they are
    // replaced.
    const Reference page = must(askReference(CdbCreatePageRef, *target, PageBy::First, 0));
    CHECK(copy(true) == Status::Ok);
    // The reference to the book now gives the copy with its 1 page, where the target had 3 + 1 =
    // 4. The page's own reference must not slip over to a page of the copy.
    CHECK(book.get(*target, Property::PageCount) == 1);
    CHECK(getProperty(book.instance, *page, Property::ObjectCount).status() == Status::NotFound);
}

TEST_CASE("a changed book that nobody shows is saved as it or the user says, and opens again for a reference")
{
    // Yes saves without a question and No drops the change. Ask and System leave it to the
    // callback, where 1 saves and 0 drops. In the last row there is no callback and the book isn't
    // saved, so it stays open and keeps its second page in memory.
    const struct {
        SaveOnClose setting;
        SaveBookCallback callback;
        int reply;
        bool asks, staysOpen;
        int pages;
    } cases[] = {
        // clang-format off
        {SaveOnClose::Yes, askUser, 0, false, false, 2},   {SaveOnClose::No, askUser, 1, false, false, 1},
        {SaveOnClose::Ask, askUser, 1, true, false, 2},    {SaveOnClose::System, askUser, 0, true, false, 1},
        {SaveOnClose::No, nullptr, 0, false, true, 2},
        // clang-format on
    };
    TestBook book;
    for (const auto& c : cases) {
        // Names the row by its index when a check fails.
        CAPTURE(&c - cases);
        const std::string path = savedBook(1);
        const Reference other = changeUnseen(book, path);
        bookOf(CdbObjectOfVALUE(*other)).saveOnClose = c.setting;
        asked = "";
        reply = c.reply;
        must(ask(CdbClearBookRefs, c.callback));
        CHECK(asked == (c.asks ? path : ""));
        // This has to come before the page count is asked for, because a property of a closed book
        // opens its file again.
        CHECK((bookEntryOf(*other)->file != 0) == c.staysOpen);
        CHECK(book.get(*other, Property::PageCount) == c.pages);
    }
}

TEST_CASE("several books are asked about first and saved afterwards")
{
    const struct {
        MultiSave mode;
        int reply, goesOn, pages;
    } cases[] = {
        {MultiSave::All, IDYES, 1, 2},   {MultiSave::All, IDNO, 1, 1},   {MultiSave::All, IDCANCEL, 0, 1},
        {MultiSave::Close, IDYES, 1, 2}, {MultiSave::Close, IDNO, 1, 1},
    };
    // A changed book without a file. It is open through all rows, but its path must not turn up
    // among those asked about.
    TestBook untitled;
    untitled.addPage();
    for (const auto& c : cases) {
        CAPTURE(&c - cases);
        // The second book is unchanged, so nobody is to be asked about it.
        TestBook book(savedBook(1)), clean(savedBook(1));
        book.addPage();
        asked = "";
        reply = c.reply;
        // Nobody has been asked yet, so nothing is saved here. Were the book saved now, the query
        // that follows would find no change to ask about.
        CHECK(must(ask(CdbMultiSave, 1, MultiSave::All, 0, SaveOptions())) == 0);
        // Only a cancel gives 0, which tells the caller not to go on.
        CHECK(must(ask(CdbQueryMultiSave, queryUser, c.mode, 0, noValue)) == c.goesOn);
        CHECK(asked == book.path);
        // The notice comes once when the user says no, and not at all for a yes or a cancel.
        CHECK(std::ranges::count(book.notices, Notice::ChangesDiscarded) == (c.reply == IDNO));
        must(ask(CdbMultiSave, 1, c.mode, 0, SaveOptions()));
        // The revert drops what is only in memory, so the count is that of the file: 2 after a
        // yes, 1 after a no or a cancel.
        book.revert();
        CHECK(book.pageCount() == c.pages);
    }
}

TEST_CASE("changes are not lost by a book that can't be saved, or that somebody keeps open")
{
    TestBook book;
    const std::string path = savedBook(1);
    const Reference other = changeUnseen(book, path);
    bookOf(CdbObjectOfVALUE(*other)).saveOnClose = SaveOnClose::Yes;
    reply = IDYES;

    TestFullDisk(0);
    CHECK(!ask(CdbClearBookRefs, askUser));
    // The question itself writes nothing, so it succeeds even on a full disk. It is the save after
    // it that fails.
    must(ask(CdbQueryMultiSave, queryUser, MultiSave::Close, 0, noValue));
    CHECK(!ask(CdbMultiSave, 1, MultiSave::Close, 0, SaveOptions()));
    TestFullDisk(-1);
    // After both failed saves the change is still in memory. The rest of the test builds on it.
    REQUIRE(book.get(*other, Property::PageCount) == 2);

    bookOf(CdbObjectOfVALUE(*other)).saveOnClose = SaveOnClose::No;
    // With No, clearing the references would drop the new page. The lock stands for somebody who
    // is using the book, and must keep it loaded with its change.
    CdbLockVALUE(*other, 1);
    must(ask(CdbClearBookRefs, askUser));
    CdbLockVALUE(*other, 0);
    CHECK(book.get(*other, Property::PageCount) == 2);
}

TEST_CASE("a book that saves itself tells the user when its file is read-only")
{
    TestBook book;
    const std::string path = savedBook(1);
    // Set before the book is loaded, so that the store opens the file without the right to write.
    REQUIRE(SetFileAttributes(path, FILE_ATTRIBUTE_READONLY));
    const Reference other = changeUnseen(book, path);
    bookOf(CdbObjectOfVALUE(*other)).saveOnClose = SaveOnClose::Yes;
    CHECK(ask(CdbFileSave, *other, 0, SaveOptions()).status() == Status::ReadOnly);
    // No kind that the callback could store is expected to be -1, so a callback that wasn't called
    // is noticed.
    reply = -1;
    // The comma stores the kind and then answers 0. The lambda captures nothing, as reply is
    // global, so it can serve as a plain callback.
    must(ask(CdbClearBookRefs, [](const char*, SaveKind kind, const char*) { return reply = int(kind), 0; }));
    CHECK(reply == int(SaveKind::ReadOnly));
    // The answer 0 has dropped the change, although the book's own setting was to save it. The
    // count comes from the file.
    CHECK(book.get(*other, Property::PageCount) == 1);
}

TEST_CASE("a changed book keeps others out only when it is to be saved, and can be once its reader may write it")
{
    TestBook book;
    const std::string path = savedBook(1);
    REQUIRE(SetFileAttributes(path, FILE_ATTRIBUTE_READONLY));
    const Reference other = changeUnseen(book, path);
    bookOf(CdbObjectOfVALUE(*other)).saveOnClose = SaveOnClose::Yes;
    // The file can be written again, but the store still has it open as it was when it was
    // read-only.
    REQUIRE(SetFileAttributes(path, FILE_ATTRIBUTE_NORMAL));
    CHECK(book.get(*other, Property::IsChanged));
    // Sharing for reading alone fails if somebody else has the file open for writing, and asking
    // to write fails if somebody doesn't share that. So success shows that the loaded book does
    // neither.
    const HANDLE writer = CreateFile(path, GENERIC_READ | GENERIC_WRITE, FILE_SHARE_READ, OPEN_EXISTING);
    CHECK(writer != INVALID_HANDLE_VALUE);
    // Has to be closed before the save, which needs to write the file itself.
    CloseHandle(writer);
    must(ask(CdbClearBookRefs, askUser));
    CHECK(pagesInFile(path) == 2);

    REQUIRE(SetFileAttributes(path, FILE_ATTRIBUTE_READONLY));
    TestBook shown(path);
    shown.addPage();
    CHECK((must(ask(CdbFileStatus, shown.instance)) & OBJ_READ_ONLY) != 0);
    REQUIRE(SetFileAttributes(path, FILE_ATTRIBUTE_NORMAL));
    // The status follows the file's attribute while the book is open, without opening it anew.
    CHECK((must(ask(CdbFileStatus, shown.instance)) & OBJ_READ_ONLY) == 0);
}

TEST_CASE("a book that is never to be saved lets others write into it, changed or not")
{
    const std::string path = savedBook(1);
    // In force before the book is opened, and for as long as it is open. The file itself is not
    // read-only, so the status below comes from this rule alone.
    const Replaced forReading(
        bookTrust.mayBeSaved, +[](const std::string&) { return false; });
    TestBook book(path);
    book.addPage();
    CHECK((must(ask(CdbFileStatus, book.instance)) & OBJ_READ_ONLY) != 0);
    const HANDLE writer = CreateFile(path, GENERIC_READ | GENERIC_WRITE, FILE_SHARE_READ, OPEN_EXISTING);
    CHECK(writer != INVALID_HANDLE_VALUE);
    CloseHandle(writer);
}

TEST_CASE("a system book lets others write into it until it is shown as a book")
{
    TestBook book;
    const std::string path = savedBook(1);
    const auto canBeWritten = [&] {
        // Whoever opens for writing here must be alone with that right. A handle that was got is
        // closed at once, so that the attempt doesn't disturb the next one.
        const HANDLE writer = CreateFile(path, GENERIC_READ | GENERIC_WRITE, FILE_SHARE_READ, OPEN_EXISTING);
        return writer != INVALID_HANDLE_VALUE && CloseHandle(writer);
    };
    // Declared outside the block, because the book has to stay loaded after the rule that let it
    // be opened just for reading has ended.
    Reference library;
    {
        const Replaced onlyRead(
            bookTrust.mayBeSaved, +[](const std::string&) { return false; });
        library = must(askReference(CdbCreateBookRef, book.instance, path.c_str()));
    }
    CHECK(canBeWritten());
    const TestBook shown(path);
    // The same loaded book is now shown where it may be saved, so from here on its file is kept
    // from other writers.
    CHECK(!canBeWritten());
}

TEST_CASE("the books of another module's windows are neither asked about nor given up")
{
    TestBook book(savedBook(1));
    book.addPage();
    asked = "";
    // Any number will do that isn't the module of this book's window.
    const HMODULE otherModule = 1;
    must(ask(CdbQueryMultiSave, queryUser, MultiSave::OfModule, otherModule, noValue));
    CHECK(asked == "");
    CHECK(saveAnswerIn(must(ask(CdbFileStatus, book.instance))) == SaveAnswer::OthersBook);
}

TEST_CASE("changes that are dropped during a call count again for who opens the book before its end")
{
    TestBook book(savedBook(1));
    book.addPage();
    {
        // Keeps the loaded book in memory, as a call that is still running would. The revert
        // therefore meets the same book again, and its dropped page counts once more: 1 saved and
        // 1 added make 2.
        const BookLock call(book.thread().book);
        book.revert();
    }
    book.reopen();
    CHECK(book.pageCount() == 2);
}

TEST_CASE("after a revert, references to what was not saved name nothing, whoever gets its ids")
{
    constexpr RECT somewhere{0, 0, 300, 300};
    TestBook book(savedBook(2));
    book.newObject(ObjectClass::Rectangle, somewhere);
    // The first page's entry goes, and the next one finds the object there.
    book.show(1);
    book.show(0);
    // Both are taken after the last save, so the revert leaves nothing that they could name.
    const Reference box = book.object(ObjectClass::Rectangle, 0), page = book.addPage();
    book.revert();
    CHECK(getProperty(book.instance, *page, Property::IdNumber).status() == Status::NotFound);
    // The new rectangle may get the place and the ids of the lost one. Its reference must differ
    // all the same, or the old one would come to life with the wrong object.
    CHECK(*book.newObject(ObjectClass::Rectangle, somewhere) != *box);
    CHECK(getProperty(book.instance, *box, Property::Visible).status() == Status::NotFound);
}

// Segments that lose their gaps, the compacting save, and the check that may precede it.

#include "tests/base/store/model.h"

#include "base/model/compaction.h"
#include "common/guards.h"
#include "platform/control.h"
#include "platform/window.h"
#include "tests/base/witness.h"
#include "tools/longloops.h"

#include <csignal>
#include <fstream>
#include <sys/wait.h>
#include <unistd.h>

namespace {

// Takes a name with forward slashes and yields a path for the host's own file functions, unlike
// pathInHome, whose paths use backslashes. VELLUMIA_HOME has to be set, since the null that getenv
// would return can't be joined to a string.
std::string realPath(const std::string& name) { return std::getenv("VELLUMIA_HOME") + ("/" + name); }

// A file that can't be opened gives an empty string, because the iterator of a failed stream
// equals the end at once. A check that compares with "" therefore doesn't prove that the file
// exists.
std::string bytesOfFile(const std::string& name)
{
    std::ifstream in(realPath(name), std::ios::binary);
    return {std::istreambuf_iterator<char>(in), {}};
}

bool exists(const std::string& name) { return std::filesystem::exists(realPath(name)); }

// Without a backslash rfind returns npos, and adding one makes it 0, so the whole path comes back.
std::string nameOfFile(const TestBook& book) { return book.path.substr(book.path.rfind('\\') + 1); }

uint32_t headerLong(const TestBook& book, uint16_t index) { return must(ask(ObjGetHdrLong, book.file(), index)); }

void addFlags(const TestBook& book, uint32_t flags)
{
    must(ObjSetHdrLong(book.file(), HDR_FLAGS, headerLong(book, HDR_FLAGS) | flags));
}

// With one of everything on its first page, and huge data.
struct FullBook : ModelBook {
    FullBook() : ModelBook(5)
    {
        addAllClasses();
        addPages(2);
    }
};

// Where the last record of a page begins.
uint16_t lastOffset(const EditedBook& book)
{
    // Showing page 0 is a side effect that stays, so a caller that needs another page shown has to
    // choose it afterwards.
    book.show(0);
    return book.offset(idTableEntries(idTableOfLayer(book.layer())).back().id);
}

}

// The rows come in pairs on either side of a threshold: a save in place leaves a gap of 510 and
// closes one of 512, and a copy leaves 48 and closes 50. A gap counts as closed when the last
// record of the page begins at a lower offset than before. Closed or not, the contents have to
// stay the same.
TEST_CASE("a gap in a page is closed when that is worth it")
{
    enum How { InPlace, InPlaceWhileShown, Copy };
    // clang-format off
    const struct { uint32_t gap; How how; bool hasStranger, closed; } cases[] = {
        {510, InPlace,           false, false},
        {512, InPlace,           false, true},
        {512, InPlaceWhileShown, false, false},
        {48,  Copy,              false, false},
        {50,  Copy,              false, true},
        {512, InPlace,           true,  false},  // nobody knows who refers to that block
    };
    // clang-format on
    for (const auto& c : cases) {
        CAPTURE(&c - cases);
        EditedBook book;
        book.save();
        book.addPage();
        // Large enough for the gap to be less than a fifth.
        must(LayerExtraEnsure(book.layer()));
        // The extra block has to exist before it can grow, hence the call above. The result is
        // stored back because the block may have another offset after it has grown.
        layerOf(book.layer()).extra = must(ask(ObjReallocNear, book.layer(), layerOf(book.layer()).extra, 4000));
        book.drawBoxes(1);
        // The table's gap is four bytes more than what is asked for: a gap of 512 is a request for
        // 508. The block lies between two drawings, so that freeing it leaves a hole with a record
        // behind it that can move down.
        const uint16_t gap = must(ask(ObjNewNear, book.layer(), 0, c.gap - 4));
        book.drawBoxes(1);
        must(ask(ObjFreeNear, book.layer(), gap));
        // With 600 bytes this block is larger than the hole of 512 and can't fill it, so the gap
        // is still there when the book is saved. Its offset is dropped, and no record learns of
        // it.
        if (c.hasStranger)
            must(ask(ObjNewNear, book.layer(), 0, 600));
        const std::string contents = book.contents();
        const Reference last = book.object(ObjectClass::Rectangle, 1);
        const uint16_t before = lastOffset(book);

        // This has to follow lastOffset, which has just shown page 0. The cases that may close the
        // gap leave for page 1, and one stays on page 0 to prove that a page on show isn't
        // rearranged.
        book.show(c.how == InPlaceWhileShown ? 0 : 1);
        LayerPurgeAll();
        if (c.how == Copy) {
            // The path is changed before the save and the revert, so that what is measured below
            // is the copy and not the book it was made from.
            book.path = pathInHome("gap" + std::to_string(c.gap) + ".vlk");
            must(ask(CdbFileSaveAs, book.instance, SaveAsRequest{.path = book.path.c_str()}));
            book.revert();
        } else {
            book.save();
            // The reference was taken before the save and has to lead to the same object, even
            // where its record has moved.
            CHECK(book.get(*last, Property::IdNumber) == 1);
        }
        CHECK((lastOffset(book) < before) == c.closed);
        CHECK(book.contents() == contents);
    }
}

TEST_CASE("a compacting save numbers the segments anew and leaves out what nobody uses")
{
    FullBook book;
    // So many pages bring the number of segments above 256, which the order of the numbers checked
    // below depends on.
    book.addPages(300);
    // Nothing in the book refers to these 5,000,000 bytes. The copy has to stay below 2,000,000,
    // which it can't do with them, while the open book has to keep them.
    const uint16_t forgotten = must(HugeNewData(book.file(), 5'000'000));
    addFlags(book, BOOK_OPEN_READ_ONLY);
    must(ObjSetHdrLong(book.file(), HDR_PARTS, headerLong(book, HDR_PARTS) | 64));
    const std::string source = book.path;
    // A compacting save needs a file other than the one the book is open from, and says so before
    // it changes anything that verify would notice.
    CHECK(book.trySaveAs(source, true) == Status::NeedsOtherFile);
    must(Result<void>(book.trySaveAs(pathInHome("dense.vlk"), true)));
    book.verify();
    CHECK(must(ask(HugeGetData, book.file(), forgotten, nullptr, 0)) == 5'000'000);

    const Finding finding = inspect("dense.vlk");
    CAPTURE(finding.text);
    CHECK(finding.code == 0);
    CHECK(bytesOfFile("dense.vlk").size() < 2'000'000);
    size_t before = 0;
    // The first hexadecimal digit runs fastest: f000 is followed by 0100, and 0010 has 256 numbers
    // before it in this count. The positions in the file have to rise in the same order.
    for (const char* const number : {"0000", "1000", "2000", "f000", "0100", "0010"})
        CHECK(std::exchange(before, finding.positionOf(std::string("segment ") + number)) < before);

    book.path = pathInHome("dense.vlk");
    book.revert();
    book.verify();
    // The low word had a bit set before the save and is zero in the copy, whereas the read-only
    // flag is carried over.
    CHECK(LOWORD(headerLong(book, HDR_PARTS)) == 0);
    CHECK((headerLong(book, HDR_FLAGS) & BOOK_OPEN_READ_ONLY) != 0);
}

TEST_CASE("the front part holds what the type of cache says, and the cache file holds the front part")
{
    FullBook book;
    // Runs of one letter serve as marks that can be found in the raw bytes of a file, u for the
    // user resource and d for the dialog.
    must(IconResNew(book.file(), ResourceType::User, nullptr, 9000, std::string(9000, 'u').data()));
    must(IconResNew(book.file(), ResourceType::Dialog, nullptr, 7000, std::string(7000, 'd').data()));
    uint32_t estimates[3];
    // One call fills in an estimate for each type of cache, with the type as the index.
    must(ObjEstimateSaveSize(book.file(), 0, estimates));
    for (const uint32_t type : {0, 1, 2}) {
        CAPTURE(type);
        // The type goes into the bits from the fifth on, so the types 0, 1 and 2 give the flags 2,
        // 18 and 34. The flags are replaced as a whole, not added to.
        must(ObjSetHdrLong(book.file(), HDR_FLAGS, type << 4 | 2));
        must(Result<void>(book.trySaveAs(pathInHome("front.vlk"), true)));
        const std::string whole = bytesOfFile("front.vlk"), cache = bytesOfFile("front.vlc");
        const size_t base = inspect("front.vlk").positionOf("header");
        // The stored length counts from the start of the file, but the cache file begins with the
        // header. What lies before the header is therefore subtracted.
        CHECK(cache.size() == loadNumber<uint32_t>(&whole[base + 8 + HDR_CACHE_LENGTH]) - base);
        // The cache file has four bytes of its own in front, and from the fifth on it repeats the
        // book from the header onwards.
        CHECK(cache == "\3CLV" + whole.substr(base + 4, cache.size() - 4));
        CHECK((cache.find("dddddddd") != cache.npos) == (type >= 1));
        CHECK((cache.find("uuuuuuuu") != cache.npos) == (type == 2));
        CHECK(std::abs(int(estimates[type]) - int(cache.size())) < 200);
    }
    CHECK(book.trySaveAs(pathInHome("noextension"), true) == Status::BadArgument);
    // The book goes, but front.vlc of the last round is still there. As the request doesn't ask to
    // overwrite, the cache file alone is enough to refuse the save.
    DeleteFile(pathInHome("front.vlk"));
    const std::string target = pathInHome("front.vlk");
    CHECK(ask(CdbFileSaveAs, book.instance, SaveAsRequest{.path = target.c_str(), .compact = true}).status()
          == Status::TargetExists);
}

// Each subcase runs with a book of its own and supplies an attempt that fails later, or no more,
// as n grows. The loop at the end repeats it until a save succeeds, and after each failure looks
// at the old file and the number of files. Last come the open book and the new file.
TEST_CASE("whatever ends a compacting save, the old file stays and the open book is as it was")
{
    // These are static because the window procedure has to be a plain function pointer, so its
    // lambda can't capture anything.
    static int messagesLeft;
    static std::vector<int> phases;
    FullBook book;
    const std::string target = pathInHome("kept.vlk");
    std::ofstream(realPath("kept.vlk")) << "the old file";
    std::function<Status(int)> attempt;
    HWND window = 0;
    SUBCASE("the user")
    {
        WNDCLASS progress{};
        progress.lpszClassName = "SaveProgress";
        progress.lpfnWndProc = [](HWND own, uint32_t message, WPARAM wParam, LPARAM lParam) -> LRESULT {
            if (message != SAVE_TELLS_PROGRESS)
                return DefWindowProc(own, message, wParam, lParam);
            auto& record = *reinterpret_cast<SaveProgress*>(lParam);
            // Several messages may come from one phase, so a phase is noted only when it differs
            // from the last one. A whole save then leaves 1, 2, 3, 4.
            if (phases.empty() || phases.back() != record.phase)
                phases.push_back(record.phase);
            // The message with number n cancels the save: with n = 3 the count goes 2, 1, 0, and
            // the third is the one. If fewer messages come, the save runs to its end.
            record.cancelled = --messagesLeft == 0;
            return 0;
        };
        RegisterClass(&progress);
        window = CreateWindowEx(0, "SaveProgress", "", WS_POPUP, 0, 0, 10, 10, 0, 0, 0, nullptr);
        attempt = [&](int n) {
            messagesLeft = n;
            phases.clear();
            const auto done = ObjFileSaveAs(book.enter().file, target.c_str(), 1, 1, currentBookType, window, 0, 0,
                                            std::span<const std::byte>());
            CHECK((done ? phases == std::vector{1, 2, 3, 4} : done.status() == Status::Cancelled));
            return done.status();
        };
    }
    SUBCASE("memory")
    {
        attempt = [&](int n) {
            TestFailAllocation(n);
            const Status status = book.trySaveAs(target, true);
            // The failing is switched off before anything else is done, or it could strike the
            // inspection instead of the save.
            TestFailAllocation(0);
            // Where only the closing of gaps has failed, the save has not.
            if (status != Status::Ok || n > 60)
                return status;
            CHECK(inspect("kept.vlk").code == 0);
            // The loop expects the old file after every attempt that isn't Ok. A save that
            // succeeded early is therefore undone here and reported as NoMemory, so that later
            // allocations get their turn as well.
            std::ofstream(realPath("kept.vlk")) << "the old file";
            return Status::NoMemory;
        };
    }
    SUBCASE("a full disk")
    {
        attempt = [&](int n) {
            // The room grows by 3000 with each attempt, from 0 at first to 6000 at the third. The
            // call with -1 lifts the limit again.
            TestFullDisk((n - 1) * 3000);
            const Status status = book.trySaveAs(target, true);
            TestFullDisk(-1);
            return status;
        };
    }
    SUBCASE("a segment that nobody refers to")
    {
        // The segment is made once, when the lambda is created, and not at each call. Attempts 1
        // and 2 meet it and must fail; the third frees it first and can succeed.
        attempt = [&, stray = must(ask(ObjNewSeg, book.file(), 0, 10))](int n) {
            if (n == 3)
                must(ask(ObjFreeSeg, book.file(), stray));
            return book.trySaveAs(target, true);
        };
    }
    const auto countFiles = [] { return std::ranges::distance(std::filesystem::directory_iterator(realPath(""))); };
    // Counted after the subcase has made its preparations, so that any temporary file left by a
    // failed save shows as a difference.
    const auto files = countFiles();
    int n = 1;
    for (; attempt(n) != Status::Ok; n++) {
        CAPTURE(n);
        REQUIRE(n < 1000);
        REQUIRE(bytesOfFile("kept.vlk") == "the old file");
        REQUIRE(countFiles() == files);
    }
    // At least one attempt has to have failed, or the loop has tested nothing.
    CHECK(n > 1);
    DestroyWindow(window);
    book.verify();
    book.path = target;
    book.revert();
    book.verify();
}

TEST_CASE("a program that is killed in a compacting save leaves the old book or the new one")
{
    FullBook book;
    book.addPages(40);
    book.save();
    const std::string source = book.path, target = pathInHome("killed.vlk");
    const std::string program = std::filesystem::read_symlink("/proc/self/exe").parent_path() / "compact-book";
    std::mt19937 random(1);
    book.path = target;
    for (int round = 0; round < stepsOr(4); round++) {
        CAPTURE(round);
        // The child writes to the target, which the previous round has left open.
        book.close();
        int output[2];
        REQUIRE(pipe(output) == 0);
        const pid_t child = fork();
        if (child == 0) {
            dup2(output[1], 1);
            setenv("TMPDIR", std::getenv("VELLUMIA_HOME"), 1);
            execl(program.c_str(), program.c_str(), source.c_str(), target.c_str(), nullptr);
            // If the program can't be started, the child must not go on with the tests of its
            // parent. Its end closes the pipe, and the parent's first read then fails the round.
            _exit(127);
        }
        // As long as the parent holds this end too, the pipe has no end of file, and the last read
        // would wait forever when no dots are left.
        close(output[1]);
        char dots[1000];
        // Waits for the first dot, so that the kill falls after at least one finished save.
        REQUIRE(read(output[0], dots, 1) == 1);
        usleep(random() % 100'000);
        kill(child, SIGKILL);
        waitpid(child, nullptr, 0);
        // The child is dead by now, so all its dots are in the pipe. The first was read above and
        // is added; with no others the read gives 0 and saves is 1.
        const ssize_t saves = 1 + read(output[0], dots, sizeof dots);
        close(output[0]);

        book.open();
        const std::string name = book.nameOf(*book.shownPage());
        // The kill may fall between the replacing of the file and the writing of the dot. With
        // three dots, both save3 and save4 are right.
        CHECK((name == "save" + std::to_string(saves) || name == "save" + std::to_string(saves + 1)));
        book.pages[0].name = name;
        book.verify();
    }
}

TEST_CASE("whichever byte is changed, a book is checked and compacted or ends with a status")
{
    FullBook book;
    book.goOnWithCopy(true);
    book.close();
    const std::string sound = bytesOfFile(nameOfFile(book));
    // Huge data and the letters of long texts mean nothing to anybody.
    std::vector<size_t> places;
    // A place counts unless it and the seven bytes after it are all small letters or spaces:
    // "abcdefg7" is tried, "abcdefgh" is not.
    for (size_t at = inspect(nameOfFile(book)).positionOf("header"); at + 8 < sound.size(); at++)
        if (sound.substr(at, 8).find_first_not_of("abcdefghijklmnopqrstuvwxyz ") != std::string::npos)
            places.push_back(at);
    std::mt19937 random(daySeed());
    const std::string path = pathInHome("changed.vlk");
    // The capture installs the answer at once and keeps the former one, which is put back however
    // the test is left.
    const AtExit answerAsBefore(
        [before = TestAnswer([](const TestQuestion&) { return IDOK; })] { TestAnswer(before); });
    for (int round = 0; round < stepsOr(100); round++) {
        std::string bytes = sound;
        const size_t at = places[random() % places.size()];
        // One half of the rounds flips a single bit, so that 0x41 may become 0x43. The other half
        // puts in a random byte, which can happen to equal the old one.
        bytes[at] = char(random() % 2 ? bytes[at] ^ 1 << random() % 8 : random());
        CAPTURE(at);
        std::ofstream(realPath("changed.vlk"), std::ios::binary) << bytes;
        if (!ask(CdbFileOpen, book.instance, path.c_str()))
            continue;
        std::string problems;
        const bool wasSound = bool(findProblems(book.file(), &problems));
        const bool saved = book.trySaveAs(pathInHome("rescued.vlk"), true) == Status::Ok;
        book.close();
        // Only a book that passed the check and was saved owes a sound copy. For the others it is
        // enough that the calls came back.
        if (wasSound && saved) {
            must(ask(CdbFileOpen, book.instance, pathInHome("rescued.vlk").c_str()));
            const bool isSound = bool(findProblems(book.file(), &problems));
            CAPTURE(problems);
            CHECK(isSound);
            book.close();
        }
    }
}

TEST_CASE("the check writes what it finds into a log beside the book")
{
    EditedBook book;
    book.drawBoxes(2);
    book.addPage();
    CreateDirectory(pathInHome("my.books"));
    // The dot is in the name of the directory and the file has none, so the name of the log can't
    // be made by cutting at the last dot of the path.
    book.path = pathInHome("my.books\\checked");
    must(ask(CdbFileSaveAs, book.instance, SaveAsRequest{.path = book.path.c_str(), .overwrite = true}));
    book.revert();
    const auto check = [&](int level) { return ObjCheckBook(book.enter().file, 0, level).status(); };
    const auto findings = [] {
        const std::string log = bytesOfFile("my.books/checked.log");
        // Skips the head of the log up to the end of its Timestamp line. The log has to exist,
        // since substr throws on an empty text here.
        return log.substr(log.find("\r\n", log.find("Timestamp: ")) + 2);
    };
    CHECK(check(3) == Status::Ok);
    CHECK(!exists("my.books/checked.log"));
    CHECK(check(CHECK_ALL) == Status::Ok);
    CHECK(bytesOfFile("my.books/checked.log").starts_with("Corruption Detection Log\r\nBook: " + book.path));
    CHECK(findings() == "");

    const auto saveAs = [&](bool compact) {
        const std::string path = pathInHome("refused.vlk");
        const SaveAsRequest request{.path = path.c_str(), .compact = compact, .checkLevel = CHECK_AND_REPAIR};
        return ask(CdbFileSaveAs, book.instance, request).status();
    };
    graphicOf(book.at(1)).bounds = RECT16{10, 10, 0, 0};
    CHECK(saveAs(true) == Status::Damaged);
    const Reference second = book.page(1);
    // The message gives the number in both notations: 0x12340014 is 305397780.
    pageOf(layerEntryOf(*second)->record).book = 0x12340014;
    const std::string first = "Bad property in Rectangle (1/0x1) \r\n\r\n",
                      other = "Bad OHANDLE in Page (305397780/0x12340014) \r\n\r\n";
    CHECK(check(CHECK_ALL) == Status::Damaged);
    CHECK(findings() == other + first);
    CHECK(book.enter().file != 0);
    CHECK(saveAs(false) == Status::Damaged);
    // The log is written anew and not added to, or the Rectangle from the check before would still
    // be in it.
    CHECK(findings() == other);
    CHECK(!exists("refused.vlk"));

    const auto answerBefore = TestAnswer([](const TestQuestion&) { return IDCANCEL; });
    CHECK(check(CHECK_ALL) == Status::Cancelled);
    CHECK(findings() == other);
    WriteVlkIniProfileString("Vellumia", "AlwaysOverwriteCorruptionLog", "1");
    // The answer is still to cancel, so Damaged instead of Cancelled shows that the setting keeps
    // the question from being asked.
    CHECK(check(CHECK_ALL) == Status::Damaged);
    WriteVlkIniProfileString("Vellumia", "AlwaysOverwriteCorruptionLog", nullptr);
    TestAnswer(answerBefore);
}

TEST_CASE("a record that changes while it is checked earns a warning")
{
    EditedBook book;
    layerOf(book.layer()).extra = 0x7000;
    std::string problems;
    // A warning alone doesn't make a book unsound: the text is filled in, yet the result is a
    // success.
    CHECK(findProblems(book.file(), &problems));
    CHECK(problems == "Warning in Page (0/0x0) Segment changed while (SysSaveSave == 1)\r\n");
}

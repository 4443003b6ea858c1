// Books in parts, and the browser that fetches files.

#include "base/objfile/file.h"
#include "common/records.h"
#include "net/inner/hostblocks.h"
#include "platform/inner/path.h"
#include "platform/window.h"
#include "tests/net/parts.h"
#include "util/browser.h"

#include <filesystem>
#include <fstream>
#include <random>
#include <sstream>

namespace fs = std::filesystem;

namespace {

fs::path inHome(const std::string& name) { return fs::path(std::getenv("VELLUMIA_HOME")) / name; }

std::string contentsOf(const std::string& name)
{
    return (std::ostringstream() << std::ifstream(inHome(name)).rdbuf()).str();
}

void write(const std::string& name, const std::string& bytes) { std::ofstream(inHome(name)) << bytes; }

// A header, and noise behind it.
std::string noiseBook(size_t size)
{
    // The same noise in every run. Its 16 letters carry 4 bits each, so packing makes a part
    // shorter, and text from a wrong place is noticed. A size below 278 still gives the whole
    // header.
    std::mt19937 random(7);
    std::string book("\x03JBO");
    book.resize(278);
    while (book.size() < size)
        book += char('a' + random() % 16);
    return book;
}

// A stream on a book in the home folder, opened through the network layer and closed with the
// object.
struct OpenBook : ObjFileStream {
    explicit OpenBook(const std::string& name)
    {
        REQUIRE(ObjStreamSetPath(this, pathInHome(name).c_str()));
        must(ObjStreamMarkNet(this));
        REQUIRE(ObjNetOpen(this, 0, 0));
    }
    ~OpenBook() { ObjNetClose(this); }

    std::string read(uint32_t from, uint32_t length)
    {
        std::string bytes(length, 0);
        const auto got = ObjFileReadLong(this, from, bytes.data(), length);
        // A failure comes back as text, such as "status 11", so that one comparison covers both
        // the bytes and the error.
        return got ? bytes : Format("status %d", got.status());
    }
};

// A browser that has started this process. Its replies are words with a text behind them.
struct Browser {
    Browser()
    {
        const WNDCLASS description = {.lpfnWndProc = procedure, .lpszClassName = "Browser"};
        RegisterClass(&description);
        window = CreateWindowEx(0, "Browser", "", 0, 0, 0, 0, 0, 0, 0, 0, nullptr);
        PluginSvcInit(0, 1, window, 1);
        // The window procedure has no other way to its object, so there can be only one browser at
        // a time.
        only = this;
    }
    ~Browser()
    {
        PluginSvcShutdown();
        DestroyWindow(window);
    }

    LRESULT reply(std::vector<int> words, const std::string& text, HWND sender = 0) const
    {
        const std::string block = std::string(reinterpret_cast<char*>(words.data()), words.size() * 4) + text;
        const COPYDATASTRUCT data = {net::replyTag, uint32_t(block.size()), block.data()};
        // Sent, not posted: the block is a local and must live until the receiver has dealt with
        // it. The result is the receiver's verdict, which some tests check.
        return SendMessage(asker, WM_COPYDATA, sender ? sender : window, reinterpret_cast<LPARAM>(&data));
    }
    LRESULT fileReady(const std::string& path, int status = 1) const
    {
        // The third word names the request that is answered. The last one is the length of the
        // path without its closing zero, though the zero is sent.
        return reply({4, 0, id, 0, 0, status, 0, int(path.size())}, path + '\0');
    }

    static LRESULT procedure(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam)
    {
        if (message == RegisterWindowMessage("GET_LAUNCH_BOOK_INFO")) {
            only->asker = HWND(wParam);
            // The last two words say where the second and third text begin. The URL has 27
            // characters, so the path starts at 28, behind its zero, and the name one past the
            // zero of the path.
            const std::string url = "http://host/books/atlas.vlk", path = pathInHome("copy.tmp");
            return only->reply({9, 0, 0, 0, 0, int(url.size()) + 1, int(url.size() + path.size()) + 2},
                               url + '\0' + path + '\0' + "atlas.vlk" + '\0');
        }
        if (message != WM_COPYDATA)
            return DefWindowProc(window, message, wParam, lParam);
        // A request is seven words and then the name: the id is the third word, at byte 8, and the
        // name starts at byte 28. The asker is kept because reply() sends to it.
        const auto* const request = static_cast<const char*>(reinterpret_cast<COPYDATASTRUCT*>(lParam)->lpData);
        only->asker = HWND(wParam);
        only->id = loadNumber<int>(request + 8);
        return only->serve(*only, request + 28);
    }

    static inline Browser* only;
    HWND window, asker = 0;
    int id = 0;
    std::function<LRESULT(Browser&, std::string name)> serve;
};

}

TEST_CASE("a book in parts equals the whole one, and is whole again when it is saved under another name")
{
    constexpr int pages = 300;
    TestStore store;
    const std::string whole = bookOfPages(pages);
    const auto checkPages = [&](const TestBook& book) {
        REQUIRE(book.pageCount() == pages);
        for (int i = 1; i < pages; i++)
            REQUIRE(book.nameOf(*book.page(i)) == Format("page %d", i));
    };
    // Makes sure that even parts of 64 KB give at least two besides the first file.
    REQUIRE(whole.size() > 2 * 65536);
    // Packed parts of 64 KB and stored ones of 12 KB: the low byte is the size in KB, the top bit
    // says that parts may be packed.
    for (const uint16_t format : {uint16_t(64 | packedParts), uint16_t(12)}) {
        CAPTURE(format);
        cutIntoParts(whole, inHome("cut"), format);
        for (const bool compact : {false, true}) {
            const std::string copy = pathInHome("whole again.vlk");
            {
                const TestBook book(pathInHome("cut.vlk"));
                checkPages(book);
                // Another file that is the same has taken its place, as some programs leave it that keep folders alike.
                fs::copy_file(inHome("cut.vlk"), inHome("same"));
                fs::rename(inHome("same"), inHome("cut.vlk"));
                must(ask(CdbFileSaveAs, book.instance,
                         SaveAsRequest{.path = copy.c_str(), .overwrite = true, .compact = compact}));
            }
            checkPages(TestBook(copy));
        }
    }
}

TEST_CASE("reads cross parts in any order, nothing is written, and no unpacked part stays behind")
{
    TestStore store;
    const auto temporaryFiles = [] { return std::distance(fs::directory_iterator(NativePath(GetTempPath())), {}); };
    const auto before = temporaryFiles();
    // 30,500 bytes in parts of 1 KB make noise.vlk and .001 to .029, as 29 * 1024 = 29,696 still
    // lies inside. The header is changed by the cutting, so reads are compared with the returned
    // book.
    const std::string whole = cutIntoParts(noiseBook(30500), inHome("noise"), 1 | packedParts);
    {
        OpenBook book("noise.vlk");
        std::mt19937 random(1);
        for (int i = 0; i < 100; i++) {
            // Ends at 27,999 + 2,499 = 30,498 at most, so each of these reads lies inside the
            // book. Many cross one or two borders between parts.
            const uint32_t from = uint32_t(random() % 28000), length = uint32_t(random() % 2500);
            REQUIRE(book.read(from, length) == whole.substr(from, length));
        }
        // One byte too many: 30,400 + 101 is 30,501.
        CHECK(book.read(30400, 101) == "status 11");
        CHECK(ObjFileWrite(&book, 0, "x", 1).status() == Status::WriteFailed);
        // Though the reads go through more parts than that, only ten unpacked ones are kept at a
        // time. Closing the book removes these as well.
        CHECK(temporaryFiles() == before + 10);
    }
    CHECK(temporaryFiles() == before);
}

TEST_CASE("a damaged part is a read error, never other bytes")
{
    TestStore store;
    const std::string whole = cutIntoParts(noiseBook(2500), inHome("damaged"), 1 | packedParts);
    const std::string good = contentsOf("damaged.001");
    const auto readWith = [&](const std::string& part) {
        write("damaged.001", part);
        // Crosses the border at 1024, so 24 bytes come from damaged.vlk and 76 from the part. Each
        // call opens the book anew, so nothing unpacked earlier can hide the damage.
        return OpenBook("damaged.vlk").read(1000, 100);
    };
    // In turn: nothing behind the first four bytes, the last byte missing, an unknown first byte,
    // and a sound stream that unpacks to 1 MB instead of 1 KB.
    for (const std::string& part :
         {good.substr(0, 4), good.substr(0, good.size() - 1), "\2" + good.substr(1), packed(std::string(1 << 20, 0))})
        CHECK(readWith(part) == "status 11");
    // Starts behind the four bytes in front of the stream. A flipped bit needn't change what is
    // unpacked, so the right bytes are accepted as well as the error, but nothing else.
    for (size_t i = 4; i < good.size(); i += 7) {
        std::string part = good;
        part[i] ^= 4;
        const std::string read = readWith(part);
        REQUIRE((read == "status 11" || read == whole.substr(1000, 100)));
    }
    fs::remove(inHome("damaged.001"));
    CHECK(OpenBook("damaged.vlk").read(1000, 100) == "status 11");

    // Nor is a link to a file elsewhere a part, whatever that holds.
    fs::create_directory(inHome("private"));
    write("private/part", good);
    fs::create_symlink(inHome("private/part"), inHome("damaged.001"));
    CHECK(OpenBook("damaged.vlk").read(1000, 100) == "status 11");
}

TEST_CASE("what has been fetched of a book in parts can be read on when its server has gone")
{
    TestStore store;
    cutIntoParts(bookOfPages(300), inHome("away"), 12);
    STATUS status = 0;
    const ObjFile book = ObjFileOpen(&status, currentBookType, pathInHome("away.vlk").c_str(), nullptr);
    REQUIRE(status == 0);
    ObjFileRecord& file = *fileOfNumber[book];
    char byte;
    // Byte 12,288 is the first one of part .001, so this fetches that part.
    CHECK(readBook(file, 12 * 1024, &byte, 1));
    // Plays the lost server. Byte 1000 lies in the first file and can't be read any more, while
    // the part fetched before still can.
    CloseHandle(file.book->file);
    CHECK_FALSE(readBook(file, 1000, &byte, 1));
    CHECK(readBook(file, 12 * 1024, &byte, 1));
    ObjFileClose(&status, book, 1);
}

TEST_CASE("in a browser, parts are asked for by the name that the book had there")
{
    TestStore store;
    Browser browser;
    const std::string whole = cutIntoParts(noiseBook(3000), inHome("served"), 1);
    // The browser has stored the book under a name of its own, from which the names of the parts
    // can't be derived. They have to come from "atlas.vlk" in its launch answer.
    fs::copy_file(inHome("served.vlk"), inHome("copy.tmp"));
    std::vector<std::string> asked;
    browser.serve = [&](Browser& b, std::string name) {
        asked.push_back(name);
        // Hands out served.001 for atlas.001. The first answer has status 5 instead of 1, after
        // which the same part is asked for again, so it is listed twice below.
        return b.fileReady(pathInHome("served" + name.substr(name.size() - 4)), asked.size() == 1 ? 5 : 1);
    };
    CHECK(OpenBook("copy.tmp").read(0, 3000) == whole);
    CHECK(asked == std::vector{pathInHome("atlas.001"), pathInHome("atlas.001"), pathInHome("atlas.002")});

    LaunchFolderRecord launch{browser.window};
    CHECK(ObjNetGetAxoliteUrl(&launch));
    CHECK(launch.folder == "http://host/books/");

    browser.serve = [](Browser& b, std::string name) { return b.reply({11, b.id, 1, 0, 9}, "http://" + name + '\0'); };
    char url[10];
    CHECK(must(ask(PluginGetFileUrl, "ab", url, 10)) == 1);
    CHECK(url == std::string("http://ab"));
    CHECK(ask(PluginGetFileUrl, "abc", url, 10).status() == Status::BufferTooSmall);
}

TEST_CASE("a file comes only from the browser that was asked, and no wait for it is endless")
{
    TestStore store;
    write("fetched", "x");
    const std::string path = pathInHome("fetched");
    const int length = int(path.size());
    // The answer runs inside the browser's window procedure, and what it returns is the result of
    // the request message itself.
    const struct {
        const char* name;
        std::function<LRESULT(Browser&)> answer;
        bool fetched = false;
    } cases[] = {
        {"ready", [&](Browser& b) { return b.fileReady(path); }, true},
        {"not accepted", [&](Browser& b) { return b.fileReady(path) - 1; }},
        {"status",
         [](Browser& b) {
             return b.reply({8, 0, b.id, 14}, "");
         }},
        {"no such copy", [&](Browser& b) { return b.fileReady(path + "2"); }},
        {"text without an end",
         [&](Browser& b) {
             // The same words as in fileReady(), but the text lacks its zero.
             return b.reply({4, 0, b.id, 0, 0, 1, 0, length}, path);
         }},
        {"data without room",
         [&](Browser& b) {
             b.reply({4, 0, b.id, 0, 4, 1, 0, length}, path + '\0');
             return b.reply({2, 0, b.id, 0, 1, 0, 0, 0, 1}, "x");
         }},
        {"a stranger answers, and the browser goes",
         [&](Browser& b) {
             // The words are in order and only the sender is wrong, so the reply must be turned
             // away for that alone. The next one has the right sender but places outside its text.
             CHECK(b.reply({4, 0, b.id, 0, 0, 1, 0, length}, path + '\0', b.asker) == 7);
             CHECK(b.reply({9, 0, 0, 0, -1, 0, -1}, path + '\0') == 7);
             // Nobody is left to answer, so the wait has to end because the window has gone.
             return DestroyWindow(b.window);
         }},
    };
    for (const auto& c : cases) {
        CAPTURE(c.name);
        // A new one for each case, since the last case destroys its window and no request may be
        // left over from the case before.
        Browser browser;
        browser.serve = [&](Browser& b, std::string) { return c.answer(b); };
        char copy[localPathSize] = "";
        CHECK(PluginGetFileEx("a.bmp", copy, sizeof copy) == c.fetched);
        // Without a file the caller's buffer stays empty, even where a path had been sent.
        CHECK(copy == (c.fetched ? path : ""));
    }
}

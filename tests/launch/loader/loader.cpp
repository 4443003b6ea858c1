// Which program the loader starts for a book.

#include "launch/loader/loader.h"
#include "common/records.h"
#include "launch/start/arguments.h"
#include "platform/control.h"
#include "platform/settings.h"
#include "platform/test.h"
#include "tests/base/book.h"
#include "tests/launch/loader/programs.h"
#include "tests/net/parts.h"

namespace {

// Drives the loader with shell scripts in place of old versions, and with the real reader.
// installStandIn enters a script in the settings, bookOf writes a book that is nothing but a
// header, and load runs the loader inside the test and returns the boxes and failure messages as
// one string. What a script was started with comes back through takeStandInsReport. The last two
// tests start the loader as a process of its own, and in the last one a window of the test plays
// the browser.
constexpr const char* section = "Vellumia Load Information";

// Of an older version; its path holds blanks.
void installStandIn(const std::string& key, bool exists = true)
{
    const fs::path program = inHome("old program " + key);
    if (exists) {
        std::ofstream(program) << standIn(key);
        fs::permissions(program, fs::perms::owner_all);
    }
    WritePrivateProfileString(section, key.c_str(), drivePath(program).c_str(), "BRIS.INI");
}

// Eight bytes: the signature, the number 1, and the version in place of the two dots at offset 6.
// The explicit length keeps the text from ending at its zero byte.
std::string bookOf(uint16_t version)
{
    std::string header("\x03JBO\1\0..", 8);
    storeNumber<uint16_t>(&header[6], version);
    std::ofstream(inHome("old.vlk")) << header;
    return "old.vlk";
}

// Answers what was asked and who was told, by the first words.
std::string load(const std::string& switches, uint16_t version, int answer)
{
    // Static, because a window procedure is a plain function pointer and its lambda can capture
    // nothing. So it has to be emptied for each call.
    static std::string events;
    events = "";
    const auto procedure = [](HWND window, uint32_t message, WPARAM wParam, LPARAM lParam) {
        events += message == RegisterWindowMessage("RM_VL_LOAD_FAILED") ? "failed;" : "";
        return DefWindowProc(window, message, wParam, lParam);
    };
    const WNDCLASS description = {.lpfnWndProc = procedure, .lpszClassName = "Caller"};
    RegisterClass(&description);
    const HWND caller = CreateWindowEx(0, "Caller", "", 0, 0, 0, 0, 0, 0, 0, 0, nullptr);
    const TestAnswers before = TestAnswer([&](const TestQuestion& question) {
        // Seventeen characters tell the questions apart, such as "The Vellumia book" from "The
        // book you have".
        events += question.text.substr(0, 17) + ";";
        return answer;
    });
    // bookOf answers a bare file name, which is looked up from the current folder.
    SetCurrentDirectory(drivePath(inHome("")));
    runLoader(loaderModule(), Format("/SYS:HP32=0x%X %s %s", caller, bookOf(version), switches).c_str(), SW_SHOW);
    TestAnswer(before);
    DestroyWindow(caller);
    // A null key deletes the whole section. The next call starts without entries, though the
    // scripts' files are still there.
    WritePrivateProfileString(section, nullptr, nullptr, "BRIS.INI");
    return events;
}

}

TEST_CASE("the loader walks from the book's own version to later ones")
{
    const std::string later = "The Vellumia book;", convert = "The book you have;";
    // Rows two and three install the same programs and differ in their switches: "/sys:p " with a
    // blank behind it leads to VL60RUN, "/SYS:P" at the very end of the line to VL60. A "no" to
    // the question about a later version is reported to the caller as a failure; a "no" to the one
    // about the book isn't.
    const struct {
        uint16_t version;
        std::string switches;
        std::vector<std::string> installed, missing;
        int answer;
        std::string events, started;
    } cases[] = {
        {0x500, "", {"VL50", "VL60RUN", "VL70"}, {}, IDNO, "", "VL60RUN"},
        {0x500, "/sys:p ", {"VL60", "VL60RUN"}, {}, IDNO, "", "VL60RUN"},
        {0x500, "/SYS:PG=1 /SYS:P", {"VL60", "VL60RUN"}, {}, IDNO, "", "VL60"},
        {0x500, "/SYS:P ", {"VL70RUN"}, {"VL60RUN"}, IDNO, later + "failed;", ""},
        {0x400, "/SYS:P ", {"MVL40", "VL50"}, {}, IDYES, later, "VL50"},
        {0x200, "", {"VL40"}, {"VL30", "MVL30", "MVL40"}, IDYES, convert, "VL40"},
        {0x200, "", {"VL40"}, {"VL30"}, IDNO, convert, ""},
        {0x600, "/SYS:P ", {"VL70"}, {}, IDOK, "VLLOAD:  Error lo;failed;", ""},
    };
    for (const auto& c : cases) {
        CAPTURE(&c - cases);
        for (const std::string& key : c.installed)
            installStandIn(key);
        for (const std::string& key : c.missing) {
            // Makes the entry without a file. The file of an earlier row has to go as well: the
            // first three rows install VL60RUN, and the fourth needs it missing.
            installStandIn(key, false);
            fs::remove(inHome("old program " + key));
        }
        CHECK(load(c.switches, c.version, c.answer) == c.events);
        // The blank ends the name, so that a report by VL60RUN can't pass for one by VL60.
        if (!c.started.empty())
            CHECK(takeStandInsReport().starts_with(c.started + " "));
    }

    STATUS status = 0;
    InitConfig(&status, loaderModule(), nullptr, 0, nullptr, nullptr);
    WriteVlkIniProfileString(section, "VL90RUN", "NONE.EXE");
    CHECK(load("/SYS:P ", 0x900, IDOK) == "The Vellumia Vers;failed;");
    InitConfig(&status, loaderModule(), nullptr, 0, nullptr, nullptr);
    WriteVlkIniProfileString(section, "VL90RUN", nullptr);
    ShutdownConfig();
}

TEST_CASE("a long command line travels in atoms to the versions that know them")
{
    const std::string text(600, 'x');
    installStandIn("VL50");
    load(text, 0x410, IDOK);
    CHECK(takeStandInsReport().ends_with("old.vlk " + text));
    // load has cleared the section, so VL60 is now the only program to be found. VL50 got the text
    // itself; this line must be unpacked first.
    installStandIn("VL60");
    load(text, 0x410, IDOK);
    CHECK(UnpackAtomArgs(takeStandInsReport()).value_or("").ends_with("old.vlk " + text));
}

TEST_CASE("the loader starts the reader for the sample, by a path with blanks, and for the sample saved as a program")
{
    const fs::path folder = inHome("my " + std::string(80, 'b') + " books");
    fs::create_directory(folder);
    fs::copy_file(programFolder() / "../samples/planets.vlk", folder / "the planets.vlk");
    {
        // The inner block ends the book's life before the loader is started on either file.
        const TestBook book(drivePath(folder / "the planets.vlk"));
        const std::string program = drivePath(folder / "the planets.exe");
        must(ask(CdbFileSaveAs, book.instance, SaveAsRequest{.path = program.c_str(), .stubKind = 1}));
    }
    // A Windows program begins with these letters, so in this file the loader has to find the book
    // behind a program.
    REQUIRE(contentsOf(folder / "the planets.exe").starts_with("MZ"));
    for (const char* name : {"the planets.vlk", "the planets.exe"}) {
        CAPTURE(name);
        REQUIRE(WinExec("VLLOAD.EXE \"" + drivePath(folder / name) + '"', SW_SHOWNORMAL) > 32);
        const HWND reader = waitFor([] { return FindWindow("VLKMain", "The Planets"); });
        REQUIRE(reader);
        uint32_t number = 0;
        GetWindowThreadProcessId(reader, &number);
        // Opened before the window is told to close, since a window that is gone no longer leads
        // to its process.
        const HANDLE process = OpenProcess(number);
        PostMessage(reader, WM_CLOSE, 0, 0);
        CHECK(WaitForSingleObject(process, 120000) == WAIT_OBJECT_0);
        CloseHandle(process);
    }
}

TEST_CASE("launched by a browser, the reader gets the parts of its book from there")
{
    // Static for the window procedure below, which can't capture.
    static HWND reader;
    static int fetched;
    static std::string book;
    constexpr size_t partSize = 12 * 1024;
    book = bookOfPages(100);
    // The header counts the part size in kilobytes, so 12 is stored here, 230 bytes after the
    // start of the signature.
    storeNumber<uint16_t>(&book[book.find("\x03JBO") + 230], partSize / 1024);
    // The reader finds only these 12288 bytes on disk and must ask the browser window for the
    // others.
    std::ofstream(inHome("first part.vlk")) << book.substr(0, partSize);

    const auto procedure = [](HWND window, uint32_t message, WPARAM sender, LPARAM lParam) -> LRESULT {
        // The reader makes itself known by this message, with its window as the first parameter.
        if (message == RegisterWindowMessage("RM_SET_VL_HFRAMEWND") && sender)
            reader = HWND(sender);
        if (message != WM_COPYDATA)
            return DefWindowProc(window, message, sender, lParam);
        const auto* const request = static_cast<const char*>(reinterpret_cast<COPYDATASTRUCT*>(lParam)->lpData);
        const std::string name = request + 28;
        const fs::path copy = inHome(Format("copy %d", ++fetched));
        // The digits after the last dot of the requested name are the number of the part, counted
        // from 0. A name ending in ".3" gets the 12288 bytes from offset 36864; the last part may
        // be shorter.
        std::ofstream(copy) << book.substr(std::stoul(name.substr(name.rfind('.') + 1)) * partSize, partSize);
        const std::string path = drivePath(copy);
        // Eight numbers, then the path with a closing zero that the length doesn't count. The
        // third number repeats the one at offset 8 of the request.
        const uint32_t ready[] = {4, 0, loadNumber<uint32_t>(request + 8), 0, 0, 1, 0, uint32_t(path.size())};
        const std::string reply = std::string(reinterpret_cast<const char*>(ready), sizeof ready) + path + '\0';
        const COPYDATASTRUCT data = {0x12345678, uint32_t(reply.size()), reply.data()};
        // SendMessage returns after the reader has handled the reply, so the local buffers live
        // long enough.
        return SendMessage(HWND(sender), WM_COPYDATA, window, reinterpret_cast<LPARAM>(&data));
    };
    const WNDCLASS description = {.lpfnWndProc = procedure, .lpszClassName = "Browser"};
    RegisterClass(&description);
    const HWND browser = CreateWindowEx(0, "Browser", "", 0, 0, 0, 600, 400, 0, 0, 0, nullptr);
    const auto serveUntil = [](auto condition) {
        // The browser window belongs to this thread. Without this loop the reader's messages would
        // stay unanswered and the reader would hang in SendMessage.
        return waitFor([&] {
            for (MSG message; PeekMessage(&message, 0, 0, 0, PM_REMOVE);)
                DispatchMessage(&message);
            return condition();
        });
    };

    const std::string line =
        Format("VLLOAD.EXE /SYS:P /SYS:HP32=0x%X \"%s\"", browser, drivePath(inHome("first part.vlk")));
    REQUIRE(WinExec(line, SW_SHOWNORMAL) > 32);
    REQUIRE(serveUntil([] { return GetWindowText(reader).ends_with("first part.vlk"); }));
    CHECK(fetched > 0);
    uint32_t number = 0;
    GetWindowThreadProcessId(reader, &number);
    const HANDLE process = OpenProcess(number);
    PostMessage(reader, WM_CLOSE, 0, 0);
    // Asks without waiting, so that messages the reader sends while it closes are still served.
    CHECK(serveUntil([&] { return WaitForSingleObject(process, 0) == WAIT_OBJECT_0; }));
    CloseHandle(process);
    DestroyWindow(browser);
}

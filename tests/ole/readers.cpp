// Readers in processes of their own, which talk to each other and to this one.

#include "tests/ole/reader.h"

#include "common/globalblock.h"
#include "platform/clipboard.h"
#include "platform/dde.h"
#include "util/classkeys.h"

#include <sys/socket.h>
#include <sys/un.h>
#include <sys/wait.h>

#include <cstring>
#include <future>

namespace {

// Runs readers side by side and checks what passes between them and this process: DDE
// conversations, automation, window messages and the socket of a reader. Statements go in through
// Reader, and most results are compared as outcome strings, the value of it and sysError with a
// bar between. Where this process converses itself, the messages arrive in heard, which the case
// empties before it ends. Conversations leave their names in the global atom table if they aren't
// cleaned up, so several cases end with noAtomIsLeft.
const std::string ofB = " application \"vellumia\" topic \"b.vlk\"";
// The eight numbers that follow the text in sysError when the partner sets none of them.
const std::string zeros = ",0,0,0,0,0,0,0,0";

// Kills the reader as soon as it runs the statements that this answers.
struct Killer {
    // The thread keeps the id and not the reader. fs::remove is true when the file was there, so
    // it notices that the statements have begun and also clears the file away for the next Killer.
    // After 6000 tries, about a minute, the reader is killed all the same.
    explicit Killer(const Reader& reader)
        : thread([id = reader.id] {
              for (int tries = 0; tries < 6000 && !fs::remove(homeFile("busy")); tries++)
                  std::this_thread::sleep_for(10ms);
              kill(pid_t(id), SIGKILL);
          })
    {
    }
    std::string statements() const
    {
        // The quotes are doubled because callers put these statements inside a quoted string of
        // their own. The file has to come first: the pause keeps the reader busy until it is
        // killed.
        return "createFile \"\"" + DrivePath(homeFile("busy").native()) + "\"\"; pause 100 seconds";
    }
    // Joins when the Killer is destroyed, so no kill is left to strike later.
    std::jthread thread;
};

bool noAtomIsLeft()
{
    // GlobalFindAtom gives 0 for a name that isn't in the table. It is asked repeatedly, since a
    // reader may still be tidying up after its answer has come.
    return comesTrue([] {
        return std::ranges::none_of(std::array{"Vellumia", "B.VLK", "System", "name of this page", "6 * 7", "busy"},
                                    [](const char* name) { return GlobalFindAtom(name); });
    });
}

// A request to execute, straight to the reader's socket. Whether it was answered.
bool isHeardFrom(uid_t user, const Reader& reader, const std::string& statements)
{
    const std::string path = FolderPath(Folder::RunTime) + "/" + std::to_string(reader.id) + ".socket";
    // Opens every folder from the socket up to the temporary directory, so that another user gets
    // as far as the reader and a refusal is the reader's own. The runtime folder has to lie below
    // the temporary directory, where the loop stops.
    for (fs::path open = path; open != fs::temp_directory_path(); open = open.parent_path())
        fs::permissions(open, fs::perms::all);
    // After this head and one more byte come the bytes that Reader::run would send: four zeros,
    // the statements and a closing zero.
    const uint32_t head[] = {reader.frame, WM_COPYDATA, 0, 0, runtime::CopyDataExecute, 0};
    const std::string letter =
        std::string(reinterpret_cast<const char*>(head), sizeof head) + "\1\0\0\0\0"s + statements + '\0';
    // The rest of the address is zero and the copy leaves out the last byte, so the path is
    // terminated even if it has to be cut.
    sockaddr_un address{AF_UNIX, {}};
    path.copy(address.sun_path, sizeof address.sun_path - 1);
    // The user is changed in a child, since this process couldn't go back to its own afterwards.
    // The child reports by its exit code: 2 for no connection, 1 for an answer, 0 for none.
    const pid_t child = fork();
    if (child == 0) {
        // If setuid fails, door is -1 and connect fails as well, so the letter is never sent as
        // the wrong user.
        const int door = setuid(user) == 0 ? socket(AF_UNIX, SOCK_STREAM, 0) : -1;
        if (connect(door, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0)
            _exit(2);
        send(door, letter.data(), letter.size(), MSG_NOSIGNAL);
        // Marks the end of the letter, while the other direction stays open for the answer.
        shutdown(door, SHUT_WR);
        char answer;
        // A closed connection makes recv give 0 and an error -1, and both count as no answer.
        // _exit leaves out the exit handlers that the child has inherited from the test program.
        _exit(recv(door, &answer, 1, 0) == 1);
    }
    int status = 0;
    waitpid(child, &status, 0);
    fs::permissions(FolderPath(Folder::RunTime), fs::perms::owner_all);
    fs::permissions(homeFile(""), fs::perms::owner_all);
    // Without a connection nothing is known about the reader's decision. The check waits until the
    // folders are closed again, because a failing REQUIRE leaves the function.
    REQUIRE(WEXITSTATUS(status) != 2);
    return WEXITSTATUS(status);
}

}

TEST_CASE("two readers converse")
{
    const Reader a("a.vlk"), b("b.vlk");
    // Gives b answers of its own for "busy", "own" and "coded"; whatever else is asked is
    // forwarded.
    REQUIRE(b.run(
        "script of this book = "
        + driving::literalOf(
            {"to handle remoteGet wanted", "if wanted = \"busy\"; respondRemote \"Failed: Busy\", 0, 1; break; end",
             "if wanted = \"own\"; get \"mine\"; respondRemote \"ok\"; get \"second\"; respondRemote \"ok\"; break; "
             "end",
             "forward; end", "to handle remoteCommand what",
             "if what = \"coded\"; respondRemote \"OK\", 1, 0, 0, 0, 0, 0, 0, 1, 1; else; forward; end; end"})));
    // For "own" b responds twice and the first response counts, hence "mine". For "coded" it gives
    // nine numbers after the text, of which sysError holds the first eight: 1,0,0,0,0,0,0,1.
    const struct {
        std::string statements, outcome;
    } cases[] = {
        {"getRemote \"6 * 7\"" + ofB, "42|OK" + zeros},
        {"setRemote \"name of this page\" to \"a; b\"" + ofB + "; getRemote \"name of this page\"" + ofB,
         "a; b|OK" + zeros},
        {"setRemote \"mark of page \" & ansiToChar(147) & \"a; b\" & ansiToChar(148) to 1" + ofB, "|OK" + zeros},
        {"executeRemote \"send newPage\" application \"Vellumia\" topic \"system\"", "|OK" + zeros},
        {"getRemote \"pageCount of this book\"", "2|OK" + zeros},  // three offers, two of them turned down
        {"getRemote \"own\"" + ofB, "mine|OK" + zeros},
        {"getRemote \"busy\"" + ofB, "|Failed: Busy,0,1,0,0,0,0,0,0"},
        {"executeRemote \"coded\"" + ofB, "|OK,1,0,0,0,0,0,0,1"},
        {"executeRemote \"go to page 9\"" + ofB, "|Failed: Denied" + zeros},
        {"getRemote \"name of page 9\"" + ofB, "|Failed: Denied" + zeros},
        {"getRemote \"6 *\"" + ofB, "|Failed: Denied" + zeros},
        {"setRemote \"x to 1; send newPage --\" to 1" + ofB, "|Failed: Denied" + zeros},
        {"executeRemote \"beep 0\" application \"Vellumia\" topic \"a.vlk\"", "|Failed: No Server" + zeros},
        {"executeRemote \"beep 0\" application \"Other\"", "|Failed: No Server" + zeros},
    };
    for (const auto& c : cases) {
        CAPTURE(c.statements);
        CHECK(a.outcome(c.statements) == c.outcome);
    }
    // The book began with one page and "send newPage" to the system topic added one. The refused
    // setRemote had the same command hidden in its name, and would have made it 3.
    CHECK(b.value("pageCount of this book") == "2");
    CHECK(noAtomIsLeft());

    // A kept conversation outlives its topic, until it is closed.
    a.run("getRemote \"6 * 7\"" + ofB + "; keepRemote" + ofB);
    // The book's new name takes the topic b.vlk away. The kept conversation still gives 42, but
    // once it is closed a new one finds no server.
    REQUIRE(b.run("save as \"" + DrivePath(homeFile("c.vlk").native()) + "\", true"));
    CHECK(a.outcome("getRemote \"6 * 7\"" + ofB) == "42|OK" + zeros);
    CHECK(a.outcome("closeRemote" + ofB + "; getRemote \"6 * 7\"" + ofB) == "|Failed: No Server" + zeros);

    // Both end with conversations open in both directions.
    for (const Reader* reader : {&a, &b})
        reader->run("getRemote 1 application \"Vellumia\"; keepRemote application \"Vellumia\"; sysChangesDB = false");
    // Posted and not sent, so that the second reader is told to close without waiting for the
    // first to finish.
    for (const Reader* reader : {&a, &b})
        PostMessage(reader->frame, WM_CLOSE, 0, 0);
    CHECK(a.exitCode() == 0);
    CHECK(b.exitCode() == 0);
    CHECK(noAtomIsLeft());
}

TEST_CASE("a reader that waits for an answer of another can be closed")
{
    const Reader a("a.vlk"), b("b.vlk");
    // The pause is far longer than the 30 seconds that exitCode waits, so a can't pass by getting
    // its answer after all.
    const std::string busy = "createFile \"" + DrivePath(homeFile("busy").native()) + "\"; pause 1000 seconds";
    const std::string asks = "executeRemote " + driving::literalOf({busy}) + ofB;
    // A timer starts the request, so that run returns before a begins to wait for b. Each
    // literalOf quotes the statements once more, for the string that they are nested in.
    REQUIRE(a.run("get timerStart(" + driving::literalOf({asks}) + ", 10, 0, self)"));
    // Once the file exists b is inside its pause, and a is waiting for it.
    REQUIRE(comesTrue([] { return fs::remove(homeFile("busy")); }));
    PostMessage(a.frame, WM_CLOSE, 0, 0);
    CHECK(a.exitCode() == 0);
}

TEST_CASE("a reader answers what is posted at once in its order, and refuses what isn't text")
{
    const Reader b("b.vlk");
    const ATOM topic = GlobalAddAtom("System"), item = GlobalAddAtom("name of this page");
    // Sent, so the acknowledgement is in heard when the call returns. The application is 0, which
    // means any, and b is the one reader running.
    SendMessage(HWND_BROADCAST, WM_DDE_INITIATE, ownWindow(), MAKELONG(0, topic));
    REQUIRE(heard.size() == 1);
    const auto server = HWND(heard[0].wParam);
    // The acknowledgement brought two atoms of its own, which are for its receiver to delete,
    // besides the topic added here.
    for (const ATOM atom : {topic, LOWORD(heard[0].lParam), HIWORD(heard[0].lParam)})
        GlobalDeleteAtom(atom);
    heard.clear();
    // Takes a string_view because the bytes contain zeros. The block is released, since it is
    // handed on with a message.
    const auto blockOf = [](std::string_view bytes) {
        GlobalBlock block(GlobalAlloc(GHND, bytes.size()));
        std::memcpy(block.bytes().data(), bytes.data(), bytes.size());
        return block.release();
    };
    // This command converses itself before it names the page 1. The poke behind it names the page
    // "two", so the last request finds "two" if nothing has overtaken the command.
    const HGLOBAL command = blockOf("getRemote 1 application \"Nobody\"; name of this page = 1\0"sv);
    const HGLOBAL poke = blockOf("\0\x20\1\0two\0"sv);
    // Each message with the word that its acknowledgement must carry: DDE_FACK when accepted, 0
    // when refused. Refused are a text without an end, another format, a block of a single byte, a
    // request for a bitmap, and an advise.
    const struct {
        uint32_t message;
        uintptr_t low, high, word;
    } cases[] = {
        {WM_DDE_EXECUTE, 0, command, DDE_FACK},
        {WM_DDE_POKE, poke, item, DDE_FACK},
        {WM_DDE_POKE, blockOf("\0\x20\1\0no end"sv), item, 0},
        {WM_DDE_POKE, blockOf("\0\x20\2\0bitmap\0"sv), item, 0},
        {WM_DDE_POKE, blockOf("\0"sv), item, 0},
        {WM_DDE_REQUEST, CF_BITMAP, item, 0},
        {WM_DDE_ADVISE, blockOf("\0\0\1\0"sv), item, 0},
    };
    // Nothing is dispatched between these posts, so no answer is looked at before all the messages
    // are on their way.
    for (const auto& c : cases)
        REQUIRE(PostMessage(server, c.message, ownWindow(), PackDDElParam(c.message, c.low, c.high)));
    PostMessage(server, WM_DDE_REQUEST, ownWindow(), PackDDElParam(WM_DDE_REQUEST, CF_TEXT, item));
    // Seven acknowledgements and, last, the data for the request above.
    REQUIRE(comesTrue([&] { return heard.size() == std::size(cases) + 1; }));
    for (size_t n = 0; n < std::size(cases); n++) {
        CAPTURE(n);
        CHECK(heard[n].message == WM_DDE_ACK);
        // The high part is the item, or the command block for an execute. Equal parts have to pack
        // to equal values for this comparison.
        CHECK(heard[n].lParam == PackDDElParam(WM_DDE_ACK, cases[n].word, cases[n].high));
    }
    // The low 32 bits of the lParam are the handle of the data block.
    const GlobalBlock data(HGLOBAL(uint32_t(heard.back().lParam)));
    CHECK(std::string_view(reinterpret_cast<const char*>(data.bytes().data()), data.bytes().size())
          == "\0\x30\1\0two\0\0"sv);
    // An accepted poke is freed by the reader, while the command block comes back with its
    // acknowledgement and is freed here. GlobalFree gives 0 on success.
    CHECK(GlobalFlags(poke) == GMEM_INVALID_HANDLE);
    CHECK(GlobalFree(command) == 0);
    GlobalDeleteAtom(item);

    PostMessage(server, WM_DDE_TERMINATE, ownWindow(), 0);
    // Waits for the reply and also for the reader's conversation window to go.
    CHECK(comesTrue([&] { return heard.back().message == WM_DDE_TERMINATE && !IsDdePartnerAlive(server); }));
    heard.clear();
}

TEST_CASE("a reader acknowledges data when it is asked to, and keeps ten conversations at most")
{
    // One window for each conversation, named after its topic, which is also its answer to everything.
    static std::string trail;
    // The procedure can't capture, which is why trail is static.
    const WNDCLASS server{
        .lpfnWndProc = [](HWND window, uint32_t message, WPARAM wParam, LPARAM lParam) -> LRESULT {
            if (message < WM_DDE_INITIATE || message > WM_DDE_EXECUTE)
                return DefWindowProc(window, message, wParam, lParam);
            const auto client = HWND(wParam);
            const std::string topic = GetWindowText(window);
            uintptr_t low = 0, item = 0;
            // The broadcast reaches all eleven windows, and the one whose title is the topic asked
            // for replies.
            if (message == WM_DDE_INITIATE && GlobalGetAtomName(HIWORD(lParam)) == topic) {
                SendMessage(client, WM_DDE_ACK, window, MAKELONG(GlobalAddAtom("Test"), GlobalAddAtom(topic)));
            } else if (message == WM_DDE_REQUEST && UnpackDDElParam(message, lParam, &low, &item)) {
                const std::string bytes = "\0\xB0\1\0"s + topic;  // to be acknowledged and freed
                GlobalBlock data(GlobalAlloc(GHND, bytes.size() + 1));
                std::memcpy(data.bytes().data(), bytes.data(), bytes.size());
                PostMessage(client, WM_DDE_DATA, window, PackDDElParam(WM_DDE_DATA, data.release(), item));
            } else if (message == WM_DDE_ACK && UnpackDDElParam(message, lParam, &low, &item)) {
                // A plus stands for a positive acknowledgement whose item atom could be deleted;
                // GlobalDeleteAtom gives 0 then.
                trail += low == DDE_FACK && GlobalDeleteAtom(ATOM(item)) == 0 ? "+" : "?";
            } else if (message == WM_DDE_TERMINATE) {
                // The topic in the trail shows which conversation was given up, and when.
                trail += topic;
                PostMessage(client, WM_DDE_TERMINATE, window, 0);
            }
            return 0;
        },
        .lpszClassName = "Server"};
    RegisterClass(&server);
    std::vector<HWND> servers;
    for (int topic = 1; topic <= 11; topic++)
        servers.push_back(
            CreateWindowEx(0, "Server", Format("t%d", topic).c_str(), WS_POPUP, 0, 0, 0, 0, 0, 0, 0, nullptr));
    const Reader a("a.vlk");
    // This thread is the server meanwhile.
    auto asked = std::async([&] {
        // Called from another thread, because run blocks until the statements are done, and they
        // need answers from the windows of this one.
        return a.run("step n from 1 to 11; getRemote \"busy\" application \"Test\" topic (\"t\" & n);"
                     "put it after answers of this book; keepRemote application \"Test\" topic (\"t\" & n); end");
    });
    // Eleven pluses alone aren't enough: the wait goes on until a topic has been added too.
    // Meanwhile comesTrue dispatches the servers' messages.
    REQUIRE(comesTrue([&] { return asked.wait_for(0s) == std::future_status::ready && trail.size() > 11; }));
    CHECK(a.value("answers of this book") == "t1t2t3t4t5t6t7t8t9t10t11");
    // All eleven requests were acknowledged, and then the oldest conversation, t1, was ended to
    // get back to ten.
    CHECK(trail == "+++++++++++t1");
    CHECK(noAtomIsLeft());
    std::ranges::for_each(servers, DestroyWindow);
}

TEST_CASE("a number from another process is never taken for an address")
{
    const Reader b("b.vlk");
    // Within one process these messages could carry an address in lParam. From here an 8 must give
    // 0 when sent and be turned down when posted.
    for (const std::string name : {"VLM_EXECUTE", "VLM_EVALUATE", "RM_GET_BOOK_PATH"}) {
        const uint32_t message = RegisterWindowMessage(name.c_str());
        CAPTURE(name);
        CHECK(SendMessage(b.frame, message, 100, 8) == 0);
        CHECK(!PostMessage(b.frame, message, 100, 8));
    }
    const HWND files = FindWindow("VlkNet3VL90", nullptr);
    REQUIRE(files);
    const uint32_t fileRequest = RegisterWindowMessage("VlkNet IO Message");
    CHECK(SendMessage(files, fileRequest, 1, 8) == 0);
    CHECK(!PostMessage(files, fileRequest, 1, 8));
    // The reader has survived all this and still evaluates.
    CHECK(b.value("6 * 7") == "42");
}

TEST_CASE("a reader drives another by automation")
{
    // Set before the readers start, since their start is what is tested: it keeps the first value
    // and replaces the second.
    setClassesValue("Vellumia.Application", "mine");
    setClassesValue("Vellumia.Application\\CurVer", "old");
    const Reader a("a.vlk"), b("b.vlk");
    CHECK(classesValue("Vellumia.Application") == "mine");
    CHECK(classesValue("Vellumia.Application\\CurVer") == "Vellumia.Application.2");

    const std::string longText(1000, 'x');
    // The object stands for the other reader, so the new page goes to b and a keeps its one page.
    // The 1000 characters must come back whole, and clearing sysError leaves nothing after the
    // bar.
    CHECK(a.outcome("system other; other = createAutoObject(\"Vellumia.Application\");"
                    "get extRemoteCommand(\"send newPage\") of other;"
                    "get extRemoteSet(\"note of page 2\", \""
                    + longText
                    + "\") of other;"
                      "get extRemoteGet(\"note of page 2\") of other; clear sysError")
          == longText + "|");
    CHECK(a.value("pageCount of this book") == "1");
    CHECK(b.value("pageCount of this book") == "2");
    // Root alone can become another user. The refused letter leaves b at 2 pages and the accepted
    // one makes it 3.
    if (getuid() == 0) {
        CHECK(!isHeardFrom(65534, b, "send newPage"));
        CHECK(isHeardFrom(0, b, "send newPage"));
        CHECK(b.value("pageCount of this book") == "3");
    }
    // The one that waits answers meanwhile.
    const std::string asksBack = "extRemoteGet(\"6 * 7\") of createAutoObject(\"Vellumia.Application\")";
    // While a waits for b, b asks a for 6 * 7. If a didn't answer while waiting, neither could go
    // on.
    CHECK(a.outcome("system other; get extRemoteGet(" + driving::literalOf({asksBack}) + ") of other; clear sysError")
          == "42|");
    CHECK(a.run("system other; get extQuit() of other"));
    CHECK(b.exitCode() == 0);
}

TEST_CASE("a reader in secure mode tells nothing, and a partner that dies hangs nobody")
{
    const Reader a("a.vlk");
    const std::string other = "system other; other = createAutoObject(\"Vellumia.Application\"); ";
    {
        const Reader b("b.vlk", "/SYS:S");
        // The switch makes b refuse statements and expressions alike, also those of this process.
        CHECK(!b.run("beep 0"));
        CHECK(b.value("6 * 7") == "(failed)");
        CHECK(a.outcome("getRemote \"6 * 7\"" + ofB) == "|Failed: No Server" + zeros);
        // It isn't among those that can be driven: a busy one would keep whoever asks waiting.
        CHECK(a.outcome(other + "get extRemoteGet(\"6 * 7\") of other; clear sysError") == "42|");
    }
    {
        const Reader b("b.vlk");
        // Declared after the reader, so that it is destroyed first: its thread has ended before
        // the reader's destructor waits for the process.
        const Killer killer(b);
        CHECK(a.outcome("executeRemote \"" + killer.statements() + "\"" + ofB) == "|Failed: Interrupted" + zeros);
    }
    {
        const Reader b("b.vlk");
        const Killer killer(b);
        // The statements of a run to their end although b dies; its death shows in sysErrorNumber.
        CHECK(a.run("sysSuspend = false; " + other + "get extRemoteCommand(\"" + killer.statements() + "\") of other"));
        CHECK(a.value("sysErrorNumber") != "0");
    }
    CHECK(noAtomIsLeft());
}

// URL connections and downloads, against real servers and some that misbehave.

#include "tests/inet/client.h"

#include "platform/download.h"
#include "platform/endrequest.h"
#include "platform/module.h"
#include "platform/process.h"
#include "platform/window.h"
#include "tests/net/parts.h"
#include "util/late.h"
#include "util/paths.h"

#include <sys/stat.h>

TEST_CASE_FIXTURE(Client, "a URL is read in odd pieces and from any place, and a small one leaves a copy")
{
    for (const size_t size : {3'000'000, 9'000'000}) {
        const std::string bytes = pattern(size), name = std::to_string(size);
        servers().write("served/" + name, bytes);
        connect("http://127.0.0.1:{http}/" + name);
        said(INetNewObject("f", "u", "urlFile"));
        CHECK(get("f", "isInCache") == "false");
        std::string all;
        for (std::string piece; all.size() <= size && !(piece = read(bufferBytes)).empty();)
            all += piece;
        CHECK(bool(all == bytes));
        CHECK(get("f", "cachedVersionSize") == (size == 3'000'000 ? name : "-4"));
        CHECK(said(INetSeek("f", "beginning", 10)) == "ok");
        CHECK(said(INetSeek("f", "current", 1'000'000)) == "ok");
        CHECK(read(20) == bytes.substr(1'000'010, 20));
        CHECK(get("f", "currentOffset") == "1000030");
        CHECK(get("f", "remoteVersionSize") == name);
        CHECK(said(INetClose("f")) == "ok");
        CHECK(get("u", "status") == "closed, connectionClosed");
        said(INetDestroyObject("u"));
    }
}

TEST_CASE_FIXTURE(Client, "what must be fetched once more is not read when it has changed meanwhile")
{
    servers().write("served/changing", pattern(9'000'000));
    connect("http://127.0.0.1:{http}/changing");
    said(INetNewObject("f", "u", "urlFile"));
    read(1);
    said(INetSeek("f", "beginning", 8'999'999));
    read(1);
    std::filesystem::remove(servers().folder / "served/changing");
    said(INetSeek("f", "beginning", 0));
    CHECK(read(10) == "-4");
    CHECK(read(10) == "-4");
}

TEST_CASE_FIXTURE(Client, "a download that fails leaves the local file as it was")
{
    const struct {
        const char *url, *errors;
    } cases[] = {
        {"http://127.0.0.1:{http}/missing", "12003 404"},
        {"http://127.0.0.1:1/refused", "12029 0"},
        {"http://127.0.0.1:{http}/cut", "12030 0"},
        {"http://127.0.0.1:{http}/stall", "12002 0"},
        {"http://127.0.0.1:{http}/drip", "12002 0"},
        {"http://127.0.0.1:{http}/to/file:///etc/passwd", "12006 0"},
        {"file:///etc/passwd", "12006 0"},
        {"https://127.0.0.1:{expired}/quotes", "12037 0"},
        {"https://127.0.0.1:{misnamed}/quotes", "12038 0"},
        {"https://127.0.0.1:{unknown}/quotes", "12045 0"},
        {"ftp://anna:secret@127.0.0.1:{ftp}/missing", "12003 550"},
        {"ftp://anna:secret2@127.0.0.1:{ftp}/missing", "12015 530"},
        {"ftp://anna:secret@127.0.0.1:{ftp}/a%0D%0ADELE b", "87 0"},
    };
    servers().write("copy", "old");
    for (const auto& c : cases) {
        INFO(std::string(c.url));
        set("s", "receiveTimeout", std::string_view(c.errors).starts_with("12002") ? "200" : "30000");
        connect(c.url);
        CHECK(download() == "-4");
        CHECK(errors() == c.errors);
        CHECK(message().find("secret") == std::string::npos);
        CHECK(servers().contents("copy") == "old");
        CHECK(get("u", "status").starts_with("closed"));
        said(INetDestroyObject("u"));
    }
    connect("http://127.0.0.1:{http}/missing");
    download();
    CHECK(message()
          == "wininet.dll error (0x2ee3),  ERROR_INTERNET_EXTENDED_ERROR, The server reported an error.\r\n;File not "
             "found");
    CHECK(said(INetGetCurrentFile("u", local("copy").c_str(), "f")) == "-28");
    said(INetNewObject("f", "u", "urlFile"));
    CHECK(read(10) == "-4");
    CHECK(errors() == "12003 404");
}

TEST_CASE_FIXTURE(Client, "notifications come in order, and hold neither a server's quotes nor a password")
{
    connect("http://anna:secret@127.0.0.1:{http}/quotes");
    set("u", "notifyObject", "this page");
    set("u", "enabledNotifications",
        "resolvingName,nameResolved,connecting,connected,sending,sent,receiving,receivedResponse");
    answer = [] { return 2; };
    CHECK(download() == "ok");
    REQUIRE(heard.size() == 8);
    CHECK(heard[0] == R"(INetNotifyResolvingName("u","127.0.0.1") of this page)");
    CHECK(heard[1] == R"(INetNotifyNameResolved("u","127.0.0.1") of this page)");
    CHECK(heard[2] == R"(INetNotifyConnecting("u") of this page)");
    CHECK(heard[3].starts_with("INetNotifyConnected("));
    CHECK(heard[4].starts_with(R"(INetNotifySending("u","GET /quotes HTTP/1.1" & crlf & ")"));
    CHECK(heard[4].find(R"("Authorization: ***")") != std::string::npos);
    CHECK(heard[7].starts_with("INetNotifyReceivedResponse(\"u\",\"HTTP/1.0 200 a<q>b\x94\x94z\x95\" & crlf & \""));
    CHECK(get("u", "enabledNotifications") == "");
}

TEST_CASE_FIXTURE(Client, "a script that stops a download keeps the bytes so far")
{
    servers().write("served/a b", pattern(100'000));
    connect("http://127.0.0.1:{http}/to//a%20b");
    set("u", "bufferSize", "100");
    set("u", "logFileName", local("log"));
    set("u", "enabledNotifications", "copyProgress,copyComplete");
    answer = [&] {
        set("u", "nothing", "");
        return heard.size() == 3;
    };
    CHECK(download() == "ok");
    CHECK(servers().contents("copy") == pattern(3072));
    REQUIRE(heard.size() == 4);
    CHECK(heard[2] == R"(INetNotifyCopyProgress("u",3072,100000))");
    CHECK(heard[3] == R"(INetNotifyCopyComplete("u",3072))");
    CHECK(servers().contents("log").starts_with("HTTP/1.0 200 OKHTTP/1.0 200 OK"));
    set("u", "logFileName", local("nowhere/log"));
    CHECK(download() == "-4");
    CHECK(message() == "A logging error occurred and logging has been turned off.");
}

TEST_CASE_FIXTURE(Client, "a server that says nothing more doesn't keep a script from stopping, nor the user")
{
    connect("http://127.0.0.1:{http}/stall");
    set("u", "enabledNotifications", "copyProgress");
    answer = [&] { return heard.size() == 3; };
    CHECK(download() == "ok");
    CHECK(heard.back() == R"(INetNotifyCopyProgress("u",0,1000))");

    std::atomic<uint8_t> bothShiftKeys = 3;
    servers().write("copy", "old");
    SetBreakFlag(&bothShiftKeys);
    CHECK(download() == "-4");
    SetBreakFlag(nullptr);
    CHECK(errors() == "12017 0");
    CHECK(servers().contents("copy") == "old");
}

TEST_CASE_FIXTURE(Client, "HEAD and POST")
{
    connect("https://127.0.0.1:{https}/a%0D%0Ab c?query");
    CHECK(said(INetUrlPost("u", "x=1")) == "POST /a%0D%0Ab%20c HTTP/1.0 application/x-www-form-urlencoded x=1");
    CHECK(get("u", "remoteVersionSize") == "-31");
    CHECK(errors() == "0 0");
    connect("http://127.0.0.1:{http}/refused");
    CHECK(said(INetUrlPost("u", "")).starts_with("POST /refused"));
    CHECK(errors() == "0 403");
    connect("http://127.0.0.1:{http}/cut");
    CHECK(said(INetUrlPost("u", "")) == "-4");
    CHECK(get("u", "remoteVersionSize") == "-4");
    servers().write("served/dated", "x");
    const timespec times[2] = {{920815509, 0}, {920815509, 0}};
    utimensat(AT_FDCWD, (servers().folder / "served/dated").c_str(), times, 0);
    said(INetSetRelativeUrl("u", "dated"));
    CHECK(get("u", "remoteVersionDate") == "3/7/1999 14:5:9.0");
    set("u", "secure", "true");
    CHECK(said(INetUrlPost("u", "")) == "-4");
    CHECK(errors() == "12157 0");
}

TEST_CASE_FIXTURE(Client, "a proxy gets the whole URL, unless the host is exempt")
{
    set("s", "accessType", "proxy");
    set("s", "proxyServerList", servers().withPorts("ftp=127.0.0.1:1 http=127.0.0.1:{http}"));
    set("s", "proxyBypassList", "<local>;127.*");
    connect("http://far.invalid/form");
    CHECK(said(INetUrlPost("u", "")).starts_with("POST http://far.invalid/form "));
    connect("http://127.0.0.1:{http}/form");
    CHECK(said(INetUrlPost("u", "")).starts_with("POST /form "));
}

TEST_CASE("a download in one call tells its progress, and can be stopped at any of them")
{
    struct Progress : DownloadCallback {
        void startBinding(IBinding& started) override { binding = &started; }
        void stopBinding() override { binding = nullptr; }
        void progress(BindStatus status, uint64_t, uint64_t, std::string_view) override
        {
            told += std::to_string(int(status)) + " ";
            if (--untilStop == 0 && !binding->Abort())
                told += "too late ";
        }
        IBinding* binding = nullptr;
        std::string told;
        int untilStop = 0;
    };
    servers().write("served/sound.wav", "new");
    servers().write("copy", "old");
    const std::string url = servers().withPorts("https://127.0.0.1:{https}/sound.wav");
    for (int stopAt = 1; stopAt <= 6; stopAt++) {
        Progress progress;
        progress.untilStop = stopAt;
        CHECK(DownloadResult(UrlDownloadToFileA(nullptr, url.c_str(), local("copy").c_str(), 0, &progress))
              == DownloadResult::Aborted);
    }
    CHECK(DownloadResult(UrlDownloadToFileA(nullptr, (url + "x").c_str(), local("copy").c_str(), 0, nullptr))
          == DownloadResult::ObjectNotFound);
    CHECK(servers().contents("copy") == "old");

    Progress progress;
    progress.untilStop = 7;
    char file[MAX_PATH] = {};
    CHECK(UrlDownloadToCacheFileA(nullptr, url.c_str(), file, sizeof file, 0, &progress) == 0);
    CHECK(progress.told == "1 2 11 13 4 5 14 too late 6 ");
    CHECK(std::string_view(file).ends_with("\\sound.wav"));
    CHECK(servers().contents(NativePath(file)) == "new");
}

// Nothing brings them back: CTest gives this a process of its own.
TEST_CASE("a server that is cut off amid a download hears so at once, and no more" * doctest::skip())
{
    struct Progress : DownloadCallback {
        void startBinding(IBinding&) override {}
        void stopBinding() override {}
        void progress(BindStatus status, uint64_t, uint64_t, std::string_view) override
        {
            if (status != BindStatus::BeginDownload)
                return;
            CutOffServers();
            for (int tries = 0; tries < 1000 && servers().contents("served/left") == "no file"; tries++)
                Sleep(10);
            isGone = servers().contents("served/left").empty();
        }
        bool isGone = false;
    } progress;
    for (const char* const name : {"stall", "other"}) {
        const std::string url = servers().withPorts("http://127.0.0.1:{http}/") + name;
        CHECK(DownloadResult(UrlDownloadToFileA(nullptr, url.c_str(), local("copy").c_str(), 0, &progress))
              == DownloadResult::Aborted);
    }
    CHECK(progress.isGone);
}

TEST_CASE("a download with notices ends with a code for files")
{
    const WNDCLASS stopper = {.lpfnWndProc =
                                  [](HWND window, uint32_t message, WPARAM wParam, LPARAM lParam) {
                                      return message == WM_COPYDATA ? UrlDownloadAbortEx(1)
                                                                    : DefWindowProc(window, message, wParam, lParam);
                                  },
                              .lpszClassName = "Stopper"};
    RegisterClass(&stopper);
    const HWND window = CreateWindowEx(0, "Stopper", "", WS_POPUP, 0, 0, 0, 0, 0, 0, 0, nullptr);
    servers().write("served/small", "x");
    const std::pair<const char*, int> cases[] = {{"http://127.0.0.1:{http}/small", -2},  // the first has that number
                                                 {"http://127.0.0.1:{http}/small", FILE_DONE},
                                                 {"http://127.0.0.1:{http}/missing", FILE_NOT_FOUND},
                                                 {"other://host/small", FILE_NO_ADDRESS}};
    for (const auto& [url, code] : cases) {
        char file[MAX_PATH];
        CHECK(BRIS_URLDownloadEx(servers().withPorts(url).c_str(), nullptr, file, sizeof file, 0, window) == code);
    }
    CHECK(!UrlDownloadAbortEx(2));

    // A call-back that is kept has no download to abort any more.
    DownloadRequest kept{.flags = DownloadRequest::Notify | DownloadRequest::KeepCallback, .window = window};
    servers().withPorts(cases[0].first).copy(kept.url, sizeof kept.url - 1);
    CHECK(
        reinterpret_cast<int (*)(DownloadRequest*)>(GetProcAddress(GetModuleHandle("VLACTX"), "UrlDownloadEx"))(&kept));
    CHECK(!UrlDownloadAbortEx(std::size(cases) + 1));
    DestroyWindow(window);
}

TEST_CASE("a book's script downloads and uploads in the reader")
{
    servers().write("served/greeting", "hello");
    const std::string served = servers().folder / "served/";
    cutIntoParts(bookOfPages(300), served + "atlas", 12 | packedParts);
    servers().write("served/beside.vlk", bookOfPages(2));
    servers().write("served/表.vlk", bookOfPages(2));
    std::filesystem::copy_file(std::filesystem::read_symlink("/proc/self/exe").parent_path() / "../samples/years.wav",
                               served + "years.wav");
    servers().write("reader.txt", servers().withPorts(servers().contents(TEST_FOLDER "/reader.txt")));
    const std::string runner = std::filesystem::read_symlink("/proc/self/exe").replace_filename("scenarios");
    CHECK(std::system(Format("'%s' '%s/reader.txt'", runner, servers().folder.string()).c_str()) == 0);
    CHECK(servers().contents("served/uploaded") == "hello");
}

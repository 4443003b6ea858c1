// FTP connections and their files, against a real server.

#include "tests/inet/client.h"

#include "platform/internet/inner/listing.h"

#include <cstring>

namespace {

struct FtpClient : Client {
    // Makes "c".
    void logIn(const std::string& server = "ftp")
    {
        said(INetNewObject("c", "s", "ftpConnection"));
        set("c", "serverName", "127.0.0.1");
        set("c", "port", servers().ports.at(server));
        set("c", "userName", "anna");
        set("c", "password", "secret");
    }
    std::string fetch(const char* name) { return said(INetGetFile("c", name, local("copy").c_str(), "true")); }
    std::string put(const char* name) { return said(INetPutFile("c", local("source").c_str(), name)); }
};

}

TEST_CASE_FIXTURE(FtpClient, "a file's life on a server with exact listings, and on an old one")
{
    const std::string bytes = pattern(300'000);
    servers().write("source", bytes);
    for (const std::string server : {"ftp", "oldftp"}) {
        CAPTURE(server);
        logIn(server);
        set("c", "isPassiveMode", server == "ftp" ? "false" : "true");
        set("c", "logFileName", local("ftp.log"));
        CHECK(said(INetCreateDirectory("c", server.c_str())) == "ok");
        CHECK(set("c", "currentDirectory", server) == "ok");
        CHECK(get("c", "fileList") == "-29");
        servers().write("served/" + server + "/0", "");
        CHECK(put("a 100%;#") == "ok");
        CHECK(bool(servers().contents("served/" + server + "/a 100%;#") == bytes));
        said(INetCreateDirectory("c", ".hidden"));
        CHECK(get("c", "directoryList") == "");
        CHECK(said(INetGetDirectoryList("c", "*", "true")) == ".hidden");
        set("c", "fileListFormat", "long");
        CHECK(get("c", "fileList").find("a 100%;#, 300000, ") != std::string::npos);

        CHECK(said(INetRenameFile("c", "a 100%;#", "b")) == "ok");
        CHECK(fetch("b") == "ok");
        CHECK(said(INetIsFileCurrent("c", "b", local("copy").c_str())) == "true");
        std::filesystem::last_write_time(servers().folder / "copy", {});
        CHECK(said(INetIsFileCurrent("c", "b", local("copy").c_str())) == "false");
        set("c", "currentFile", "b");
        CHECK(get("c", "currentUrl") == "ftp://127.0.0.1:" + servers().ports.at(server) + "/" + server + "/b");

        CHECK(said(INetDeleteFile("c", "b")) == "ok");
        CHECK(said(INetDeleteFile("c", "b")) == "-4");
        CHECK(errors() == "12003 550");
        for (const char* const name : {"b", "0", "nowhere/b"})
            CHECK(fetch(name) == "-29");
        CHECK(bool(servers().contents("copy") == bytes));
        CHECK(said(INetRemoveDirectory("c", ".hidden")) == "ok");
        said(INetDestroyObject("c"));
        CHECK(servers().contents("ftp.log").starts_with("257 "));
        CHECK(servers().contents("ftp.log").find("secret") == std::string::npos);
    }
}

TEST_CASE_FIXTURE(FtpClient, "what a server refuses, or must never be sent, is a failure")
{
    servers().write("source", "bytes");
    logIn();
    CHECK(put("too-much") == "-4");
    CHECK(errors() == "12003 552");
    CHECK(put("a\r\nDELE b") == "-4");
    CHECK(errors() == "87 0");
    CHECK(set("c", "currentDirectory", "a\nDELE b") == "-4");
    CHECK(errors() == "87 0");
    said(INetClose("c"));
    set("c", "password", "secret\r\nDELE b");
    CHECK(get("c", "fileList") == "-4");
    CHECK(errors() == "87 0");
}

TEST_CASE_FIXTURE(FtpClient, "a server that breaks off or stalls ends the transfer, and the local file is as it was")
{
    servers().write("copy", "old");
    servers().write("source", std::string(32 << 20, 'x'));
    set("s", "sendTimeout", "200");
    set("s", "receiveTimeout", "2000");
    logIn();
    set("c", "isPassiveMode", "true");
    for (const auto& [name, error] : {std::pair("ftp-cut", "12030 0"), {"ftp-stall", "12002 0"}}) {
        servers().write(std::string("served/") + name, "more than a part");
        CHECK(fetch(name) == "-4");
        CHECK(errors() == error);
        CHECK(servers().contents("copy") == "old");
    }
    CHECK(put("ftp-stall") == "-4");
    CHECK(errors() == "12002 0");
}

TEST_CASE_FIXTURE(FtpClient, "marks in a name or password stay part of it")
{
    servers().write("served/private", "mine");
    connect("ftp://127.0.0.1:{ftp}/private");
    set("u", "urlUserName", "b@c");
    set("u", "urlPassword", "a/b?c#d");
    said(INetSetUrlFromParts("u"));
    CHECK(download() == "ok");
    CHECK(set("u", "URL", get("u", "URL")) == "ok");
    CHECK(get("u", "urlPassword") == "a/b?c#d");
    CHECK(download() == "ok");
}

TEST_CASE_FIXTURE(FtpClient, "a file object writes or reads, and texts travel with their own line ends")
{
    logIn();
    set("c", "currentFile", "pieces");
    set("c", "transferMethod", "ascii");
    said(INetNewObject("f", "c", "ftpFile"));
    CHECK(read(1) == "-4");
    CHECK(errors() == "12003 550");
    std::memcpy(PtrOf(buffer), "one\r\n", 5);
    CHECK(said(INetWrite("f", buffer, 5)) == "5");
    CHECK(said(INetWrite("f", buffer, 3)) == "3");
    CHECK(read(1) == "-2");
    CHECK(get("f", "errorText") == "This file is already open for writing.");
    CHECK(fetch("pieces") == "-16");
    CHECK(said(INetClose("c")) == "ok");
    CHECK(servers().contents("served/pieces") == "one\none");
    CHECK(read(100) == "one\r\none");
    CHECK(get("f", "currentOffset") == "8");
    CHECK(get("f", "isInCache") == "true");
}

TEST_CASE_FIXTURE(FtpClient, "whichever notification destroys the session, the operation ends in order")
{
    servers().write("source", pattern(5000));
    servers().write("served/victim", pattern(5000));
    const std::function<void()> operations[] = {[&] { logIn(), put("written"), fetch("victim"); },
                                                [&] { connect("http://127.0.0.1:{http}/victim"), download(); }};
    for (const auto& operation : operations)
        for (size_t fatal = 1;; fatal += 1 + fatal / 12) {
            said(INetNewObject("s", "", "session"));
            set("s", "notifyWindow", std::to_string(window));
            set("s", "enabledNotifications", get("s", "disabledNotifications"));
            heard.clear();
            answer = [&] { return heard.size() == fatal && said(INetDestroyObject("s")) == "ok"; };
            operation();
            said(INetDestroyObject("s"));
            CHECK(said(INetGetSessionList()) == "");
            if (heard.size() < fatal)
                break;
        }
}

TEST_CASE("lines of listings")
{
    const std::pair<const char*, const char*> cases[] = {
        {"Type=file;Size=5000000000;Modify=20010203160506.5; a b", "a b 5000000000 128 2001-2-3 16:5"},
        {"-r--r--r-- 1 may 12 Feb  3  2001 a b", "a b 12 1 2001-2-3 0:0"},
        {"lrwxrwxrwx 1 a b 7 Feb  3  2001 .link -> /etc/x", ".link 7 130 2001-2-3 0:0"},
        {"02-03-01  04:05PM  <DIR>  a b", "a b 0 16 2001-2-3 16:5"},
        {"02-03-01  12:05AM  5  a b", "a b 5 128 2001-2-3 0:5"},
        {"total 12", ""},
        {"type=file;size=1; D:outside", ""},
        {"type=file;size=1; ../outside", ""},
        {"type=file;size=1; ..\\outside", ""},
    };
    for (const auto& [line, expected] : cases) {
        std::string found;
        for (const FindData& entry : internet::entriesOfListing(line)) {
            SYSTEMTIME t;
            FileTimeToSystemTime(&entry.lastWrite, &t);
            found += Format("%s %u %u %u-%u-%u %u:%u", entry.name, entry.size, entry.attributes, t.wYear, t.wMonth,
                            t.wDay, t.wHour, t.wMinute);
        }
        CHECK(found == expected);
    }
}

TEST_CASE_FIXTURE(FtpClient, "what is told of a file follows its name and its server")
{
    servers().write("served/one", "1");
    servers().write("served/two", "22");
    logIn();
    const auto sizeOf = [](const char* name) {
        set("c", "currentFile", name);
        said(INetNewObject("f", "c", "ftpFile"));
        const std::string size = get("f", "remoteVersionSize");
        said(INetDestroyObject("f"));
        return size;
    };
    CHECK(sizeOf("one") == "1");
    CHECK(sizeOf("two") == "2");
    CHECK(said(INetDeleteFile("c", "two")) == "ok");
    CHECK(sizeOf("two") == "-29");
    set("c", "currentFile", "");
    CHECK(said(INetGetCurrentFile("c", local("copy").c_str(), "true")) == "-17");
    CHECK(said(INetPutCurrentFile("c", local("served/one").c_str())) == "-17");
    set("c", "serverName", "127.0.0.9");
    CHECK(get("c", "fileList") == "-4");
}

// Which names of a remote book must be fetched.

#include "common/result.h"
#include "platform/file.h"
#include "util/browser.h"

#include <doctest/doctest.h>

#include <filesystem>
#include <fstream>

namespace {

// With "cache\book.vlk", "cache\copy.bmp" and "own.sbk".
std::string makeFiles()
{
    const std::filesystem::path home = std::getenv("VELLUMIA_HOME");
    std::filesystem::create_directory(home / "cache");
    for (const char* name : {"cache/book.vlk", "cache/copy.bmp", "own.sbk"})
        std::ofstream(home / name) << "x";
    return GetFullPathName("C:" + home.string());
}

std::string told(const Result<int>& fetch, const char* name)
{
    return fetch ? Format("%s %s", *fetch ? "fetch" : "local", name) : Format("status %d", fetch.status());
}

}

TEST_CASE("names of a remote book count from its URL, unless they are this machine's")
{
    const std::string home = makeFiles();
    PluginSvcInit(0, 0, 0, 0);
    REQUIRE(SetTaskDownloadContextPaths("http://host/books/book.vlk", (home + "\\cache\\book.vlk").c_str()));
    CHECK(!SetTaskDownloadContextPaths(std::string(urlSize, 'u').c_str(), ""));
    const std::pair<std::string, std::string> cases[] = {
        {"pictures\\a.bmp", "fetch http://host/books/pictures/a.bmp"},
        {"..\\b.vlk", "fetch http://host/b.vlk"},
        {"copy.bmp", "fetch http://host/books/copy.bmp"},
        {home + "\\cache\\more\\c.bmp", "fetch http://host/books/more/c.bmp"},
        {"ftp://other/d", "fetch ftp://other/d"},
        {home + "\\own.sbk", "local " + home + "\\own.sbk"},
        {home + "\\missing.sbk", "status 2"},
        {"..\\..\\..\\e", "local "},
        {"http://" + std::string(urlSize, 'u'), "status 18"},
    };
    for (const auto& [name, expected] : cases) {
        char url[urlSize];
        CHECK(told(ask(FileRequiresINetAPI, name.c_str(), GetTaskDownloadContext(), url, urlSize), url) == expected);
    }
    PluginSvcShutdown();
}

TEST_CASE("in a browser, only files outside the launched book's folder are local")
{
    const std::string home = makeFiles(), book = home + "\\cache\\book.vlk";
    const struct {
        uint32_t instance;
        std::string book, name;
        int preferLocal;
        std::string expected;
    } cases[] = {
        {0, book, "a.bmp", 0, "local a.bmp"},
        {1, book, "a.bmp", 1, "fetch " + home + "\\cache\\a.bmp"},
        {1, book, "copy.bmp", 1, "fetch " + home + "\\cache\\copy.bmp"},
        {1, book, home + "\\own.sbk", 0, "local " + home + "\\own.sbk"},
        {1, "", "a.bmp", 0, "fetch a.bmp"},
        {1, "", "a.bmp", 1, "local a.bmp"},
    };
    for (const auto& c : cases) {
        PluginSvcInit(0, c.instance, 0, c.instance);
        PluginSetLaunchBook(c.book.c_str());
        char name[localPathSize];
        CHECK(told(ask(FileRequiresPluginAPIEx, c.name.c_str(), name, sizeof name, c.preferLocal), name) == c.expected);
    }
    PluginSvcShutdown();
}

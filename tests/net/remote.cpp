// Books on a real server, and the files that they name.

#include "base/store/files.h"
#include "platform/inner/path.h"
#include "tests/base/book.h"
#include "tests/inet/servers.h"
#include "util/browser.h"

namespace fs = std::filesystem;

namespace {

// Its only page has the name of its file.
void publish(const Servers& servers, const fs::path& name)
{
    // The book is saved and closed before it is copied, so that the server gets a finished file.
    TestBook book;
    book.set(*book.page(0), Property::Name, name.stem().c_str());
    book.save();
    book.close();
    fs::copy_file(NativePath(book.path), servers.folder / "served" / name);
}

}

TEST_CASE("a book from a server gets the files that it names from there")
{
    TestStore store;
    const Servers servers(TEST_FOLDER "/../inet/servers.py");
    // Has to be there before publish() copies third.vlk into it.
    fs::create_directory(servers.folder / "served/more");
    for (const char* name : {"first one.vlk", "second.vlk", "more/third.vlk"})
        publish(servers, name);
    servers.write("served/more/a.bmp", "picture");

    PluginSvcInit(0, 0, 0, 0);
    {
        const TestBook book(servers.withPorts("http://127.0.0.1:{http}/second.vlk"));
        // Takes over where the book came from as the task's context. The book is closed right
        // after, and the relative names below are still looked up beside it on the server.
        must(ask(CdbSetTaskDownloadContext, book.instance));
    }
    const auto sizeOf = [](const char* name) {
        const HANDLE file =
            UrlContextCreateFile(name, GENERIC_READ, FILE_SHARE_READ, OPEN_EXISTING, GetTaskDownloadContext());
        const int64_t size = GetFileSize(file);
        CloseHandle(file);
        return size;
    };
    // "picture" has 7 letters, and the backslash in the name has become a folder of the URL. What
    // the server doesn't have gives -1.
    CHECK(sizeOf("more\\a.bmp") == 7);
    CHECK(sizeOf("more\\none.bmp") == -1);
    PluginSvcShutdown();

    servers.write("remote.txt", servers.withPorts(servers.contents(TEST_FOLDER "/remote.txt")));
    // The scenario runner lies in the same folder as this test program, wherever that was built.
    const std::string runner = fs::read_symlink("/proc/self/exe").replace_filename("scenarios");
    CHECK(std::system(Format("'%s' '%s/remote.txt'", runner, servers.folder.string()).c_str()) == 0);
}

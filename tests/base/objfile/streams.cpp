// Files of the object store without the network window; with it: tests/net/.

#include "base/objfile/streams.h"
#include "platform/file.h"
#include "platform/test.h"

#include <doctest/doctest.h>

#include <cstring>
#include <memory>
#include <string>
#include <vector>

namespace {

// Each stream is allocated by itself, so its address stays the same while a vector of them grows.
// A file that can't be created ends the test here.
std::unique_ptr<ObjFileStream> newFile(const std::string& name)
{
    auto stream = std::make_unique<ObjFileStream>();
    std::strcpy(stream->path, ("C:" + std::string(std::getenv("VELLUMIA_HOME")) + "\\" + name).c_str());
    REQUIRE(ObjFileCreateEmpty(stream.get()));
    return stream;
}

}

TEST_CASE("any number of files can be used in one call of the store")
{
    std::vector<std::unique_ptr<ObjFileStream>> files;
    // The files are in use side by side, and each holds its own number at offset 10, so a mix-up
    // between two of them would show in the second loop.
    for (int i = 0; i < 130; i++) {
        files.push_back(newFile("local" + std::to_string(i)));
        CHECK(ObjFileWrite(files.back().get(), 10, &i, sizeof i));
    }
    for (int i = 0; i < 130; i++) {
        int read = -1;
        CHECK(ObjFileRead(files[i].get(), 10, &read, sizeof read));
        CHECK(read == i);
    }
    ObjFlushPendingCloses();
    for (const auto& file : files) {
        CHECK(file->file == INVALID_HANDLE_VALUE);
        CHECK(ObjFileDelete(file.get()));
        CHECK(!ObjFileExists(file.get()));
    }
}

TEST_CASE("a transfer that isn't whole tells why")
{
    const auto file = newFile("short");
    std::vector<char> bytes(70000);
    CHECK(ObjFileWriteLong(file.get(), 0, bytes.data(), 70000));
    // 65536 is one more than 16 bits can count. The file does hold that many bytes, so the refusal
    // is about the count; the long variant takes the same request.
    CHECK(ObjFileRead(file.get(), 0, bytes.data(), 65536).status() == Status::Failed);
    CHECK(ObjFileReadLong(file.get(), 0, bytes.data(), 65536));
    // Of the two bytes asked for only one exists, the last of the 70000.
    CHECK(ObjFileRead(file.get(), 69999, bytes.data(), 2).status() == Status::ReadFailed);
    TestFullDisk(10);
    CHECK(ObjFileWrite(file.get(), 69999, bytes.data(), 100).status()
          == Status::WriteFailed);  // the disk itself has room
    TestFullDisk(-1);
    ObjFlushPendingCloses();
    ObjFileDelete(file.get());
}

TEST_CASE("without the network window nothing is routed")
{
    ObjFileStream stream;
    std::strcpy(stream.path, "C:\\book.vlk");
    CHECK(ObjStreamMarkNet(&stream).status() == Status::NoFileService);
    CHECK(ObjTempCreate(&stream).status() == Status::NoFileService);
}

// Which version wrote a book, and what keeps that from being found out.

#include "launch/loader/version.h"
#include "base/objfile/stubs.h"
#include "platform/file.h"
#include "platform/module.h"
#include "platform/test.h"
#include "tests/must.h"

#include <doctest/doctest.h>

#include <cstring>
#include <string>

namespace {

// Writes small files in the home folder and checks which version and status the loader's functions
// find in them. book makes a bare header, and saved puts one behind a program stub, which Program
// collects in memory. The first test goes through CheckBookVersion, which also shows a box on
// failure; the second calls ReadBookFileType, which yields the whole type and a status.
std::string pathOf(const char* name) { return "C:" + std::string(std::getenv("VELLUMIA_HOME")) + "\\" + name; }

void write(const std::string& path, std::string_view bytes)
{
    uint32_t done = 0;
    const HANDLE file = CreateFile(path, GENERIC_WRITE, 0, CREATE_ALWAYS);
    REQUIRE(WriteFile(file, bytes.data(), uint32_t(bytes.size()), &done));
    CloseHandle(file);
}

// The upper 16 bits of the type are the version: 0x09000001 stands for 0x900.
std::string book(uint32_t type)
{
    std::string bytes("\x03JBO....", 8);
    std::memcpy(&bytes[4], &type, 4);
    return bytes;
}

// A program file in memory. Writing past the end makes it longer and fills a gap with zeros;
// reading past the end fails.
struct Program final : CExeFile {
    Result<void> read(uint32_t position, void* buffer, uint32_t count) override
    {
        if (position + count > bytes.size())
            return Status::ReadFailed;
        std::memcpy(buffer, &bytes[position], count);
        return {};
    }
    Result<void> write(uint32_t position, const void* buffer, uint32_t count) override
    {
        bytes.resize(std::max<size_t>(bytes.size(), position + count));
        std::memcpy(&bytes[position], buffer, count);
        return {};
    }
    std::string bytes;
};

std::string saved(int kind, uint32_t type)
{
    Program program;
    // Cut or filled to the length that writeStub answers, so that the book begins right behind the
    // stub.
    program.bytes.resize(must(writeStub(program, kind, {}, 0, 0)));
    return program.bytes + book(type);
}

}

TEST_CASE("the version of a book is known wherever the book lies in the file")
{
    // Status 2 is for a header that is complete but has an unknown version, here 0x600. Status 3
    // is for files where no whole header is found: a stub cut to 10000 bytes, plain text, or a
    // signature without its type.
    const struct {
        std::string name, bytes;
        uint16_t version;
        STATUS status;
    } cases[] = {
        {"plain", book(0x09000001), 0x900, 0},
        {"old", book(0x1C421371), 0x1C42, 0},
        {"behind a 32-bit program", saved(0, 0x09000001), 0x900, 0},
        {"behind a 16-bit program", saved(2, 0x08500001), 0x850, 0},
        {"version that never was", book(0x06000001), 0xFFFF, 2},
        {"program without its book", saved(0, 0).substr(0, 10000), 0xFFFF, 3},
        {"text", "Dear reader,", 0xFFFF, 3},
        {"cut off", "\x03JBO", 0xFFFF, 3},
    };
    const std::string path = pathOf("version.vlk");
    std::string told;
    const TestAnswers before = TestAnswer([&](const TestQuestion& question) {
        told = question.title + ": " + question.text;
        return question.usual;
    });
    for (const auto& c : cases) {
        CAPTURE(c.name);
        write(path, c.bytes);
        // Emptied for each file, so that a good one proves it showed no box.
        told = "";
        STATUS status;
        CHECK(CheckBookVersion(GetModuleHandle("VLLOAD.EXE"), path.c_str(), &status) == c.version);
        CHECK(status == c.status);
        CHECK(told
              == (c.status ? "Vellumia Version Loader: VLLOAD:  Error loading file: '" + path
                          + "'.  File is from another version of Vellumia."
                           : ""));
    }
    TestAnswer(before);
    DeleteFile(path);
}

TEST_CASE("a missing book and one in use are told apart")
{
    const std::string path = pathOf("used.vlk");
    STATUS status;
    ReadBookFileType(&status, path.c_str());
    CHECK(status == 73);
    write(path, book(0x09000001));
    // Open for writing while the book is read; this must give 119, not the 73 of a missing file.
    // Once the handle is closed, the same call succeeds.
    const HANDLE writer = CreateFile(path, GENERIC_READ | GENERIC_WRITE, FILE_SHARE_READ, OPEN_EXISTING);
    ReadBookFileType(&status, path.c_str());
    CHECK(status == 119);
    CloseHandle(writer);
    CHECK(ReadBookFileType(&status, path.c_str()) == 0x09000001);
    CHECK(status == 0);
    DeleteFile(path);
}

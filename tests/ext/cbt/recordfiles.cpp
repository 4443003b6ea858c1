// Files of scrambled records when the disk is full, and when they are damaged.

#include "ext/cbt/cbt.h"

#include "platform/file.h"
#include "platform/module.h"
#include "platform/test.h"
#include "util/scriptfiles.h"
#include "util/scriptresults.h"

#include <doctest/doctest.h>

// Looks the function up in the DLL by name and gives it the type of its declaration, so the
// compiler still checks the arguments. The name must therefore be declared in the global
// namespace.
#define CBT(name) reinterpret_cast<decltype(&::name)>(GetProcAddress(LoadLibrary("VLCBT.DLL"), #name))

namespace {

// The two constants at the end are initialised before the constructor's body runs, so it can
// already use them to create the file and add the first record.
struct Scores {
    Scores()
    {
        CBT(CreateEncryptedFile)(path.c_str(), keyed.c_str());
        add("first");
    }

    int add(const char* text) const { return CBT(WriteEncryptedFile)(path.c_str(), text, keyed.c_str()); }
    // Reading takes the plain password, while creating and adding take the keyed one made from it.
    // A record that can't be read comes back as an empty text.
    std::string record(uint16_t n) const { return takeResult(CBT(ReadEncryptedFile)(path.c_str(), n, "pass")).text; }
    int32_t size() const { return GetFileSize32(path.c_str()); }

    const std::string path = GetTempFileName(GetTempPath(), "cbt");
    const std::string keyed = takeResult(CBT(MakeKeyedPassword)("pass")).text;
};

}

TEST_CASE("wherever the disk is full, a file of records stays as it was and takes more later")
{
    const Scores scores;
    const int32_t before = scores.size();
    int room = 0;
    // Allows one unit more in each round until the second record fits. The limit is lifted before
    // the checks, so that they see the file under normal conditions.
    for (;; room++) {
        TestFullDisk(room);
        const int added = scores.add("second");
        TestFullDisk(-1);
        if (added == 1)
            break;
        REQUIRE(added == 0);
        REQUIRE(scores.size() == before);
        CHECK(scores.record(2) == "");
    }
    // If the first try had succeeded, no failure would have been tested at all.
    CHECK(room > 0);
    CHECK(scores.record(1) + scores.record(2) == "firstsecond");
}

TEST_CASE("a file of records that is cut short gives whole records or none")
{
    const Scores scores;
    const std::string plain = scores.path + ".txt";
    // The 5 is the length of "first". So a file of 39 bytes still gives the record, and one of 38
    // gives nothing.
    constexpr int endOfRecord = 32 + 2 + 5;
    // The same file is cut further in each round, so the sizes have to go down: growing it again
    // would not bring the lost bytes back.
    for (int size = scores.size(); size >= 0; size--) {
        CAPTURE(size);
        const HANDLE file = CreateFile(scores.path, GENERIC_WRITE, 0, OPEN_EXISTING);
        SetFilePointer(file, size, FILE_BEGIN);
        SetEndOfFile(file);
        // The file was opened without sharing, so it must be closed before the library can read
        // it.
        CloseHandle(file);
        CHECK(scores.record(1) == (size >= endOfRecord ? "first" : ""));
        // Sizes 34 to 38 end inside the record, and there decrypting the whole file has to fail as
        // well.
        if (size > 33 && size < endOfRecord)
            CHECK(CBT(VlkDecryptFile)(scores.path.c_str(), plain.c_str(), "pass") == -1);
    }
}

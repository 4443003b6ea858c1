// Books for tests: a running file service, small books made by code, and a plain
// model that tells what a book must hold.
#pragma once

#include "base/objfile/file.h"
#include "base/objfile/format.h"
#include "base/objfile/objfile.h"
#include "net/service.h"
#include "platform/file.h"
#include "tests/base/witness.h"
#include "tests/must.h"
#include "util/config.h"

#include <doctest/doctest.h>

#include <cstring>
#include <filesystem>
#include <map>
#include <random>
#include <string>
#include <vector>

// VELLUMIA_HOME must be set, since a string can't be made from a null pointer. An empty name gives
// the directory with a backslash at its end, as InitConfig gets it below.
inline std::string testPath(const std::string& name)
{
    return "C:" + std::string(std::getenv("VELLUMIA_HOME")) + "\\" + name;
}

// The store's files work while it lives.
struct Store {
    // There is room for one segment at a time, for seven, for all.
    enum Memory : uint64_t { Little = 0x3FFFF, Some = 0xFFFFF, Enough = 1 << 30 };

    // The configuration comes first, then the service, then the store, and the cache last, so that
    // its size is the one asked for here. The destructor stops the service before it shuts the
    // configuration down.
    explicit Store(Memory memory = Enough)
    {
        STATUS status = 0;
        InitConfig(&status, 0, testPath("").c_str(), 0, nullptr, nullptr);
        REQUIRE(StartVlkNet3Thread() == 1);
        REQUIRE(ObjInit(&status, 0, nullptr));
        startCache({}, memory);  // other tests leave a cache of their own
    }
    ~Store()
    {
        CHECK(StopVlkNet3Thread() == 0);
        ShutdownConfig();
    }
};

// A file that can't be opened gives the same empty string as an empty one. Sharing for reading and
// writing lets a test read a book that is still open.
inline std::string contentsOf(const std::string& path)
{
    const HANDLE file = CreateFile(path, GENERIC_READ, FILE_SHARE_READ | FILE_SHARE_WRITE, OPEN_EXISTING);
    if (file == INVALID_HANDLE_VALUE)
        return "";
    std::string bytes(size_t(GetFileSize(file)), 0);
    uint32_t done = 0;
    ReadFile(file, bytes.data(), uint32_t(bytes.size()), &done);
    CloseHandle(file);
    return bytes;
}

inline void writeFile(const std::string& path, std::string_view bytes)
{
    // Nothing is shared, so a book at this path has to be closed first. What the file held before
    // is thrown away.
    const HANDLE file = CreateFile(path, GENERIC_READ | GENERIC_WRITE, 0, CREATE_ALWAYS);
    REQUIRE(file != INVALID_HANDLE_VALUE);
    uint32_t done = 0;
    REQUIRE(WriteFile(file, bytes.data(), uint32_t(bytes.size()), &done));
    CloseHandle(file);
}

// What a book must hold.
struct Model {
    // Two records are equal when both class and bytes agree.
    struct Record {
        uint16_t classNumber = 0;
        std::string bytes;
        friend bool operator==(const Record&, const Record&) = default;
    };
    std::map<OH, Record> records;
    std::map<OH, Record> handled;  // by segment << 16 | near handle
    std::map<uint16_t, std::string> huge;
};

// An open book together with its model.
struct Book {
    std::string path;
    ObjFile file = 0;
    Model model;
    STATUS status = 0;

    // Made anew, with one segment, and saved.
    explicit Book(const std::string& name) : path(testPath(name))
    {
        // The book starts as a temporary file, gets its first segment, is copied to the path and
        // then opened from there, so that later saves go to the path. The model keeps the handle
        // from the temporary file, so the copy has to preserve handles.
        file = must(ObjFileNewTemp(currentBookType));
        REQUIRE(file);
        newSegment(5, "principal");
        const ObjFile made = file;
        ObjFileCOPY(&status, file, path.c_str(), 1, 0, currentBookType, 0);
        REQUIRE(status == 0);
        REQUIRE(ObjFileClose(&status, made, 1));
        open();
    }
    // One that was saved before.
    Book(const std::string& name, std::string_view bytes, Model saved) : path(testPath(name)), model(std::move(saved))
    {
        writeFile(path, bytes);
        open();
    }
    ~Book()
    {
        // Whatever wasn't saved is discarded. After close the file is 0, so it isn't closed twice.
        if (file)
            ObjFileClose(&status, file, 1);
    }
    // A copy would close the same file a second time.
    Book(const Book&) = delete;
    Book& operator=(const Book&) = delete;

    void open()
    {
        file = ObjFileOpen(&status, currentBookType, path.c_str(), nullptr);
        REQUIRE(status == 0);
    }
    void close(int discard)
    {
        REQUIRE(ObjFileClose(&status, file, discard));
        file = 0;
    }
    // The status is kept in the book, so a test can look at the reason after a false.
    bool save()
    {
        status = STATUS(ObjFileSave(file, 0, 0).status());
        return status == 0;
    }

    // Enters the class in the model here and leaves the bytes to write, which fills the record and
    // the model together.
    OH newSegment(uint16_t classNumber, const std::string& bytes)
    {
        const OH record = ObjNewSeg(&status, file, classNumber, uint32_t(bytes.size()));
        REQUIRE(status == 0);
        model.records[record].classNumber = classNumber;
        write(record, bytes);
        return record;
    }
    // 0 when the segment is full.
    OH newRecord(OH anyOfSegment, uint16_t classNumber, const std::string& bytes)
    {
        // Any record of the segment will do, as its lock gives access to the whole segment.
        const OP op = ObjLock(&status, file, anyOfSegment);
        REQUIRE(op);
        const uint16_t offset = ObjNewNear(&status, op, classNumber, uint32_t(bytes.size()));
        // The offset is turned into a handle while the segment is still locked, because the
        // conversion needs op.
        const OH record = offset ? ObjOOtoOH(&status, op, offset) : 0;
        ObjUnlock(&status, op);
        // Leaves before the model is touched, so a full segment changes nothing there.
        if (!record)
            return 0;
        model.records[record].classNumber = classNumber;
        write(record, bytes);
        return record;
    }
    // Copies over the record without resizing it, so the bytes must fit the size it was made with.
    // A shorter text leaves the rest of the record as it was.
    void write(OH record, const std::string& bytes)
    {
        const OP op = ObjLock(&status, file, record);
        REQUIRE(op);
        std::memcpy(op, bytes.data(), bytes.size());
        ObjTouch(op, 0);
        ObjUnlock(&status, op);
        model.records[record].bytes = bytes;
    }
    uint16_t newHuge(const std::string& bytes)
    {
        const uint16_t id = must(HugeNewData(file, uint32_t(bytes.size())));
        REQUIRE(status == 0);
        // The number of bytes taken must match, so a partial write fails here and never reaches
        // the model.
        REQUIRE(must(HugePutData(file, id, bytes.data(), uint32_t(bytes.size()))) == bytes.size());
        model.huge[id] = bytes;
        return id;
    }

    // The class number is read from the two bytes in front of the record. The size may be larger
    // than wanted, since the heap rounds up: 5 bytes get 6. A null op counts as different.
    bool isRecord(OP op, const Model::Record& wanted)
    {
        return op && ObjNearSize(op) >= wanted.bytes.size()
            && loadNumber<uint16_t>(static_cast<char*>(op) - 2) == wanted.classNumber
            && std::memcmp(op, wanted.bytes.data(), wanted.bytes.size()) == 0;
    }

    // Reads all that a model names, even when something differs early.
    bool holds(const Model& expected)
    {
        int wrong = 0;
        for (const auto& [record, wanted] : expected.records) {
            const OP op = ObjLock(&status, file, record);
            wrong += !isRecord(op, wanted);
            if (op)
                ObjUnlock(&status, op);
        }
        for (const auto& [record, wanted] : expected.handled) {
            // The lower 16 bits of the key are the near handle, which is looked up in the locked
            // segment.
            ObjSegment* const segment = ObjSegOfOH(file, record).valueOr(nullptr);
            wrong += !segment
                || !isRecord(ObjNearHandleToOP(ObjSegLock(segment).valueOr(nullptr), uint16_t(record)), wanted);
            if (segment)
                (void)ObjSegUnlock(segment);
        }
        std::string bytes;
        for (const auto& [id, wanted] : expected.huge) {
            // The buffer only grows, so bytes of a longer entry may remain behind a shorter one;
            // that is why only the beginning is compared.
            bytes.resize(std::max(bytes.size(), wanted.size()));
            // The first call has no buffer and asks for the size; the data is fetched only if that
            // size is right.
            wrong += HugeGetData(&status, file, id, nullptr, 0) != wanted.size()
                || HugeGetData(&status, file, id, bytes.data(), uint32_t(wanted.size())) != wanted.size()
                || !bytes.starts_with(wanted);
        }
        return wrong == 0;
    }
    bool isAsExpected() { return holds(model); }
};

// One whose page was saved as "old".
struct SavedBook : Book {
    // Initialized after the base class, when the book is already open at its path; the
    // constructor's body then saves it with this page.
    const OH page = newSegment(5, "old");

    explicit SavedBook(const std::string& name) : Book(name) { REQUIRE(save()); }
};

// Each character is the low byte of a random number, so zero bytes occur too. The same seed gives
// the same text.
inline std::string randomText(std::mt19937& random, size_t length)
{
    std::string text(length, 0);
    for (char& c : text)
        c = char(random());
    return text;
}

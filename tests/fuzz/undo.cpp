// A file beside a book says which bytes go back into it after a broken save. Anybody can make one: it is taken as a
// whole, or leaves the book alone. The input says how a good one is damaged: where it ends, then for each wrong byte its
// place (2 bytes) and value.

#include "tests/fuzz/checks.h"

#include "base/objfile/file.h"
#include "base/objfile/inner/rollback.h"
#include "platform/file.h"
#include "platform/inner/path.h"
#include "tests/must.h"

#include <fstream>

using namespace base;

namespace {

constexpr size_t placesOfRanges = 4 + 4 + 8 + 4 + 2 * headerBytes;  // behind the two headers

std::string contentsOf(const std::string& path)
{
    std::ifstream in(NativePath(path), std::ios::binary);
    return {std::istreambuf_iterator<char>(in), {}};
}

void writeFile(const std::string& path, const std::string& bytes)
{
    std::ofstream(NativePath(path), std::ios::binary) << bytes;
}

struct OpenBook : ObjFileStream {
    explicit OpenBook(const std::string& name)
    {
        CopyText(path, sizeof path, name);
        file = CreateFile(name, GENERIC_READ | GENERIC_WRITE, FILE_SHARE_READ, OPEN_EXISTING);
    }
    ~OpenBook() { CloseHandle(file); }
};

// A book whose save was broken off, and what that had kept.
struct BrokenSave {
    const std::string path = GetTempFileName(GetTempPath(), "UND");
    std::string before, half, kept;

    BrokenSave()
    {
        StoredHeader old = {};
        std::memcpy(old.data(), "\x03JBO", 4);
        StoredHeader after = old;
        storeNumber<uint32_t>(&after[8 + HDR_SAVED_AT], 1);
        before = bytesOf(old) + std::string(700, 'o');
        writeFile(path, before);
        OpenBook book(path);
        HandleFile reader(book.file);
        const uint32_t marks = must(keepOld(book, reader, before.size(), after, {{400, 100}, {700, 50}}));
        kept = contentsOf(path + ".undo");
        half = bytesOf(withMarks(old, marks, after)) + before.substr(headerBytes);
        half.replace(400, 100, 100, 'n').replace(700, 50, 50, 'n');
    }

    static std::string bytesOf(const StoredHeader& header)
    {
        return {reinterpret_cast<const char*>(header.data()), header.size()};
    }
};

// The sum at the end is made of the parts as they are read, so that no damage is found by it alone.
void makeSumRight(std::string& kept)
{
    uint64_t sum = 1;
    size_t at = 0;
    const auto add = [&](size_t bytes) {
        for (const size_t end = at + bytes; at < end; at += std::min<size_t>(8, end - at)) {
            uint64_t word = 0;
            std::memcpy(&word, &kept[at], std::min<size_t>(8, end - at));
            sum = (sum ^ word) * 0x9E3779B97F4A7C15;
            sum ^= sum >> 32;
        }
    };
    if (kept.size() < placesOfRanges)
        return;
    const auto ranges = loadNumber<uint32_t>(&kept[4]);
    add(placesOfRanges);
    for (uint32_t i = 0; i < ranges && at + 8 <= kept.size(); i++) {
        const auto bytes = loadNumber<uint32_t>(&kept[at + 4]);
        add(8);
        if (bytes > kept.size() - at)
            return;
        add(bytes);
    }
    kept.resize(at + sizeof sum);
    storeNumber<uint64_t>(&kept[at], sum);
}

}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    static const BrokenSave* save;
    if (!save) {
        endAtFailedCheck();
        save = new BrokenSave;
    }
    std::string kept = save->kept;
    for (size_t at = 2; at + 3 <= size; at += 3)
        kept[(data[at] | data[at + 1] << 8) % kept.size()] = char(data[at + 2]);
    if (const size_t end = size < 2 ? 0 : data[0] | data[1] << 8; end != 0)
        kept.resize(std::min(end, kept.size()));
    makeSumRight(kept);
    writeFile(save->path, save->half);
    writeFile(save->path + ".undo", kept);
    Result<bool> undone = false;
    {
        OpenBook book(save->path);
        undone = undoBrokenSave(save->path, &book);
    }
    const std::string now = contentsOf(save->path);
    CHECK(now.size() <= save->half.size());
    if (kept == save->kept)
        CHECK(now == save->before);
    else if (!undone.valueOr(false))
        CHECK(now == save->half);
    return 0;
}

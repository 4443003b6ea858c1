// Opens damaged books and works with them. The input says how a small good book is
// damaged: where it ends, then for each wrong byte its place (2 bytes) and value.

#include "base/objfile/objfile.h"
#include "base/objfile/format.h"
#include "base/objfile/near.h"
#include "net/service.h"
#include "platform/file.h"

#include <cstring>
#include <string>
#include <vector>

namespace {

std::string path;
// The undamaged bytes, made by prepare() at the first input. Empty means not made yet; each input
// damages a copy.
std::vector<uint8_t> goodBook;

std::vector<uint8_t> readAll()
{
    const HANDLE file = CreateFile(path, GENERIC_READ, FILE_SHARE_READ, OPEN_EXISTING);
    std::vector<uint8_t> bytes(size_t(GetFileSize(file)));
    uint32_t done = 0;
    ReadFile(file, bytes.data(), uint32_t(bytes.size()), &done);
    CloseHandle(file);
    return bytes;
}

void writeAll(const std::vector<uint8_t>& bytes)
{
    // CREATE_ALWAYS empties the file first, so a short input keeps no tail of a longer one before
    // it.
    const HANDLE file = CreateFile(path, GENERIC_READ | GENERIC_WRITE, 0, CREATE_ALWAYS);
    uint32_t done = 0;
    WriteFile(file, bytes.data(), uint32_t(bytes.size()), &done);
    CloseHandle(file);
}

// Builds a small book with two segments and one huge data block, saves it to path, reads it back
// and cuts off what precedes the book itself. The places stored inside then have to be lowered by
// the length of that front part.
void prepare()
{
    path = GetTempFileName(GetTempPath(), "FUZ");
    StartVlkNet3Thread();
    STATUS status;
    ObjInit(&status, 0, nullptr);
    const ObjFile file = ObjFileNewTemp(currentBookType).valueOr(0);
    for (int i = 0; i < 2; i++) {
        const OP op = ObjLock(&status, file, ObjNewSeg(&status, file, 5, 20));
        for (const uint16_t size : {10, 40, 6})
            ObjNewNear(&status, op, 9, size);
        (void)ObjNewNearHandle(op, 0, 30);
        ObjFreeNear(&status, op, 36);
        ObjUnlock(&status, op);
    }
    const uint16_t id = HugeNewData(file, 9).valueOr(0);
    (void)HugePutData(file, id, "some data", 9);
    ObjFileCOPY(&status, file, path.c_str(), 1, 0, currentBookType, 0);
    ObjFileClose(&status, file, 1);
    // What stands in front of it has a target of its own.
    const std::vector<uint8_t> whole = readAll();
    constexpr uint8_t magic[] = {3, 'J', 'B', 'O'};
    const auto start = std::search(whole.begin(), whole.end(), std::begin(magic), std::end(magic));
    const auto base = uint32_t(start - whole.begin());
    goodBook.assign(start, whole.end());
    // All places move with the book.
    const auto move = [&](size_t at) {
        // A 0 is no place and stays 0. With a base of 512, a stored 1536 becomes 1024, and this
        // new value is returned because it is the one that fits goodBook. Each place may be moved
        // only once, or base is taken off twice.
        if (const uint32_t position = loadNumber<uint32_t>(&goodBook[at]))
            storeNumber<uint32_t>(&goodBook[at], position - base);
        return loadNumber<uint32_t>(&goodBook[at]);
    };
    const uint32_t page = move(260), list = move(264);
    move(page + 12 + 8);
    storeNumber<uint32_t>(&goodBook[list + 4], loadNumber<uint32_t>(&goodBook[list + 4]) - base);
    uint32_t block = move(270);
    // Each round moves the first entry of a block and goes down to the block that it names. The
    // block reached after three rounds has 16 entries of 24 bytes, and all of their places are
    // moved.
    for (int level = 0; level < 3; level++)
        block = move(block);  // the first segments lie below the first entries
    for (int entry = 0; entry < 16; entry++)
        move(block + 24 * entry);
}

// Uses whatever the damaged book still offers. Most results are ignored, since a refusal is as
// good as a success here; only a crash or a hang counts.
void work(ObjFile file)
{
    STATUS status;
    for (uint32_t number = 0; number < 16; number++) {
        // The number of a segment stands in the top four bits: 3 gives 0x3000 here, and 0x30000000
        // in the 32-bit form that ObjSegNearHeapFree takes below.
        const OP first = ObjLockSeg(&status, file, uint16_t(number << 12));
        if (!first)
            continue;
        // Offsets are guessed, every even one from 20 to 298, so many of them name no block at
        // all.
        for (uint16_t offset = 20; offset < 300; offset += 2)
            if (const OP op = ObjLockNear(&status, first, offset)) {
                // Filling the whole size that the book claims makes a size that is too large show
                // up as a write outside the memory.
                std::memset(op, 1, ObjNearSize(op));
                ObjUnlock(&status, op);
            }
        (void)ObjSegNearHeapFree(file, number << 28);
        ObjReallocNear(&status, first, 20, 200);
        for (uint16_t handle = 0; handle < 4; handle++) {
            // The pointer is fetched anew for each handle, as the reallocations around it can move
            // blocks.
            if (const OP op = ObjNearHandleToOP(first, handle))
                std::memset(op, 2, ObjNearSize(op));
            (void)ObjReallocNearHandle(first, handle, 100);
        }
        (void)ObjFreeNearHandle(first, 1);
        ObjFreeNear(&status, first, 46);
        ObjTouch(first, 0);
        ObjUnlock(&status, first);
    }
    char bytes[100];
    for (uint16_t id = 0; id < 10; id++) {
        HugeGetData(&status, file, id, bytes, sizeof bytes);
        (void)HugePutData(file, id, "new", 3);
    }
    (void)HugeFreeData(file, 1);
    (void)HugeNewData(file, 30);
    ObjNewSeg(&status, file, 5, 50);
    (void)ObjFileSave(file, 0, 0);
}

}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    if (goodBook.empty())
        prepare();
    if (size < 2)
        return 0;
    std::vector<uint8_t> bytes = goodBook;
    if (const uint16_t length = loadNumber<uint16_t>(data); length != 0)
        bytes.resize(std::min<size_t>(length, bytes.size()));
    // Damage comes after the cut, so places behind the new end are skipped. One or two bytes left
    // over at the end of the input are ignored.
    for (size_t i = 2; i + 3 <= size; i += 3)
        if (const uint16_t at = loadNumber<uint16_t>(data + i); at < bytes.size())
            bytes[at] = data[i + 2];
    writeAll(bytes);
    STATUS status;
    // Opened again, what was saved must be as harmless.
    for (int i = 0; i < 2; i++)
        if (const ObjFile file = ObjFileOpen(&status, currentBookType, path.c_str(), nullptr)) {
            work(file);
            ObjFileClose(&status, file, 1);
        } else if (size == 2 && data[0] == 0 && data[1] == 0) {
            // Two bytes of 0 neither cut nor change anything, so this book must open, and open
            // once more after work() has saved it.
            __builtin_trap();  // the good book
        }
    return 0;
}

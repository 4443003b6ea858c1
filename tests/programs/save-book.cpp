// Changes a book and saves it, again and again, until a test kills it. All parts of
// the book hold the number of the save that they belong to. Writes a byte to
// standard output after each save.

#include "base/objfile/format.h"
#include "base/objfile/objfile.h"
#include "net/service.h"
#include "platform/process.h"

#include <cstring>
#include <unistd.h>
#include <vector>

namespace {

const char* path;

int run(platform::HMODULE, const char*, int)
{
    STATUS status = 0;
    StartVlkNet3Thread();
    ObjInit(&status, 0, nullptr);
    const ObjFile file = ObjFileOpen(&status, currentBookType, path, nullptr);
    if (!file)
        return status;
    for (uint32_t save = ObjGetHdrLong(&status, file, 4) + 1;; save++) {
        // Segments grow, shrink and keep their size; the header names the first, each
        // of them the next.
        for (OH record = ObjGetHdrLong(&status, file, HDR_BOOK); record != 0;) {
            const OP op = ObjLock(&status, file, record);
            if (!op)
                return 1;
            std::memcpy(op, &save, sizeof save);
            OH next;
            std::memcpy(&next, static_cast<char*>(op) + 4, sizeof next);
            if (save % 3 == (record >> 28) % 3)
                ObjNewNear(&status, op, 9, 200);
            ObjTouch(op, 0);
            ObjUnlock(&status, op);
            record = next;
        }
        const std::vector<uint32_t> picture(10000, save);
        if (!HugePutData(file, 1, picture.data(), 40000) || !ObjSetHdrLong(file, 4, save) || !ObjFileSave(file, 0, 0)
            || write(1, ".", 1) != 1)
            return 1;
    }
}

}

int main(int argc, char** argv)
{
    path = argv[1];
    return platform::PlatformRun(argc, argv, run);
}

// What every case finds in its folder: two empty books and a picture.

#include "base/store/files.h"
#include "launch/start/program.h"
#include "net/service.h"
#include "platform/process.h"
#include "runtime/services/books.h"
#include "runtime/shell/state.h"
#include "tools/scenarios/driver.h"
#include "util/config.h"

#include <fstream>

namespace scenarios {

namespace {

Result<void> writeEmptyBooks()
{
    const CDBCLIENTPROC agreesToAll = [](Notice, ARG, const NOTICEBLOCK*) -> ARG { return 1; };
    TRY(ask(CdbInit));
    TRY_SET(const CDBID instance, ask(CdbCreateInstance, agreesToAll, 1, 2));
    TRY(ask(StartNewBook, instance, shell::state.newPageSize));
    for (const char* name : {"case.vlk", "other.vlk"})
        TRY(ask(CdbFileSaveAs, instance, SaveAsRequest{.path = name, .overwrite = true}));
    TRY(ask(CdbFileClose, instance, 1));
    return ask(CdbDestroyInstance, instance);
}

void writeRedBitmap()
{
    constexpr uint32_t side = 32, headers = 54, pixelBytes = side * side * 3, onePlaneOf24Bits = 24 << 16 | 1;
    std::ofstream out("red.bmp", std::ios::binary);
    out << "BM";
    for (const uint32_t word :
         {headers + pixelBytes, 0u, headers, 40u, side, side, onePlaneOf24Bits, 0u, pixelBytes, 0u, 0u, 0u, 0u})
        for (int shift = 0; shift < 32; shift += 8)
            out.put(char(word >> shift));
    for (uint32_t pixel = 0; pixel < side * side; pixel++)
        out.write("\0\0\xFF", 3);
}

}

int makeFixtures(int argc, char** argv)
{
    writeRedBitmap();
    return PlatformRun(argc, argv, [](HMODULE instance, const char*, int) {
        TestAnswer([](const TestQuestion& question) -> std::optional<int> { fail(question.text); });
        STATUS status = 0;
        InitConfig(&status, instance, nullptr, instance, nullptr, readerProgram.iniName);
        StartVlkNet3Thread();
        if (const Result<void> written = writeEmptyBooks(); !written)
            fail("status " + std::to_string(int(written.status())));
        StopVlkNet3Thread();
        ShutdownConfig();
        return 0;
    });
}

}

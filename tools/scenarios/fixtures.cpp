// What every case finds in its folder: two empty books and a picture.

#include "common/guards.h"
#include "common/locator/file.h"
#include "platform/process.h"
#include "tools/scenarios/driver.h"

#include <fstream>

namespace scenarios {
namespace {

// Fills the current folder by itself, before the cases run; each case then gets a copy of the
// result. The bitmap is written with a plain stream, but the books need the platform, so they are
// made inside PlatformRun and then have their code page set to none. Any box that comes up, and
// any book that can't be written or found again, ends the process with a reason.
void writeRedBitmap()
{
    // A row takes 32 * 3 = 96 bytes, a multiple of four, so the rows need no padding.
    constexpr uint32_t side = 32, headers = 54, pixelBytes = side * side * 3, onePlaneOf24Bits = 24 << 16 | 1;
    std::ofstream out("red.bmp", std::ios::binary);
    out << "BM";
    for (const uint32_t word :
         {headers + pixelBytes, 0u, headers, 40u, side, side, onePlaneOf24Bits, 0u, pixelBytes, 0u, 0u, 0u, 0u})
        for (int shift = 0; shift < 32; shift += 8)
            out.put(char(word >> shift));
    // A bitmap stores blue first, so 0, 0, 255 is red.
    for (uint32_t pixel = 0; pixel < side * side; pixel++)
        out.write("\0\0\xFF", 3);
}

// As in older books, the settings say in what code page they are: cases change that.
void forgetCodePage(const char* book)
{
    const HANDLE file = CreateFile(book, GENERIC_READ | GENERIC_WRITE, FILE_SHARE_READ, OPEN_EXISTING);
    const AtExit close([&] { CloseHandle(file); });
    const auto location = FileLocatorReader(file).bookLocation();
    constexpr uint16_t none = 0;
    uint32_t done = 0;
    // The order matters: without a location nothing is read through it, and nothing is written
    // unless the move succeeded.
    if (!location || SetFilePointer(file, *location + codePagePlace, FILE_BEGIN) < 0
        || !WriteFile(file, &none, sizeof none, &done))
        fail(std::string(book) + " has no header");
}

}

int makeFixtures(int argc, char** argv)
{
    writeRedBitmap();
    return PlatformRun(argc, argv, [](HMODULE instance, const char*, int) {
        TestAnswer([](const TestQuestion& question) -> std::optional<int> { fail(question.text); });
        if (const Result<void> written = writeEmptyBooks(instance, {"case.vlk", "other.vlk"}); !written)
            fail("status " + std::to_string(int(written.status())));
        forgetCodePage("case.vlk");
        forgetCodePage("other.vlk");
        return 0;
    });
}

}

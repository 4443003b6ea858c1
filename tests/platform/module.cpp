/*
 * Checks how libraries are loaded, searched for functions and resources, asked for their version
 * and called, with a test library under the name VLTESTMODULE.DLL. The cases that load it release
 * it again, since the version case expects it not to be loaded. CallNative also works without a
 * module: it takes an address, a signature whose first letter is the result and whose other
 * letters are the arguments, and the values to match.
 */
#include <doctest/doctest.h>

#include "platform/module.h"

#include "common/guards.h"
#include "platform/download.h"
#include "platform/file.h"
#include "platform/inner/path.h"

#include <array>
#include <cstring>
#include <filesystem>
#include <stdexcept>

using namespace platform;

TEST_CASE("a library is loaded once under all its spellings and detached by the last free")
{
    const HMODULE module = LoadLibrary("vltestmodule");
    // By the old Windows convention, values up to 32 are error codes and not handles.
    REQUIRE(module > 32);
    const std::string path = GetModuleFileName(module);
    CHECK(path.ends_with("\\VLTESTMODULE.DLL"));
    // The full path gives the same handle but counts as a second load, so two calls of FreeLibrary
    // are needed below. GetModuleHandle adds nothing to the count.
    CHECK(LoadLibrary(path.c_str()) == module);
    CHECK(GetModuleHandle("VlTestModule.dll") == module);
    CHECK(ModuleNames().back() == path);

    const auto attachCount = reinterpret_cast<int (*)()>(GetProcAddress(module, "AttachCount"));
    const auto watchDetach = reinterpret_cast<void (*)(int*)>(GetProcAddress(module, "WatchDetach"));
    // The inner parentheses make this a plain bool, so that doctest doesn't take the comparison
    // apart to print a function pointer.
    REQUIRE((attachCount != nullptr));
    REQUIRE((watchDetach != nullptr));
    CHECK(attachCount() == 1);
    int detached = 0;
    // The library keeps this address and writes to it when it is detached, so the variable must
    // live until the last FreeLibrary.
    watchDetach(&detached);
    CHECK(FreeLibrary(module));
    CHECK(detached == 0);
    CHECK(FreeLibrary(module));
    CHECK(detached == 1);

    CHECK(GetModuleHandle("VLTESTMODULE.DLL") == 0);
    // The handle is stale from here on: lookups find nothing, and a further free fails instead of
    // counting below zero.
    CHECK(GetProcAddress(module, "AttachCount") == nullptr);
    CHECK_FALSE(FreeLibrary(module));

    const HMODULE again = LoadLibrary("VLTESTMODULE.DLL");
    CHECK(again != 0);
    // A new load gets a new handle, so that an old one kept by mistake can't reach it.
    CHECK(again != module);
    CHECK(FreeLibrary(again));
}

TEST_CASE("functions are found by exact name and by number, with the types that they take")
{
    const HMODULE module = LoadLibrary("VLTESTMODULE.DLL");
    void* const halve = GetProcAddress(module, "Halve");
    CHECK(halve != nullptr);
    CHECK(GetProcAddress(module, 7) == halve);
    // The signature comes from the module itself and tells CallNative to pass and return a
    // floating-point number: 5.0 halved is 2.5.
    CHECK(CallNative(halve, GetProcSignature(module, halve), std::array{NativeValue(5.0)})->real == 2.5);
    // Unlike names of modules, names of functions must match in their case.
    CHECK(GetProcAddress(module, "halve") == nullptr);
    CHECK(GetLastError() == ERROR_PROC_NOT_FOUND);
    CHECK(GetProcAddress(module, 0) == nullptr);
    FreeLibrary(module);
}

TEST_CASE("a module's resources are found by number and by name")
{
    const HMODULE module = LoadLibrary("VLTESTMODULE.DLL");
    char text[6];
    // The buffer has just enough room for five letters and the terminating zero, which the result
    // doesn't count.
    CHECK(LoadString(module, 12, text, sizeof text) == 5);
    CHECK(std::string(text) == "Ready");
    // This form returns the string itself. The byte \x80 is the euro sign in Windows-1252, so
    // texts arrive in that code page and not in UTF-8.
    CHECK(LoadString(module, 7) == "Sale: \"5 \x80\"");
    CHECK(LoadString(module, 8, text, sizeof text) == 0);

    // The name is 4 and the type 301. Both must match: the same name under type 302 is not found
    // below.
    const HRSRC bytes = FindResource(module, 4, 301);
    REQUIRE(SizeofResource(module, bytes) == 3);
    CHECK(std::memcmp(LockResource(LoadResource(module, bytes)), "\x01\x02\xff", 3) == 0);
    CHECK(FindResource(module, "greeting", RT_DIALOG) != 0);
    CHECK(FindResource(module, 4, 302) == 0);
    FreeLibrary(module);
    // A resource handle is worth nothing once its module is gone, and locking it gives null rather
    // than an address in unloaded memory.
    CHECK(LockResource(bytes) == nullptr);
}

TEST_CASE("why a library can't be loaded")
{
    const std::string folder = GetModuleFileName(0).substr(0, GetModuleFileName(0).rfind('\\'));
    // The link lies outside the folder for copies but leads into it, so the place must be judged
    // after links are resolved.
    const std::string downloaded = FolderForCopies() + "/1/evil.so", link = FolderPath(Folder::Temporary) + "/good.so";
    std::filesystem::create_directories(FolderForCopies() + "/1");
    std::filesystem::copy_file(NativePath(folder) + "/libvltestmodule.so", downloaded);
    std::filesystem::create_symlink(downloaded, link);
    // The same library under a name without a folder, to show that the current folder is not
    // searched for it.
    std::filesystem::copy_file(downloaded, FolderPath(Folder::Temporary) + "/planted.so");
    // The current folder belongs to the whole process. It is noted here, before the change, and
    // set back however the case ends.
    const AtExit goBack([before = GetCurrentDirectory()] { SetCurrentDirectory(before); });
    SetCurrentDirectory(GetTempPath());
    // The error depends on how far the search gets: no such file, no such folder, a file that is
    // no library, or a library in a refused place. The dot after hostname keeps an extension from
    // being added, as is usual with LoadLibrary.
    const struct {
        std::string name;
        uint32_t error;
    } cases[] = {
        {"VLNOTHERE.DLL", ERROR_MOD_NOT_FOUND},
        {"planted.so", ERROR_MOD_NOT_FOUND},
        {"", ERROR_MOD_NOT_FOUND},
        {folder + "\\nofolder\\X.DLL", ERROR_PATH_NOT_FOUND},
        {"C:\\etc\\hostname.", ERROR_BAD_EXE_FORMAT},
        {DrivePath(downloaded), ERROR_ACCESS_DENIED},
        {DrivePath(link), ERROR_ACCESS_DENIED},
    };
    for (const auto& c : cases) {
        CAPTURE(c.name);
        CHECK(LoadLibrary(c.name.c_str()) == 0);
        CHECK(GetLastError() == c.error);
    }
}

TEST_CASE("a file tells its version without being run")
{
    const uint32_t size = GetFileVersionInfoSize("VLTESTMODULE.DLL");
    REQUIRE(size > 0);
    CHECK(GetModuleHandle("VLTESTMODULE.DLL") == 0);
    std::string block(size, 0);
    // A buffer one byte too small is refused.
    CHECK_FALSE(GetFileVersionInfo("VLTESTMODULE.DLL", 0, size - 1, block.data()));
    REQUIRE(GetFileVersionInfo("VLTESTMODULE.DLL", 0, size, block.data()));

    void* value = nullptr;
    uint32_t length = 0;
    REQUIRE(VerQueryValue(block.data(), "\\", &value, &length));
    // The high word is the major version and the low word the minor one, so this is 3.1.
    CHECK(static_cast<VS_FIXEDFILEINFO*>(value)->dwFileVersionMS == (3 << 16 | 1));
    REQUIRE(VerQueryValue(block.data(), "\\VarFileInfo\\Translation", &value, &length));
    // Two little-endian words, language 0x0409 and code page 0x04E4. Written as hexadecimal digits
    // they form the 040904E4 in the paths below.
    CHECK(std::memcmp(value, "\x09\x04\xe4\x04", 4) == 0);
    REQUIRE(VerQueryValue(block.data(), "\\StringFileInfo\\040904E4\\OriginalFilename", &value, &length));
    CHECK(std::string(static_cast<char*>(value)) == "VLTESTMODULE.DLL");
    CHECK_FALSE(VerQueryValue(block.data(), "\\StringFileInfo\\040904E4\\Comments", &value, &length));
    CHECK(GetFileVersionInfoSize("COMCTL32.DLL") == 0);
}

namespace {

// Every argument counts by its place, so that two that change places show.
double weigh(int a, uint32_t b, void* c, float d, double e, int f, uint32_t g, void* h, float i, double j, int k,
             uint32_t l, void* m, float n, double o, int p, uint32_t q, void* r, float s, double t, int u, uint32_t v,
             void* w, float x, double y, int z, uint32_t aa, void* bb, float cc, double dd, int ee)
{
    // Small whole numbers are exact as doubles, and so is their weighted sum, which lets the
    // caller compare with ==.
    const double values[] = {
        double(a), double(b), double(uintptr_t(c)), d, e, double(f), double(g),  double(uintptr_t(h)),  i,  j,
        double(k), double(l), double(uintptr_t(m)), n, o, double(p), double(q),  double(uintptr_t(r)),  s,  t,
        double(u), double(v), double(uintptr_t(w)), x, y, double(z), double(aa), double(uintptr_t(bb)), cc, dd,
        double(ee)};
    double sum = 0;
    for (size_t place = 0; place < std::size(values); place++)
        sum += double(place + 1) * values[place];
    return sum;
}

int minusOne() { return -1; }

void fail() { throw std::runtime_error("from inside"); }

}

TEST_CASE("a function is called with arguments of every kind")
{
    std::string signature = "d";
    std::vector<NativeValue> arguments;
    double expected = 0;
    for (int place = 1; place <= 31; place++) {
        // The letters repeat in the order of weigh's parameters, so place 1 is i, place 5 is d and
        // place 31 is i again. That makes 19 whole numbers and pointers and 12 floating-point
        // numbers, more of both than x86-64 Linux passes in registers, so the stack is used too.
        const char letter = "iupfd"[(place - 1) % 5];
        signature += letter;
        // Signed places get negative numbers to show that the sign survives. Place 1 adds 1 * -1
        // to the sum, place 2 adds 2 * 6 = 12.
        const int number = letter == 'i' ? -place : place * 3;
        arguments.push_back(letter == 'f' || letter == 'd' ? NativeValue(double(number)) : NativeValue(number));
        expected += double(place) * number;
    }
    CHECK(CallNative(reinterpret_cast<void*>(weigh), signature.c_str(), arguments)->real == expected);
    CHECK(CallNative(reinterpret_cast<void*>(minusOne), "i", {})->integer == -1);
    CHECK(CallNative(reinterpret_cast<void*>(minusOne), "u", {})->integer == 0xFFFFFFFF);
    // The signature asks for one argument and gets none, so there is no call and no result.
    CHECK_FALSE(CallNative(reinterpret_cast<void*>(minusOne), "ii", {}));
    CHECK_FALSE(CallNative(reinterpret_cast<void*>(minusOne), "ix", arguments));
}

TEST_CASE("an exception leaves a called function")
{
    // The exception has to pass through the frame from which CallNative makes the call, so that
    // frame must be one that C++ can unwind.
    CHECK_THROWS_AS(CallNative(reinterpret_cast<void*>(fail), "v", {}), std::runtime_error);
}

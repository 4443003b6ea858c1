// What the utilities offer to extensions, and what they know of their files.

#include "tests/plugins/counter/counter.h"
#include "util/classregistry.h"
#include "util/extensionentries.h"
#include "util/extensioninstances.h"
#include "util/objecticons.h"

#include "platform/clipboard.h"
#include "platform/draw.h"
#include "platform/file.h"
#include "platform/image.h"
#include "platform/memory.h"
#include "platform/metafile.h"
#include "platform/module.h"
#include "util/units.h"

#include <doctest/doctest.h>

TEST_CASE("an entry for extensions is found by number and by name, and reaches its slot")
{
    const HMODULE utilities = LoadLibrary("VLUTIL");
    // The entry with number 320 takes a second argument that must not matter; the named one does
    // without it.
    const auto withIgnored = reinterpret_cast<int (*)(ARG, ARG)>(GetProcAddress(utilities, 320));
    const auto without = reinterpret_cast<int (*)(ARG)>(GetProcAddress(utilities, "VLSinkCYTtoPYT"));
    // 0x7FFFE is 2 short of 0x80000, so read as a signed number of 19 bits it is -2. The high bits
    // that a caller leaves empty must not make it a large positive one.
    CHECK(withIgnored(0x7FFFE, 99) == CYTtoPYT(-2));
    CHECK(without(0x7FFFE) == CYTtoPYT(-2));
    FreeLibrary(utilities);
}

TEST_CASE("records for instances are found and taken out of their list")
{
    // The object that owns the list is here just the address of its first pointer. Initialize is
    // called in this constructor and not in the base's, where the overrides would not be reached
    // yet.
    struct Record : VLXInstance {
        Record(VLXInstance** first, uint16_t instance) : VLXInstance(first, instance) { Initialize(); }
        VLXInstance* readFirst(OP object) override { return *static_cast<VLXInstance**>(object); }
        void storeFirst(OP object, VLXInstance* first) override { *static_cast<VLXInstance**>(object) = first; }
    };
    VLXInstance* first = nullptr;
    // A new record goes to the front, so the list runs c, b, a.
    Record a(&first, 2), b(&first, 4), c(&first, 6);
    CHECK(a.Remove(8) == nullptr);
    // Any record of the list can be asked to take out another. Its neighbours are joined, and the
    // record itself is handed back.
    CHECK(a.Remove(4) == &b);
    CHECK((first == &c && c.GetNext() == &a));
    // Taking out the front one has to move the owner's first pointer as well.
    CHECK(a.Remove(6) == &c);
    CHECK((first == &a && a.Lookup(6) == nullptr));
}

TEST_CASE("a library's kind is told without running it, and its classes once it has registered them")
{
    const std::string counter = SearchPath(nullptr, "COUNTER.DLL");
    CHECK(BRIS_DetermineExtensionType(0, counter.c_str()) == kindInProcess);
    // Asked before the registration below, which has to run the library.
    CHECK(!GetModuleHandle("COUNTER"));
    CHECK(BRIS_DetermineExtensionType(0, SearchPath(nullptr, "METER.DLL").c_str()) == kindLibrary);
    CHECK(BRIS_DetermineExtensionType(0, SearchPath(nullptr, "VLGRAPH.DLL").c_str()) == kindLocalServer);
    // A source file is no library at all.
    CHECK(BRIS_DetermineExtensionType(0, "C:" __FILE__) == -1);

    GUID id;
    // The name is unknown until the library has registered it, so the test needs a registry
    // without it at the start.
    CHECK(BRIS_CLSIDFromString("Test.Counter", &id) == CO_E_CLASSSTRING);
    int found = 0;
    REQUIRE(BRIS_DllRegisterServer(counter.c_str(), &found) == S_OK);
    // Class names are found whatever the case of their letters.
    CHECK((BRIS_CLSIDFromString("TEST.counter", &id) == S_OK && id == counterClass));
    CHECK(BRIS_DetermineGUIDType(id) == kindInProcess);
    std::vector<ServedClass> classes;
    REQUIRE(BRIS_GetOleClsidsFromOleFile(counter.c_str(), &classes));
    CHECK((classes.size() == 1 && classes[0].id == counterClass && classes[0].kind == kindInProcess));

    char text[MAX_PATH];
    CHECK((BRIS_FileFromGUIDAndType(id, kindInProcess, text) && SameFile(text, counter)));
    // The text has 38 characters with its braces, so 39 is the smallest buffer that also holds the
    // zero.
    CHECK(BRIS_StringFromCLSID(id, text, 38) == E_INVALIDARG);
    CHECK(
        (BRIS_StringFromCLSID(id, text, 39) == S_OK && std::string(text) == "{5C0D7E10-63A1-4B52-9F0E-7A41C0DE0001}"));
}

TEST_CASE("the icon of an embedded object becomes a bitmap without its label")
{
    // clang-format off
    constexpr uint16_t words[] = {
        1, 9, 0x300, 45, 0, 0, 10, 0, 0,
        5, 0, 0x20C, 32, 32,                                     // 32 units square
        9, 0, 0x61D, 0x42, 0, 16, 32, 0, 0,                      // the upper half in black
        10, 0, 0x626, 15, 9, 0x6349, 0x6E6F, 0x6E4F, 0x796C, 0,  // "IconOnly"
        9, 0, 0x61D, 0x42, 0, 16, 32, 16, 0,                     // the lower half
        3, 0, 0};
    // clang-format on
    constexpr int side = 847;  // 32 pixels
    // The extents are in hundredths of a millimetre: 32 pixels at 96 to the inch are 8.47 mm.
    const HGLOBAL icon = GlobalAlloc(GHND, sizeof(METAFILEPICT));
    *static_cast<METAFILEPICT*>(GlobalLock(icon)) = {MM_ANISOTROPIC, side, side,
                                                     SetMetaFileBitsEx(sizeof words, words)};
    GlobalUnlock(icon);
    // 32 units are drawn on 20 pixels, so the black upper half ends at row 10.
    const HBITMAP bitmap = BRIS_CreateBitmapFromOleIcon(icon, 20, 20);
    BRIS_FreeOleIcon(icon);
    const HDC context = CreateCompatibleDC(0);
    REQUIRE(SelectObject(context, bitmap));
    CHECK(GetPixel(context, 18, 8) == RGB(0, 0, 0));
    // Row 12 belongs to the lower half. Its record follows the "IconOnly" mark, behind which the
    // label is drawn, so the background shows here.
    CHECK(GetPixel(context, 18, 12) == GetSysColor(COLOR_BTNFACE));
    // The context goes first, because a bitmap can't be deleted while it is selected into one.
    DeleteDC(context);
    DeleteObject(bitmap);
}

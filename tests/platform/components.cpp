// Component objects: their values, their descriptions, their classes.

#include "platform/automationobject.h"
#include "platform/compoundfile.h"
#include "platform/hosting.h"
#include "platform/module.h"
#include "tests/plugins/counter/counter.h"

#include <doctest/doctest.h>

using namespace platform;

// Each value is changed in place, with the same VARIANT as source and target. A change that fails
// must leave it as it was, so the way back to text then gives the first text again.
TEST_CASE("a VARIANT changes its type, or says why not")
{
    // Each text is changed to the type, and back.
    const struct {
        const char* text;
        // Halves go to the even neighbour: 2.5 becomes 2 and -3.5 becomes -4. The range is checked
        // after rounding, so 32767.5 becomes 32768 and is too large for VT_I2. VT_CY keeps four
        // decimals, which makes 19.99999 a plain 20.
        VARTYPE type;
        HRESULT result;
        // The long numbers show that nothing passes through a double on the way: 9007199254740993
        // is 2^53 + 1, which a double cannot hold. Day zero of a VT_DATE is 12/30/1899, so 6
        // o'clock on the day before is -1.25, where the fraction still counts forward from
        // midnight.
        const char* back;
    } cases[] = {
        // clang-format off
        {"2.5",                 VT_I2,       S_OK,                "2"},
        {"-3.5 ",               VT_I4,       S_OK,                "-4"},
        {"32767.5",             VT_I2,       DISP_E_OVERFLOW,     ""},
        {"-1",                  VT_UI1,      DISP_E_OVERFLOW,     ""},
        {"4294967295",          VT_UI4,      S_OK,                "4294967295"},
        {"12 apples",           VT_I4,       DISP_E_TYPEMISMATCH, ""},
        {"",                    VT_R8,       DISP_E_TYPEMISMATCH, ""},
        {"0.1",                 VT_R4,       S_OK,                "0.1"},
        {"1e39",                VT_R4,       DISP_E_OVERFLOW,     ""},
        {"19.99999",            VT_CY,       S_OK,                "20"},
        {"TRUE",                VT_BOOL,     S_OK,                "-1"},
        {"2/29/2000 13:05",     VT_DATE,     S_OK,                "02/29/2000 13:05:00"},
        {"12/29/1899 06:00:00", VT_DATE,     S_OK,                "12/29/1899 06:00:00"},
        {"1/2/2000 3:04:05 PM", VT_DATE,     S_OK,                "01/02/2000 15:04:05"},
        {"1/2/2000 12:30am",    VT_DATE,     S_OK,                "01/02/2000 00:30:00"},
        {"1/2/2000 at noon",    VT_DATE,     DISP_E_TYPEMISMATCH, ""},
        {"9007199254740993",    VT_I8,       S_OK,                "9007199254740993"},
        {"-1234567890123.4567", VT_CY,       S_OK,                "-1234567890123.4567"},
        {"2/29/1900",           VT_DATE,     DISP_E_TYPEMISMATCH, ""},
        {"1",                   VT_DISPATCH, DISP_E_TYPEMISMATCH, ""},
        // clang-format on
    };
    for (const auto& c : cases) {
        CAPTURE(std::string(c.text));
        OwnedVariant value = VariantOfText(c.text);
        CHECK(VariantChangeType(&value, &value, c.type) == c.result);
        REQUIRE(VariantChangeType(&value, &value, VT_BSTR) == S_OK);
        CHECK(SysStringBytes(value.bstrVal) == (c.result == S_OK ? c.back : c.text));
    }
}

TEST_CASE("a value is stored through a chain of references, and no further than its type goes")
{
    BSTR text = SysAllocString("old");
    VARIANT reference = VariantOfPointer(VARTYPE(VT_BYREF) | VT_BSTR, &text);
    // chain leads to reference, and reference to text, so the number has to pass two steps and
    // become a text at the end.
    VARIANT chain = VariantOfPointer(VARTYPE(VT_BYREF) | VT_VARIANT, &reference);
    const VARIANT number = VariantOfNumber(VT_I4, -2);
    CHECK(VariantStoreInd(&chain, &number) == S_OK);
    CHECK(SysStringBytes(text) == "-2");
    // The store may have put another string into the variable, so it is freed through the variable
    // and not through an older copy of the pointer.
    SysFreeString(text);

    // The second element is there to be left alone: -2 written as four bytes would turn it into
    // -1.
    int16_t shorts[] = {1, 1};
    // chain still points at reference, so a new target here is enough.
    reference = VariantOfPointer(VARTYPE(VT_BYREF) | VT_I2, shorts);
    CHECK(VariantStoreInd(&chain, &number) == S_OK);
    CHECK((shorts[0] == -2 && shorts[1] == 1));
    // A chain that leads back to itself has no end to store in and must fail instead of being
    // followed for ever.
    chain.pvarVal = &chain;
    CHECK(FAILED(VariantStoreInd(&chain, &number)));
}

TEST_CASE("a type library that is wrong is refused")
{
    // Each text has one fault: names that lead back to themselves, an unknown type, a number that
    // is none, an open bracket or quote, or a member where its kind does not belong.
    for (const char* const lines : {"alias A A", "alias A B*\nalias B A", "interface I\nmethod 1 M Unknown",
                                    "interface I\nmethod x M void", "interface I\nmethod 1 M void (a long",
                                    "class C\nimplements C", "enum E\nmethod 1 M void", "value V 1", "enum E \"open"}) {
        CAPTURE(std::string(lines));
        ComPtr<ITypeLib> library;
        CHECK(LoadTypeLibFromText(std::string("library L 1.0\n") + lines, library.put()) == TYPE_E_INVDATAREAD);
    }
}

TEST_CASE("an object is made by its class's name, saved, made again, and its library goes after it")
{
    const size_t before = LiveObjectCount();
    const HMODULE library = LoadLibrary("COUNTER.DLL");
    reinterpret_cast<decltype(&DllRegisterServer)>(GetProcAddress(library, "DllRegisterServer"))();
    // Only the registration stays behind, so CoCreateInstance has to find and load the library by
    // itself.
    FreeLibrary(library);
    GUID id;
    REQUIRE(CLSIDFromString("test.counter", &id) == S_OK);
    {
        ComPtr<IDispatch> first, second;
        // This is the name of an interface and no class is registered under it.
        CHECK(CoCreateInstance(IID_IFontDisp, nullptr, CLSCTX_ALL, IDispatch::iid, first.putVoid())
              == REGDB_E_CLASSNOTREG);
        REQUIRE(CoCreateInstance(id, nullptr, CLSCTX_ALL, IDispatch::iid, first.putVoid()) == S_OK);
        REQUIRE(CoCreateInstance(id, nullptr, CLSCTX_ALL, IDispatch::iid, second.putVoid()) == S_OK);
        // The count is given as text and the object has to convert it; 70000 also does not fit
        // into 16 bits.
        OwnedVariant count = VariantOfText("70000");
        // A property is put with its new value as an argument named DISPID_PROPERTYPUT.
        DISPPARAMS put = {&count, &DISPID_PROPERTYPUT, 1, 1}, none;
        CHECK(first->Invoke(1, IID_NULL, 0, DISPATCH_PROPERTYPUT, &put, nullptr, nullptr, nullptr) == S_OK);

        ComPtr<IStorage> storage;
        ComPtr<IStream> stream;
        std::vector<std::byte> bytes;
        StgCreateOnMemory(storage.put());
        storage->CreateStream("CONTENTS", STGM_CREATE, stream.put());
        QueryAs<IPersistStreamInit>(first.get())->Save(stream.get(), true);
        REQUIRE(StgBytes(storage.get(), &bytes) == S_OK);
        REQUIRE(StgOpenOnMemory(bytes, storage.put()) == S_OK);
        // The stream was created as "CONTENTS": names are found whatever their case.
        REQUIRE(storage->OpenStream("Contents", stream.put()) == S_OK);
        // second was never given a count, so the 70000 below can only come from the stream.
        QueryAs<IPersistStreamInit>(second.get())->Load(stream.get());
        VariantClear(&count);
        second->Invoke(1, IID_NULL, 0, DISPATCH_PROPERTYGET, &none, &count, nullptr, nullptr);
        CHECK(count.lVal == 70000);
        // Two objects of the library are still alive, so it must not be unloaded yet. After the
        // block they are released, and the same call lets it go.
        CoFreeUnusedLibraries();
        CHECK(GetModuleHandle("COUNTER"));
    }
    CoFreeUnusedLibraries();
    CHECK(!GetModuleHandle("COUNTER"));
    CHECK(LiveObjectCount() == before);
}

TEST_CASE("a folder is no file of an object")
{
    ComPtr<IStorage> storage;
    ComPtr<IUnknown> object;
    StgCreateOnMemory(storage.put());
    // The storage is a good one, so the folder is the reason for the failure.
    CHECK(FAILED(OleCreateFromFile("C:\\", nullptr, storage.get(), object.put())));
}

TEST_CASE("a font's boldness and weight follow each other")
{
    // cySize is a currency value in ten-thousandths: 105000 is 10.5 points.
    const FONTDESC description = {.name = "Sans", .cySize = 105000};
    ComPtr<IDispatch> font;
    REQUIRE(OleCreateFontIndirect(&description, font.put()) == S_OK);
    VARIANT value = VariantOfBool(true);
    DISPPARAMS put = {&value, &DISPID_PROPERTYPUT, 1, 1}, none;
    DISPID bold, weight;
    font->GetIDsOfNames("bold", 0, &bold);
    font->GetIDsOfNames("Weight", 0, &weight);
    font->Invoke(bold, IID_NULL, 0, DISPATCH_PROPERTYPUT, &put, nullptr, nullptr, nullptr);
    font->Invoke(weight, IID_NULL, 0, DISPATCH_PROPERTYGET, &none, &value, nullptr, nullptr);
    // The description names no weight, so 700 follows from the boldness that was put.
    CHECK(value.iVal == 700);
}

// Script values as VARIANTs, and automation objects as script values. tests/scenarios/automation.txt has the calls.

#include "tests/base/value/client.h"

#include "base/store/automation.h"
#include "base/store/keywords.h"
#include "base/store/variants.h"
#include "base/value/convert.h"
#include "platform/automationobject.h"

using Variants = CVariantVALUEUtilities;

TEST_CASE("a value becomes the VARIANT of its kind")
{
    // Integers that fit into 16 bits become VT_I2 and larger ones VT_I4: -32768 just fits, 40000
    // doesn't. VT_EMPTY marks the case that has no VARIANT.
    const struct {
        VALUE value;
        VARTYPE type;
        int32_t number;
    } cases[] = {
        // clang-format off
        {makeValue(KindInteger, uint32_t(-32768)), VT_I2,    -32768},
        {makeValue(KindInteger, 40000),            VT_I4,    40000},
        {makeValue(KindRgbColor, 0x030201),        VT_I4,    0x030201},
        {logicalValue(true),                       VT_BOOL,  0xFFFF},
        {emptyValue,                               VT_ERROR, DISP_E_PARAMNOTFOUND},
        {makeKeyword(TypeCode::SystemWindow, 20), VT_EMPTY, 0},
        // clang-format on
    };
    Client client;
    for (const auto& c : cases) {
        CAPTURE(c.value.word);
        VARIANT variant;
        CHECK(Variants::VALUEtoVARIANT(&client.packet, c.value, &variant, 1) == (c.type != VT_EMPTY));
        // All 32 bits are compared, even for the 16-bit types: -32768 must fill the upper half
        // with its sign, while true leaves it zero.
        CHECK((variant.vt == c.type && variant.lVal == c.number));
    }
}

TEST_CASE("an automation object lives as long as a copy of its value, and only so long has it a number")
{
    Client client;
    ComPtr<ITypeInfo> type;
    ComPtr<IDispatch> object;
    CreateDispTypeInfo({}, type.put());
    CreateStdDispatch(type.get(), {}, object.put());
    // Kept for comparison, without a reference, so it doesn't prolong the object's life.
    const IUnknown* const identity = object.get();
    VALUE value, copy, number, again;
    REQUIRE(VALUEnewEXTENDED(&client.packet, &value, AutomationForwarded, std::array{object.get()}.data()));
    // Gives up the test's own reference, so that from here on the values keep the object alive.
    object.reset();
    REQUIRE(VALUEcopy(&client.packet, &copy, currentFrame, value));
    VALUEfree(&client.packet, value);

    VARIANT variant;
    // With 0 as the last argument an object is refused; with 1 it is handed over.
    CHECK(!Variants::VALUEtoVARIANT(&client.packet, copy, &variant, 0));
    REQUIRE(Variants::VALUEtoVARIANT(&client.packet, copy, &variant, 1));
    CHECK(variant.punkVal == identity);
    // The VARIANT holds a reference too, and the object would outlive the last value if it weren't
    // cleared.
    VariantClear(&variant);

    // The number is just text and keeps nothing alive. While the copy exists, it leads to a second
    // value, which then holds the object by itself. Once that is freed as well, the same number
    // must fail.
    REQUIRE(VALUEtoSTRING(&client.packet, &number, copy));
    REQUIRE(VALUEfromSTRINGEx(&client.packet, KindExtended, &again, number, AutomationForwarded));
    VALUEfree(&client.packet, copy);
    CHECK(IsLiveObject(identity));
    VALUEfree(&client.packet, again);
    CHECK(!IsLiveObject(identity));
    CHECK(!VALUEfromSTRINGEx(&client.packet, KindExtended, &again, number, AutomationForwarded));
}

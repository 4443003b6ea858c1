// Values that component objects exchange: texts with their length, arrays, and the VARIANT that
// holds one of any type. Whoever holds a VARIANT owns its text, array or count of an object,
// unless it is there by reference.
#pragma once

#include "platform/com.h"

namespace platform {

struct IDispatch;
struct SAFEARRAY;

// UTF-16, with its length in front and a NUL behind. Null is the empty text.
using BSTR = char16_t*;

using VARTYPE = uint16_t;
enum VARENUM : VARTYPE {
    VT_EMPTY = 0,
    VT_NULL = 1,
    VT_I2 = 2,
    VT_I4 = 3,
    VT_R4 = 4,
    VT_R8 = 5,
    VT_CY = 6,    // ten-thousandths
    VT_DATE = 7,  // days since 30 December 1899
    VT_BSTR = 8,
    VT_DISPATCH = 9,
    VT_ERROR = 10,
    VT_BOOL = 11,
    VT_VARIANT = 12,
    VT_UNKNOWN = 13,
    VT_I1 = 16,
    VT_UI1 = 17,
    VT_UI2 = 18,
    VT_UI4 = 19,
    VT_I8 = 20,
    VT_UI8 = 21,
    VT_INT = 22,
    VT_UINT = 23,
    VT_VOID = 24,
    VT_HRESULT = 25,
    VT_PTR = 26,
    VT_SAFEARRAY = 27,
    VT_CARRAY = 28,
    VT_USERDEFINED = 29,
    VT_LPSTR = 30,  // these two point to a text that isn't theirs
    VT_LPWSTR = 31,
    VT_BLOB = 65,
    VT_CF = 71,
    VT_ARRAY = 0x2000,
    VT_BYREF = 0x4000,
};

constexpr int16_t VARIANT_TRUE = -1, VARIANT_FALSE = 0;

constexpr HRESULT DISP_E_PARAMNOTFOUND = HRESULT(0x80020004);  // as a VT_ERROR: an argument that was left out
constexpr HRESULT DISP_E_TYPEMISMATCH = HRESULT(0x80020005);
constexpr HRESULT DISP_E_BADVARTYPE = HRESULT(0x80020008);
constexpr HRESULT DISP_E_OVERFLOW = HRESULT(0x8002000A);
constexpr HRESULT DISP_E_BADINDEX = HRESULT(0x8002000B);

struct VARIANT {
    VARTYPE vt = VT_EMPTY;
    union {
        int64_t llVal = 0;  // also VT_CY
        uint64_t ullVal;
        int32_t lVal;
        uint32_t ulVal;
        int16_t iVal;
        uint16_t uiVal;
        int8_t cVal;
        uint8_t bVal;
        int16_t boolVal;
        float fltVal;
        double dblVal;  // also VT_DATE
        HRESULT scode;
        BSTR bstrVal;
        const char* pszVal;
        const char16_t* pwszVal;
        IUnknown* punkVal;
        IDispatch* pdispVal;
        SAFEARRAY* parray;
        VARIANT* pvarVal;
        void* byref;
    };
};
static_assert(sizeof(VARIANT) == 16);

#pragma GCC visibility push(default)

BSTR SysAllocString(std::u16string_view text);
// Of a text in the system code page, and back.
BSTR SysAllocString(std::string_view text);
std::string SysStringBytes(std::u16string_view text);
void SysFreeString(BSTR text);
uint32_t SysStringLen(const char16_t* text);
inline std::string SysStringBytes(const char16_t* text) { return SysStringBytes({text, SysStringLen(text)}); }

// Arrays have one dimension, and their elements are VARIANTs. Putting and getting copies.
SAFEARRAY* SafeArrayCreate(int32_t lowerBound, uint32_t count);
HRESULT SafeArrayDestroy(SAFEARRAY* array);
HRESULT SafeArrayCopy(const SAFEARRAY* array, SAFEARRAY** copy);
int32_t SafeArrayGetLBound(const SAFEARRAY* array);
int32_t SafeArrayGetUBound(const SAFEARRAY* array);
HRESULT SafeArrayPutElement(SAFEARRAY* array, int32_t index, const VARIANT* element);
HRESULT SafeArrayGetElement(const SAFEARRAY* array, int32_t index, VARIANT* element);

// Leaves it empty.
HRESULT VariantClear(VARIANT* variant);
// These three clear the destination, which may be the source; it stays as it is when they fail.
HRESULT VariantCopy(VARIANT* destination, const VARIANT* source);
// A reference is followed, and what it points to is copied.
HRESULT VariantCopyInd(VARIANT* destination, const VARIANT* source);
// Texts are read and written as in the "C" locale, dates as "12/31/1999 23:59:59". Halves are rounded to even.
// An object gives its default property.
HRESULT VariantChangeType(VARIANT* destination, const VARIANT* source, VARTYPE type);
// Changes a value to the type that a reference points to and stores it there; what was there is freed.
HRESULT VariantStoreInd(const VARIANT* reference, const VARIANT* value);

#pragma GCC visibility pop

// Whether clearing has anything to free.
constexpr bool VariantOwnsData(VARTYPE type)
{
    return !(type & VT_BYREF) && (type == VT_BSTR || type == VT_DISPATCH || type == VT_UNKNOWN || type & VT_ARRAY);
}

// For the types that are whole numbers, VT_BOOL and VT_ERROR too.
inline VARIANT VariantOfNumber(VARTYPE type, int64_t number)
{
    VARIANT variant = {type, {}};
    variant.llVal = number;
    return variant;
}
inline VARIANT VariantOfBool(bool value) { return VariantOfNumber(VT_BOOL, value ? uint16_t(VARIANT_TRUE) : 0); }
inline VARIANT VariantOfReal(double number)
{
    VARIANT variant = {VT_R8, {}};
    variant.dblVal = number;
    return variant;
}
// For texts, objects, arrays and references. What it points to becomes the VARIANT's, without a further count.
inline VARIANT VariantOfPointer(VARTYPE type, void* pointer)
{
    VARIANT variant = {type, {}};
    variant.byref = pointer;
    return variant;
}
inline VARIANT VariantOfText(std::string_view text) { return VariantOfPointer(VT_BSTR, SysAllocString(text)); }

// A VARIANT that clears itself.
struct OwnedVariant : VARIANT {
    OwnedVariant() = default;
    OwnedVariant(VARIANT taken) : VARIANT(taken) {}
    ~OwnedVariant()
    {
        if (VariantOwnsData(vt))
            VariantClear(this);
    }
    OwnedVariant(const OwnedVariant&) = delete;
    OwnedVariant& operator=(const OwnedVariant&) = delete;

    VARIANT detach() { return std::exchange(static_cast<VARIANT&>(*this), VARIANT()); }
};

// The arguments of one call, which are cleared with it. A few need no memory.
class VariantList {
public:
    explicit VariantList(size_t size) : size_(size), data_(size > few_.size() ? new VARIANT[size] : few_.data()) {}
    ~VariantList()
    {
        for (VARIANT& variant : *this)
            if (VariantOwnsData(variant.vt))
                VariantClear(&variant);
        if (data_ != few_.data())
            delete[] data_;
    }
    VariantList(const VariantList&) = delete;
    VariantList& operator=(const VariantList&) = delete;

    size_t size() const { return size_; }
    VARIANT* data() { return data_; }
    VARIANT* begin() { return data_; }
    VARIANT* end() { return data_ + size_; }
    VARIANT& operator[](size_t index) { return data_[index]; }

private:
    std::array<VARIANT, 4> few_;
    size_t size_;
    VARIANT* data_;
};

}

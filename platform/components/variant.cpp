// The life of texts, arrays and VARIANTs: making, copying, freeing.

#include "platform/inner/variant.h"

#include "platform/dispatch.h"
#include "platform/inner/wide.h"

#include <cstring>

namespace platform {

// Makes, copies and frees the data that a VARIANT can own: texts, arrays and object references.
// VariantCopy builds its copy before replaceVariant puts it in place of the old value, and
// VariantClear frees what a value owns. The functions ending in Ind follow references first, and
// what followVariant gives them is only borrowed from the source. Arrays hold whole VARIANTs, so
// copying an array comes back to VariantCopy for each element.
struct SAFEARRAY {
    int32_t lowerBound;
    VariantList elements;

    VARIANT* find(int32_t index)
    {
        // Widening keeps the subtraction from overflowing, and an index below the bound becomes a
        // huge position. With bound 1 and 3 elements, index 3 gives position 2 and index 0 gives
        // null.
        const auto position = size_t(int64_t(index) - lowerBound);
        return position < elements.size() ? &elements[position] : nullptr;
    }
};

namespace {

using TextLength = uint32_t;  // in bytes

// Unit by unit. True: it is ASCII, which is the same in every code page.
template<class From, class To> bool copyAsAscii(std::basic_string_view<From> text, To* to)
{
    // Collects the bits of all units for one test at the end. Larger units are cut short on the
    // way, so on false the caller must discard the copy.
    From all = 0;
    for (const From unit : text) {
        all |= unit;
        *to++ = To(unit);
    }
    return uint32_t(all) < 0x80;
}

// Its units are yet to be written.
BSTR makeText(size_t length)
{
    const auto bytes = TextLength(length * sizeof(char16_t));
    // The block holds the length in bytes, the units and a closing zero that isn't counted. Three
    // units take 4 + 6 + 2 = 12 bytes, and the stored length is 6.
    auto* const block = static_cast<TextLength*>(std::malloc(sizeof bytes + bytes + sizeof(char16_t)));
    if (!block)
        return nullptr;
    *block = bytes;
    const auto text = reinterpret_cast<BSTR>(block + 1);
    text[length] = 0;
    return text;
}

// Of what a reference to that type points to; 0: there are no such references.
size_t referredSize(VARTYPE type)
{
    if (type & VT_ARRAY)
        return sizeof(SAFEARRAY*);
    switch (type) {
    case VT_I1:
    case VT_UI1:
        return 1;
    case VT_I2:
    case VT_UI2:
    case VT_BOOL:
        return 2;
    case VT_I4:
    case VT_UI4:
    case VT_INT:
    case VT_UINT:
    case VT_R4:
    case VT_ERROR:
        return 4;
    case VT_R8:
    case VT_CY:
    case VT_DATE:
    case VT_I8:
    case VT_UI8:
    case VT_BSTR:
    case VT_DISPATCH:
    case VT_UNKNOWN:
        return 8;
    default:
        return 0;
    }
}

// The last of a chain of references to VARIANTs; null when it is broken or runs in a circle.
const VARIANT* lastOfChain(const VARIANT* variant)
{
    constexpr int longestChain = 16;
    // Sixteen references are followed; a seventeenth gives null.
    for (int steps = 0; variant && variant->vt == (VT_BYREF | VT_VARIANT); ++steps)
        variant = steps < longestChain ? variant->pvarVal : nullptr;
    return variant;
}

}

bool followVariant(const VARIANT& variant, VARIANT& value)
{
    const VARIANT* const last = lastOfChain(&variant);
    if (!last)
        return false;
    if (!(last->vt & VT_BYREF)) {
        value = *last;
        return true;
    }
    VARIANT referred = {VARTYPE(last->vt & ~VT_BYREF), {}};
    if (!last->byref || referredSize(referred.vt) == 0)
        return false;
    // Copies as many bytes as the type has, 2 for VT_I2. A text, array or object still belongs to
    // the place it was read from, so the caller must not simply clear the value.
    std::memcpy(&referred.llVal, last->byref, referredSize(referred.vt));
    value = referred;
    return true;
}

void replaceVariant(VARIANT& destination, VARIANT value) { const OwnedVariant old = std::exchange(destination, value); }

BSTR SysAllocString(std::u16string_view text)
{
    const BSTR made = makeText(text.size());
    if (made)
        std::ranges::copy(text, made);
    return made;
}

BSTR SysAllocString(std::string_view text)
{
    const BSTR made = makeText(text.size());
    // Takes one unit for each byte, which holds for ASCII; any other text is discarded and
    // converted by Wide.
    if (!made || copyAsAscii(text, made))
        return made;
    SysFreeString(made);
    return SysAllocString(Wide(text));
}

std::string SysStringBytes(std::u16string_view text)
{
    std::string bytes(text.size(), '\0');
    if (!copyAsAscii(text, bytes.data()))
        bytes = Bytes(text);
    return bytes;
}

void SysFreeString(BSTR text)
{
    if (text)
        std::free(reinterpret_cast<TextLength*>(text) - 1);
}

uint32_t SysStringLen(const char16_t* text)
{
    return text ? reinterpret_cast<const TextLength*>(text)[-1] / sizeof(char16_t) : 0;
}

SAFEARRAY* SafeArrayCreate(int32_t lowerBound, uint32_t count) { return new SAFEARRAY{lowerBound, VariantList(count)}; }

HRESULT SafeArrayDestroy(SAFEARRAY* array)
{
    delete array;
    return S_OK;
}

HRESULT SafeArrayCopy(const SAFEARRAY* array, SAFEARRAY** copy)
{
    *copy = array ? SafeArrayCreate(array->lowerBound, uint32_t(array->elements.size())) : nullptr;
    for (size_t i = 0; array && i < array->elements.size(); ++i) {
        if (const HRESULT result = SafeArrayGetElement(array, int32_t(array->lowerBound + i), &(*copy)->elements[i]);
            FAILED(result)) {
            // A half-filled copy is destroyed and the caller gets null, which is how VariantCopy
            // notices the failure.
            SafeArrayDestroy(std::exchange(*copy, nullptr));
            return result;
        }
    }
    return S_OK;
}

int32_t SafeArrayGetLBound(const SAFEARRAY* array) { return array->lowerBound; }

// An empty array gives one less than its lower bound.
int32_t SafeArrayGetUBound(const SAFEARRAY* array) { return int32_t(array->lowerBound + array->elements.size() - 1); }

HRESULT SafeArrayPutElement(SAFEARRAY* array, int32_t index, const VARIANT* element)
{
    VARIANT* const place = array->find(index);
    return place ? VariantCopyInd(place, element) : DISP_E_BADINDEX;
}

HRESULT SafeArrayGetElement(const SAFEARRAY* array, int32_t index, VARIANT* element)
{
    const VARIANT* const place = const_cast<SAFEARRAY*>(array)->find(index);
    return place ? VariantCopy(element, place) : DISP_E_BADINDEX;
}

HRESULT VariantClear(VARIANT* variant)
{
    // Emptied first, so that a Release which reaches this VARIANT again finds nothing left to
    // free.
    const VARIANT old = std::exchange(*variant, VARIANT());
    if (!VariantOwnsData(old.vt) || !old.byref)
        return S_OK;
    if (old.vt & VT_ARRAY)
        SafeArrayDestroy(old.parray);
    else if (old.vt == VT_BSTR)
        SysFreeString(old.bstrVal);
    else
        old.punkVal->Release();
    return S_OK;
}

HRESULT VariantCopy(VARIANT* destination, const VARIANT* source)
{
    VARIANT copy = *source;
    if (VariantOwnsData(copy.vt) && copy.byref) {
        if (copy.vt & VT_ARRAY)
            SafeArrayCopy(source->parray, &copy.parray);
        else if (copy.vt == VT_BSTR)
            copy.bstrVal = SysAllocString({source->bstrVal, SysStringLen(source->bstrVal)});
        else
            copy.punkVal->AddRef();
        // The pointers share their storage with byref, so a failed copy of a text or array shows
        // as null here, while the destination is still untouched.
        if (!copy.byref)
            return E_OUTOFMEMORY;
    }
    replaceVariant(*destination, copy);
    return S_OK;
}

HRESULT VariantCopyInd(VARIANT* destination, const VARIANT* source)
{
    VARIANT value;
    return followVariant(*source, value) ? VariantCopy(destination, &value) : E_INVALIDARG;
}

HRESULT VariantStoreInd(const VARIANT* reference, const VARIANT* value)
{
    const VARIANT* const last = reference->vt & VT_BYREF ? lastOfChain(reference) : nullptr;
    if (!last)
        return E_INVALIDARG;
    // The chain ends in a whole VARIANT, which may change its type; below, memory of a fixed type
    // is written instead.
    if (!(last->vt & VT_BYREF))
        return VariantCopyInd(const_cast<VARIANT*>(last), value);

    VARIANT old, changed;
    if (!followVariant(*last, old))
        return DISP_E_BADVARTYPE;
    if (const HRESULT result = VariantChangeType(&changed, value, old.vt); FAILED(result))
        return result;
    // Memory of type VT_I4 given the text "7" gets the 4 bytes of the number 7. The memory now
    // owns what changed holds, so only the old value is cleared, and only after the conversion
    // succeeded.
    std::memcpy(last->byref, &changed.llVal, referredSize(old.vt));
    return VariantClear(&old);
}

}

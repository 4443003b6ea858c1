// Texts, arrays and counts of component objects, for libraries that don't see them.

#include "activex/automation.h"

#include "platform/memory.h"
#include "platform/text.h"

// The string is the caller's, to be freed with DeleteBSTR.
BSTR BSTRfromLPSTR(const char* text) { return SysAllocString(text ? text : ""); }

int DeleteBSTR(BSTR text)
{
    SysFreeString(text);
    return 0;
}

// Counts the converted bytes, not the UTF-16 units, so it is the buffer size that BSTRtoLPSTR
// needs: "abc" gives 4.
uint32_t SizeOfBSTR(const char16_t* text) { return text ? uint32_t(SysStringBytes(text).size() + 1) : 0; }

// A null text leaves the buffer as it was, without even a NUL.
int BSTRtoLPSTR(const char16_t* text, char* buffer, uint32_t size)
{
    if (text)
        CopyText(buffer, size, SysStringBytes(text));
    return 0;
}

// Copies first, as the text is gone once its block is freed. It must be the pointer that
// GlobalLock gave, because the block is found from it.
int LPSTR32toLPSTR16(char* text, char* buffer, uint32_t size)
{
    CopyText(buffer, size, text);
    const HGLOBAL block = GlobalHandle(text);
    GlobalUnlock(block);
    GlobalFree(block);
    return 0;
}

// Null gives an array that holds only the NUL, never a null pointer.
char* NewStringFromOleStringEx(const char16_t* text)
{
    const std::string bytes = SysStringBytes(std::u16string_view(text ? text : u""));
    char* const copy = new char[bytes.size() + 1];
    CopyText(copy, bytes.size() + 1, bytes);
    return copy;
}

uint32_t IUNKNOWNAddRef(IUnknown* object)
{
    if (object)
        object->AddRef();
    return 0;
}

uint32_t IUNKNOWNRelease(IUnknown* object)
{
    if (object)
        object->Release();
    return 0;
}

// "a,,b" gives the text "a", an empty element and the text "b"; "a," gives "a" and an empty text.
// Null gives an array without elements, but "" gives one empty text. The caller destroys the
// array.
SAFEARRAY* GetSafeArray(const char* list)
{
    constexpr size_t mostItems = 20;
    const std::string_view text = list ? list : "";
    const size_t count = list ? std::min(size_t(std::ranges::count(text, ',')) + 1, mostItems) : 0;
    SAFEARRAY* const array = SafeArrayCreate(0, uint32_t(count));
    for (size_t i = 0, at = 0; i < count; ++i) {
        const std::string_view item = text.substr(at, text.find(',', at) - at);
        // Steps over the comma. After the last item this lies one past the end of the text, which
        // is how the next line tells the end from a gap.
        at += item.size() + 1;
        // Nothing in front of a comma is an empty element; nothing at the end is an empty text.
        const OwnedVariant element = item.empty() && at <= text.size() ? VARIANT() : VariantOfText(item);
        // The array takes a copy, so element can free its own text.
        SafeArrayPutElement(array, int32_t(i), &element);
    }
    return array;
}

int FreeVARIANT(VARIANT* variant) { return SUCCEEDED(VariantClear(variant)); }

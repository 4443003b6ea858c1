// Calls of functions whose type is only known while the program runs.

#include "platform/module.h"

#include <cstring>
#include <ffi.h>

namespace platform {
namespace {

// Null for a letter that no value has.
ffi_type* typeOf(char letter)
{
    switch (letter) {
    case 'i':
        return &ffi_type_sint32;
    case 'u':
        return &ffi_type_uint32;
    case 's':
        return &ffi_type_sint16;
    case 'w':
        return &ffi_type_uint16;
    case 'c':
        return &ffi_type_sint8;
    case 'b':
        return &ffi_type_uint8;
    case 'p':
        return &ffi_type_pointer;
    case 'f':
        return &ffi_type_float;
    case 'd':
        return &ffi_type_double;
    default:
        return nullptr;
    }
}

union Place {
    uint32_t word;
    float real32;
    double real;
    void* pointer;
    ffi_arg wide;  // small results come widened to a whole register
};

}

std::optional<NativeValue> CallNative(void* function, const char* signature, std::span<const NativeValue> arguments)
{
    const std::string_view letters = signature ? signature : "";
    if (!function || letters.size() != arguments.size() + 1)
        return std::nullopt;
    std::vector<ffi_type*> types;
    std::vector<Place> places(arguments.size());
    std::vector<void*> pointers;
    for (size_t i = 0; i < arguments.size(); i++) {
        types.push_back(typeOf(letters[i + 1]));
        if (!types.back())
            return std::nullopt;
        switch (letters[i + 1]) {
        case 'p':  // pointers and pointer-wide numbers
            places[i].pointer =
                arguments[i].pointer ? arguments[i].pointer : reinterpret_cast<void*>(arguments[i].integer);
            break;
        case 'f':
            places[i].real32 = float(arguments[i].real);
            break;
        case 'd':
            places[i].real = arguments[i].real;
            break;
        default:
            places[i].word = uint32_t(arguments[i].integer);
        }
        pointers.push_back(&places[i]);
    }
    const char resultLetter = letters[0];
    ffi_type* const resultType = resultLetter == 'v' ? &ffi_type_void : typeOf(resultLetter);
    ffi_cif call;
    if (!resultType || ffi_prep_cif(&call, FFI_DEFAULT_ABI, unsigned(types.size()), resultType, types.data()) != FFI_OK)
        return std::nullopt;

    Place result{};
    ffi_call(&call, FFI_FN(function), &result, pointers.data());
    switch (resultLetter) {
    case 'v':
        return NativeValue();
    case 'p': {
        NativeValue both(result.pointer);
        both.integer = reinterpret_cast<intptr_t>(result.pointer);
        return both;
    }
    case 'f':
        return NativeValue(double(result.real32));
    case 'd':
        return NativeValue(result.real);
    case 'u':
        return NativeValue(int64_t(result.word));
    default:
        return NativeValue(int64_t(int32_t(result.word)));
    }
}

}

// Libraries and programs of the system as modules: what others find in them by
// name or number while the program runs.
//
// A library of the system doesn't write its description: the build makes it
// from exports.def and resources/ (see cmake/Library.cmake).
#pragma once

#include "platform/types.h"

#include <span>
#include <type_traits>
#include <utility>
#include <vector>

namespace platform {

struct ResourceItem {
    uint16_t type, id;
    const char* name;               // or the id
    const void* data;
    uint32_t size;
};

struct ExportItem {
    uint16_t ordinal;               // 0: by name only
    const char* name;
    void* function;
    const char* signature;          // result and arguments; null when it can't be called from outside
};

struct ModuleInfo {
    const char* fileName;           // "VLUTIL.DLL"
    int (*entry)(HMODULE module, uint32_t reason);      // 1 attach, 0 detach, 2 and 3 thread
    std::span<const ResourceItem> resources;
    std::span<const ExportItem> exports;
    std::span<const std::pair<const char*, const char*>> version;
};

#pragma GCC visibility push(default)

void RegisterModule(const ModuleInfo& module);

#pragma GCC visibility pop

struct ModuleRegistration {
    explicit ModuleRegistration(const ModuleInfo& module) { RegisterModule(module); }
};

// In an unnamed namespace, once in each library.
#define MODULE(info) const platform::ModuleRegistration moduleRegistration(info)

// Letters of a signature: i and u 32 bits, p pointer-wide, f, d, v nothing.
template<class T> constexpr char signatureLetter()
{
    if constexpr (std::is_void_v<T>)
        return 'v';
    else if constexpr (std::is_same_v<T, float>)
        return 'f';
    else if constexpr (std::is_same_v<T, double>)
        return 'd';
    else if constexpr (std::is_reference_v<T> || std::is_pointer_v<T>)
        return 'p';
    else if constexpr (std::is_integral_v<T> || std::is_enum_v<T>)
        return sizeof(T) > 4 ? 'p' : std::is_signed_v<T> ? 'i' : 'u';
    else if constexpr (std::is_trivially_copyable_v<T> && sizeof(T) == 4)
        return 'u';
    else
        return 0;
}

template<class R, class... A> struct SignatureOf {
    static constexpr char letters[] = {signatureLetter<R>(), signatureLetter<A>()..., 0};
    static constexpr bool callable = ((signatureLetter<R>() != 0) && ... && (signatureLetter<A>() != 0));
};

template<class R, class... A> ExportItem makeExport(uint16_t ordinal, const char* name, R (*function)(A...))
{
    using Signature = SignatureOf<R, A...>;
    return {ordinal, name, reinterpret_cast<void*>(function), Signature::callable ? Signature::letters : nullptr};
}

// With a variable number of arguments: found, but not called from outside.
template<class R, class... A> ExportItem makeExport(uint16_t ordinal, const char* name, R (*function)(A..., ...))
{
    return {ordinal, name, reinterpret_cast<void*>(function), nullptr};
}

template<auto function> ExportItem exportItem(uint16_t ordinal, const char* name)
{
    return makeExport(ordinal, name, function);
}

}

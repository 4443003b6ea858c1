// Libraries and programs of the system as modules: what others find in them by
// name or number while the program runs.
//
// A library of the system doesn't write its description: the build makes it
// from exports.def and resources/ (see cmake/Library.cmake).
#pragma once

#include "platform/types.h"

#include <optional>
#include <span>
#include <type_traits>
#include <utility>
#include <vector>

namespace platform {

struct ResourceItem {
    uint16_t type, id;
    const char* name;  // or the id
    const void* data;
    uint32_t size;
};

struct ExportItem {
    uint16_t ordinal;  // 0: by name only
    const char* name;
    void* function;
    const char* signature;  // result and arguments; null when it can't be called from outside
};

struct ModuleInfo {
    const char* fileName;                           // "VLUTIL.DLL"
    int (*entry)(HMODULE module, uint32_t reason);  // 1 attach, 0 detach, 2 and 3 thread; 0 refuses to attach
    std::span<const ResourceItem> resources;
    std::span<const ExportItem> exports;
};

enum ModuleReason : uint32_t {
    DLL_PROCESS_DETACH = 0,
    DLL_PROCESS_ATTACH = 1,
    DLL_THREAD_ATTACH = 2,
    DLL_THREAD_DETACH = 3
};

// Types of resources. The system's own ones have numbers from 100 on.
enum ModuleResourceType : uint16_t {
    RT_CURSOR = 1,
    RT_BITMAP = 2,
    RT_ICON = 3,
    RT_MENU = 4,
    RT_DIALOG = 5,
    RT_STRING = 6,
    RT_RCDATA = 10,
    RT_GROUP_CURSOR = 12,
    RT_GROUP_ICON = 14,
    RT_VERSION = 16
};

struct ResourceName {
    uint16_t id;
    const char* name;  // or the id
};

// Fixed part of a file's version: "9.1.2.3" is 9 << 16 | 1 and 2 << 16 | 3.
struct VS_FIXEDFILEINFO {
    uint32_t dwSignature = 0xFEEF04BD;
    uint32_t dwFileVersionMS = 0, dwFileVersionLS = 0;
    uint32_t dwProductVersionMS = 0, dwProductVersionLS = 0;
};

// An argument or the result of CallNative; the letter of the signature tells
// which member counts.
struct NativeValue {
    int64_t integer = 0;
    double real = 0;
    void* pointer = nullptr;

    NativeValue() = default;
    NativeValue(int64_t value) : integer(value) {}
    NativeValue(int value) : integer(value) {}
    NativeValue(uint32_t value) : integer(value) {}
    NativeValue(double value) : real(value) {}
    NativeValue(void* value) : pointer(value) {}
};

#pragma GCC visibility push(default)

void RegisterModule(const ModuleInfo& module);
void ForgetModule(const ModuleInfo& module);

// "X.DLL" in any letter case, with or without folder and ending. Names that
// begin with "VL" are the system's own and come from the program folder only.
// Counted. 0 with last error 126: not found, or something that it needs is
// missing; 3: no such folder; 193: no library.
HMODULE LoadLibrary(const char* name);
bool FreeLibrary(HMODULE module);

// Names are compared exactly. Libraries from outside have no ordinals.
void* GetProcAddress(HMODULE module, const char* name);
void* GetProcAddress(HMODULE module, int ordinal);
// Letters for CallNative; null when unknown: a library from outside.
const char* GetProcSignature(HMODULE module, const void* function);

// 0 when it isn't loaded. Without a name: the program.
HMODULE GetModuleHandle(const char* name);
// Full drive path; of the program for 0.
std::string GetModuleFileName(HMODULE module);
uint32_t GetModuleFileName(HMODULE module, char* buffer, uint32_t size);
// Full drive paths in the order of loading.
std::vector<std::string> ModuleNames();

// Resources of a module, of the program for 0. They are valid while the module
// is loaded, and nobody frees them.
HRSRC FindResource(HMODULE module, int id, int type);
HRSRC FindResource(HMODULE module, const char* name, int type);
HGLOBAL LoadResource(HMODULE module, HRSRC resource);
const void* LockResource(HGLOBAL resource);
uint32_t SizeofResource(HMODULE module, HRSRC resource);
std::vector<ResourceName> ResourceNames(HMODULE module, int type);

// Characters copied; 0 when the module has no such string.
int LoadString(HMODULE module, uint32_t id, char* buffer, int size);
std::string LoadString(HMODULE module, uint32_t id);

// A text in a table of strings or messages (tools/resources.cpp makes them). A
// NUL follows it.
std::optional<std::string_view> FindText(const void* table, size_t bytes, uint16_t id);

// Version texts of a file, which is only read and never run. Values are asked
// for as "\\", "\\VarFileInfo\\Translation" (language, code page) and
// "\\StringFileInfo\\040904e4\\FileVersion", and lie in the block.
uint32_t GetFileVersionInfoSize(const char* file, uint32_t* zero = nullptr);
bool GetFileVersionInfo(const char* file, uint32_t unused, uint32_t size, void* block);
bool VerQueryValue(const void* block, const char* what, void** value, uint32_t* length);

// Calls a function whose type is only known while the program runs. Letters of
// the signature, the result first, stand below; p takes a pointer or a number.
// An empty answer: the signature doesn't fit the arguments.
std::optional<NativeValue> CallNative(void* function, const char* signature, std::span<const NativeValue> arguments);

#pragma GCC visibility pop

class ModuleRegistration {
public:
    explicit ModuleRegistration(const ModuleInfo& module) : module_(module) { RegisterModule(module); }
    ~ModuleRegistration() { ForgetModule(module_); }
    ModuleRegistration(const ModuleRegistration&) = delete;
    ModuleRegistration& operator=(const ModuleRegistration&) = delete;

private:
    const ModuleInfo& module_;
};

// In an unnamed namespace, once in each library.
#define MODULE(info) const platform::ModuleRegistration moduleRegistration(info)

// Letters of a signature: i and u 32 bits, s and w 16, c and b 8 (the first of
// each is signed), p pointer-wide, f, d, v nothing.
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
        return sizeof(T) > 4 ? 'p' : (std::is_signed_v<T> ? "csii" : "bwuu")[sizeof(T) - 1];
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

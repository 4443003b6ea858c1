// Loads libraries by name and passes calls on to them.

#include "util/late.h"

#include "platform/com.h"
#include "platform/memory.h"
#include "util/config.h"
#include "util/inner/late.h"
#include "util/inner/module.h"
#include "util/spelling.h"

#include <algorithm>
#include <cassert>
#include <cstring>
#include <iterator>

namespace util {
namespace {

struct Bound {
    HMODULE module = 0;
    bool started = false;  // controls only: once in a process
};
Bound libraries[size_t(Library::Count)];

struct Row {
    Library library;
    const char* name;
};
constexpr Row rows[] = {
#define ENTRY(library, entry) {Library::library, #entry},
#define FORWARD(library, entry, name, result, missing, parameters, arguments) {Library::library, #entry},
#include "util/late.def"
#undef FORWARD
#undef ENTRY
#define SPELL(name, result, missing, parameters, arguments) {Library::Spelling, "SSCE_" #name},
#include "util/spelling.def"
#undef SPELL
#define CONTROL(name, ...) {Library::Controls, #name},
#include "util/controlcommands.def"
#undef CONTROL
};
static_assert(std::size(rows) == size_t(Entry::Count));

std::string fileOf(Library library)
{
    switch (library) {
    case Library::Notification:
        return "VLMMNOTE.DLL";
    case Library::Hosting:
    case Library::Controls:
    case Library::Download:
        return "VLACTX.DLL";
    case Library::Monikers:
        return "URLMON.DLL";
    case Library::RuntimeLanguage:
        return languageFile(1);
    case Library::AuthorLanguage:
        return languageFile(2);
    case Library::Store:
        return "VLBASE.DLL";
    case Library::Graphics:
        return "VLGRAPH.DLL";
    case Library::Version:
        return "VERSION.DLL";
    case Library::Themes:
        return "UXTHEME.DLL";
    case Library::Spelling:
        return "SSCE5532.DLL";
    case Library::Editor:
        return "VLEDIT.DLL";
    case Library::Compiler:
        return "VLCOMP.DLL";
    case Library::Count:
        break;
    }
    return "";
}

// Signed or not makes no difference to a call.
char kindOf(char letter)
{
    const char* const found = letter ? std::strchr("iuswcb", letter) : nullptr;
    return found ? "uuwwbb"[found - std::strchr("iuswcb", 'i')] : letter;
}

// A library that was built with other types than ours would get broken
// arguments. Wider arguments than it looks at do no harm.
[[maybe_unused]] bool fits(const char* call, const char* function)
{
    if (!function)
        return true;  // from outside, or it tells nothing
    if (std::strlen(call) != std::strlen(function) || kindOf(call[0]) != kindOf(function[0]))
        return false;
    for (size_t i = 1; call[i]; i++) {
        const char given = kindOf(call[i]), taken = kindOf(function[i]);
        const bool number = std::strchr("uwb", taken);
        if (given != taken && !(number && std::strchr("puwb", given)))
            return false;
    }
    return true;
}

int compilerMissing()
{
    internalError(263);
    return 0;
}

bool hasAll(Library library, HMODULE module)
{
    return std::all_of(std::begin(rows), std::end(rows),
                       [&](const Row& row) { return row.library != library || GetProcAddress(module, row.name); });
}

}

HMODULE ensureLibrary(Library library)
{
    Bound& bound = libraries[size_t(library)];
    if (bound.module)
        return bound.module;
    if (library == Library::Controls && !ensureLibrary(Library::Hosting))
        return 0;
    // By its whole path: a book's folder could bring a library of the same name.
    bound.module = LoadLibrary((ownFolder() + fileOf(library)).c_str());
    if (bound.module && !hasAll(library, bound.module))
        releaseLibrary(library);
    if (bound.module && library == Library::Hosting && !std::exchange(bound.started, true))
        callEntry<int>(
            Entry::Hosting_OCXOleInitialize, [] { return 0; }, 0);
    return bound.module;
}

void releaseLibrary(Library library)
{
    for (size_t i = 0; i < std::size(rows); i++)
        if (rows[i].library == library)
            boundEntries[i] = nullptr;
    if (const HMODULE module = std::exchange(libraries[size_t(library)].module, 0))
        FreeLibrary(module);
}

void* findEntry(Entry entry, [[maybe_unused]] const char* signature)
{
    const Row& row = rows[size_t(entry)];
    void*& function = boundEntries[size_t(entry)];
    if (const HMODULE module = function ? 0 : ensureLibrary(row.library)) {
        function = GetProcAddress(module, row.name);
        assert(fits(signature, GetProcSignature(module, function)));
    }
    return function;
}

}

using namespace util;

#define PASS(...) __VA_OPT__(, ) __VA_ARGS__
#define ENTRY(library, entry)
#define FORWARD(library, entry, name, result, missing, parameters, arguments) \
    result name parameters \
    { \
        return callEntry<result>(Entry::library##_##entry, []() -> result { return missing; } PASS arguments); \
    }
#include "util/late.def"
#undef FORWARD
#undef ENTRY

#define SPELL(name, result, missing, parameters, arguments) \
    result Spell##name parameters \
    { \
        return callEntry<result>(Entry::Spelling_##name, []() -> result { return missing; } PASS arguments); \
    }
#include "util/spelling.def"
#undef SPELL
#undef PASS

int ACXStartup() { return ensureLibrary(Library::Hosting) != 0; }

HGLOBAL ACXBSTRtoLPSTR(const char16_t* text)
{
    const uint32_t size = ACXSizeOfBSTR(text);
    const HGLOBAL block = size ? GlobalAlloc(GHND | GMEM_DDESHARE, size) : 0;
    if (!block)
        return 0;
    auto* const characters = static_cast<char*>(GlobalLock(block));
    if (!characters) {
        GlobalFree(block);
        return 0;
    }
    callEntry<int>(
        Entry::Hosting_BSTRtoLPSTR, [] { return 0; }, text, characters, size);
    GlobalUnlock(block);
    return block;
}

void ShutdownW32to16(int all)
{
    releaseLibrary(Library::Store);
    if (!all)
        return;
    for (const Library library : {Library::Graphics, Library::RuntimeLanguage, Library::AuthorLanguage,
                                  Library::Monikers, Library::Download, Library::Notification, Library::Compiler,
                                  Library::Editor, Library::Spelling, Library::Themes, Library::Version})
        releaseLibrary(library);
}

// Libraries that are loaded by name when one of their functions is first needed.
//
// A library either has all functions that late.def, spelling.def and controlcommands.def list for it,
// or counts as missing. Nothing is remembered about a failure.
#pragma once

#include "common/types.h"
#include "platform/module.h"

namespace util {

enum class Library {
    Notification,
    Hosting,
    Controls,
    Download,
    Monikers,
    RuntimeLanguage,
    AuthorLanguage,
    Store,
    Graphics,
    Version,
    Themes,
    Spelling,
    Editor,
    Compiler,
    Count
};

enum class Entry {
#define ENTRY(library, entry) library##_##entry,
#define FORWARD(library, entry, name, result, missing, parameters, arguments) library##_##entry,
#include "util/late.def"
#undef FORWARD
#undef ENTRY
#define SPELL(name, result, missing, parameters, arguments) Spelling_##name,
#include "util/spelling.def"
#undef SPELL
#define CONTROL(name, ...) Controls_##name,
#include "util/controlcommands.def"
#undef CONTROL
    Count
};

// Loads the library when it isn't there yet; 0 when it is missing.
HMODULE ensureLibrary(Library library);
void releaseLibrary(Library library);

// The functions that have been called.
inline void* boundEntries[size_t(Entry::Count)];

// Null when the library is missing. The letters describe the call that will be
// made (platform/module.h): it must fit the function.
void* findEntry(Entry entry, const char* signature);

template<class Result, class Missing, class... Arguments>
Result callEntry(Entry entry, Missing missing, Arguments... arguments)
{
    using Function = Result (*)(Arguments...);
    void* const bound = boundEntries[size_t(entry)];
    if (void* const found = bound ? bound : findEntry(entry, SignatureOf<Result, Arguments...>::letters))
        return reinterpret_cast<Function>(found)(arguments...);
    return missing();
}

}

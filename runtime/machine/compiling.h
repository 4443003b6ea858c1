// The compiler as the runtime calls it.
#pragma once

#include "base/model/store.h"
#include "base/value/message.h"
#include "common/globalblock.h"
#include "compiler/compiler.h"

namespace runtime {

// What became of a text. The blocks of the context go with it.
struct CompiledText {
    CompiledText(VALUE book, const char* text, uint32_t flags);
    // Only compressed, as a script that doesn't run.
    explicit CompiledText(const char* text);
    ~CompiledText();
    CompiledText(const CompiledText&) = delete;
    CompiledText& operator=(const CompiledText&) = delete;

    void raiseMistake() const;

    COMPILECTX context;
    bool succeeded = false;
};

// The code that the compressed text of an object's script makes; 0: none.
Result<HGLOBAL> compileScript(VALUE object, const void* text);

// The resource, or emptyValue.
VALUE sharedScriptOf(VALUE object);

// The search has met a script of an older version, and the packet has a count of its owner, which is given
// back. True: it has been compiled again, or the user has had it removed.
bool RecompileObjectScript(MSGPACKET& packet);

}

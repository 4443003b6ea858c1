// What the built-in names of the script language are bound to: the routines that
// read, set or do what a name stands for, the type of its value and what a
// handler that uses the name needs. Found by number, never by name.
#pragma once

#include "pcode/routines.h"

#include <cstdint>

namespace compiler {

using namespace pcode;

enum EnvironFlag : uint16_t {
    ENV_USES_IT = 0x0001,        // the handler needs its It slot
    ENV_USES_TARGET = 0x000C,    // ... and its own copies of self and target
    ENV_EXECUTES_TEXT = 0x0010,  // a statement that runs a text in the handler
};

// A property of an object, or of the system. No routine: it can't be read or set.
struct PropertyEnviron {
    const char* name = nullptr;
    const Cfun* get = nullptr;
    const Cfun* set = nullptr;
    int16_t valueType = 0;
    uint16_t number = 0;
    bool ofObject = false;
    bool keyword = false;  // the name is a word of the grammar too

    const Cfun* getCfunForGet() const { return get; }
    const Cfun* getCfunForSet() const { return set; }
    int getValueType() const { return valueType; }
    unsigned getParamCount() const { return ofObject; }
    int getParamType(unsigned) const { return ofObject ? type::PropObject : type::Void; }
};

// A command or operator. Without a routine the code generator knows
// what to do.
struct CallEnviron {
    const Cfun* routine = nullptr;
    uint16_t flags = 0;
    bool bound = false;

    const Cfun* getCfunForCall() const { return routine; }
    int getValueType() const { return routine ? routine->result : 0; }
    unsigned getParamCount() const { return routine ? routine->getArgCount() : 0; }
    int getParamType(unsigned n) const { return routine ? routine->getArgType(n) : 0; }

    // Needs of the name and of its routine.
    bool usesIt() const { return flags & ENV_USES_IT || has(CFUN_USES_IT); }
    bool usesTarget() const { return flags & ENV_USES_TARGET || has(CFUN_USES_TARGET); }
    bool executesText() const { return flags & ENV_EXECUTES_TEXT || has(CFUN_EXECUTES_TEXT); }

private:
    bool has(int flag) const { return routine && routine->flags & flag; }
};

// Null: nothing is bound to the number.
const PropertyEnviron* FindPropertyEnviron(unsigned property);
const PropertyEnviron* FindSysPropertyEnviron(unsigned number);
const CallEnviron* FindTokenEnviron(unsigned token);

// Binds a property that an extension defines (0x9000 to 0x9FFF) by the type that
// the extension gives it, in place of what the number stood for before. False:
// there is no such number or type.
bool MakeExtensionPropertyEntry(unsigned property, unsigned typeCode);

}

// What the built-in names of the script language are bound to: the routines that
// read and set a property, and the type of its value. Found by number, never by name.
#pragma once

#include "pcode/routines.h"

#include <cstdint>

namespace compiler {

using namespace pcode;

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

// Null: nothing is bound to the number.
const PropertyEnviron* FindPropertyEnviron(unsigned property);
const PropertyEnviron* FindSysPropertyEnviron(unsigned number);

// Binds a property that an extension defines (0x9000 to 0x9FFF) by the type that
// the extension gives it, in place of what the number stood for before. False:
// there is no such number or type.
bool MakeExtensionPropertyEntry(unsigned property, unsigned typeCode);

}

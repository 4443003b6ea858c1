// The variables of a suspended handler, for the script debugger: rows in its list
// box, and new values that the author types.
#pragma once

#include "base/value/value.h"
#include "compiler/inner/symbols.h"

namespace compiler {

// A row as the list box takes it; valid during the message.
struct VariableRow {
    const char* label = "";
    const char* text = "";
    VALUE value = noValue;
};
constexpr uint32_t addRowMessage = 1036;  // answers the index of the new row
constexpr uint32_t showRowMessage = 1041;

// The text of a value may be emptyValue.
void addRow(ENVPACKET* packet, HWND list, const char* label, VALUE text, VALUE value);

// Cells: where the slots count from, the handler's frame or its variables block.
void listVariable(ENVPACKET* packet, HWND list, const NamedVariable& variable, const std::byte* cells);
// False: the value can't be converted to the variable's type.
bool setVariable(ENVPACKET* packet, const NamedVariable& variable, std::byte* cells, VALUE value);

}

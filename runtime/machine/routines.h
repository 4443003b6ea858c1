// What built-in routines share.
#pragma once

#include "common/types.h"

#include <functional>
#include <string>

namespace base {
struct OBJATTRS;
}

namespace runtime {

// Calls back for each item of a list, or of a text, until an answer is false.
// False also when the value is no list.
bool ForEachListItem(VALUE list, const std::function<bool(VALUE)>& callback);

// "" and a script error for a value that has none.
std::string textOfValue(VALUE value);

// How a command has ended that raises no error for it, for sysErrorNumber. sysError is empty after the first two,
// else the constant of this number.
enum class Outcome : uint16_t {
    Done = 0,
    Answered = 1,
    Cancel = 26,
    InvalidClipboardFormat = 50,
    InvalidFileName = 58,
    InvalidSeekPosition = 63,
    FileAlreadyOpen = 558,
    NoSuchFile = 559,
    ReadOnly = 560,
    EndOfFile = 565,
    FileExists = 627,
    NotFound = 641,
    FileNotOpen = 643,
    NoSearchToRepeat = 8112,
};
VALUE valueOf(Outcome outcome);
void reportOutcome(Outcome outcome);

// Bytes that a type takes on the stack in its native form, and how many of them
// count. By the code that instructions have.
struct NativeSize {
    uint8_t width, stack;
};
NativeSize nativeSize(uint8_t type);

// Puts the native form in place of the value on top of the stack; one of several words grows downward. The new top, or
// null with a script error recorded.
uint32_t* toNative(uint32_t* top, int32_t type);

// Whether every byte of the code page is a character of its own.
extern bool singleBytes;

// What objects are made with now.
OBJATTRS newObjectAttributes();

}

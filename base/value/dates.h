// Dates and times, and the pictures in which they are written.
#pragma once

#include "base/value/value.h"

namespace base {

#pragma GCC visibility push(default)

// Declares the making, writing, reading and comparing of date and time values; records go in and
// out as plain structs, and a format is a picture ended by zero.
int VALUEnewDATE(ENVPACKET* packet, VALUE* out, const DateRecord* date);
int VALUEnewTIME(ENVPACKET* packet, VALUE* out, const TimeRecord* time);
int STRINGfromDATEwithFmt(ENVPACKET* packet, VALUE* out, VALUE date, const char* format);
int STRINGfromTIMEwithFmt(ENVPACKET* packet, VALUE* out, VALUE time, const char* format);
// Returns 1 and fills *out, or returns 0 and leaves it unchanged.
int PSTRtoDATEwithFmt(ENVPACKET* packet, DateRecord* out, const char* text, const char* format);
int PSTRtoTIMEwithFmt(ENVPACKET* packet, TimeRecord* out, const char* text, const char* format);

// Below 0, 0 or above 0.
int VALUEcompareDATE(ENVPACKET* packet, VALUE a, VALUE b);
int VALUEcompareTIME(ENVPACKET* packet, VALUE a, VALUE b);

#pragma GCC visibility pop

}

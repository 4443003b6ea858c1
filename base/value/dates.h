// Dates and times and the pictures in which they are written, rounding,
// floating-point errors, comparisons of names, and a timer.
#pragma once

#include "base/value/value.h"

namespace base {

struct MSGPACKET;

#pragma GCC visibility push(default)

int VALUEnewDATE(ENVPACKET* packet, VALUE* out, const DateRecord* date);
int VALUEnewTIME(ENVPACKET* packet, VALUE* out, const TimeRecord* time);
int STRINGfromDATEwithFmt(ENVPACKET* packet, VALUE* out, VALUE date, const char* format);
int STRINGfromTIMEwithFmt(ENVPACKET* packet, VALUE* out, VALUE time, const char* format);
int PSTRtoDATEwithFmt(ENVPACKET* packet, DateRecord* out, const char* text, const char* format);
int PSTRtoTIMEwithFmt(ENVPACKET* packet, TimeRecord* out, const char* text, const char* format);

// Below 0, 0 or above 0.
int VALUEcompareDATE(ENVPACKET* packet, VALUE a, VALUE b);
int VALUEcompareTIME(ENVPACKET* packet, VALUE a, VALUE b);
// By last, first and middle name.
int CompareAsNAME(const char* a, const char* b);

// Halves round up. Unsigned results are the same 32 bits.
int VALUEround(ENVPACKET* packet, int32_t* out, double number, int isSigned);
int MathError(ENVPACKET* packet);
int MathErrFloat();

// First place of the pattern, without regard to case; null: none.
const char* VALUEstrstri(const char* text, const char* pattern);
// By the same letters; otherwise in the order of their bytes.
int compareStringValues(const char* a, const char* b);
// Without the blanks at both ends. A length of 0 means up to the NUL.
char* VALUEcleanSTRING(char* out, uint32_t size, const char* text, uint32_t length);
int32_t VALUEatol(const char* text);

int HDLRINFO_IsValid(const MSGPACKET* message);

int Profile_On();
int Profile_Off();
int Profile_ClearLogFile();
void Profile_RecordEvent_FoundHandler(ARG, ARG, ARG);

void StartTimer();
void StopTimer();
double SampleTimer();  // milliseconds

#pragma GCC visibility pop

}

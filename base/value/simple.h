// Numbers, points, rectangles, colours, icons and property enumerations.
#pragma once

#include "base/value/value.h"

namespace base {

#pragma GCC visibility push(default)

int ValuenewINTEGER(ENVPACKET* packet, VALUE* out, int32_t number);
// These two, and those below that choose between them, report nothing: why they failed is in the heap's lastError.
int VALUEnewLONG(ENVPACKET* packet, VALUE* out, int32_t number);
int VALUEnewDOUBLE(ENVPACKET* packet, VALUE* out, double number);
int ValuenewLITDBL(ENVPACKET* packet, VALUE* out, uint16_t offset);
int ValuenewCDBL(ENVPACKET* packet, VALUE* out, const void* onMachineStack);
// The smallest kind that holds the number.
int VALUEnewFromDouble(ENVPACKET* packet, VALUE* out, double number);
int VALUEnewFromLong(ENVPACKET* packet, VALUE* out, int32_t number);

// radix 2, 8, 10, 16, or 0: decimal, hexadecimal behind "0x".
int LPSTRtoDOUBLE(ENVPACKET* packet, double* out, const char* text, uint16_t radix);
void VALUEstripCurrency(char* text, const char* symbol);

// Halves round up. Unsigned results are the same 32 bits.
int VALUEround(ENVPACKET* packet, int32_t* out, double number, int isSigned);
// Whether a calculation has gone wrong since somebody last asked. MathError reports what.
int MathErrFloat();
int MathError(ENVPACKET* packet);

int VALUEnewPOINT(ENVPACKET* packet, VALUE* out, int32_t x, int32_t y);
int ValuenewCPOINT(ENVPACKET* packet, VALUE* out, const void* onMachineStack);
int VALUEnewRECT(ENVPACKET* packet, VALUE* out, int32_t left, int32_t top, int32_t right, int32_t bottom);
int VALUEnewICON(ENVPACKET* packet, VALUE* out, const void* bytes, uint32_t length);

int VALUEnewPROPENUM(ENVPACKET* packet, VALUE* out, int32_t number, const char* name);
int PROPENUMtoSTRING(ENVPACKET* packet, VALUE* out, VALUE value);
int PROPENUMtoINTEGER(ENVPACKET* packet, VALUE* out, VALUE value);

// rgb not 0: written as red, green, blue, else as hue, lightness, saturation.
int VALUEnewCOLOR(ENVPACKET* packet, VALUE* out, COLORREF color, int rgb);
int VALUEnewCOLORTABLE(ENVPACKET* packet, VALUE* out, const COLORREF* colors, uint32_t count);
// Texts of hue, lightness and saturation, 16 bytes of room each.
int ColorStrings(ENVPACKET* packet, COLORREF color, char* hue, char* lightness, char* saturation);
// Hue in degrees, lightness and saturation from 0 to 1020.
COLORREF ColorHLStoRGB(ENVPACKET* packet, int hue, int lightness, int saturation);
void ColorRGBtoHLS(COLORREF color, int* hue, int* lightness, int* saturation);

#pragma GCC visibility pop

}

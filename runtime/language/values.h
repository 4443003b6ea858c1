// What the routines about numbers, texts and dates lend to other routines.
#pragma once

#include "base/value/value.h"

namespace runtime {

// Values that were written under one picture, under another. A null picture is none. emptyValue (date, time) or
// noValue: a script error.
VALUE dateUnderPicture(const char* target, const char* source, VALUE value);
VALUE timeUnderPicture(const char* target, const char* source, VALUE value);
// mode: 1 there is a target picture, 2 a source picture.
VALUE numberUnderPicture(uint16_t mode, const char* target, const char* source, VALUE value);

// Whether two values are the same to a script: as numbers, if both are some.
bool areEqual(VALUE a, VALUE b);
bool isEmpty(VALUE value);
// A new list of an array's sizes.
VALUE dimensionsOf(VALUE array);

// Each answers 1, or 0 with a script error. The text of NumberPictureRender ends in a NUL; the last two take numbers
// without a picture, too.
int NumberPictureRender(double number, const char* picture, char* buffer, uint32_t size);
int NumberPictureParse(double* out, const char* text, const char* picture);
int NumberFromText(double* out, const char* text, const char* picture);
int NumberFormat(VALUE* out, double number, const char* picture);

// Changes a text in place.
void StrReplaceChar(char* text, char character, char replacement);

}

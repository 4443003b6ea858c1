// Numbers in texts and as texts, for the kinds of values that consist of them.
#pragma once

#include "base/value/value.h"

#include <optional>

namespace base {

// Room for the text of a number.
using NumberText = char[32];

std::string_view textOf(int32_t number, NumberText& buffer);
// 15 digits. With an exponent of three digits from 1e15 up and below 0.1.
std::string_view textOf(double number, NumberText& buffer);
// Of the number that a value is (isNumber).
std::string_view numberText(ENVPACKET*, VALUE number, NumberText& buffer);

double realOf(ENVPACKET*, VALUE number);

// As LPSTRtoDOUBLE: with error 8144.
int readNumber(ENVPACKET*, double* out, std::string_view text, uint16_t radix);
// The others record no error. Whole numbers have no fraction and no exponent.
std::optional<double> numberIn(ENVPACKET*, std::string_view text);
std::optional<int32_t> wholeNumberIn(ENVPACKET*, std::string_view text);
// Fills the numbers from a text that has just as many, with commas between them.
// Whole ones are rounded, lie between -32767 and 32767, and a comma may follow.
bool numbersIn(ENVPACKET*, std::string_view text, std::span<int32_t> out);
bool numbersIn(ENVPACKET*, std::string_view text, std::span<double> out);

}

// Whether a value is of a type. None of these leaves an error behind for one that isn't.

#include "base/value/convert.h"
#include "base/value/dates.h"
#include "common/guards.h"
#include "pcode/routinecalls.h"
#include "runtime/language/subject.h"
#include "runtime/language/values.h"

#include <algorithm>

namespace runtime {
namespace {

// Tests whether a value converts to a type, whether its text fits one of several formats, and
// whether it refers to an object that exists. Each test tries the real conversion, parse or query,
// drops the result and returns only whether it worked. The script reaches them through the three
// entry points at the end.
bool isType(VALUE value, uint16_t type)
{
    const ErrorsOff quietly;
    const Replaced exactly(environment.refuseFractions, uint8_t{1});
    VALUE converted;
    // A color passes in either of its two kinds, but KindRgbColor asked for by itself accepts only
    // its own conversion.
    return VALUEas(&environment, type, &converted, value)
        || (type == KindColor && VALUEas(&environment, KindRgbColor, &converted, value));
}

bool isWrittenAs(uint16_t type, const std::string& text, Addr32 format)
{
    // An address that yields no text counts as an empty format.
    const std::string picture(TextAt(format, slotBytes).value_or(""));
    const ErrorsOff quietly;
    if (DateRecord date; type == KindDate)
        return PSTRtoDATEwithFmt(&environment, &date, text.c_str(), picture.c_str());
    if (TimeRecord time; type == KindTime)
        return PSTRtoTIMEwithFmt(&environment, &time, text.c_str(), picture.c_str());
    // Only TypeCode::Real is left here, as TypeFormatTest lets no fourth type through.
    double number;
    return NumberPictureParse(&number, text.c_str(), picture.c_str());
}

// The number of formats follows, then the addresses of their texts.
bool TypeFormatTest(uint16_t type, VALUE value, const uint32_t* others)
{
    if (type != KindDate && type != KindTime && type != TypeCode::Real)
        return raiseError(SeverityValue, ScriptError::ValueNotValidHere, makeKeyword(TypeCode::ValueType, type)), false;
    // Counts the 32-bit entries from the number of formats up to the stack's top. That number
    // takes one entry itself, so it must be less than the room: 3 formats need room for 4.
    const auto room = (int64_t{environment.stackTop} - AddrOf(others)) / int64_t{sizeof *others};
    if (room < 1 || LOWORD(others[0]) >= room)
        return raiseError(SeverityNumber, ScriptError::Internal), false;
    const auto text = asText(value);
    return text && std::ranges::any_of(std::span(others + 1, LOWORD(others[0])), [&](Addr32 format) {
               return isWrittenAs(type, *text, format);
           });
}

bool isObject(VALUE value)
{
    const ErrorsOff quietly;
    // The conversion writes its result over value, so the Subject below is made from the object
    // and not from what the script passed.
    if (value == emptyValue || kindOf(value) == KindResource || !VALUEas(&environment, TypeCode::Object, &value, value))
        return false;
    // A reference outlives its object.
    const Subject object(value);
    ObjectFacts facts;
    // Only an object in the store can be asked for its facts, and a failed query means that it is
    // gone. Others pass on the conversion alone.
    return !object.isInStore() || ask(CdbQueryVALUE, object.reference, &facts);
}

}

BUILTIN(IsType, isType)
BUILTIN(TypeFormatTest, TypeFormatTest)
BUILTIN(IsObject, isObject)

}

// Script values to the plain numbers and texts of compiled code, and back.

#include "base/model/graphic.h"
#include "base/model/store.h"
#include "base/store/keywords.h"
#include "base/value/convert.h"
#include "base/value/simple.h"
#include "pcode/property.h"
#include "runtime/machine/inner/calls.h"
#include "runtime/machine/inner/quickvalues.h"

#include <cmath>

namespace runtime {
namespace {

VALUE fromLong(int32_t number)
{
    VALUE value;
    VALUEnewFromLong(&environment, &value, number);
    return value;
}

VALUE fromDouble(double number)
{
    VALUE value;
    VALUEnewFromDouble(&environment, &value, number);
    return value;
}

// Packs the number into the value word itself. Nothing is made in the heap, so unlike fromLong and
// fromDouble this can't set off an allocation.
constexpr VALUE integer(int32_t number) { return makeValue(KindInteger, uint32_t(number)); }

// Both values are made before the call, so the error can quote one that already exists. A bad
// number raises the error and still answers a value; fromNative is what turns the recorded
// severity into a null for its caller.
VALUE inRange(bool good, ScriptError error, VALUE value, VALUE otherwise)
{
    if (good)
        return value;
    raiseError(SeverityValue, error, otherwise);
    return otherwise;
}

// What a native number may hold: the numbers that instructions have for it.
enum Check : uint8_t { Any = 0, NonNegative = 1, Positive = 2, Signed = 3 };

// Wide enough for both readings of 32 bits.
bool fits(int64_t number, unsigned bytes, Check check)
{
    // One more than the largest signed number of that width: 32768 for 2 bytes, 2147483648
    // otherwise. Doubling it gives the unsigned limit, which is why the arithmetic is in 64 bits.
    const int64_t half = bytes == 2 ? 32768 : int64_t{1} << 31;
    switch (check) {
    case Any:
        return number >= 0 && number < 2 * half;
    case NonNegative:
        return number >= 0 && number < half;
    case Positive:
        // The two widths differ here: a positive word may use all 16 bits, up to 65535, while a
        // positive long stops at 2147483647.
        return number >= 1 && number < (bytes == 2 ? 2 * half : half);
    case Signed:
        break;
    }
    return number >= -half && number < half;
}

bool checkRange(int64_t number, unsigned bytes, Check check)
{
    // With 2 bytes and Any, 65535 passes, but 65536 and -1 raise NotAWord.
    if (fits(number, bytes, check))
        return true;
    constexpr ScriptError errors[2][4] = {
        {ScriptError::NotAWord, ScriptError::NotANaturalInt, ScriptError::NotAPositiveWord, ScriptError::NotAnInt},
        {ScriptError::NotADword, ScriptError::NotADword, ScriptError::NotAPositiveLong, ScriptError::NotALong}};
    // The row is chosen by width and the column by the check, so the table must keep the order of
    // Check. The number is quoted as a long where 32 signed bits hold it, and otherwise as a
    // double, as with 4000000000.
    raiseError(SeverityValue, errors[bytes == 4][check],
               number >= INT32_MIN && number <= INT32_MAX ? fromLong(int32_t(number)) : fromDouble(double(number)));
    return false;
}

// The tools of the classes that a book has linked follow the system's own, and have no keywords.
std::optional<VALUE> nameOfLinkedTool(uint8_t tool)
{
    constexpr uint8_t firstLinked = 50, own[] = {90, 91, 93, 100};
    // The system's own tools with numbers from 50 up are listed one by one; they and all below 50
    // answer nullopt, and Int16ToVALUE then makes a keyword.
    if (tool < firstLinked || std::ranges::count(own, tool))
        return std::nullopt;
    // The book counts its linked classes from 0, so tool 52 asks for class 2. A failed lookup or a
    // null name gives an empty text, not nullopt.
    const Result<ARG> name =
        getProperty(environment.instance, environment.currentBook, Property::NameOfClass, tool - firstLinked);
    VALUE text;
    newString(&environment, &text, name && *name ? pointerIn<const char>(*name) : "");
    return text;
}

// Copies byte by byte because a stack slot is aligned for 4 bytes only, while T may be a double or
// a Number. T decides how many slots are overwritten.
template<class T> void put(uint32_t* to, T value) { std::memcpy(to, &value, sizeof value); }

}

// Answers the bytes that the native form has and the bytes that it takes on the machine's stack.
// They differ for 16-bit types, which still fill a whole slot of 4 bytes. toNative moves the stack
// pointer by the second number, so the two must agree with what it stores.
NativeSize nativeSize(uint8_t type)
{
    switch (type) {
    case KindConst:
    case KindKeyword:
    case TypeCode::Int:
    case TypeCode::Word:
    case TypeCode::NaturalInt:
    case TypeCode::Drawable:
    case TypeCode::DrawableByTwoPoints:
    case TypeCode::DrawableByThreePoints:
    case TypeCode::DrawableByManyPoints:
    case TypeCode::CursorOrResource:
    case TypeCode::PositiveWord:
    case TypeCode::LineEndSize:
        return {2, 4};
    case KindDouble:
    case KindRect:
    case TypeCode::SwappedDouble:
        return {8, 8};
    case TypeCode::Real:
        return {16, 16};
    default:
        if (type >= TypeCode::Logical && type <= TypeCode::TileStyle)
            return {2, 4};
        return type >= 104 && type < TypeCode::Logical ? NativeSize{0, 0} : NativeSize{4, 4};
    }
}

uint32_t* convertValue(uint32_t* sp, Instruction i)
{
    // Before every use of an automation object.
    if (kindOf({*sp}) == KindExtended && (i.value == TypeCode::Object || i.value == TypeCode::FileObject))
        return sp;
    // An argument that was left out becomes the value that a native 0 of its type has. Only the
    // low byte names the type; the flag lies outside it. Real is 16 bytes wide and has no one-slot
    // form, so it goes through Long. A type that excludes 0 still records its error, and the
    // answer is null.
    if (const auto type = uint8_t(i.value); i.value & mayBeLeftOut && *sp == emptyValue.word) {
        *sp = 0;
        return fromNative(sp,
                          {nativeSize(type).width == 2 ? pcode::OP_FROM_NATIVE16 : pcode::OP_FROM_NATIVE32, 0,
                           type == TypeCode::Real ? +TypeCode::Long : type});
    }
    VALUE converted;
    // The flag is taken off but the other high bits stay, since convertToType gets more than the
    // type byte. The slot is overwritten only on success.
    if (!convertToType(uint16_t(i.value & ~mayBeLeftOut), &converted, {*sp}))
        return nullptr;
    *sp = converted.word;
    return sp;
}

// Replaces the value in the top slot by its native form and answers the new top of the stack, or
// null when the value can't be converted. The shortcuts for 16-bit values, numbers as texts and
// counted items come first; the rest goes through VALUEasC.
uint32_t* toNative(uint32_t* sp, int32_t wanted)
{
    const auto type = uint8_t(wanted);
    const VALUE value{*sp};
    const NativeSize size = nativeSize(type);
    // Such a value already carries its number in the low 16 bits. The second test recognises the
    // words that Int16ToVALUE builds in its default case, with 0x7C00 and the type in the upper
    // half.
    if (size.width == 2 && (kindOf(value) == type || value.word >> 16 == 0x7C00u + type)) {
        *sp = uint16_t(value.word);
        return sp;
    }
    // Only the address of the new text stays on the stack. That is enough to keep it, because the
    // collection also takes stack words for addresses.
    if (VALUE text; type == KindString && isNumber(value)) {
        if (!VALUEtoSTRING(&environment, &text, value))
            return nullptr;
        *sp = AddrOf(VALUEstringPOINTER(&environment, text));
        return sp;
    }
    // Native code gets a text with as many items as the stack has, not the items themselves: three
    // items give "x,,", one gives "x" and none gives an empty text.
    if (wanted & countsItems && kindOf(value) == KindStack) {
        const auto count = size_t(std::max(countItems(value), 0));
        std::string items(count, ',');
        if (count)
            items[0] = 'x';
        VALUE text;
        if (!newString(&environment, &text, items))
            return nullptr;
        *sp = AddrOf(VALUEstringPOINTER(&environment, text));
        return sp;
    }
    CDatum datum;
    if (!VALUEasC(&environment, type, &datum, value))
        return nullptr;
    // The stack grows downwards and the value had one slot. A result of 4 bytes stays there, one
    // of 8 starts one slot lower and one of 16 three lower, so the slots above keep their
    // contents.
    sp += 1 - size.stack / 4;
    switch (type) {
    case KindString:
        *sp = datum.text ? AddrOf(datum.text) : 0;
        break;
    case KindPoint:
    // Both coordinates share one slot, x in the low half and y in the high one. Clamping keeps a
    // large coordinate from wrapping to the other sign: 40000 becomes 32767, not -25536.
    case KindCPoint:
        *sp = MAKELONG(uintptr_t(std::clamp(datum.point.x, -32768, 32767)),
                       uintptr_t(std::clamp(datum.point.y, -32768, 32767)));
        break;
    case KindRect:
        put(sp, clamped(datum.rect));
        break;
    case KindDouble:
    case TypeCode::SwappedDouble:
        put(sp, datum.real);
        break;
    case TypeCode::Float:
        put(sp, datum.single);
        break;
    case TypeCode::Real:
        put(sp, datum.either.isLong ? Number::of(datum.either.integer) : Number::of(datum.either.real));
        break;
    // A 16-bit result leaves the upper half of the slot zero, so -1 is stored as 0xFFFF.
    default:
        *sp = size.width == 2 ? uint16_t(datum.number) : uint32_t(datum.number);
    }
    return sp;
}

// The type decides how the 16 bits are read: 0xFFFF is -1 for an Int and 65535 for a Word. Numbers
// outside the type's range record an error but are still returned.
VALUE Int16ToVALUE(uint16_t type, uint16_t n)
{
    const int16_t number = int16_t(n);
    switch (type) {
    case KindInteger:
    case TypeCode::Real:
    case TypeCode::Int:
        return integer(number);
    case TypeCode::Word:
        return integer(n);
    case TypeCode::NaturalInt:
        return inRange(number >= 0, ScriptError::NotANaturalInt, integer(number), integer(number));
    case TypeCode::PositiveLong:
        return inRange(number >= 1, ScriptError::NotAPositiveLong, integer(number), integer(number));
    case TypeCode::PositiveWord:
        return inRange(n != 0, ScriptError::NotAPositiveWord, integer(n), integer(n));
    case KindDouble:
    case TypeCode::Float: {
        VALUE value;
        VALUEnewDOUBLE(&environment, &value, number);
        return value;
    }
    case KindLong:
    case TypeCode::Long:
    case TypeCode::Dword:
        return fromLong(number);
    case TypeCode::Tool:
        return nameOfLinkedTool(uint8_t(n)).value_or(makeKeyword(TypeCode::Tool, n));
    default:
        // The type goes into the upper half and the number into the lower, the form that toNative
        // takes apart again without a conversion.
        return type < TypeCode::Logical ? emptyValue : VALUE{(0x7C00u | type) << 16 | n};
    }
}

VALUE Int32ToVALUE(uint32_t n, uint16_t type)
{
    const int32_t number = int32_t(n);
    VALUE value;
    switch (type) {
    case KindInteger:
        return integer(number);
    case KindColor:
    case KindRgbColor:
        VALUEnewCOLOR(&environment, &value, n, type == KindRgbColor);
        return value;
    case KindString: {
        // Compiled code hands over an address here. For 0, or where TextAt finds no text, the
        // result is emptyValue and no error is recorded.
        const auto text = n ? TextAt(n, slotBytes) : std::nullopt;
        if (!text)
            return emptyValue;
        newString(&environment, &value, *text);
        return value;
    }
    case KindDouble:
        VALUEnewDOUBLE(&environment, &value, n);
        return value;
    case KindLong:
    case TypeCode::Real:
    case TypeCode::Long:
        return fromLong(number);
    case KindPoint:
        // The halves are x low and y high; Pointer below has them the other way round. 0x00020001
        // is the point 1,2 here and 2,1 there.
        VALUEnewPOINT(&environment, &value, int16_t(n), int16_t(n >> 16));
        return value;
    case TypeCode::Pointer:
        VALUEnewPOINT(&environment, &value, int16_t(n >> 16), int16_t(n));
        return value;
    default:
        break;
    }
    // Made before any range check so that an error can quote it. The bits are read without a sign:
    // 0xFFFFFFFF becomes 4294967295, as a double because it is above 32767.
    const VALUE plain = n <= 32767 ? integer(number) : fromDouble(n);
    switch (type) {
    case TypeCode::Int:
        // Tested on the signed reading: 0xFFFFFFFB is -5 and passes, while 40000 raises NotAnInt
        // and is quoted from plain.
        return inRange(fits(number, 2, Signed), ScriptError::NotAnInt, integer(number), plain);
    case TypeCode::Word:
        if (n > 65535)
            raiseError(SeverityValue, ScriptError::NotAWord, integer(number));
        return integer(number);
    case TypeCode::NaturalInt:
        return inRange(n <= 32767, ScriptError::NotANaturalInt, integer(number), plain);
    case TypeCode::PositiveLong:
        return number >= 1 ? fromLong(number) : inRange(false, ScriptError::NotAPositiveLong, plain, plain);
    case TypeCode::PositiveWord:
        return inRange(n >= 1 && n <= 65535, ScriptError::NotAPositiveWord, integer(number), plain);
    default:
        return plain;
    }
}

uint32_t* fromNative(uint32_t* sp, Instruction i)
{
    // One slot goes in and one comes out, so sp doesn't move.
    const auto type = uint8_t(i.value);
    if (i.op == pcode::OP_FROM_NATIVE32)
        *sp = Int32ToVALUE(*sp, type).word;
    else if (i.op == pcode::OP_FROM_NATIVE16)
        *sp = Int16ToVALUE(type, uint16_t(*sp)).word;
    else
        *sp = Int16ToVALUE(type, type == TypeCode::Word ? uint8_t(*sp) : uint16_t(int8_t(*sp))).word;
    // Any recorded error makes the answer null, including one that was waiting before the call.
    return environment.severity ? nullptr : sp;
}

// Shrinks a native number to a single value slot: a Number of four slots, a double of two or a
// float of one. sp moves up to the last slot that the number had, and the value goes there. On
// failure the answer is null and the slots are unchanged.
uint32_t* fromNumber(uint32_t* sp, Instruction i)
{
    VALUE value;
    int made;
    if (i.op == pcode::OP_FROM_NUMBER) {
        Number number;
        std::memcpy(static_cast<void*>(&number), sp, sizeof number);
        made = number.isWhole ? VALUEnewFromLong(&environment, &value, number.integer())
                              : VALUEnewFromDouble(&environment, &value, number.real());
        sp += 3;
    } else if (i.op == pcode::OP_FROM_NATIVE64) {
        made = VALUEnewFromDouble(&environment, &value, loadNumber<double>(sp));
        sp += 1;
    } else {
        made = VALUEnewFromDouble(&environment, &value, loadNumber<float>(sp));
    }
    if (!made)
        return nullptr;
    *sp = value.word;
    return sp;
}

uint32_t* fetchNativeResult(uint32_t* sp, Instruction i)
{
    // The word is popped first and kept, because the Number case below writes over its slot. The
    // floating results go into the slots that follow it, which must already be there for them.
    const uint32_t word = *sp++;
    if (i.value == KindDouble) {
        put(sp, floatingResult);
    } else if (i.value == TypeCode::Float) {
        put(sp, float(floatingResult));
    } else {
        // Makes room for 16 bytes, the popped slot being the highest of the four. The word is used
        // as the address of a Number, and where no readable one lies there, a default Number is
        // stored instead.
        sp -= 4;
        if (InRegion(word, sizeof(Number)))
            std::memcpy(sp, PtrOf(word), sizeof(Number));
        else
            put(sp, Number());
    }
    return sp;
}

// The instruction names the sizes (from * 4 + to; 0 to 3 stand for 2, 4, 8 and 16
// bytes) and in its check what the result may hold, with bit 7 for a source
// that has a sign.
uint32_t* convertNative(uint32_t* sp, Instruction i)
{
    // For example 6 stands for 4 bytes to 8: 6 >> 2 is 1 and 6 & 3 is 2.
    const unsigned from = uint16_t(i.a) >> 2, to = i.a & 3;
    const auto check = Check(i.value & 3);
    const bool hasSign = i.value & 0x80;
    // Equal sizes make sense only for whole numbers, where the call still checks the range or
    // changes the sign; 5 does so from 4 bytes to 4.
    if (from >= 2 && from == to) {
        raiseError(SeverityNumber, ScriptError::Internal);
        return nullptr;
    }

    int64_t whole = 0;
    double real = 0;
    bool isWhole = true;
    if (from == 0) {
        // The source is popped completely into locals before the result is pushed, so the two may
        // share slots. In 64 bits both readings fit: 0xFFFF is -1 with a sign and 65535 without.
        whole = hasSign ? int64_t{int16_t(*sp)} : int64_t{uint16_t(*sp)};
        sp += 1;
    } else if (from == 1) {
        whole = hasSign ? int64_t{int32_t(*sp)} : int64_t{*sp};
        sp += 1;
    } else if (from == 2) {
        real = loadNumber<double>(sp);
        isWhole = false;
        sp += 2;
    } else {
        Number number;
        std::memcpy(static_cast<void*>(&number), sp, sizeof number);
        isWhole = number.isWhole;
        whole = number.integer();
        real = number.real();
        sp += 4;
    }

    if (to >= 2) {
        // A whole number above 2147483647 keeps its value as one with a fraction.
        if (to == 2) {
            sp -= 2;
            put(sp, isWhole ? double(whole) : real);
        } else {
            sp -= 4;
            put(sp,
                !isWhole                 ? Number::of(real)
                    : whole <= INT32_MAX ? Number::of(int32_t(whole))
                                         : Number::of(double(whole)));
        }
        return sp;
    }
    if (!isWhole) {
        int32_t rounded;
        // A negative number is rounded with its sign even for an unsigned target, so that
        // checkRange sees and quotes it: -3.2 becomes -3 and is refused. Without a sign, the 32
        // bits are read back as unsigned, which keeps 3000000000 intact.
        const bool wantsSign = check == Signed || real < 0;
        if (!VALUEround(&environment, &rounded, real, wantsSign))
            return nullptr;
        whole = wantsSign ? int64_t{rounded} : int64_t{uint32_t(rounded)};
    }
    if (!checkRange(whole, to == 0 ? 2 : 4, check))
        return nullptr;
    *--sp = uint32_t(whole);
    return sp;
}

}

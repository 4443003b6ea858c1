// Conversions between static types, and constants in the form that their place
// asks for. Native forms are what the machine calculates with; a script value is
// one word that tells its own kind.

#include "compiler/inner/conversions.h"

#include "base/value/array.h"
#include "base/value/convert.h"
#include "base/value/simple.h"
#include "util/names.h"

#include <cmath>

namespace compiler {

// --- What lies on the stack

void EmitContext::convert(int from, int to)
{
    // A negative type is the native form, the positive one of the same number the script value.
    if (from == to)
        return;
    if (from < 0) {
        const ValueTypeDescriptor& type = valueType(from);
        // Between two native numbers a single instruction does, without a script value in between.
        if (to < 0 && type.numeric() && valueType(to).numeric()) {
            const auto sizeCode = [](int bytes) { return bytes == 2 ? 0 : bytes == 4 ? 1 : bytes == 8 ? 2 : 3; };
            // Source size times four plus target size: from 4 to 16 bytes gives 4 * 1 + 3 = 7. The
            // second byte of the operand holds the check, with 0x80 for a signed source and the
            // target's range in the two lowest bits.
            const int sizes = 4 * sizeCode(type.bytes) + sizeCode(valueType(to).bytes);
            const int check = (type.range == Range::Signed ? 0x80 : 0) + (int(valueType(to).range) & 3);
            emit(OP_CONVERT_NATIVE, uint64_t(sizes | check << 8));
            return;
        }
        const auto code = uint16_t(type.code);
        switch (type.bytes) {
        case 2:
            emit(OP_FROM_NATIVE16, code);
            break;
        case 4:
            emit(OP_FROM_NATIVE32, code);
            break;
        case 8:
            emit(OP_FROM_NATIVE64);
            break;
        default:
            emit(OP_FROM_NUMBER);
        }
        // The stack now holds a script value of that type. If this is what was asked for, nothing
        // more is needed; a 2-byte native integer that should be a string still gets its
        // OP_CONVERT below.
        from = -from;
    }
    if (from != to)
        convertValue(to);
}

void EmitContext::convertValue(int to)
{
    // Every script value will do for Value, and Void asks for nothing, so neither costs an
    // instruction.
    if (to != type::Void && to != type::Value)
        emit(to < 0 ? OP_TO_NATIVE : OP_CONVERT, uint16_t(valueType(to).code));
}

void EmitContext::convertExternalResult(int from, int to)
{
    // Such a result takes one more instruction first; from stays the same for the conversion that
    // follows.
    if (from == -type::Double || from == -type::Number)
        emit(OP_NATIVE_TO_NUMBER, uint16_t(valueType(from).code));
    convert(from, to);
}

void pushFirstValue(EmitContext& emitter, int type)
{
    const ValueTypeDescriptor& described = valueType(type);
    // These types begin at zero even as script values, while the others begin empty.
    const bool isNative = described.numeric() || described.family == TypeClass::Enumeration || type == type::Point;
    if (type >= 0 && !isNative) {
        emitter.emit(OP_PUSH_DWORD, emptyValue.word);
        // The empty word isn't yet a stack value, so it is converted as an empty string would be.
        if (type == type::Stack)
            emitter.convert(type::String, type::Stack);
        return;
    }
    switch (described.bytes) {
    case 2:
        emitter.emit(OP_PUSH_BYTE, 0);
        break;
    case 8:
        emitter.emit(OP_PUSH_QWORD, 0);
        break;
    case 16:
        emitter.emit(OP_PUSH_NUMBER_BYTE, 0);
        break;
    default:
        emitter.emit(OP_PUSH_DWORD, 0);
    }
    // Does nothing if the native form was asked for; otherwise it turns the native zero into a
    // script value.
    emitter.convert(-std::abs(type), type);
}

int commonType(int a, int b)
{
    const ValueTypeDescriptor& type = valueType(a);
    const ValueTypeDescriptor& other = valueType(b);
    const int id = std::abs(a);
    const bool same = id == std::abs(b);
    // The family of the first type decides, and numbers meet in a native form. An integer of 2
    // bytes with one of 4 gives the 4-byte type in either order; with equal widths the first type
    // wins.
    switch (type.family) {
    case TypeClass::Plain:
        return type::Value;
    case TypeClass::Number:
        return other.numeric() ? -type::Number : type::Value;
    case TypeClass::Floating:
        return std::abs(b) == type::Double ? -type::Double : other.numeric() ? -type::Number : type::Value;
    case TypeClass::Integer:
        return !other.numeric() ? type::Value : other.bytes > type.bytes ? -std::abs(b) : -id;
    case TypeClass::String:
        return b == type::Value ? type::Value : type::String;
    case TypeClass::Enumeration:
        return same ? -id : type::Value;
    case TypeClass::Object:
        return same ? id : type::Value;
    }
    return type::Value;
}

// --- Constants

namespace {

// One constant on its way to the stack.
class ConstantEmitter {
public:
    ConstantEmitter(EmitContext& emitter, Literal& literal, int target)
        : emitter_(emitter),
          compilation_(emitter.unit.compilation),
          literal_(literal),
          target_(target),
          type_(valueType(target)),
          native_(target < 0)
    {
    }

    void emit()
    {
        // The family of the target chooses the form, not the kind of the literal. A target of Void
        // emits nothing at all.
        switch (type_.family) {
        case TypeClass::Plain:
            return target_ == type::Void ? void() : any();
        case TypeClass::Number:
            return number();
        case TypeClass::Floating:
            return real(asReal());
        case TypeClass::Integer:
            return integer();
        case TypeClass::String:
            return text();
        case TypeClass::Enumeration:
            return enumeration();
        case TypeClass::Object:
            return std::abs(target_) == type::Point ? point() : object();
        }
    }

private:
    // The message is the one that the value functions make for it.
    [[noreturn]] void fail(int code)
    {
        // The conversion is repeated only to make it fail and leave its message in the packet. The
        // reset comes first, so that the text of an earlier error can't be taken for this one.
        ENVPACKET* const packet = compilation_.values();
        VALUE unused;
        CDBresetPLErr(packet);
        VALUEas(packet, uint16_t(code), &unused, makeValue(compilation_, literal_));
        throw CompileError{Mistake::ValueNotUsable, literal_.source, std::string(textOf(packet, packet->text))};
    }
    [[noreturn]] void outOfRange() { throw CompileError{Mistake::NumberOutOfRange, literal_.source}; }

    double asReal()
    {
        double real;
        if (!asDouble(compilation_, literal_, &real))
            fail(type_.code);
        return real;
    }

    // null stays what it is.
    VALUE converted(int code)
    {
        const VALUE value = makeValue(compilation_, literal_);
        VALUE result = value;
        // Since null passes here without an error, callers that can't use it have to test for it,
        // as point does.
        if (value != emptyValue && !VALUEas(compilation_.values(), uint16_t(code), &result, value))
            fail(code);
        return result;
    }

    void any()
    {
        NumberRecord record;
        if (literal_.kind == Literal::Kind::Point) {
            emitter_.emit(OP_PUSH_DWORD, uint32_t(literal_.number));
            emitter_.convert(-type::Point, target_);
        } else if (literal_.kind != Literal::Kind::Text && literal_.kind != Literal::Kind::Word
                   && asNumberRecord(compilation_, literal_, &record)) {
            record.isInteger ? longInteger(record.integer) : real(record.real);
        } else if (literal_.kind == Literal::Kind::Text || literal_.kind == Literal::Kind::Word) {
            pooled(literal_.text);
        } else if (const VALUE value = makeValue(compilation_, literal_); isHeapValue(value)) {
            pooled(textOf(compilation_.values(), value));
        } else {
            emitter_.emit(OP_PUSH_DWORD, value.word);
        }
    }

    void number()
    {
        NumberRecord record;
        if (!asNumberRecord(compilation_, literal_, &record))
            fail(type_.code);
        // As a script value a number takes the same paths as in any. The native form keeps
        // integers and reals apart by the overload of pushNumber.
        if (!native_)
            record.isInteger ? longInteger(record.integer) : real(record.real);
        else
            record.isInteger ? emitter_.pushNumber(uint32_t(record.integer)) : emitter_.pushNumber(record.real);
    }

    void real(double number)
    {
        const auto bits = std::bit_cast<uint64_t>(number);
        // In a handler the bits are part of the instruction. Elsewhere they are stored as a
        // literal of 8 bytes, and the code pushes its address and makes the value from there.
        if (native_ || emitter_.inHandler) {
            emitter_.emit(OP_PUSH_QWORD, bits);
            if (!native_)
                emitter_.convert(-type::Double, target_);
        } else {
            emitter_.emit(OP_PUSH_CODE_ADDRESS, emitter_.literal({reinterpret_cast<const char*>(&bits), 8}, false));
            emitter_.emit(OP_LITERAL_DOUBLE);
        }
    }

    // As script value by way of an unsigned number, which is the shorter one for
    // the machine; that must not happen to a negative one.
    void longInteger(int32_t number)
    {
        emitter_.emit(OP_PUSH_DWORD, uint32_t(number));
        // For example, -5 taken as unsigned would become 4294967291.
        if (!native_)
            emitter_.convert(number < 0 ? -type::Long : -type::Dword, target_);
    }

    void integer()
    {
        const int id = std::abs(target_);
        int32_t number = 0;
        if (id == type::Color || id == type::RgbColor) {
            const VALUE color = converted(type_.code);
            // The mask keeps the low 26 bits; null goes through whole, or it would no longer be
            // recognized.
            emitter_.emit(OP_PUSH_DWORD, color == emptyValue ? color.word : color.word & 0x3FFFFFF);
            emitter_.convert(-id, target_);
            return;
        }
        if (literal_.isNull()) {
            // An argument that was left out.
            emitter_.emit(OP_PUSH_DWORD, native_ ? 0 : emptyValue.word);
            return;
        }
        if (!asInteger(compilation_, literal_, &number)) {
            // Reached by what doesn't fit a signed 32-bit number. 3000000000 is accepted for Dword
            // and refused for every other type. The condition is written as a negation so that a
            // NaN is refused too.
            const double large = std::floor(asReal() + 0.5);
            if (id != type::Dword || !(large >= 0 && large <= 0xFFFFFFFF))
                fail(type_.code);
            emitter_.emit(OP_PUSH_DWORD, uint32_t(large));
            emitter_.convert(-type::Dword, target_);
            return;
        }
        if (type_.bytes == 4) {
            if (type_.range == Range::Positive && number < 1)
                outOfRange();
            longInteger(number);
            return;
        }
        // Signed takes -32768 to 32767, NonNegative 0 to 32767, Positive 1 to 65535 and the rest 0
        // to 65535. So 40000 is refused for the first two only.
        const int least = type_.range == Range::Signed ? -32768 : type_.range == Range::Positive ? 1 : 0;
        const int most = type_.range == Range::Signed || type_.range == Range::NonNegative ? 32767 : 65535;
        if (number < least || number > most)
            outOfRange();
        if (native_)
            emitter_.pushSmallInteger(uint16_t(number));
        else
            emitter_.emit(OP_PUSH_DWORD, ::makeValue(KindInteger, uint32_t(number)).word);
    }

    // A number is converted when the script runs, as any other number would be.
    void text()
    {
        if (literal_.isNumber()) {
            // A second emitter with the target Value pushes the number unchanged, and the
            // conversion to text follows as an instruction.
            ConstantEmitter(emitter_, literal_, type::Value).emit();
            emitter_.convert(type::Value, target_);
        } else {
            pooledText();
        }
    }

    void pooledText()
    {
        // Null has to be caught first, as it would otherwise be stored as a text. The kinds in the
        // next branch are turned into text now, by way of a value; the rest already carry their
        // text.
        if (literal_.isNull()) {
            emitter_.emit(OP_PUSH_DWORD, native_ ? 0 : emptyValue.word);
        } else if (literal_.kind == Literal::Kind::Keyword || literal_.kind == Literal::Kind::Integer
                   || literal_.kind == Literal::Kind::Point || literal_.kind == Literal::Kind::Named) {
            VALUE text;
            if (!VALUEtoSTRING(compilation_.values(), &text, makeValue(compilation_, literal_)))
                fail(KindString);
            pooled(textOf(compilation_.values(), text));
        } else {
            pooled(literal_.text);
        }
    }

    void pooled(std::string_view text)
    {
        // A native empty string is 0 and not an address, the same form that pushFirstValue gives
        // it.
        if (native_ && text.empty()) {
            emitter_.emit(OP_PUSH_DWORD, 0);
        } else if (native_ || emitter_.inHandler) {
            // A handler gets an address in the pool, which is the native form and needs a
            // conversion to become a value. Outside of handlers the text is reached by a code
            // address, and OP_LITERAL_STRING makes the value.
            emitter_.emit(OP_PUSH_POOL_ADDRESS, emitter_.literal(text, true));
            if (!native_)
                emitter_.convert(-type::String, type::String);
        } else {
            emitter_.emit(OP_PUSH_CODE_ADDRESS, emitter_.literal(text, true));
            emitter_.emit(OP_LITERAL_STRING);
        }
    }

    void enumeration()
    {
        // What a script gives is refused when it runs, like the null of a variable. An argument that was left out
        // isn't.
        if (literal_.isNull() && literal_.source.length != 0) {
            emitter_.emit(OP_PUSH_DWORD, emptyValue.word);
            emitter_.convert(type::Value, target_);
            return;
        }
        // The upper 16 bits of a keyword's number are the code of its enumeration. If they match,
        // the keyword is used as it is; anything else must convert, or compiling ends with the
        // message of fail.
        const VALUE value = literal_.kind == Literal::Kind::Keyword && literal_.number >> 16 == type_.code
            ? makeValue(compilation_, literal_)
            : converted(type_.code);
        // The native form is the lower 16 bits alone, without the code of the enumeration.
        if (native_)
            emitter_.pushSmallInteger(uint16_t(value.word));
        else
            emitter_.emit(OP_PUSH_DWORD, value.word);
    }

    void point()
    {
        // A point literal is already packed. Other literals are converted and packed here, and
        // null is refused because it has no coordinates.
        int32_t packed = literal_.number;
        if (literal_.kind != Literal::Kind::Point) {
            CDatum datum;
            const VALUE value = converted(KindPoint);
            if (value == emptyValue || !VALUEvalue(compilation_.values(), &datum, value))
                fail(KindPoint);
            packed = packPoint(int(datum.point.x), int(datum.point.y));
        }
        emitter_.emit(OP_PUSH_DWORD, uint32_t(packed));
        emitter_.convert(-type::Point, target_);
    }

    void object()
    {
        // The text is pushed as a script string, whichever form the target has, and the object is
        // made from it at run time. Going directly to pooledText also turns an integer into text
        // now, which text would leave to the script.
        ConstantEmitter(emitter_, literal_, type::String).pooledText();
        // An object that a script may leave out, and has, is none: that is nothing to convert.
        if (!literal_.isNull() || literal_.source.length != 0)
            emitter_.convertValue(target_);
    }

    EmitContext& emitter_;
    Compilation& compilation_;
    Literal& literal_;
    // Negative if the native form is wanted, as in convert; native_ holds the answer.
    const int target_;
    const ValueTypeDescriptor& type_;
    const bool native_;
};

}

// Throws CompileError if the literal can't take the type or is out of its range.
void emitConstant(EmitContext& emitter, Literal& literal, int type) { ConstantEmitter(emitter, literal, type).emit(); }

// --- Values for the debugger

VALUE nativeCellText(ENVPACKET* packet, int type, const std::byte* cell)
{
    // Either form of the type may be given, but the cell is read as native.
    const int id = std::abs(type);
    const ValueTypeDescriptor& descriptor = valueType(id);
    // Four bytes are read whatever the type, so that many must be readable at cell.
    const auto word = loadNumber<uint32_t>(cell);
    VALUE value = emptyValue, text = emptyValue;
    bool made = false;
    switch (descriptor.family) {
    // The first word tells the kind: 0 means that a double lies 8 bytes in, anything else a 32-bit
    // integer at the same place.
    case TypeClass::Number:
        made = word == 0 ? VALUEnewFromDouble(packet, &value, loadNumber<double>(cell + 8))
                         : VALUEnewFromLong(packet, &value, loadNumber<int32_t>(cell + 8));
        break;
    case TypeClass::Floating:
        made = VALUEnewFromDouble(packet, &value, loadNumber<double>(cell));
        break;
    case TypeClass::Integer:
        // Dword goes through a double because values such as 3000000000 don't fit a signed long.
        // 2-byte types other than Int and PlusInt use the lower half unsigned, so 0xFFFF shows as
        // 65535.
        made = id == type::Color || id == type::RgbColor ? VALUEnewCOLOR(packet, &value, word, id == type::RgbColor)
            : id == type::Dword                          ? VALUEnewFromDouble(packet, &value, word)
            : descriptor.bytes == 2 && id != type::Int && id != type::PlusInt
            ? VALUEnewFromLong(packet, &value, uint16_t(word))
            : VALUEnewFromLong(packet, &value, int32_t(word));
        break;
    case TypeClass::Enumeration:
        // Puts the type's code back above the 16 bits that the native form keeps.
        value = ::makeValue(KindKeyword, uint32_t(descriptor.code) << 16 | uint16_t(word));
        made = true;
        break;
    // The lower half is x and the upper half y, both signed: 0x00050003 gives the point 3, 5.
    case TypeClass::Object:
        // Only points have a native form that a variable holds.
        made = VALUEnewPOINT(packet, &value, int16_t(word), int16_t(word >> 16));
        break;
    case TypeClass::Plain:
    case TypeClass::String:
        break;
    }
    // Plain and string types never set made, so they give the empty value, as a failed conversion
    // does.
    return made && VALUEtoSTRING(packet, &text, value) ? text : emptyValue;
}

VALUE shownText(ENVPACKET* packet, VALUE value)
{
    VALUE text = emptyValue;
    ArrayInfo array;
    // Only arrays are described instead of converted; their elements aren't shown.
    if (kindOf(value) != KindArray)
        return VALUEtoSTRING(packet, &text, value) ? text : emptyValue;
    if (!ValueArrayInfo(packet, value, &array))
        return emptyValue;
    std::string shown = array.dynamic ? "Dynamic " : "Fixed ";
    char type[64];
    // The type is left out if the array has none or its name isn't found.
    if (array.type && SymLookupName(SYM_TYPES, array.type, type, sizeof type))
        shown += std::string(type) + ' ';
    shown += "Array[";
    // Sizes 3 and 4 give "Fixed Array[3][4]" for an array without a type name; the last bracket is
    // added below.
    for (size_t n = 0; n < array.sizes.size(); n++)
        shown += (n ? "][" : "") + std::to_string(array.sizes[n]);
    return newString(packet, &text, shown + ']') ? text : emptyValue;
}

}

// Numbers, points, rectangles, colours, icons and property enumerations.

#include "base/value/simple.h"

#include "base/value/heap.h"
#include "base/value/inner/colors.h"
#include "base/value/kinds.h"
#include "base/value/numbers.h"
#include "base/value/stack.h"
#include "common/records.h"
#include "generated/scripterror.h"
#include "platform/memory.h"

#include <cstring>

namespace base {
namespace {

// One that lies in the heap or on the machine's stack.
template<class T> T load(const ENVPACKET* packet, VALUE value)
{
    T data;
    // A KindCPoint lies on the machine's stack, where constantOf finds it; what else comes here
    // lies in the heap. The bytes are copied out, so the place needn't be aligned for T, and the
    // result stays good whatever the heap does next.
    std::memcpy(&data, kindOf(value) == KindCPoint ? constantOf(packet, value) : inHeap(packet, value), sizeof data);
    return data;
}

// The comma drops what CDBsetPLErr returns, so a caller can report the text and fail in a single
// return statement.
int refuse(ENVPACKET* packet, ScriptError error, VALUE text)
{
    return CDBsetPLErr(packet, SeverityValue, error, text), 0;
}

// For kinds whose object is exactly a T. The copy keeps its kind, except that a KindCPoint becomes
// a KindPoint: the variable it names on the machine's stack may be gone while the copy is still in
// use.
template<class T> int copyObject(ENVPACKET* packet, uint16_t frame, VALUE* out, VALUE value)
{
    const T data = load<T>(packet, value);
    return newObject(packet, out, frame, kindOf(value) == KindCPoint ? KindPoint : kindOf(value), &data, sizeof data);
}

// Numbers

int numberToString(ENVPACKET* packet, VALUE* out, VALUE value)
{
    // All five kinds of number are turned to text here, so how they look is settled in numberText
    // alone.
    NumberText buffer;
    return newString(packet, out, numberText(packet, value, buffer));
}

int integerData(ENVPACKET*, CDatum* out, VALUE value)
{
    out->number = integerOf(value);
    return 1;
}

int longData(ENVPACKET* packet, CDatum* out, VALUE value)
{
    out->number = load<int32_t>(packet, value);
    return 1;
}

int doubleData(ENVPACKET* packet, CDatum* out, VALUE value)
{
    // The double may lie in the heap, among the constants of code or on the machine's stack.
    // realOf covers all three, load doesn't.
    out->real = realOf(packet, value);
    return 1;
}

// Both bounds belong to the range. The text 33554432 is refused by integerToC with NotAnInt, but
// longToC takes it. The datum is written only after the check, so a refused text leaves it as it
// was.
template<ScriptError error, int32_t least, int32_t most>
int wholeToC(ENVPACKET* packet, CDatum* out, VALUE text, uint16_t)
{
    const auto number = wholeNumberIn(packet, textOf(packet, text));
    // A text that is no whole number gives nothing to compare, so that test has to come first.
    if (!number || *number < least || *number > most)
        return refuse(packet, error, text);
    out->number = *number;
    return 1;
}

// What fits beside the kind in the word of a value.
constexpr int32_t leastInteger = -33554432, largestInteger = 33554431;

constexpr auto integerToC = wholeToC<ScriptError::NotAnInt, leastInteger, largestInteger>;
constexpr auto longToC = wholeToC<ScriptError::NotALong, INT32_MIN, INT32_MAX>;

int integerFromString(ENVPACKET* packet, VALUE* out, VALUE text, uint16_t)
{
    CDatum datum;
    // ValuenewINTEGER checks no range. The bounds in integerToC are what make this cast and the
    // narrow room in the word enough.
    return integerToC(packet, &datum, text, 0) && ValuenewINTEGER(packet, out, int32_t(datum.number));
}

int longFromString(ENVPACKET* packet, VALUE* out, VALUE text, uint16_t)
{
    CDatum datum;
    if (!longToC(packet, &datum, text, 0))
        return 0;
    const auto number = int32_t(datum.number);
    return newObject(packet, out, packet->frame, KindLong, &number, sizeof number);
}

int doubleToC(ENVPACKET* packet, CDatum* out, VALUE text, uint16_t)
{
    return readNumber(packet, &out->real, textOf(packet, text), 0);
}

int doubleFromString(ENVPACKET* packet, VALUE* out, VALUE text, uint16_t)
{
    double number;
    // The number is read into a local first, so a text that is no number allocates nothing.
    return readNumber(packet, &number, textOf(packet, text), 0)
        && newObject(packet, out, packet->frame, KindDouble, &number, sizeof number);
}

// Constants in code and on the stack are never made from a text.
int noDouble(ENVPACKET* packet, VALUE*, VALUE text, uint16_t)
{
    // The comma makes the result 0 in every case. Only the empty value sets an error here; other
    // texts fail without one.
    return text == emptyValue && CDBsetPLErr(packet, SeverityText, ScriptError::NotANumber, ""), 0;
}

// Whichever of the three places holds the double, the copy is a KindDouble in the heap, in the
// frame asked for. So a constant of code or a C variable can be kept beyond its own life.
int copyDouble(ENVPACKET* packet, uint16_t frame, VALUE* out, VALUE value)
{
    const double number = realOf(packet, value);
    return newObject(packet, out, frame, KindDouble, &number, sizeof number);
}

// The size, store and load of a kind must agree on T: numberStreamSize<double> announces 8 bytes,
// storeDouble writes 8, and loadObject<double, KindDouble> wants at least 8.
template<class T> uint32_t numberStreamSize(ENVPACKET*, VALUE) { return sizeof(T); }

template<class T, KIND kind> VALUE loadObject(ENVPACKET* packet, std::span<const std::byte> body)
{
    VALUE value = noValue;
    // Bytes beyond the first sizeof(T) are ignored, and too few leave noValue: for a long, five
    // bytes are enough and three are not.
    if (body.size() >= sizeof(T))
        newObject(packet, &value, packet->frame, kind, body.data(), sizeof(T));
    return value;
}

int storeDouble(ENVPACKET* packet, VALUE value, std::span<std::byte> body)
{
    // Checked before anything is written, so a body that is too small stays untouched.
    if (body.size() < sizeof(double))
        return 0;
    storeNumber<double>(body.data(), realOf(packet, value));
    return 1;
}

int storeLong(ENVPACKET* packet, VALUE value, std::span<std::byte> body)
{
    if (body.size() < sizeof(int32_t))
        return 0;
    storeNumber<int32_t>(body.data(), load<int32_t>(packet, value));
    return 1;
}

// Points and rectangles

std::string join(std::span<const int32_t> numbers)
{
    // The text is empty only before the first number, so commas fall between numbers: 3 and 4 give
    // "3,4". No numbers at all give an empty text.
    std::string text;
    for (const int32_t number : numbers)
        text += (text.empty() ? "" : ",") + std::to_string(number);
    return text;
}

// The count must fit the object, 2 for a point and 4 for a rectangle, because load copies count *
// 4 bytes without asking how long the object is.
template<size_t count> int listToString(ENVPACKET* packet, VALUE* out, VALUE value)
{
    return newString(packet, out, join(load<std::array<int32_t, count>>(packet, value)));
}

int pointData(ENVPACKET* packet, CDatum* out, VALUE value)
{
    out->point = load<POINT>(packet, value);
    return 1;
}

int pointToC(ENVPACKET* packet, CDatum* out, VALUE text, uint16_t)
{
    int32_t xy[2];
    // The array's length tells numbersIn how many numbers are wanted.
    if (!numbersIn(packet, textOf(packet, text), xy))
        return refuse(packet, ScriptError::NotTwoNumbers, text);
    out->point = {xy[0], xy[1]};
    return 1;
}

int pointFromString(ENVPACKET* packet, VALUE* out, VALUE text, uint16_t)
{
    CDatum datum;
    // The two steps have different limits. "40000,5" passes pointToC, which takes 32 bits, and is
    // then refused by VALUEnewPOINT, which wants 16. C code that asks through pointToC alone does
    // get the 40000.
    return pointToC(packet, &datum, text, 0) && VALUEnewPOINT(packet, out, datum.point.x, datum.point.y);
}

int noPoint(ENVPACKET* packet, VALUE*, VALUE text, uint16_t)
{
    return refuse(packet, ScriptError::NotTwoNumbers, text);
}

int rectData(ENVPACKET* packet, CDatum* out, VALUE value)
{
    out->rect = load<RECT>(packet, value);
    return 1;
}

int rectToC(ENVPACKET* packet, CDatum* out, VALUE text, uint16_t)
{
    int32_t sides[4];
    if (!numbersIn(packet, textOf(packet, text), sides))
        return refuse(packet, ScriptError::NotARect, text);
    // The order is left, top, right, bottom. The sides are taken as they stand and not compared
    // with each other, here or in VALUEnewRECT.
    out->rect = {sides[0], sides[1], sides[2], sides[3]};
    return 1;
}

int rectFromString(ENVPACKET* packet, VALUE* out, VALUE text, uint16_t)
{
    CDatum datum;
    return rectToC(packet, &datum, text, 0)
        && VALUEnewRECT(packet, out, datum.rect.left, datum.rect.top, datum.rect.right, datum.rect.bottom);
}

// Colours

constexpr COLORREF colorOf(VALUE value) { return value.word & 0x3FFFFFF; }

// Both colour kinds keep the colour in the same 26 bits of the word. They differ only in `form`,
// the way it is written.
template<std::string (*form)(COLORREF)> int colorToString(ENVPACKET* packet, VALUE* out, VALUE value)
{
    return newString(packet, out, form(colorOf(value)));
}

// The two arguments belong together: readHls goes with 0 and readRgb with 1. The second picks the
// kind of the new value, and with it the form in which the colour is written later.
template<int (*read)(ENVPACKET*, COLORREF*, VALUE), int rgb>
int colorFromString(ENVPACKET* packet, VALUE* out, VALUE text, uint16_t)
{
    COLORREF color;
    return read(packet, &color, text) && VALUEnewCOLOR(packet, out, color, rgb);
}

template<int (*read)(ENVPACKET*, COLORREF*, VALUE)> int colorToC(ENVPACKET* packet, CDatum* out, VALUE text, uint16_t)
{
    COLORREF color;
    if (!read(packet, &color, text))
        return 0;
    out->number = color;
    return 1;
}

int colorData(ENVPACKET*, CDatum* out, VALUE value)
{
    out->number = colorOf(value);
    return 1;
}

using ColorTable = std::array<COLORREF, colorTableSize>;

int colorTableToString(ENVPACKET* packet, VALUE* out, VALUE value)
{
    // The loaded table is a temporary that lives to the end of this statement. Taking its data()
    // in a statement of its own would leave a dangling pointer.
    return newString(packet, out, colorTableText(load<ColorTable>(packet, value).data()));
}

int colorTableToC(ENVPACKET* packet, CDatum* out, VALUE text, uint16_t)
{
    return readColorTable(packet, out->colors, text);
}

int colorTableFromString(ENVPACKET* packet, VALUE* out, VALUE text, uint16_t)
{
    ColorTable colors;
    // The local table may go afterwards, since VALUEnewCOLORTABLE puts the colours into an object
    // of the heap.
    return readColorTable(packet, colors.data(), text)
        && VALUEnewCOLORTABLE(packet, out, colors.data(), colorTableSize);
}

int objectData(ENVPACKET* packet, CDatum* out, VALUE value)
{
    // This is the object itself and no copy, so it is good only as long as the value lives. For an
    // icon it points to the length, two bytes in front of the first byte of the icon.
    out->record = inHeap(packet, value);
    return 1;
}

// Icons: u16 length, the bytes, NUL

constexpr uint32_t iconFrame = 3;

// A view into the heap. Its size leaves out the closing NUL.
std::span<const std::byte> iconBytes(ENVPACKET* packet, VALUE icon)
{
    const std::byte* const data = inHeap(packet, icon);
    return {data + 2, loadNumber<uint16_t>(data)};
}

int makeIcon(ENVPACKET* packet, VALUE* out, uint16_t frame, std::span<const std::byte> bytes)
{
    // The cap comes before the addition, so that a huge length can't wrap in 32 bits: 0xFFFFFFFF +
    // 3 would ask for 2 bytes. The copy below writes all the bytes, and so relies on newObject
    // refusing a size above the limit.
    const size_t size = std::min<size_t>(bytes.size(), heapObjectLimit) + iconFrame;
    auto* const data = static_cast<std::byte*>(newObject(packet, out, frame, KindIcon, uint32_t(size)));
    if (!data)
        return 0;
    storeNumber<uint16_t>(data, uint16_t(bytes.size()));
    std::copy(bytes.begin(), bytes.end(), data + 2);
    // Five bytes take up eight: the length at 0 and 1, the bytes at 2 to 6, this NUL at 7.
    data[2 + bytes.size()] = {};
    return 1;
}

int iconToString(ENVPACKET* packet, VALUE* out, VALUE value)
{
    const auto bytes = iconBytes(packet, value);
    const auto* const text = reinterpret_cast<const char*>(bytes.data());
    // The text ends at the first NUL within the bytes: 'a', 'b', 0, 'c' give "ab". Without a NUL
    // it ends at the stored length.
    return newString(packet, out, {text, strnlen(text, bytes.size())});
}

int iconToC(ENVPACKET* packet, CDatum* out, VALUE text, uint16_t)
{
    const std::string_view bytes = textOf(packet, text);
    const HGLOBAL block = GlobalAlloc(GMEM_MOVEABLE, bytes.size());
    // GlobalLock gives null for a null handle, so the one test below also catches a failed
    // GlobalAlloc.
    void* const memory = GlobalLock(block);
    if (!memory)
        return CDBsetPLErr(packet, SeverityNumber, ScriptError::NoMemory), 0;
    std::copy(bytes.begin(), bytes.end(), static_cast<char*>(memory));
    GlobalUnlock(block);
    // The handle passes to whoever receives the datum; nothing here frees the block. It is
    // unlocked before it is handed over.
    out->number = block;
    return 1;
}

int copyIcon(ENVPACKET* packet, uint16_t frame, VALUE* out, VALUE value)
{
    return makeIcon(packet, out, frame, iconBytes(packet, value));
}

// Property enumerations: a stack of number and name under another kind

constexpr VALUE stackOf(VALUE propEnum) { return makeValue(KindStack, propEnum.word); }

int propEnumData(ENVPACKET* packet, CDatum* out, VALUE value) { return objectData(packet, out, stackOf(value)); }

// Callers free what they are given, so it can't be the element itself.
int propEnumToString(ENVPACKET* packet, VALUE* out, VALUE value)
{
    VALUE name;
    return PROPENUMtoSTRING(packet, &name, value) && newString(packet, out, textOf(packet, name));
}

int copyPropEnum(ENVPACKET* packet, uint16_t frame, VALUE* out, VALUE value)
{
    VALUE copy;
    // The copy is made by the stack kind, which knows about elements, and comes back as a plain
    // stack. Only the new kind put on its word makes it an enumeration again. On failure *out
    // isn't touched.
    if (!kinds[KindStack]->copy(packet, frame, &copy, stackOf(value)))
        return 0;
    *out = makeValue(KindPropEnum, copy.word);
    return 1;
}

int validPropEnum(ENVPACKET* packet, VALUE value) { return VALUEvalidate(packet, stackOf(value)); }

// The name is a value of the heap in its own right, and the stack's element is what refers to it,
// so marking has to go through the stack.
int markPropEnum(ENVPACKET* packet, VALUE value) { return VALUEmark(packet, stackOf(value)); }

// For doubles that the heap doesn't own, hence validConstantPlace instead of validHeapValue.
// Loading makes a KindDouble, because a place in code or on the machine's stack means nothing once
// the value comes back from a stream.
constexpr Kind doubleInPlace = {.toString = numberToString,
                                .fromString = noDouble,
                                .data = doubleData,
                                .toC = doubleToC,
                                .copy = copyDouble,
                                .validate = validConstantPlace,
                                .streamSize = numberStreamSize<double>,
                                .load = loadObject<double, KindDouble>,
                                .store = storeDouble};

}

// The whole value is in its word, so copying and storing deal with the word alone and no heap
// object is involved.
const Kind integer = {.toString = numberToString,
                      .fromString = integerFromString,
                      .data = integerData,
                      .toC = integerToC,
                      .copy = copyWord,
                      .validate = validWord,
                      .streamSize = wordStreamSize,
                      .load = loadWord,
                      .store = storeWord};
// The two kinds share every function; realOf tells them apart by the kind in the value.
const Kind litDbl = doubleInPlace;
const Kind cDbl = doubleInPlace;
const Kind doubleNumber = {.toString = numberToString,
                           .fromString = doubleFromString,
                           .data = doubleData,
                           .toC = doubleToC,
                           .copy = copyDouble,
                           .validate = validHeapValue,
                           .streamSize = numberStreamSize<double>,
                           .load = loadObject<double, KindDouble>,
                           .store = storeDouble};
const Kind longNumber = {.toString = numberToString,
                         .fromString = longFromString,
                         .data = longData,
                         .toC = longToC,
                         .copy = copyObject<int32_t>,
                         .validate = validHeapValue,
                         .streamSize = numberStreamSize<int32_t>,
                         .load = loadObject<int32_t, KindLong>,
                         .store = storeLong};

// toC works on a text although fromString refuses it: C code can be given a POINT, but no new
// place on the machine's stack can come from a text. In streams, points go as text, unlike the
// numbers above.
const Kind cPoint = {.toString = listToString<2>,
                     .fromString = noPoint,
                     .data = pointData,
                     .toC = pointToC,
                     .copy = copyObject<POINT>,
                     .validate = validConstantPlace,
                     .streamSize = textStreamSize,
                     .load = loadText,
                     .store = storeText};
const Kind point = {.toString = listToString<2>,
                    .fromString = pointFromString,
                    .data = pointData,
                    .toC = pointToC,
                    .copy = copyObject<POINT>,
                    .validate = validHeapValue,
                    .streamSize = textStreamSize,
                    .load = loadText,
                    .store = storeText};
const Kind rect = {.toString = listToString<4>,
                   .fromString = rectFromString,
                   .data = rectData,
                   .toC = rectToC,
                   .copy = copyObject<RECT>,
                   .validate = validHeapValue,
                   .streamSize = textStreamSize,
                   .load = loadText,
                   .store = storeText};

// The reader and the writer must be of the same form, here hue, lightness and saturation, or a
// colour turned to text wouldn't read back as itself.
const Kind color = {.toString = colorToString<hlsText>,
                    .fromString = colorFromString<readHls, 0>,
                    .data = colorData,
                    .toC = colorToC<readHls>,
                    .copy = copyWord,
                    .validate = validWord,
                    .streamSize = wordStreamSize,
                    .load = loadWord,
                    .store = storeWord};
const Kind rgbColor = {.toString = colorToString<rgbText>,
                       .fromString = colorFromString<readRgb, 1>,
                       .data = colorData,
                       .toC = colorToC<readRgb>,
                       .copy = copyWord,
                       .validate = validWord,
                       .streamSize = wordStreamSize,
                       .load = loadWord,
                       .store = storeWord};
const Kind colorTable = {.toString = colorTableToString,
                         .fromString = colorTableFromString,
                         .data = objectData,
                         .toC = colorTableToC,
                         .copy = copyObject<ColorTable>,
                         .validate = validHeapValue,
                         .streamSize = textStreamSize,
                         .load = loadText,
                         .store = storeText};

// No fromString is named: from a text, this table leads only to a memory block, by way of iconToC.
const Kind icon = {.toString = iconToString,
                   .data = objectData,
                   .toC = iconToC,
                   .copy = copyIcon,
                   .validate = validHeapValue,
                   .streamSize = textStreamSize,
                   .load = loadText,
                   .store = storeText};
// A text makes a plain integer, "12" the KindInteger 12, since it can't supply both number and
// name. This is the only table here with a mark function, because no other object in it refers to
// further values.
const Kind propEnum = {.toString = propEnumToString,
                       .fromString = integerFromString,
                       .data = propEnumData,
                       .copy = copyPropEnum,
                       .validate = validPropEnum,
                       .streamSize = textStreamSize,
                       .load = loadText,
                       .store = storeText,
                       .mark = markPropEnum};

// Nothing is checked or reported. The caller must keep the number between leastInteger and
// largestInteger, or use VALUEnewFromLong, which picks a kind that is wide enough.
int ValuenewINTEGER(ENVPACKET*, VALUE* out, int32_t number)
{
    *out = makeValue(KindInteger, uint32_t(number));
    return 1;
}

int VALUEnewLONG(ENVPACKET* packet, VALUE* out, int32_t number)
{
    // When there is no room, *out becomes noValue, so the caller isn't left with an undefined
    // value. VALUEnewDOUBLE does the same.
    void* const data = VLHeapAlloc(packet->heap, packet->frame, KindLong, sizeof number);
    *out = data ? HeapPointerToValue(packet->heap, data) : noValue;
    if (data)
        storeNumber<int32_t>(data, number);
    return data != nullptr;
}

int VALUEnewDOUBLE(ENVPACKET* packet, VALUE* out, double number)
{
    void* const data = VLHeapAlloc(packet->heap, packet->frame, KindDouble, sizeof number);
    *out = data ? HeapPointerToValue(packet->heap, data) : noValue;
    if (data)
        storeNumber<double>(data, number);
    return data != nullptr;
}

// The frame sits above the 16 bits of the offset: frame 3 and offset 0x20 give 0x30020.
int ValuenewLITDBL(ENVPACKET* packet, VALUE* out, uint16_t offset)
{
    *out = makeValue(KindLitDbl, uint32_t{packet->frame} << 16 | offset);
    return 1;
}

// The machine's stack grows downwards, so the variable lies below stackTop and the distance is
// positive: 0x5000 - 0x4FF0 gives 0x10. The value is good only while the variable exists;
// copyDouble makes one that lasts.
int ValuenewCDBL(ENVPACKET* packet, VALUE* out, const void* onMachineStack)
{
    *out = makeValue(KindCDbl, packet->stackTop - AddrOf(onMachineStack));
    return 1;
}

int VALUEnewFromDouble(ENVPACKET* packet, VALUE* out, double number)
{
    // The ends of both ranges belong to the next kind.
    if (number > INT32_MIN && number < INT32_MAX && number == int32_t(number)) {
        // The range was tested before any cast, since casting a double that doesn't fit int32_t is
        // undefined. 2.0 becomes an integer, 33554431.0 a long and 2147483647.0 a double.
        const auto whole = int32_t(number);
        return whole > leastInteger && whole < largestInteger ? ValuenewINTEGER(packet, out, whole)
                                                              : VALUEnewLONG(packet, out, whole);
    }
    // Fractions end up here, and so does NaN, for which every comparison above is false.
    return VALUEnewDOUBLE(packet, out, number);
}

int VALUEnewFromLong(ENVPACKET* packet, VALUE* out, int32_t number)
{
    // Here the ends do belong to the range: 33554431 becomes a KindInteger, where
    // VALUEnewFromDouble makes a KindLong of it.
    return number >= leastInteger && number <= largestInteger ? ValuenewINTEGER(packet, out, number)
                                                              : VALUEnewLONG(packet, out, number);
}

int VALUEnewPOINT(ENVPACKET* packet, VALUE* out, int32_t x, int32_t y)
{
    *out = noValue;
    const int32_t xy[] = {x, y};
    // Each number must survive 16 bits, though 32 are stored: 32767 passes, while 32768 would turn
    // into -32768 and is refused, with both numbers in the message.
    if (x != int16_t(x) || y != int16_t(y))
        return CDBsetPLErr(packet, SeverityText, ScriptError::NotTwoNumbers, join(xy).c_str()), 0;
    return newObject(packet, out, packet->frame, KindPoint, xy, sizeof xy);
}

int ValuenewCPOINT(ENVPACKET* packet, VALUE* out, const void* onMachineStack)
{
    *out = makeValue(KindCPoint, packet->stackTop - AddrOf(onMachineStack));
    return 1;
}

int VALUEnewRECT(ENVPACKET* packet, VALUE* out, int32_t left, int32_t top, int32_t right, int32_t bottom)
{
    // The order must be that of RECT's members, because rectData and copyObject read these bytes
    // as a RECT.
    const int32_t sides[] = {left, top, right, bottom};
    return newObject(packet, out, packet->frame, KindRect, sides, sizeof sides);
}

int VALUEnewICON(ENVPACKET* packet, VALUE* out, const void* bytes, uint32_t length)
{
    return makeIcon(packet, out, packet->frame, {static_cast<const std::byte*>(bytes), length});
}

int VALUEnewPROPENUM(ENVPACKET* packet, VALUE* out, int32_t number, const char* name)
{
    *out = noValue;
    // Spans all the allocations below: until the text is element 1 of the stack, nothing but this
    // function knows of it. Each return ends the section.
    const HeapSection section(packet->heap);
    VALUE text, numeral, stack;
    // Only the low 16 bits of the number are kept, without a sign: -1 becomes 65535.
    ValuenewINTEGER(packet, &numeral, uint16_t(number));
    if (!newString(packet, &text, name))
        return 0;
    if (VALUEnewSTACK(packet, &stack, 2)) {
        // The text goes in last. If either step fails, the stack doesn't hold it yet, and both
        // have to be freed, each on its own.
        if (STACKsetElement(packet, stack, 0, numeral) && STACKsetElement(packet, stack, 1, text)) {
            *out = makeValue(KindPropEnum, stack.word);
            return 1;
        }
        VALUEfree(packet, stack);
    }
    VALUEfree(packet, text);
    return 0;
}

int PROPENUMtoSTRING(ENVPACKET* packet, VALUE* out, VALUE value)
{
    // The element itself, which still belongs to the enumeration; propEnumToString makes a new
    // string from it before passing it on.
    return STACKelement(packet, out, stackOf(value), 1);
}

int PROPENUMtoINTEGER(ENVPACKET* packet, VALUE* out, VALUE value)
{
    return STACKelement(packet, out, stackOf(value), 0);
}

int VALUEnewCOLOR(ENVPACKET*, VALUE* out, COLORREF color, int rgb)
{
    *out = makeValue(rgb ? KindRgbColor : KindColor, color);
    return 1;
}

int VALUEnewCOLORTABLE(ENVPACKET* packet, VALUE* out, const COLORREF* colors, uint32_t count)
{
    // Starts as zeros, so a short list leaves the rest of the table 0 and a null pointer gives a
    // table of zeros. Colours beyond colorTableSize are dropped.
    ColorTable table{};
    if (colors)
        std::copy_n(colors, std::min<size_t>(count, table.size()), table.begin());
    return newObject(packet, out, packet->frame, KindColorTable, table.data(), sizeof table);
}

}

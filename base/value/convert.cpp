// Conversion to the type that a caller wants.
//
// Numbers become numbers directly, whatever their kind: machine and routines ask
// for them all the time. Most other things meet as texts.

#include "base/value/convert.h"

#include "base/tables/classkinds.h"
#include "base/value/extended.h"
#include "base/value/heap.h"
#include "base/value/heaplayout.h"
#include "base/value/keywords.h"
#include "base/value/kinds.h"
#include "base/value/numbers.h"
#include "base/value/simple.h"
#include "base/value/stack.h"
#include "generated/scripterror.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <utility>

namespace base {
namespace {

using enum ObjectClass;

// Type codes from here on are classes with a row in the table below. The row is found by
// subtracting this number.
constexpr uint16_t firstClass = TypeCode::Real;

// The kind of a value, or its keyword type.
constexpr uint16_t typeOf(VALUE value)
{
    // A keyword whose type is no keyword type counts only as KindKeyword.
    const bool isWord = kindOf(value) == KindKeyword && isKeywordType(keywordType(value));
    return isWord ? keywordType(value) : uint16_t(kindOf(value));
}

// Keywords have a type of their own beside their kind.
constexpr bool isOf(uint16_t type, VALUE value) { return kindOf(value) == type || typeOf(value) == type; }

// Conditions beyond the kind. A slot shows the store's reference that it holds,
// which tells the class.

constexpr ObjectClass classOf(VALUE reference) { return ObjectClass(reference.word >> 16 & 1023); }

// Expects what held returns, not a heap slot, since classOf reads the class from the bits of a
// store reference.
template<ObjectClass... classes> bool isOfClass(VALUE v) { return ((classOf(v) == classes) || ...); }
bool isNoHotword(VALUE v) { return !isOfClass<Hotword, RecordHotword>(v); }
bool isLayer(VALUE v) { return kindOf(v) == KindCdbLayer; }
bool isGraphic(VALUE v) { return kindOf(v) == KindCdbGraphic; }

// A class that `draw` makes objects of, from one of these numbers of points.
template<int points> bool isDrawnFrom(VALUE v) { return factsOf(ObjectClass(keywordNumber(v))).draw & points; }

// What a value must be beside its kind.
struct Condition {
    // A most of 0 means that there is no range. numberTo then gives a real number, and
    // isIntegerFor takes no short cut.
    int64_t least = 0, most = 0;  // of whole numbers
    bool (*fits)(VALUE) = nullptr;
    // Any type but 0 here makes check treat the value as a list and convert it element by element.
    uint16_t elements = 0;      // lists of this type; one element may stand for itself
    uint16_t elementCount = 0;  // 0: any
    bool orNothing = false;     // the empty value is such a list too
};

// The first of the kinds has a meaning beyond its turn: KindInteger marks a class of numbers for
// isNumberType and textTo, and KindPoint lets check accept a KindCPoint too.
struct TypeClass {
    uint16_t type;
    ScriptError error;
    uint16_t kinds[6];  // kinds and keyword types, in the order in which a text is tried
    Condition also = {};
};

// One row for each type code, in the order of the codes. Where a row mixes kinds, its condition
// looks at the kind before the class, because only some of the values carry a class: for Movable,
// a system window passes at once and a graphic must not be a hotword.
constexpr TypeClass classes[] = {
    {TypeCode::Real, ScriptError::NotANumber, {KindInteger, KindLong, KindDouble}},
    {TypeCode::Int, ScriptError::NotAnInt, {KindInteger, KindLong, KindDouble, KindPropEnum}, {INT16_MIN, INT16_MAX}},
    {TypeCode::Word, ScriptError::NotAWord, {KindInteger, KindLong, KindDouble}, {0, UINT16_MAX}},
    {TypeCode::NaturalInt, ScriptError::NotANaturalInt, {KindInteger, KindLong, KindDouble}, {0, INT16_MAX}},
    {TypeCode::Long, ScriptError::NotALong, {KindInteger, KindLong, KindDouble}, {INT32_MIN, INT32_MAX}},
    {TypeCode::Dword, ScriptError::NotADword, {KindInteger, KindLong, KindDouble}, {0, UINT32_MAX}},
    {TypeCode::PositiveLong, ScriptError::NotAPositiveLong, {KindInteger, KindLong, KindDouble}, {1, UINT32_MAX}},
    {TypeCode::FileObject,
     ScriptError::NotAnObject,
     {KindGraphic, KindLayer, KindBook, TypeCode::SystemWindow, KindExtended}},
    {TypeCode::Movable,
     ScriptError::NotMovable,
     {TypeCode::SystemWindow, KindGraphic},
     {.fits = [](VALUE v) { return !isGraphic(v) || isNoHotword(v); }}},
    {TypeCode::Object,
     ScriptError::HasNoProperties,
     {KindGraphic, KindLayer, KindBook, TypeCode::SystemWindow, KindResource, KindExtended}},
    {TypeCode::Selectable,
     ScriptError::NotSelectable,
     {KindGraphic, KindLayer},
     {.fits = [](VALUE v) { return isGraphic(v) ? isNoHotword(v) : isOfClass<Page>(v); }}},
    {TypeCode::Field, ScriptError::NotAField, {KindGraphic}, {.fits = isOfClass<Field, RecordField>}},
    {TypeCode::RecordField, ScriptError::NotARecordField, {KindGraphic}, {.fits = isOfClass<RecordField>}},
    {TypeCode::TextHolder,
     ScriptError::HoldsNoText,
     {KindGraphic},
     {.fits = isOfClass<Button, Field, RecordField, ComboBox, Hotword, RecordHotword>}},
    {TypeCode::BookOrButton,
     ScriptError::NotABookOrButton,
     {KindGraphic, KindBook},
     {.fits = [](VALUE v) { return !isGraphic(v) || isOfClass<Button>(v); }}},
    {TypeCode::Button, ScriptError::NotAButton, {KindGraphic}, {.fits = isOfClass<Button>}},
    {TypeCode::ButtonOrHotword,
     ScriptError::NotAButtonOrHotword,
     {KindGraphic},
     {.fits = isOfClass<Button, Hotword, RecordHotword>}},
    {TypeCode::GraphicButHotword, ScriptError::NotAGraphic, {KindGraphic}, {.fits = isNoHotword}},
    {TypeCode::BackgroundOrGraphic,
     ScriptError::NotABackgroundOrGraphic,
     {KindGraphic, KindLayer},
     {.fits = [](VALUE v) { return isGraphic(v) ? isNoHotword(v) : isOfClass<Background>(v); }}},
    {TypeCode::Selectables,
     ScriptError::NotSelectable,
     {KindStack},
     {.elements = TypeCode::Selectable, .orNothing = true}},
    {TypeCode::Page, ScriptError::ValueNotAPage, {KindLayer}, {.fits = isOfClass<Page>}},
    {TypeCode::BookOrPage,
     ScriptError::NotABookOrPage,
     {KindBook, KindLayer},
     {.fits = [](VALUE v) { return !isLayer(v) || isOfClass<Page>(v); }}},
    {TypeCode::Background, ScriptError::NotABackground, {KindLayer}, {.fits = isOfClass<Background>}},
    {TypeCode::BookOrBackground,
     ScriptError::NotABookOrBackground,
     {KindBook, KindLayer},
     {.fits = [](VALUE v) { return !isLayer(v) || isOfClass<Background>(v); }}},
    {TypeCode::Objects,
     ScriptError::NotAnObjectType,
     {KindGraphic, KindLayer, KindBook, TypeCode::SystemWindow, KindResource, KindStack},
     {.elements = TypeCode::Object}},
    {TypeCode::Points, ScriptError::NotPoints, {KindStack}, {.elements = KindPoint}},
    {TypeCode::FileObjects,
     ScriptError::NoUserProperties,
     {KindGraphic, KindLayer, KindBook, KindStack, KindExtended},
     {.elements = TypeCode::FileObject, .orNothing = true}},
    {TypeCode::Fields,
     ScriptError::ObjectNotValidHere,
     {KindConst, KindGraphic, KindStack},
     {.elements = TypeCode::Field, .orNothing = true}},
    {TypeCode::Drawable,
     ScriptError::NotDrawable,
     {TypeCode::ObjectType},
     {.fits = isDrawnFrom<TwoPoints | ThreePoints | ManyPoints>}},
    {TypeCode::Container,
     ScriptError::NotAContainer,
     {KindLayer, KindGraphic},
     {.fits = [](VALUE v) { return isLayer(v) || isOfClass<Field, Group, RecordField>(v); }}},
    {TypeCode::DrawableByTwoPoints,
     ScriptError::WrongVertexCount,
     {TypeCode::ObjectType},
     {.fits = isDrawnFrom<TwoPoints>}},
    {TypeCode::DrawableByThreePoints,
     ScriptError::WrongVertexCount,
     {TypeCode::ObjectType},
     {.fits = isDrawnFrom<ThreePoints>}},
    {TypeCode::DrawableByManyPoints,
     ScriptError::WrongVertexCount,
     {TypeCode::ObjectType},
     {.fits = isDrawnFrom<ManyPoints>}},
    {TypeCode::Pointer, ScriptError::NotAPointer, {KindPoint, KindCPoint}},
    {TypeCode::WindowStyles,
     ScriptError::NotAWindowStyle,
     {TypeCode::WindowStyle, KindStack},
     {.elements = TypeCode::WindowStyle, .orNothing = true}},
    {TypeCode::Window, ScriptError::NotAWindow, {KindGraphic}, {.fits = isOfClass<Viewer>}},
    {TypeCode::CursorOrResource, ScriptError::NotACursor, {TypeCode::Cursor, KindResource}},
    {TypeCode::OtherValue, ScriptError::NotAValue, {24, 23}},
    {TypeCode::ButtonDrawStyles,
     ScriptError::NotAButtonDrawStyle,
     {TypeCode::ButtonDrawStyle, KindStack},
     {.elements = TypeCode::ButtonDrawStyle, .orNothing = true}},
    {TypeCode::PositiveWord, ScriptError::NotAPositiveWord, {KindInteger, KindLong, KindDouble}, {1, UINT16_MAX}},
    {TypeCode::LineEndStyles,
     ScriptError::NotALineEndStyle,
     {KindStack},
     {.elements = TypeCode::LineEndStyle, .elementCount = 2}},
    {TypeCode::LineEndSizes,
     ScriptError::NotALineEndSize,
     {KindStack},
     {.elements = TypeCode::LineEndSize, .elementCount = 2}},
    {TypeCode::LineEndSize, ScriptError::NotALineEndSize, {KindInteger, KindLong, KindDouble}, {1, 9}},
    {TypeCode::GraphicOrValue, ScriptError::NotAGraphicOrValue, {KindGraphic, 24}},
    {TypeCode::AnyGraphic, ScriptError::NotAValidObject, {KindGraphic}},
    {TypeCode::CaretLocation, ScriptError::NotACaretLocation, {KindPoint, TypeCode::CaretWord}},
    {TypeCode::PlainPoint, ScriptError::NotAPoint, {KindPoint}},
    {TypeCode::PlainRect, ScriptError::NotARectangle, {KindRect}},
    {TypeCode::PlainText, ScriptError::NotAText, {KindString}},
    {TypeCode::BookOrLayer, ScriptError::NotABookOrLayer, {KindBook, KindLayer}},
    {TypeCode::Hideable, ScriptError::NotHideable, {KindGraphic, TypeCode::SystemWindow}},
    {TypeCode::PageOrGraphic,
     ScriptError::NotAPageOrGraphic,
     {KindGraphic, KindLayer},
     {.fits = [](VALUE v) { return isGraphic(v) || isOfClass<Page>(v); }}},
    {TypeCode::Hideables,
     ScriptError::NotHideable,
     {KindGraphic, TypeCode::SystemWindow, KindStack},
     {.elements = TypeCode::Hideable}},
    {TypeCode::Viewer, ScriptError::NotAViewer, {KindGraphic}, {.fits = isOfClass<Viewer>}},
    {TypeCode::SizeLimit, ScriptError::NotASizeLimit, {KindPoint, TypeCode::SizeLimitWord}},
    {TypeCode::DefaultPosition, ScriptError::NotADefaultPosition, {KindPoint, TypeCode::DefaultPositionWord}},
    {TypeCode::DefaultClientSize, ScriptError::NotADefaultClientSize, {KindPoint, TypeCode::DefaultClientSizeWord}},
    {TypeCode::ListOrArray, ScriptError::None, {KindStack, KindArray}},
    {TypeCode::Nothing, ScriptError::None, {}},
    {TypeCode::Draggable, ScriptError::NotDraggable, {KindGraphic}, {.fits = isNoHotword}},
    {TypeCode::Float, ScriptError::NotANumber, {KindInteger, KindLong, KindDouble}},
    {TypeCode::ParentWindow,
     ScriptError::NotAWindow,
     {KindGraphic, KindConst},
     {.fits = [](VALUE v) { return v == emptyValue || (isGraphic(v) && isOfClass<Viewer>(v)); }}},
    {TypeCode::SwappedDouble, ScriptError::NotANumber, {KindInteger, KindLong, KindDouble}},
};
// findClass computes the index from the code. A row that is missing or out of place would give
// every later type the error and conditions of its neighbour, so this stops the build instead.
static_assert([] {
    for (size_t i = 0; i < std::size(classes); i++)
        if (classes[i].type != firstClass + i)
            return false;
    return true;
}());

// Errors for plain kinds, which have no row in the table of classes. refuse indexes it with the
// type, after checking that the type is below kindCount.
constexpr auto kindErrors = [] {
    std::array<ScriptError, kindCount> all{};
    all[KindConst] = ScriptError::NotATerm;
    all[KindInteger] = ScriptError::NotAnInt;
    all[KindColor] = ScriptError::NotAColor;
    all[KindString] = ScriptError::NotAString;
    all[KindDouble] = ScriptError::NotANumber;
    all[KindLong] = ScriptError::NotALong;
    all[KindPoint] = ScriptError::NotTwoNumbers;
    all[KindRect] = ScriptError::NotARect;
    all[KindDate] = ScriptError::NotADate;
    all[KindTime] = ScriptError::NotATime;
    all[KindStack] = ScriptError::NotAList;
    all[KindArray] = ScriptError::NotAnArray;
    all[KindColorTable] = ScriptError::NotAColorTable;
    all[KindIcon] = ScriptError::NotAnIcon;
    all[KindBook] = ScriptError::NotABook;
    all[KindLayer] = ScriptError::NotALayer;
    all[KindGraphic] = ScriptError::NotAGraphic;
    all[23] = ScriptError::NotAResourceValue;
    all[24] = ScriptError::NotAnOtherValue;
    all[KindResource] = ScriptError::NotAResource;
    all[KindKeyword] = ScriptError::KeywordNotValidHere;
    all[KindRgbColor] = ScriptError::NotAColor;
    all[KindPropEnum] = ScriptError::NotAPropertyValue;
    return all;
}();

const TypeClass* findClass(uint16_t type)
{
    // A null result means a plain kind, a keyword type or an unknown code, and callers then go on
    // without conditions.
    return type >= firstClass && type < firstClass + std::size(classes) ? &classes[type - firstClass] : nullptr;
}

bool takes(const TypeClass& wanted, VALUE value)
{
    // Looks at the kind alone; the condition on the class is left to check. KindNone is kept out
    // because the unused places in a row must not match a value.
    return (value == emptyValue && wanted.also.orNothing)
        || (typeOf(value) != KindNone && std::ranges::find(wanted.kinds, typeOf(value)) != std::end(wanted.kinds));
}

bool isNumberType(uint16_t type)
{
    switch (type) {
    case KindInteger:
    case KindLitDbl:
    case KindCDbl:
    case KindDouble:
    case KindLong:
        return true;
    default:
        // A class is one of numbers if its row begins with KindInteger. All kinds of numbers are
        // then accepted for it, and texts are read as numbers.
        const TypeClass* const wanted = findClass(type);
        return wanted && wanted->kinds[0] == KindInteger;
    }
}

int refuse(ENVPACKET* packet, uint16_t type, VALUE value)
{
    // A class has its own error first, then come keyword types, then plain kinds. ListOrArray and
    // Nothing have none in their rows, so they end with the general error of KindConst.
    const TypeClass* const wanted = findClass(type);
    const ScriptError error = wanted ? wanted->error
        : isKeywordType(type)        ? keywordError(type)
        : type < kindCount           ? kindErrors[type]
                                     : ScriptError::None;
    // The result is 0, so that a caller can report and fail in a single return.
    return CDBsetPLErr(packet, SeverityValue, error != ScriptError::None ? error : kindErrors[KindConst], value), 0;
}

// Numbers

int newWhole(ENVPACKET* packet, VALUE* out, int64_t number)
{
    // Numbers up to 4294967295 arrive here from the unsigned types. 3000000000 does not fit a
    // signed long and becomes a double.
    return orHeapError(packet,
                       number <= INT32_MAX ? VALUEnewFromLong(packet, out, int32_t(number))
                                           : VALUEnewDOUBLE(packet, out, double(number)));
}

std::optional<int32_t> wholeOf(double number)
{
    // The range comes first, because a cast of a double that does not fit in 32 bits is undefined.
    // NaN fails the comparisons and yields nothing, as does 2.5.
    if (number >= INT32_MIN && number <= INT32_MAX && number == int32_t(number))
        return int32_t(number);
    return {};
}

int realTo(ENVPACKET* packet, uint16_t type, CDatum* out, double number, int asValue)
{
    if (asValue)
        return orHeapError(packet, VALUEnewFromDouble(packet, &out->reference, number));
    // The C form depends on the type: a float, a double with its halves exchanged, a plain double,
    // or for Real a long or a double with a flag that tells which.
    if (type == TypeCode::Float) {
        out->single = float(number);
    } else if (type == TypeCode::SwappedDouble) {
        // Rotating 64 bits by 32 exchanges the upper and the lower half.
        out->real = std::bit_cast<double>(std::rotl(std::bit_cast<uint64_t>(number), 32));
    } else if (type != TypeCode::Real) {
        out->real = number;
    } else if (const auto whole = wholeOf(number)) {
        // A caller that asks for Real must look at isLong before it reads the number: 3.0 comes as
        // the long 3, and 2.5 as a double.
        out->either.isLong = 1;
        out->either.integer = *whole;
    } else {
        out->either.isLong = 0;
        out->either.real = number;
    }
    return 1;
}

// The value is what an error is about.
int numberTo(ENVPACKET* packet, uint16_t type, CDatum* out, double number, VALUE value, int asValue)
{
    // The two plain kinds of whole numbers have no row and borrow the range of Long. KindInteger
    // is thus not held to 16 bits here, unlike TypeCode::Int.
    const TypeClass* wanted = findClass(type == KindInteger || type == KindLong ? uint16_t{TypeCode::Long} : type);
    // Real, Float, SwappedDouble and the plain kinds of doubles end here, since they have no
    // range.
    if (!wanted || wanted->also.most == 0)
        return realTo(packet, type, out, number, asValue);
    int64_t whole;
    if (const auto exact = wholeOf(number)) {
        whole = *exact;
    } else {
        // Fractions, and whole numbers beyond a signed long, need rounding. Its own errors are
        // kept quiet, because a failure is reported below as a value that is not of the type.
        const ErrorsOff off;
        const bool isSigned = wanted->also.least < 0;
        int32_t rounded;
        // The lowest number lies below the range of every class, so a failed rounding is refused
        // by the range check.
        if (!VALUEround(packet, &rounded, number, isSigned))
            whole = INT64_MIN;
        else
            whole = isSigned ? int64_t{rounded} : int64_t{uint32_t(rounded)};
    }
    // For Int, 40000 is above 32767 and is refused, while Word takes it. The error names the value
    // that the caller gave, not the rounded number.
    if (whole < wanted->also.least || whole > wanted->also.most)
        return refuse(packet, type, value);
    if (asValue)
        return newWhole(packet, &out->reference, whole);
    out->number = whole;
    return 1;
}

// Lists

constexpr bool isStack(VALUE value) { return kindOf(value) == KindStack; }

// Converts the elements where they are. A list of one is its element.
int listTo(ENVPACKET* packet, const TypeClass& wanted, VALUE* out, VALUE value)
{
    // A value that is no list counts as a list of one, and the empty value as a list of none.
    const uint32_t count = isStack(value) ? STACKgetSize(packet, value) : value != emptyValue;
    if (count == 0 && wanted.also.orNothing) {
        *out = emptyValue;
        return 1;
    }
    // A single value is checked as an element, and the result is that element, without a list
    // around it.
    if (!isStack(value)) {
        CDatum datum;
        const int done = VALUEcheck(packet, wanted.also.elements, &datum, value, 1);
        *out = datum.reference;
        return done;
    }
    // No error is set for an empty list where one is not allowed. On the way through convert,
    // explained adds it.
    if (count == 0)
        return 0;
    // Line ends need exactly two elements, so lists of one or three are refused.
    if (wanted.also.elementCount && count != wanted.also.elementCount)
        return refuse(packet, wanted.type, value);
    const HeapSection section(packet->heap);
    VALUE element = noValue;
    for (uint32_t i = 0; i < count; i++) {
        if (!STACKelement(packet, &element, value, i))
            return 0;
        // Leaves the element empty, so the copy below gives the empty value, which is how no
        // window style is written.
        if (count == 1 && element == emptyValue && wanted.also.elements == TypeCode::WindowStyle)  // no style at all
            break;
        VALUE converted;
        // An element that comes back unchanged is not written again. Changed ones go into the
        // given list itself, so a longer list returns as the same value and not as a new one.
        if (!VALUEas(packet, wanted.also.elements, &converted, element)
            || (converted != element && !STACKsetElement(packet, value, i, converted)))
            return 0;
        element = converted;
    }
    // Callers may free what is not the value that they gave.
    if (count == 1)
        return VALUEcopy(packet, out, currentFrame, element);
    *out = value;
    return 1;
}

template<size_t count> bool numbersOf(ENVPACKET* packet, VALUE stack, int32_t (&out)[count])
{
    // The list must have exactly as many elements as the array. A wrong count fails without an
    // error of its own, which is left to explained.
    if (STACKgetSize(packet, stack) != count)
        return false;
    for (uint32_t i = 0; i < count; i++) {
        // Each element may be anything that converts to Int, so every number lies between -32768
        // and 32767.
        VALUE element;
        CDatum datum;
        if (!STACKelement(packet, &element, stack, i) || !VALUEasC(packet, TypeCode::Int, &datum, element))
            return false;
        out[i] = int32_t(datum.number);
    }
    return true;
}

// The value itself, or its C form.
int give(ENVPACKET* packet, uint16_t type, CDatum* out, VALUE value, int asValue)
{
    // Hands back the very value, not a copy. Callers that promise a new one compare and copy
    // afterwards, as VALUEconvertEx does.
    if (asValue) {
        out->reference = value;
        return 1;
    }
    switch (type) {
    case KindString:
    case KindLitStr:
    case KindCStr:
        out->text = VALUEstringPOINTER(packet, value);
        return 1;
    case KindColorTable:
        if (!VALUEvalue(packet, out, value))
            return 0;
        // The caller receives the colours themselves rather than a pointer to the record.
        std::memcpy(out->colors, out->record, sizeof out->colors);
        return 1;
    case KindIcon:
        // Icons lie in the heap as texts do.
        return kinds[KindIcon]->toC(packet, out, makeValue(KindString, value.word), 0);
    case KindBook:
    case KindLayer:
    case KindGraphic:
        if (!VALUEvalue(packet, out, value))
            return 0;
        out->reference = addStoreReference(out->reference);
        return 1;
    default:
        return VALUEvalue(packet, out, value);
    }
}

// What the conditions look at.
VALUE held(ENVPACKET* packet, VALUE value)
{
    VALUE reference;
    // Books, layers and graphics are looked up in the heap, as their slots do not tell the class.
    // Other values, such as keywords and the empty value, go to the condition as they are.
    const KIND kind = kindOf(value);
    if (kind != KindBook && kind != KindLayer && kind != KindGraphic)
        return value;
    return HeapValueToCdbValue(packet->heap, value, &reference) ? reference : noValue;
}

int check(ENVPACKET* packet, uint16_t type, CDatum* out, VALUE value, int asValue)
{
    // Accepts a value without going through text, and is where conversions by other ways end up
    // too. The order matters: numbers and keyword types are settled first, then plain kinds, then
    // lists, and only the rest is measured against the kinds and the condition of its row.
    if (isNumberType(type)) {
        // Property values take part in arithmetic as their integers, for every number type.
        if (kindOf(value) == KindPropEnum && !PROPENUMtoINTEGER(packet, &value, value))
            return 0;
        if (!isNumber(value))
            return refuse(packet, type, value);
        const double number = realOf(packet, value);
        // A value wanted as Real stays as it is, with its kind, unless it is whole: 2.5 is handed
        // back, and 3.0 becomes a new whole number.
        if (type == TypeCode::Real && asValue) {
            out->reference = value;
            const auto whole = wholeOf(number);
            return !whole || newWhole(packet, &out->reference, *whole);
        }
        return numberTo(packet, type, out, number, value, asValue);
    }
    if (isKeywordType(type)) {
        // The empty value stands for a window without any style, although it is no keyword of that
        // type.
        const bool noStyle = type == TypeCode::WindowStyle && value == emptyValue;
        return typeOf(value) == type || noStyle ? give(packet, type, out, value, asValue) : refuse(packet, type, value);
    }
    const TypeClass* const wanted = findClass(type);
    // A plain kind has no row and is not compared here. The caller must have made sure of the kind
    // before, as VALUEasCEx does with isOf.
    if (!wanted)
        return give(packet, type, out, value, asValue);
    // The converted list replaces the local value, so give works on the result and not on what
    // came in.
    if (wanted->also.elements)
        return listTo(packet, *wanted, &value, value) && give(packet, type, out, value, asValue);
    if (type == TypeCode::Pointer) {
        CDatum datum;
        if (!takes(*wanted, value) || !VALUEvalue(packet, &datum, value))
            return refuse(packet, type, value);
        // Both coordinates are cut to 16 bits, in the value as well as in the C form.
        const auto x = int16_t(datum.point.x), y = int16_t(datum.point.y);
        if (asValue)
            return VALUEnewPOINT(packet, &out->reference, x, y);
        // The horizontal coordinate goes into the upper half: 1,2 gives 65538. The lower one is
        // made unsigned first, or else a negative one would fill the upper half with ones; 1,-1
        // gives 131071.
        out->number = uint32_t{uint16_t(x)} << 16 | uint16_t(y);
        return 1;
    }
    // Two exceptions that the rows do not list: a KindCPoint goes wherever a point comes first,
    // and a plain integer may stand for a cursor. Both pass without the test of kind and
    // condition.
    const bool isPoint = kindOf(value) == KindCPoint && wanted->kinds[0] == KindPoint;
    const bool isCursor = type == TypeCode::CursorOrResource && kindOf(value) == KindInteger;
    if (!isPoint && !isCursor
        && (!takes(*wanted, value) || (wanted->also.fits && !wanted->also.fits(held(packet, value)))))
        return refuse(packet, type, value);
    return give(packet, type, out, value, asValue);
}

// Whether a text that should have been numbers has something else in their places.
bool lacksNumbers(ENVPACKET* packet, const TypeClass& wanted, std::string_view text)
{
    // The first kind of the row tells how many numbers the text should have: one, two for a point,
    // four for a rectangle, and none for other classes, which never lack any.
    const KIND kind = KIND(wanted.kinds[0]);
    int numbers = kind == KindInteger ? 1 : kind == KindPoint ? 2 : kind == KindRect ? 4 : 0;
    for (; numbers > 0; numbers--) {
        // With a point wanted, "10,abc" fails at the second part and is reported as not a number.
        // "10" alone ends without a complaint here, so the error of the class itself is used;
        // numbers beyond the expected count are not looked at.
        const size_t comma = kind == KindInteger ? text.npos : text.find(',');
        if (!numberIn(packet, text.substr(0, comma)))
            return true;
        if (comma == text.npos)
            return false;
        text.remove_prefix(comma + 1);
    }
    return false;
}

int textTo(ENVPACKET* packet, const TypeClass& wanted, CDatum* out, VALUE text, VALUE value, int asValue)
{
    // The text is what gets read, while the value is what the caller gave and what errors name.
    if (wanted.kinds[0] == KindInteger) {
        // All kinds of numbers come from the same texts.
        if (const auto number = numberIn(packet, textOf(packet, text)))
            return numberTo(packet, wanted.type, out, *number, value, asValue);
    } else {
        VALUE made = noValue;
        {
            // Failed attempts are expected while the kinds are tried in turn, so they stay quiet.
            // The block ends before check, whose errors are to be seen.
            const ErrorsOff off;
            // The first kind that can be made from the text wins, and the search also ends at the
            // first unused place of the row. No later kind is tried if the condition then turns
            // out not to hold.
            std::ranges::find_if(wanted.kinds, [&](uint16_t kind) {
                return kind == KindNone || VALUEfromSTRING(packet, kind, &made, text);
            });
        }
        if (made != noValue)
            return check(packet, wanted.type, out, made, asValue);
    }
    // Only for classes in this range of codes can the error say that a number is wrong instead of
    // naming the class. Cursors and caret locations are left out, as words are valid for them.
    const bool aboutNumbers = wanted.type > TypeCode::Pointer && wanted.type <= TypeCode::Viewer
        && wanted.type != TypeCode::CursorOrResource && wanted.type != TypeCode::CaretLocation
        && lacksNumbers(packet, wanted, textOf(packet, text));
    return refuse(packet, aboutNumbers ? uint16_t{TypeCode::Real} : wanted.type, value);
}

int throughText(ENVPACKET* packet, uint16_t type, CDatum* out, VALUE value, int asValue)
{
    const HeapSection section(packet->heap);
    VALUE text;
    if (!VALUEtoSTRING(packet, &text, value))
        return 0;
    if (type == KindString) {
        // The value was a string already. It is copied, because the caller of a conversion gets
        // something other than what it gave.
        if (asValue && text == value)
            return VALUEcopy(packet, &out->reference, currentFrame, value);
        return give(packet, type, out, text, asValue);
    }
    // A class may try several kinds in turn; a plain kind below has only one reading of the text.
    if (const TypeClass* const wanted = findClass(type))
        return textTo(packet, *wanted, out, text, value, asValue);
    return asValue ? VALUEfromSTRING(packet, type, &out->reference, text) : VALUEtoC(packet, type, out, text);
}

constexpr bool isColor(uint16_t kind) { return kind == KindColor || kind == KindRgbColor; }

int convert(ENVPACKET* packet, uint16_t type, ExtendedObject* object, CDatum* out, VALUE value, int asValue)
{
    // Goes from the most direct way to the most general one, and the order matters: lists of
    // numbers, lists of one, colours, extended objects, values that already fit, and at last text,
    // which nearly everything can become.
    if (isStack(value) && (type == KindPoint || type == KindRect)) {
        int32_t n[4] = {};
        if (type == KindRect) {
            if (!numbersOf(packet, value, n))
                return 0;
            out->rect = {n[0], n[1], n[2], n[3]};
            return !asValue || VALUEnewRECT(packet, &out->reference, n[0], n[1], n[2], n[3]);
        }
        int32_t xy[2];
        if (!numbersOf(packet, value, xy))
            return 0;
        out->point = {xy[0], xy[1]};
        return !asValue || VALUEnewPOINT(packet, &out->reference, xy[0], xy[1]);
    }
    // A list of one stands for its element if that can be taken directly. Otherwise the whole list
    // goes on to the ways below. Colours are left out here.
    if (isStack(value) && !isColor(type) && STACKgetSize(packet, value) == 1) {
        const TypeClass* const wanted = findClass(type);
        VALUE element;
        if (!STACKelement(packet, &element, value, 0))
            return 0;
        // An element that comes back unchanged still belongs to the list, so a copy is given
        // instead.
        if ((isNumber(element) && isNumberType(type)) || (wanted && takes(*wanted, element)))
            return check(packet, type, out, element, asValue)
                && (!asValue || out->reference != element || VALUEcopy(packet, &out->reference, currentFrame, element));
    }
    // Both kinds of colour hold the same bits, so only the kind changes. The C form keeps the
    // lower 24 bits.
    if (isColor(kindOf(value)) && isColor(type)) {
        if (asValue)
            out->reference = makeValue(KIND(type), value.word);
        else
            out->number = value.word & 0xFFFFFF;
        return 1;
    }
    if (kindOf(value) == KindExtended)
        if (ExtendedObject* const own = extendedObject(packet->heap, value)) {
            // The object of the value tries first and quietly. If it cannot, the general ways
            // below still get their turn and report their own errors.
            const ErrorsOff off;
            if (asValue ? own->convert(packet, type, object, &out->reference, value)
                        : own->convertToC(packet, type, object, out, value))
                return 1;
        }
    // Text would lose something, or there is none.
    if ((isOf(type, value) && type != KindString) || (kindOf(value) == KindCPoint && type == KindPoint))
        return asValue ? VALUEcopy(packet, &out->reference, currentFrame, value) : check(packet, type, out, value, 0);
    // Any value but a string becomes a list of one, and the empty value a list of none. A string
    // goes on to be read as the text of a list. In the C form there is no such wrapping.
    if (type == KindStack && asValue && !isString(value)) {
        const HeapSection section(packet->heap);
        VALUE stack;
        if (!VALUEnewSTACK(packet, &stack, 0) || (value != emptyValue && !STACKpush(packet, stack, value)))
            return 0;
        out->reference = stack;
        return 1;
    }
    return throughText(packet, type, out, value, asValue);
}

// A conversion that fails without a reason reports that the value is not of the type.
template<class Work> int explained(ENVPACKET* packet, uint16_t type, VALUE value, Work work)
{
    // Set to zero for the time of the work, so that a severity afterwards can only come from the
    // work itself. If nothing was reported, the earlier one is put back, and an older error is not
    // lost.
    const uint16_t before = std::exchange(packet->severity, uint16_t{0});
    const int done = work();
    // Adds the general error only where the work gave none, so a more exact one is never replaced.
    if (!done && packet->severity == 0)
        refuse(packet, type, value);
    if (packet->severity == 0)
        packet->severity = before;
    return done;
}

int convertExplained(ENVPACKET* packet, uint16_t type, ExtendedObject* object, CDatum* out, VALUE value, int asValue)
{
    return explained(packet, type, value, [&] { return convert(packet, type, object, out, value, asValue); });
}

ExtendedObject* objectFor(ENVPACKET* packet, uint16_t type, VALUE value)
{
    // The functions without Ex in their names use this: for an extended value that is wanted as
    // extended, its own object serves as the target.
    return type == KindExtended && kindOf(value) == KindExtended ? extendedObject(packet->heap, value) : nullptr;
}

// The usual case: a small whole number for somebody who wants one.
bool isIntegerFor(uint16_t type, VALUE value)
{
    // Works only for classes with a range: 5 is taken as Word at once, while -1 goes the long way
    // and is refused there. Real has no range and gets no short cut.
    const TypeClass* const wanted = findClass(type);
    return kindOf(value) == KindInteger && wanted && wanted->also.most && integerOf(value) >= wanted->also.least
        && integerOf(value) <= wanted->also.most;
}

// Whether a value of that type can be taken as it is, once it is checked.
bool isTaken(uint16_t type, VALUE value)
{
    const TypeClass* const wanted = findClass(type);
    return wanted && takes(*wanted, value);
}

}

int VALUEasEx(ENVPACKET* packet, uint16_t type, ExtendedObject* object, VALUE* out, VALUE value)
{
    // The given value itself is the result, without a copy. So a caller of the functions with as
    // in their names may get back what it passed in, and must compare before it frees the result;
    // the functions with convert make a copy.
    if (isOf(type, value) || isIntegerFor(type, value) || (type == KindString && isString(value))) {
        *out = value;
        return 1;
    }
    CDatum datum;
    // For a number that is wanted as a number the check is final. A detour through text is not
    // tried, and on failure the result is noValue.
    if (isNumber(value) && isNumberType(type)) {
        const int done = check(packet, type, &datum, value, 1);
        *out = done ? datum.reference : noValue;
        return done;
    }
    {
        // The direct ways are tried quietly, because a failure is not the end: the full conversion
        // below starts again from the value and reports what is wrong.
        const ErrorsOff off;
        if ((isTaken(type, value) && check(packet, type, &datum, value, 1))
            || (type == KindExtended && object && object->convert(packet, type, object, &datum.reference, value))) {
            *out = datum.reference;
            return 1;
        }
    }
    return VALUEconvertEx(packet, type, object, out, value);
}

int VALUEas(ENVPACKET* packet, uint16_t type, VALUE* out, VALUE value)
{
    return VALUEasEx(packet, type, objectFor(packet, type, value), out, value);
}

int VALUEasCEx(ENVPACKET* packet, uint16_t type, ExtendedObject* object, CDatum* out, VALUE value)
{
    // Stands before the other tests, since it needs neither a call to the heap nor an error. The
    // range has been tested, so the number goes out as it is.
    if (isIntegerFor(type, value)) {
        out->number = integerOf(value);
        return 1;
    }
    if (isNumber(value) && isNumberType(type))
        return check(packet, type, out, value, 0);
    // The kind fits already, so only the C form is to be made. That may fail without a reason, and
    // explained then supplies the error.
    if (isOf(type, value) || (type == KindString && isString(value)))
        return explained(packet, type, value, [&] { return check(packet, type, out, value, 0); });
    {
        const ErrorsOff off;
        if ((isTaken(type, value) && check(packet, type, out, value, 0))
            || (type == KindExtended && object && object->convertToC(packet, type, object, out, value)))
            return 1;
    }
    return VALUEconvertToCEx(packet, type, object, out, value);
}

int VALUEasC(ENVPACKET* packet, uint16_t type, CDatum* out, VALUE value)
{
    return VALUEasCEx(packet, type, objectFor(packet, type, value), out, value);
}

int VALUEconvertEx(ENVPACKET* packet, uint16_t type, ExtendedObject* object, VALUE* out, VALUE value)
{
    CDatum datum;
    int done;
    // Numbers skip explained, as every refusal in their check sets its error itself.
    if (isNumber(value) && isNumberType(type))
        done = check(packet, type, &datum, value, 1);
    else
        done = convertExplained(packet, type, object, &datum, value, 1);
    *out = done ? datum.reference : noValue;
    // Checks hand on what they are given.
    return done && *out == value ? VALUEcopy(packet, out, currentFrame, value) : done;
}

int VALUEconvert(ENVPACKET* packet, uint16_t type, VALUE* out, VALUE value)
{
    return VALUEconvertEx(packet, type, objectFor(packet, type, value), out, value);
}

int VALUEconvertToCEx(ENVPACKET* packet, uint16_t type, ExtendedObject* object, CDatum* out, VALUE value)
{
    // The same division as in VALUEconvertEx, but nothing needs copying here, because the result
    // is a C form and not a value.
    if (isNumber(value) && isNumberType(type))
        return check(packet, type, out, value, 0);
    return convertExplained(packet, type, object, out, value, 0);
}

int VALUEconvertToC(ENVPACKET* packet, uint16_t type, CDatum* out, VALUE value)
{
    return VALUEconvertToCEx(packet, type, objectFor(packet, type, value), out, value);
}

int VALUEcheck(ENVPACKET* packet, uint16_t type, CDatum* out, VALUE value, int asValue)
{
    // The bare check: nothing is turned into text and no missing error is added, so a failure may
    // come without one, as for an empty list. In the C form the result is to be ignored after a
    // failure; as a value it is noValue.
    const int done = check(packet, type, out, value, asValue);
    if (!done && asValue)
        out->reference = noValue;
    return done;
}

}

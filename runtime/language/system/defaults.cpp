// Properties of the system that say how new objects and new text look.

#include "runtime/language/inner/systemproperty.h"

#include "base/value/simple.h"
#include "runtime/shared/cursors.h"
#include "runtime/shared/state.h"
#include "runtime/shared/viewer.h"

namespace runtime {
namespace {

using enum SystemProperty;
using S = SystemProperty;

// The one set of defaults that the rows in properties read and change, apart from SysUnits, which
// has its own flag in state. Getters pack their answer into an ARG, for texts and lists the word
// of a VALUE, and setters unpack it the same way.
OBJATTRS& defaults() { return state.newObjectDefaults; }

void setFace(S, ARG given)
{
    const char* const face = textIn(given);
    // A copy, so that a face that is too long or that the lookup doesn't find leaves the default
    // font untouched.
    FDESC font = defaults().font;
    font.setFace(face);
    if (!isShortEnough(face, longestFace))
        return;
    if (ask(wwFontFaceLookup, &font, face, currentViewer().hwndClient))
        defaults().font = font;
    else
        raiseError(SeverityNumber, ScriptError::CannotSetSystemProperty);
}

ARG lineSpacing(S)
{
    VALUE lines;
    // spacing counts the half lines beyond a single one: 0, 1 and 2 stand for 1, 1.5 and 2 lines.
    return VALUEnewDOUBLE(&environment, &lines, 1 + defaults().spacing / 2.0) ? lines.word : 0;
}

void setLineSpacing(S, ARG given)
{
    const auto lines = datumOf(KindDouble, valueIn(given));
    // Comparing for equality is exact here, as a double holds all three numbers without rounding.
    // 1.5 lines are stored as 2 * 1.5 - 2 = 1.
    if (lines && (lines->real == 1 || lines->real == 1.5 || lines->real == 2))
        defaults().spacing = uint8_t(2 * lines->real - 2);
    else
        raiseError(SeverityValue, ScriptError::ValueNotValidHere, valueIn(given));
}

// All of them, or nothing and a script error.
template<size_t count> std::optional<std::array<int32_t, count>> numbersIn(ARG list, TypeCode type)
{
    const auto elements = elementsOf(valueIn(list));
    // The count must match exactly, three for indents and two for line ends; a longer list isn't
    // cut short.
    if (!elements || elements->size() != count)
        return raiseError(SeverityValue, ScriptError::ValueNotValidHere, valueIn(list)), std::nullopt;
    std::array<int32_t, count> numbers;
    for (size_t i = 0; i < count; i++) {
        const auto datum = datumOf(type, (*elements)[i]);
        if (!datum)
            return {};
        numbers[i] = int32_t(datum->number);
    }
    return numbers;
}

ARG indents(S)
{
    const OBJATTRS& d = defaults();
    return listValue(std::array{integerValue(d.firstIndent), integerValue(d.leftIndent), integerValue(d.rightIndent)})
        .word;
}

void setIndents(S, ARG list)
{
    // Nothing is assigned until all three numbers have been read, so a bad third one can't leave
    // the indents half changed.
    if (const auto numbers = numbersIn<3>(list, TypeCode::Int)) {
        defaults().firstIndent = int16_t((*numbers)[0]);
        defaults().leftIndent = int16_t((*numbers)[1]);
        defaults().rightIndent = int16_t((*numbers)[2]);
    }
}

ARG lineEnds(S property)
{
    // One word holds both properties of a line end, the style in the low byte and the size in the
    // high byte. A high byte of 20 is read as size (20 - 10) / 5 = 2.
    const auto valueOf = [&](uint16_t end) {
        return property == SysLineEndStyle ? makeKeyword(TypeCode::LineEndStyle, end & 0xFF)
                                           : integerValue(((end >> 8) - 10) / 5);
    };
    return listValue(std::array{valueOf(defaults().lineEnds[0]), valueOf(defaults().lineEnds[1])}).word;
}

void setLineEnds(S property, ARG list)
{
    const bool isStyle = property == SysLineEndStyle;
    if (const auto numbers = numbersIn<2>(list, isStyle ? TypeCode::LineEndStyle : TypeCode::Int))
        for (const size_t i : {0, 1}) {
            uint16_t& end = defaults().lineEnds[i];
            // Replaces one byte and keeps the other, so that a new style doesn't change the size.
            // Size 2 is stored as 2 * 5 + 10 = 20, the reverse of lineEnds.
            end = uint16_t(isStyle ? (end & 0xFF00) | uint8_t((*numbers)[i])
                                   : uint8_t((*numbers)[i] * 5 + 10) << 8 | (end & 0xFF));
        }
}

void setLineStyle(S, ARG style)
{
    defaults().lineStyle = uint16_t(style);
    RefreshViewerCursor(mainViewer());
}

void setPolygonShape(S, ARG sides)
{
    // A number out of range is dropped without a script error, and the old count stays.
    if (isWithin(sides, 3, 99))
        defaults().vertexCount = int16_t(sides);
}

// Makes a row for a field that needs no conversion. The lambda gives the field's address, and as a
// template argument it makes a separate variable for each row.
#define VARIABLE(property, field) variable<[] { return &defaults().field; }>(property)

// Some rows share a field: SysStrokeColor and SysRgbStroke both use strokeColor, so setting one
// changes the other. Alignment keeps only the two lowest bits, so 5 is stored as 1. SysUnits is
// turned round on both ways, since state notes metric units and the property English ones.
constexpr SystemAccess properties[] = {
    {SysFontFace, [](S) -> ARG { return textValue(defaults().font.face()).word; }, setFace},
    {SysFontSize, [](S) -> ARG { return pointsOf(defaults().font); },
     [](S, ARG points) {
         if (isWithin(points, 0, mostPoints))
             defaults().font.size = fontSizeOfPoints(uint16_t(points));
     }},
    {SysFontStyle, [](S) -> ARG { return listOfFontStyle(defaults().font.style).word; },
     [](S, ARG list) { fontStyleFromList(&defaults().font.style, valueIn(list)); }},
    {SysAlignment, [](S) -> ARG { return defaults().alignment; },
     [](S, ARG value) { defaults().alignment = value & 3; }},
    {SysLineSpacing, lineSpacing, setLineSpacing},
    VARIABLE(SysTabSpacing, tabSpacing),
    VARIABLE(SysTabType, decimalTabs),
    {SysIndents, indents, setIndents},
    {SysLineStyle, [](S) -> ARG { return defaults().lineStyle; }, setLineStyle},
    VARIABLE(SysPattern, pattern),
    {SysPolygonShape, [](S) -> ARG { return defaults().vertexCount; }, setPolygonShape},
    VARIABLE(SysStrokeColor, strokeColor),
    VARIABLE(SysRgbStroke, strokeColor),
    VARIABLE(SysFillColor, fillColor),
    VARIABLE(SysRgbFill, fillColor),
    {SysLineEndStyle, lineEnds, setLineEnds},
    {SysLineEndSize, lineEnds, setLineEnds},
    {SysUnits, [](S) -> ARG { return !state.metricUnits; }, [](S, ARG english) { state.metricUnits = !english; }},
};

}

// findAccess keeps pointers to these rows, so they have to be a constant of the namespace and not
// a local table.
std::span<const SystemAccess> defaultProperties() { return properties; }

}

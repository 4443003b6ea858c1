// Properties that place and size objects: checked before the store sees them.

#include "runtime/language/subject.h"

#include "base/authoring/creation.h"
#include "base/tables/classkinds.h"
#include "generated/scriptmessage.h"
#include "pcode/property.h"
#include "runtime/machine/bridge.h"
#include "runtime/shared/needs.h"
#include "runtime/shared/viewer.h"

namespace runtime {
namespace {

// A word, which the property itself holds, or 0 there and a pair in a second one.
struct PairOrWord {
    Property property, pair;
    TypeCode words;
    int32_t least;
};
constexpr PairOrWord pairsOrWords[] = {
    {Property::MaximumSize, Property::MaximumSizeValue, TypeCode::SizeLimitWord, 0},
    {Property::MinimumSize, Property::MinimumSizeValue, TypeCode::SizeLimitWord, 0},
    {Property::DefaultClientSize, Property::DefaultClientSizeValue, TypeCode::DefaultClientSizeWord, 0},
    {Property::DefaultPosition, Property::DefaultPositionValue, TypeCode::DefaultPositionWord, -32767},
};

const PairOrWord* findPairOrWord(Property property)
{
    return std::ranges::find(pairsOrWords, property, &PairOrWord::property);
}

void refusePair(POINT pair)
{
    const std::string text = "(" + std::to_string(pair.x) + "," + std::to_string(pair.y) + ")";
    raiseError(SeverityText, ScriptError::ValueOutOfRange, text.c_str());
}

bool isWithinLimits(const Subject& object, const RECT& r)
{
    const auto fits = [](int32_t value, int axis) {
        return std::abs(int64_t{value}) <= 32000 || CdbCheckBoundDtl(value, axis);
    };
    if (fits(r.left, 'X') && fits(r.top, 'Y') && fits(r.right, 'X') && fits(r.bottom, 'Y'))
        return true;
    raiseError(SeverityValue, ScriptError::BeyondBoundary, object.given);
    return false;
}

void tellSized(const Subject& object)
{
    if (currentViewer().editMode != ViewerMode::Reader)
        sendScriptMessage(object.reference, ScriptMessage::Sized);
}

// The bars that have a place are the author's.
void refusePlaceOf(const Subject& bar)
{
    constexpr uint16_t toolPalette = 4, toolBar = 10, commandWindow = 20;
    if (bar.bar() == toolPalette || bar.bar() == toolBar)
        raiseError(SeverityNumber, ScriptError::OnlyForAuthors);
    else if (bar.bar() != commandWindow)
        raiseError(SeverityValue, ScriptError::CannotSetProperty, bar.given);
}

}

void setBounds(const Subject& object, VALUE rectangle)
{
    const auto datum = datumOf(KindRect, rectangle);
    if (!datum || !isWithinLimits(object, datum->rect))
        return;
    const RECT& r = datum->rect;
    if (object.isBar())
        refusePlaceOf(object);
    else if (object.isViewer())
        object.setOfWindow(Property::Bounds, &r);
    else if (object.set(Property::Bounds, packed({r.left, r.top}), packed({r.right, r.bottom})))
        tellSized(object);
}

void setVertices(const Subject& object, VALUE list)
{
    const ObjectClass objectClass = object.objectClass();
    if (object.isResource()) {
        object.refuse();
        return;
    }
    if (!object.isBar() && kindOf(object.reference) != KindCdbGraphic) {
        raiseError(SeverityValue, ScriptError::CannotSetProperty, object.given);
        return;
    }
    if (!(factsOf(objectClass).pen & PenPlace::OnPoints))
        return setBounds(object, list);

    const auto numbers = elementsOf(list).value_or(std::vector<VALUE>());
    std::vector<POINT> points;
    for (size_t i = 0; i + 1 < numbers.size(); i += 2) {
        const auto x = datumOf(TypeCode::Int, numbers[i]);
        const auto y = x ? datumOf(TypeCode::Int, numbers[i + 1]) : x;
        if (!y)
            return;
        points.push_back({int32_t(x->number), int32_t(y->number)});
    }
    if (numbers.size() % 2 == 0 && object.set(Property::Vertices, points.data(), points.size()))
        return tellSized(object);
    if (environment.code == uint16_t(Status::OutOfRange))
        ResetScriptError();
    raiseError(SeverityNumber, ScriptError::WrongVertexCount);
}

int SizeValueInvalid(int32_t width, int32_t height)
{
    constexpr int32_t most = 31680;  // 22 inches
    const int32_t least = environment.stackTop ? 1 : 0;
    return width < least || height == 0 || width > most || height > most;
}

void setSize(const Subject& object, POINT size)
{
    if (object.isBar())
        return refusePlaceOf(object);
    if (object.isViewer()) {
        object.setOfWindow(Property::Size, size.x, size.y);
        return;
    }
    const bool isBackground = object.objectClass() == ObjectClass::Background;
    // A background without a size takes that of its book.
    const bool isRefused = isBackground && size == POINT() ? false
        : isBackground || object.isBook()                  ? SizeValueInvalid(size.x, size.y)
                                                           : size.x < 0 || size.y < 0;
    if (isRefused)
        refusePair(size);
    else if (object.set(Property::Size, size.x, size.y))
        tellSized(object);
}

bool isPairOrWord(Property property) { return findPairOrWord(property) != std::end(pairsOrWords); }

VALUE getPairOrWord(const Subject& viewer, Property property)
{
    const PairOrWord& row = *findPairOrWord(property);
    const auto word = viewer.get(property);
    if (word != 0)
        return word ? makeKeyword(row.words, uint16_t(*word)) : emptyValue;
    return pointValue(pointIn(viewer.get(row.pair).value_or(0)));
}

void setPairOrWord(const Subject& viewer, Property property, VALUE value)
{
    constexpr int32_t most = 32768;
    const PairOrWord& row = *findPairOrWord(property);
    if (kindOf(value) == KindKeyword) {
        viewer.set(property, uint16_t(value.word));
    } else if (const auto datum = datumOf(KindPoint, value)) {
        const POINT pair = datum->point;
        if (std::min(pair.x, pair.y) < row.least || std::max(pair.x, pair.y) > most)
            refusePair(pair);
        else if (viewer.set(property, 0))  // first: a window hears only of a limit that counts
            viewer.set(row.pair, packed(pair));
    }
}

}

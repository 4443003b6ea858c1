// Reading properties, a function for each type. What has no case in it goes to the store as it is.

#include "runtime/language/subject.h"

#include "base/model/fonts.h"
#include "base/model/resources.h"
#include "base/model/stage.h"
#include "base/model/viewer.h"
#include "base/tables/objectclass.h"
#include "base/value/convert.h"
#include "base/value/simple.h"
#include "pcode/property.h"
#include "runtime/books/clipproperties.h"
#include "runtime/books/printsettings.h"
#include "runtime/machine/bridge.h"
#include "runtime/machine/compiling.h"
#include "runtime/machine/dispatch.h"
#include "runtime/machine/frames.h"
#include "runtime/machine/objects.h"
#include "runtime/shared/references.h"
#include "runtime/shared/storecalls.h"
#include "runtime/shared/storedimages.h"
#include "runtime/shared/viewer.h"
#include "runtime/viewers/bars.h"

#include <cfloat>
#include <cmath>

namespace runtime {
namespace {

using P = Property;

bool isOneOf(Property property, std::initializer_list<Property> some)
{
    return std::ranges::find(some, property) != some.end();
}

// The places and styles of bars are the author's.
void refuseOfBar(const Subject& bar, Property property, std::initializer_list<Property> ofAuthors)
{
    if (isOneOf(property, ofAuthors))
        raiseError(SeverityNumber, ScriptError::OnlyForAuthors);
    else
        bar.refuse();
}

std::optional<ARG> getOfStage(const Subject& stage, Property property)
{
    const StageMediaRequest request{environment.instance, mediaEngineHandle()};
    return stage.get(property, &request);
}

int64_t numberOfResource(const Subject& resource, Property property, TypeCode type)
{
    const VALUE value = getOfResource(resource, property);
    return environment.severity ? 0 : datumOf(type, value).value_or(CDatum()).number;
}

uint16_t pageNumberOf(const Subject& page)
{
    ObjectFacts query;
    if (page.objectClass() != ObjectClass::Page || !ask(CdbQueryVALUE, page.reference, &query))
        return page.refuse(), 0;
    return uint16_t(query.layerIndex + 1);
}

VALUE nameOf(const Subject& object)
{
    if (object.isBook())
        return textValue(bookPathOf(object.reference));
    char name[33] = "";
    return object.get(P::Name, name, sizeof name) ? textValue(name) : emptyValue;
}

VALUE printBandOf(const Subject& book, Property band)
{
    if (!book.isBook())
        return book.refuse(), emptyValue;
    if (!book.get(P::HasHiddenPage).value_or(0))
        return emptyValue;
    const auto text = GetHeaderFooterText(book.reference, band);
    return succeeded(text.status()) ? *text : emptyValue;
}

VALUE styleOfViewer(const Subject& viewer)
{
    const ARG style = viewer.get(P::Style, {}).value_or(0);
    std::vector<VALUE> words;
    for (const uint16_t bit : {ViewerSystemMenu, ViewerMinimizeBox, ViewerMaximizeBox, ViewerScrolling})
        if (style & bit)
            words.push_back(makeKeyword(TypeCode::WindowStyle, bit));
    return listValue(words);
}

VALUE lineEndSizesOf(const Subject& line)
{
    auto sizes = elementsOf(valueOr(line.get(P::LineEndSize))).value_or(std::vector<VALUE>());
    for (VALUE& size : sizes)
        size = integerValue((uint8_t(size.word) - 10) / 5);
    return listValue(sizes);
}

VALUE selectionOf(const Subject& viewer)
{
    VIEWER* const open = viewer.openViewer();
    return open ? SelectionAsStack(*open) : emptyValue;
}

VALUE customColorsOf(const Subject& book)
{
    COLORREF colors[64] = {};
    VALUE table;
    if (!book.isBook())
        return book.refuse(), emptyValue;
    return book.get(P::CustomColors, colors) && VALUEnewCOLORTABLE(&environment, &table, colors, std::size(colors))
        ? table
        : emptyValue;
}

VALUE resourceIn(const Subject& object, Property property)
{
    RESREF resource;
    return object.get(property, &resource).value_or(0) ? resourceValue(resource) : emptyValue;
}

VALUE clipOfStage(const Subject& stage)
{
    RESREF clip;
    const ARG handle = getOfStage(stage, P::StageMedia).value_or(0);
    return handle && clipOfEngineHandle(handle, &clip) ? resourceValue(clip) : emptyValue;
}

VALUE valueOfWindow(const Subject& viewer, Property property)
{
    const VALUE answer = valueOr(viewer.getOfWindow(property));
    if (property == P::CaretLocation || answer == emptyValue)
        return answer;
    // The focus is the viewer's own reference; the others are made for us.
    const Reference counted(property == P::Focus ? CdbRefVALUE(answer) : answer);
    return scriptValue(*counted);
}

}

bool PropGetBool(Property property, VALUE object)
{
    const Subject subject(object);
    if (subject.isBar() && property == P::Visible)
        return GetBarVisible(subject.bar());
    if (subject.isResource())
        return numberOfResource(subject, property, TypeCode::Logical);
    const bool isOfWindow = subject.isViewer()
        && isOneOf(property,
                   {P::LockScreen, P::FailedAuthorPassword, P::HiddenByHideOnReader, P::Rulers, P::IsOpen, P::Visible,
                    P::OnBackground, P::Enabled});
    const auto answer = isOfWindow   ? subject.getOfWindow(property)
        : property == P::OverlayOpen ? getOfStage(subject, property)
                                     : subject.get(property);
    return uint16_t(answer.value_or(0));
}

uint16_t PropGetWord(Property property, VALUE object)
{
    const Subject subject(object);
    if (subject.isBar())
        return refuseOfBar(subject, property, {P::Tile, P::TileOrder}), 0;
    if (subject.isResource())
        return uint16_t(numberOfResource(subject, property, TypeCode::Long));
    switch (property) {
    case P::Layer:
        return subject.isLayer() ? pageNumberOf(subject) : uint16_t(subject.get(property).value_or(0) + 1);
    case P::PageNumber:
        return pageNumberOf(subject);
    case P::ControlStyle:
        raiseError(SeverityNumber, Status::NoLongerSupported);
        return 0;
    case P::State:
    case P::Type:
    case P::Magnification:
    case P::TileOrder:
        return uint16_t(subject.getOfWindow(property).value_or(0));
    case P::CaretFontSize: {
        const VALUE size = valueOr(subject.getOfWindow(property));
        return size == emptyValue ? 0 : uint16_t(size.word);  // no text has the focus
    }
    case P::FontSize:
        return pointsOf({.size = int16_t(subject.get(property).value_or(0))});
    default:
        return uint16_t(subject.get(property).value_or(0));
    }
}

VALUE PropGetRect(Property property, VALUE object)
{
    const Subject subject(object);
    if (subject.isBar())
        return refuseOfBar(subject, property, {P::Bounds}), emptyValue;
    RECT r;
    const auto found = subject.isViewer() && property == P::Bounds
        ? subject.getOfWindow(property, &r)
        : subject.get(property, &r, property == P::MediaBounds ? environment.instance : 0);
    VALUE rectangle;
    return found && VALUEnewRECT(&environment, &rectangle, r.left, r.top, r.right, r.bottom) ? rectangle : emptyValue;
}

VALUE PropGetString(Property property, VALUE object)
{
    const Subject subject(object);
    if (subject.isBar() && subject.bar() == statusBarWord && property == P::Caption) {
        const StatusBarState& bar = currentViewer().statusBar;
        return textValue(bar.paneTextOverride.empty() ? bar.paneText : bar.paneTextOverride);
    }
    if (subject.isBar())
        return subject.refuse(), emptyValue;
    if (subject.isResource())
        return getOfResource(subject, property);
    VALUE text = emptyValue;
    switch (property) {
    case P::Name:
        return nameOf(subject);
    case P::Header:
    case P::Footer:
        return printBandOf(subject, property);
    case P::SelectedText:
        return textSelectionOf(subject, property);
    case P::Script:
        GetObjectScriptText(&text, subject.reference);
        return text;
    case P::StoredImages:
        StoredImagesText(subject.reference, &text, false);
        return text;
    case P::HDMediaPath:
    case P::CDMediaPath: {
        std::string paths(textOf(&environment, valueOr(subject.get(property))));
        std::ranges::replace(paths, ';', ',');
        return textValue(paths);
    }
    case P::OverlayAlias:
        text = valueOr(getOfStage(subject, property));
        return text == noValue ? emptyValue : text;  // nothing plays there
    case P::CaretFontFace:
        return valueOr(subject.getOfWindow(property));
    default:
        return valueOr(subject.get(property));
    }
}

VALUE PropGetStack(Property property, VALUE object)
{
    const Subject subject(object);
    if (subject.isBar())
        return refuseOfBar(subject, property, {P::Vertices, P::Style}), emptyValue;
    if (subject.isResource())
        return getOfResource(subject, property);
    switch (property) {
    case P::Selection:
        return selectionOf(subject);
    case P::Style:
        return subject.isViewer() ? styleOfViewer(subject) : valueOr(subject.get(property));
    case P::FontStyle: {
        FDESC font;
        return subject.get(property, &font) ? listOfFontStyle(font.style) : emptyValue;
    }
    case P::Objects:
        return objectsOf(subject);
    case P::Vertices:
        if (subject.isViewer()) {
            VALUE corners = PropGetRect(P::Bounds, object);
            return !environment.severity && VALUEas(&environment, KindStack, &corners, corners) ? corners : emptyValue;
        }
        if (subject.isBook() || subject.isLayer())
            return subject.refuse(), emptyValue;
        return valueOr(subject.get(property));
    case P::LineEndSize:
        return lineEndSizesOf(subject);
    case P::Windows:
        return viewersOf(subject);
    case P::ResourceInfo:
        return emptyValue;
    case P::ShownBy:
        return viewersShowing(subject);
    case P::SelectedTextState:
    case P::SelectedHotwords:
        return textSelectionOf(subject, property);
    case P::Backgrounds:
    case P::Pages:
        return valueOr(subject.get(property));
    case P::CaretFontStyle:
        return valueOr(subject.getOfWindow(property));
    default:
        return valueOr(subject.get(property, &environment, subject.reference));
    }
}

uint32_t PropGetDword(Property property, VALUE object)
{
    const Subject subject(object);
    if (subject.isResource())
        return uint32_t(numberOfResource(subject, property, TypeCode::Dword));
    const bool isOfWindow = isOneOf(
        property,
        {P::WindowHandle, P::ParentHandle, P::ClientHandle, P::ClientHandle32, P::ParentHandle32, P::WindowHandle32});
    return uint32_t((isOfWindow ? subject.getOfWindow(property) : subject.get(property)).value_or(0));
}

POINT PropGetPoint(Property property, VALUE object)
{
    const Subject subject(object);
    if (subject.isBar())
        return refuseOfBar(subject, property, {P::Position, P::Size}), POINT();
    if (subject.isResource()) {
        const VALUE size = getOfResource(subject, property);
        const auto datum = environment.severity ? std::nullopt : datumOf(KindPoint, size);
        return datum ? datum->point : POINT();
    }
    const bool isOfWindow =
        subject.isViewer() && isOneOf(property, {P::ClientSize, P::Position, P::Size, P::MousePosition, P::PageScroll});
    return pointIn((isOfWindow ? subject.getOfWindow(property) : subject.get(property)).value_or(0));
}

VALUE PropGetValue(Property property, VALUE object)
{
    const Subject subject(object);
    if (subject.isBar() || subject.isResource())
        return subject.refuse(), emptyValue;
    if (isPairOrWord(property))
        return getPairOrWord(subject, property);
    if (holdsResource(property))
        return resourceIn(subject, property);
    switch (property) {
    case P::ScriptOwner: {
        // A message goes from an object's own script to its shared one, and from there to the object above.
        lastForwarder = subject.reference;
        const bool isShared = levels[environment.frame].runMode == AnsweredBySharedScript;
        const VALUE shared = isShared ? emptyValue : sharedScriptOf(subject.reference);
        return shared == emptyValue ? parentOfObject(object) : shared;
    }
    case P::Parent:
        return parentOfObject(object);
    case P::UniqueName: {
        const bool isGraphic = kindOf(subject.reference) == KindCdbGraphic;
        VALUE name;
        return OBJECTname(&environment, &name, subject.reference, isGraphic ? NameWithLayer : NameUnique) ? name
                                                                                                          : emptyValue;
    }
    case P::CustomColors:
        return customColorsOf(subject);
    case P::Focus:
    case P::CurrentPage:
    case P::ParentWindow:
    case P::CaretLocation:
        return subject.isViewer() ? valueOfWindow(subject, property) : valueOr(subject.get(property));
    case P::MediaOpen:
        return subject.objectClass() == ObjectClass::Stage ? clipOfStage(subject) : valueOr(subject.get(property));
    default:
        return valueOr(subject.get(property));
    }
}

VALUE PropGetNumberText(Property property, VALUE object)
{
    const auto number = Subject(object).get(property);
    return number ? textValue(std::to_string(int32_t(*number))) : emptyValue;
}

VALUE PropGetResource(Property property, VALUE object) { return resourceIn(Subject(object), property); }

int16_t PropGetInt(Property property, VALUE object) { return int16_t(PropGetLong(property, object)); }

int32_t PropGetLong(Property property, VALUE object) { return int32_t(Subject(object).get(property).value_or(0)); }

VALUE PropGetReal(Property property, VALUE object)
{
    double number = std::bit_cast<float>(PropGetLong(property, object));
    if (!(std::abs(number) <= FLT_MAX))
        return raiseError(SeverityNumber, ScriptError::RealTooLarge), noValue;
    // The digits that widening has made up are cut off.
    if (number != 0) {
        const double scale = std::pow(10, 8 - std::trunc(std::log10(std::abs(number))));
        number = std::trunc(number * scale) / scale;
    }
    VALUE value;
    return VALUEnewDOUBLE(&environment, &value, number) ? value : noValue;
}

VALUE PropGetValueSlot(Property property, VALUE object)
{
    uint32_t slot = 0;
    return valueOr(Subject(object).get(property, &environment, &slot), noValue);
}

VALUE PropGetRaw(Property property, VALUE object) { return valueOr(Subject(object).get(property)); }

VALUE PropGetColor(Property property, VALUE object)
{
    const uint32_t color = PropGetDword(property, object);
    const bool isIndex = color >> 31;
    VALUE value = integerValue(color & 0xFFFFFF);
    return isIndex || VALUEnewCOLOR(&environment, &value, color & 0xFFFFFF, 1) ? value : noValue;
}

}

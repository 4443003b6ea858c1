// Setting properties, a function for each type. What has no case in it goes to the store as it is.

#include "runtime/language/subject.h"

#include "base/model/fonts.h"
#include "base/model/properties.h"
#include "base/model/resources.h"
#include "base/model/root.h"
#include "base/model/stage.h"
#include "base/tables/objectclass.h"
#include "base/tables/storemessage.h"
#include "base/value/convert.h"
#include "pcode/property.h"
#include "platform/input.h"
#include "platform/text.h"
#include "runtime/books/clipproperties.h"
#include "runtime/books/printsettings.h"
#include "runtime/machine/bridge.h"
#include "runtime/machine/objects.h"
#include "runtime/shared/needs.h"
#include "runtime/shared/references.h"
#include "runtime/shared/state.h"
#include "runtime/shared/storecalls.h"
#include "runtime/shared/viewer.h"
#include "runtime/viewers/bars.h"
#include "runtime/viewers/selection.h"
#include "runtime/viewers/viewerwindows.h"

#include <cfloat>
#include <cmath>

namespace runtime {
namespace {

using P = Property;

// True: it was a list, and each of its objects has been dealt with. Those that lack the property are forgiven.
template<class T> bool SetPropOfList(void (*set)(Property, T, VALUE), Property property, T value, VALUE objects)
{
    if (kindOf(objects) != KindStack)
        return false;
    const auto elements = elementsOf(objects).value_or(std::vector<VALUE>());
    if (elements.empty())
        raiseError(SeverityValue, ScriptError::HasNoProperties, emptyValue);
    const DisplayHold oneRepaint = holdDisplayFor(objects);
    for (const VALUE element : elements) {
        set(property, value, element);
        if (environment.code == ScriptError::PropertyNotSupported || environment.code == ScriptError::CannotSetProperty)
            ResetScriptError();
        if (environment.severity)
            break;
    }
    return true;
}

void setActivated(const Subject& object, bool activated)
{
    ObjectFacts query;
    const ObjectClass objectClass = object.objectClass();
    const bool isFieldOfPage = objectClass == ObjectClass::Field && ask(CdbQueryVALUE, object.reference, &query)
        && query.layerClass != ObjectClass::Background;
    if (objectClass == ObjectClass::Field
            ? !isFieldOfPage
            : objectClass != ObjectClass::Group && objectClass != ObjectClass::RecordField)
        return;
    if (!object.set(P::Activated, activated))
        return;
    VIEWER& viewer = currentViewer();
    if (GetActiveWindow() == state.mainFrame && object.reference == ViewerFocusVALUE(viewer)) {
        STATUS ignored;
        ZaCdbSetFocus(&ignored, viewer.instance, FocusMode::Keep, 0,
                      activated ? FocusLevel::Inactive : FocusLevel::WithCaret);
    }
}

std::optional<ARG> setOfStage(const Subject& stage, Property property, Argument value)
{
    const StageMediaRequest request{environment.instance, mediaEngineHandle()};
    return storeSet(stage.reference, property, value, &request);
}

void movePage(const Subject& page, uint16_t number)
{
    ObjectFacts query;
    if (page.objectClass() != ObjectClass::Page || !ask(CdbQueryVALUE, page.reference, &query)) {
        page.refuse();
        return;
    }
    const uint16_t index = number ? number - 1 : 0;
    const auto book = askReference(CdbBookOfVALUE, page.reference);
    if (succeeded(book.status()) && index != query.layerIndex)
        storeSend(**book, StoreMessage::MovePage, query.layerIndex, index);
}

void setPrintBand(const Subject& book, Property band, const char* text)
{
    if (!book.isBook())
        book.refuse();
    else if (!CdbSameVALUEP(book.reference, currentViewer().bookRef, Same::Book))
        raiseError(SeverityNumber, ScriptError::CannotSetProperty);
    else
        succeeded(SetHeaderFooterText(band, text ? text : "").status());
}

void setText(const Subject& object, Property property, const char* text)
{
    object.set(property, text, text ? std::strlen(text) : 0);
}

void setStyleOfViewer(const Subject& viewer, std::span<const VALUE> words)
{
    uint16_t style = 0;
    for (const VALUE word : words) {
        if (words.size() == 1 && word == emptyValue)
            break;
        const auto bit = datumOf(TypeCode::WindowStyle, word);
        if (!bit)
            return;
        style |= uint16_t(bit->number);
    }
    viewer.set(P::Style, style);
}

void setSelectedLines(const Subject& field, std::span<const VALUE> numbers)
{
    std::vector<uint32_t> lines;
    for (const VALUE number : numbers) {
        if (numbers.size() == 1 && number == emptyValue)
            break;
        const auto line = datumOf(TypeCode::Long, number);
        if (!line)
            return;
        lines.push_back(uint32_t(line->number - 1));
    }
    field.set(P::SelectedTextlines, lines.empty() ? nullptr : lines.data(), lines.size());
}

void setLineEndSizes(const Subject& line, std::vector<VALUE> sizes)
{
    for (VALUE& size : sizes) {
        const auto number = datumOf(TypeCode::Int, size);
        if (!number)
            return;
        size = integerValue(int32_t(number->number + 2) * 5);
    }
    line.set(P::LineEndSize, listValue(sizes));
}

// A picture may be an icon or a cursor too.
bool findByName(RESREF* out, VALUE book, ResourceType type, const char* name)
{
    const auto finds = [&](ResourceType as) {
        return ResMgrLookup(uint16_t(book.word), out, as, ResourceBy::Name, toArg(name)).status() == Status::Ok;
    };
    return finds(type) || (type == ResourceType::Bitmap && (finds(ResourceType::Icon) || finds(ResourceType::Cursor)));
}

// A resource, nothing, or the name of a resource of the book or else of a file that holds one.
void setResourceIn(const Subject& object, Property property, VALUE value)
{
    VALUE resource;
    if (value == emptyValue) {
        object.set(property, 0, nullptr);
    } else if (VALUEas(&environment, KindResource, &resource, value)) {
        const RESREF reference = resourceOfValue(&environment, resource);
        object.set(property, 0, &reference);
    } else {
        ResetScriptError();
        // Nothing is imported for an object that has no place for it. Of a group, the members may have one.
        if (RESREF present; object.objectClass() != ObjectClass::Group && !object.get(property, &present))
            return;
        const auto book = askReference(CdbBookOfVALUE, object.reference);
        const auto path = asText(value);
        const ResourceType type = property == P::Icon ? ResourceType::Icon
            : property == P::Palette                  ? ResourceType::Palette
            : property == P::MenuBar                  ? ResourceType::Menu
                                                      : ResourceType::Bitmap;
        RESREF found;
        if (path && succeeded(book.status())
            && (findByName(&found, **book, type, path->c_str()) || importPicture(&found, **book, type, path->c_str())))
            object.set(property, 0, &found);
    }
}

void setSharedScript(const Subject& object, VALUE value)
{
    VALUE resource = emptyValue;
    if (value != emptyValue && !VALUEas(&environment, KindResource, &resource, value))
        return;
    if (value != emptyValue && resourceOfValue(&environment, resource).type != ResourceType::SharedScript)
        raiseError(SeverityValue, ScriptError::NotAResource, value);
    else
        setResourceIn(object, P::SharedScript, resource);
}

}

void PropSetBool(Property property, bool value, VALUE objects)
{
    if (SetPropOfList(PropSetBool, property, value, objects))
        return;
    const Subject subject(objects);
    if (subject.isResource())
        return setOfResource(subject, property, logicalValue(value));
    if (subject.isBar()) {
        if (property == P::Visible)
            SetBarProp(subject.bar(), value);
        else
            subject.refuse();
        return;
    }
    switch (property) {
    case P::Activated:
        return setActivated(subject, value);
    case P::OverlayOpen:
        if (setOfStage(subject, property, value) == 0 && value)
            raiseError(SeverityNumber, Status::MediaNotFound);
        return;
    case P::HideOnReader:
    case P::AlwaysReader:
        if (!subject.isViewer())
            subject.refuse();
        else if (property == P::HideOnReader && ViewerFromVALUE(subject.reference) == &mainViewer())
            raiseError(SeverityValue, ScriptError::NotForMainViewer, subject.given);
        else
            subject.set(property, value);
        return;
    case P::HiddenByHideOnReader:
        if (VIEWER* const viewer = subject.openViewer(); viewer && !isMainViewer(*viewer))
            if (subject.get(P::HideOnReader).value_or(0))
                viewer->hiddenByHideOnReader = value;
        return;
    case P::LockScreen:
    case P::Rulers:
    case P::Enabled:
    case P::Visible:
    case P::OnBackground:
        subject.isViewer() ? subject.setOfWindow(property, value) : subject.set(property, value);
        return;
    default:
        subject.set(property, value);
    }
}

void PropSetWord(Property property, uint16_t value, VALUE objects)
{
    constexpr uint32_t keepsCentre = 0x10000;
    if (SetPropOfList(PropSetWord, property, value, objects))
        return;
    const Subject subject(objects);
    if (subject.isResource())
        return setOfResource(subject, property, integerValue(value));
    if (property == P::PageNumber || (property == P::Layer && subject.isLayer()))
        return movePage(subject, value);
    switch (property) {
    case P::Layer:
        subject.set(property, uint16_t(value - 1));
        return;
    case P::StageSizing:
        subject.objectClass() == ObjectClass::Stage ? setOfStage(subject, property, value) : subject.refuse();
        return;
    case P::Magnification:
        subject.setOfWindow(property, value | keepsCentre);
        return;
    case P::State:
    case P::TileOrder:
    case P::CaretFontSize:
        subject.setOfWindow(property, value);
        return;
    case P::ControlStyle:
        raiseError(SeverityNumber, Status::NoLongerSupported);
        return;
    default:
        subject.set(property, value);
    }
}

void PropSetRect(Property property, VALUE value, VALUE objects)
{
    if (SetPropOfList(PropSetRect, property, value, objects))
        return;
    if (const Subject subject(objects); property == P::Bounds && !subject.isResource())
        setBounds(subject, value);
    else
        subject.set(property, value);
}

void PropSetString(Property property, const char* text, VALUE objects)
{
    constexpr size_t longestTitle = 78, longestCaption = 255;
    if (SetPropOfList(PropSetString, property, text, objects))
        return;
    const Subject subject(objects);
    if (subject.isResource())
        return setOfResource(subject, property, textValue(text ? text : ""));
    if (subject.isBar()) {
        if (property == P::Caption && subject.bar() == statusBarWord)
            setStatusBarCaption(currentViewer(), text ? text : "");
        else
            subject.refuse();
        return;
    }
    switch (property) {
    case P::Caption:
        if (isShortEnough(text, subject.isBook() || subject.isViewer() ? longestTitle : longestCaption))
            setText(subject, property, text);
        return;
    case P::FontFace:
        if (isShortEnough(text, longestFace))
            setText(subject, property, text ? text : "");
        return;
    case P::Name:
        if (isGoodName(text, objects))
            setText(subject, property, text);
        return;
    case P::Header:
    case P::Footer:
        return setPrintBand(subject, property, text);
    case P::DefaultPage:
        return setText(subject, P::DefaultPage, text);
    case P::Script:
        CompileAndSetScript(subject.reference, text);
        return;
    case P::SelectedText:
        return setSelectedText(subject, text);
    case P::RichText:
        subject.set(property, text);
        return;
    case P::HDMediaPath:
    case P::CDMediaPath: {
        std::string paths = text ? text : "";
        std::ranges::replace(paths, ',', ';');
        if (paths.ends_with(';'))
            paths.pop_back();
        return setText(subject, property, paths.c_str());
    }
    case P::CaretFontFace:
        subject.setOfWindow(property, text);
        return;
    default:
        setText(subject, property, text);
    }
}

void PropSetStack(Property property, VALUE value, VALUE objects)
{
    if (SetPropOfList(PropSetStack, property, value, objects))
        return;
    const Subject subject(objects);
    const auto elements = elementsOf(value);
    if (!elements)
        return;
    switch (property) {
    case P::Style:
        if (subject.isViewer())
            setStyleOfViewer(subject, *elements);
        else
            subject.refuse();
        return;
    case P::FontStyle:
        if (FDESC font; fontStyleFromList(&font.style, value) && !subject.set(property, &font))
            blameFontStyle(value);
        return;
    case P::Indents:
        subject.set(property, value, &environment);
        return;
    case P::SelectedTextlines:
        return setSelectedLines(subject, *elements);
    case P::Vertices:
        return setVertices(subject, value);
    case P::LineEndSize:
        return setLineEndSizes(subject, *elements);
    case P::Selection:
        if (VIEWER* const viewer = subject.openViewer())
            SelectObjects(*viewer, value, ClearFirst::Yes);
        return;
    case P::CaretFontStyle:
        subject.setOfWindow(property, value);
        return;
    default:
        subject.set(property, value);
    }
}

void PropSetDword(Property property, uint32_t value, VALUE objects)
{
    if (SetPropOfList(PropSetDword, property, value, objects))
        return;
    const Subject subject(objects);
    if (subject.isResource())
        setOfResource(subject, property, longValue(value));
    else if (property == P::ParentHandle || property == P::ParentHandle32)
        subject.setOfWindow(property, value);
    else
        subject.set(property, value);
}

void PropSetPoint(Property property, POINT value, VALUE objects)
{
    if (SetPropOfList(PropSetPoint, property, value, objects))
        return;
    const Subject subject(objects);
    if (subject.isResource())
        subject.refuse();
    else if (property == P::Position)
        moveTargetTo(objects, value);
    else if (property == P::Size)
        setSize(subject, value);
    else if (property == P::ClientSize || property == P::MousePosition || property == P::PageScroll)
        subject.setOfWindow(property, packed(value));
    else
        subject.set(property, packed(value));
}

void PropSetValue(Property property, VALUE value, VALUE objects)
{
    if (SetPropOfList(PropSetValue, property, value, objects))
        return;
    const Subject subject(objects);
    if (subject.isBar() || subject.isResource()) {
        subject.refuse();
        return;
    }
    if (isPairOrWord(property))
        return setPairOrWord(subject, property, value);
    if (holdsResource(property))
        return property == P::SharedScript ? setSharedScript(subject, value) : setResourceIn(subject, property, value);
    switch (property) {
    case P::CustomColors: {
        VALUE table;
        CDatum datum;
        if (VALUEas(&environment, KindColorTable, &table, value) && VALUEvalue(&environment, &datum, table))
            subject.set(property, datum.record);
        return;
    }
    case P::Focus:
    case P::CurrentPage:
    case P::ParentWindow:
    case P::CaretLocation:
        subject.setOfWindow(property, value);
        return;
    default:
        subject.set(property, value);
    }
}

void PropSetNumberText(Property property, VALUE value, VALUE objects)
{
    if (SetPropOfList(PropSetNumberText, property, value, objects))
        return;
    const Subject subject(objects);
    const PropertyValueCheck check{property, value};
    const VALUE checked = valueOr(subject.get(P::CheckedValue, &environment, &check));
    if (checked == emptyValue || checked == noValue)
        raiseError(SeverityNumber, ScriptError::CannotSetProperty);
    else if (const auto number = datumOf(TypeCode::Long, checked))
        subject.set(property, number->number);
}

void PropSetResource(Property property, VALUE value, VALUE objects)
{
    if (SetPropOfList(PropSetResource, property, value, objects))
        return;
    if (value == emptyValue || kindOf(value) == KindResource)
        setResourceIn(Subject(objects), property, value);
    else
        raiseError(SeverityValue, ScriptError::NotAValidResource, value);
}

void PropSetInt(Property property, int16_t value, VALUE objects) { PropSetLong(property, value, objects); }

void PropSetLong(Property property, int32_t value, VALUE objects)
{
    if (!SetPropOfList(PropSetLong, property, value, objects))
        Subject(objects).set(property, value);
}

void PropSetReal(Property property, VALUE value, VALUE objects)
{
    const auto number = datumOf(KindDouble, value);
    if (number && std::abs(number->real) > FLT_MAX)
        raiseError(SeverityNumber, ScriptError::RealTooLarge);
    else if (number)
        PropSetLong(property, std::bit_cast<int32_t>(float(number->real)), objects);
}

void PropSetValueSlot(Property property, VALUE value, VALUE objects)
{
    if (!SetPropOfList(PropSetValueSlot, property, value, objects))
        Subject(objects).set(property, value);
}

void PropSetRaw(Property property, VALUE value, VALUE objects) { PropSetValueSlot(property, value, objects); }

void PropSetColor(Property property, VALUE value, VALUE objects)
{
    constexpr uint32_t isIndex = 0x80000000;
    std::optional<CDatum> color, index;
    {
        const ErrorsOff quietly;
        color = datumOf(KindRgbColor, value);
        index = color ? std::nullopt : datumOf(TypeCode::Long, value);
    }
    if (color || index)
        PropSetDword(property, color ? uint32_t(color->number) : isIndex | uint32_t(index->number & 0xFFFFFF), objects);
    else
        datumOf(KindRgbColor, value);  // for its script error
}

}

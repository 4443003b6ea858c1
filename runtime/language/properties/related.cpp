// Properties whose values are other objects, and the text that is selected in a viewer.

#include "runtime/language/subject.h"

#include "base/model/pagerequests.h"
#include "base/model/requests.h"
#include "base/store/removedobjects.h"
#include "base/tables/objectclass.h"
#include "base/tables/storemessage.h"
#include "base/text/selection.h"
#include "pcode/property.h"
#include "runtime/language/listings.h"
#include "runtime/machine/frames.h"
#include "runtime/machine/known.h"
#include "runtime/shared/references.h"
#include "runtime/shared/storecalls.h"
#include "runtime/shared/viewer.h"

namespace runtime {
namespace {

VALUE graphicValue(VALUE container, ObjectClass objectClass, uint32_t id)
{
    if (environment.severity)
        return emptyValue;
    return findNamed({container, objectClass, Naming::Id, id}, [&] {
        VALUE value;
        return VALUEnewGRAPHIC(&environment, &value, container, objectClass, ObjectBy::Id, id) ? value : emptyValue;
    });
}

struct ViewerIds : BookEnumeration {
    std::vector<uint32_t> ids;
};

// The text that has the focus in a viewer, with what is selected in it.
struct FocusText {
    VALUE object = noValue;  // none: no text has the focus
    CDBID instance = 0;
    TextSelection selection;

    uint32_t range() const { return uint32_t(selection.end - selection.start) << 16 | selection.start; }
    bool isEmpty() const { return selection.end == selection.start; }
    bool ask(Property property, void* answer) const
    {
        return succeeded(::ask(ZaCdbGetFocusProp, instance, property, toArg(answer), 0).status());
    }
};

FocusText focusTextOf(const Subject& viewer)
{
    VIEWER* const open = viewer.isViewer() ? ViewerFromVALUE(viewer.reference) : nullptr;
    if (!open)
        return viewer.refuse(), FocusText();
    const ObjectClass focus = open->focus.objectClass;
    if (focus != ObjectClass::Field && focus != ObjectClass::ComboBox
        && (focus != ObjectClass::RecordField || !open->onPage))
        return {};
    FocusText text{ViewerFocusVALUE(*open), open->instance, {}};
    return text.object != noValue && text.ask(Property::SelectionState, &text.selection) ? text : FocusText();
}

VALUE selectedHotwordsOf(const FocusText& text)
{
    std::vector<uint32_t> ids;
    const auto layer = askReference(CdbLayerOfVALUE, text.object);
    if (!succeeded(layer.status()) || !text.ask(Property::SelectionHotwords, &ids) || ids.empty())
        return emptyValue;
    std::vector<VALUE> hotwords;
    for (const uint32_t id : ids)
        hotwords.push_back(graphicValue(**layer, ObjectClass::Hotword, id));
    return listValue(hotwords);
}

}

bool hasRemovedItself(VALUE object) { return isRemovedObject(referenceToName(object)) && isRunningScriptOf(object); }

VALUE parentOfObject(VALUE object)
{
    const Subject subject(object);
    auto parent = askReference(hasRemovedItself(object) ? formerParentOf : CdbParentVALUE, subject.reference);
    if (!parent)
        return raiseError(SeverityNumber, ScriptError::BadObjectReference), noValue;
    if (!*parent) {
        environment.lastOrphan = subject.reference;
        return emptyValue;
    }
    if (subject.objectClass() != ObjectClass::RecordHotword)
        return scriptValue(**parent);
    // The record field as it is on the hotword's own page.
    ObjectFacts field;
    const auto page = askReference(CdbLayerOfVALUE, subject.reference);
    if (!succeeded(page.status()) || !succeeded(ask(CdbQueryVALUE, **parent, &field).status()))
        return noValue;
    return graphicValue(**page, ObjectClass::RecordField, field.objectId);
}

VALUE objectsOf(const Subject& container)
{
    const auto list = [&](std::vector<ListedObject>& room) {
        return getProperty(environment.instance, container.reference, Property::Objects, room.data(), room.size());
    };
    std::vector<ListedObject> listed(255);
    auto count = list(listed);
    if (count.status() == Status::BufferTooSmall) {
        listed.resize(UINT16_MAX);
        count = list(listed);
    }
    if (count.status() == Status::NotSupported)
        container.refuse();
    if (!succeeded(count.status()) || *count == 0)
        return emptyValue;
    listed.resize(size_t(*count));
    const auto layer = container.isLayer() ? Reference(CdbRefVALUE(container.reference))
                                           : askReference(CdbLayerOfVALUE, container.reference);
    if (!succeeded(layer.status()))
        return emptyValue;
    std::vector<VALUE> objects;
    for (const ListedObject& object : listed)
        objects.push_back(graphicValue(**layer, object.objectClass, object.id));
    return listValue(objects);
}

VALUE viewersOf(const Subject& book)
{
    if (!book.isBook())
        return book.refuse(), emptyValue;
    ViewerIds found;
    storeSend(book.reference, StoreMessage::EnumViewers, &EnumWinsForBook, static_cast<BookEnumeration*>(&found));
    // Each is pushed in front of those before it.
    std::vector<VALUE> viewers;
    for (auto id = found.ids.rbegin(); id != found.ids.rend(); ++id)
        viewers.push_back(graphicValue(book.reference, ObjectClass::Viewer, *id));
    return listValue(viewers);
}

VALUE viewersShowing(const Subject& page)
{
    if (page.objectClass() != ObjectClass::Page)
        return page.refuse(), emptyValue;
    std::vector<VALUE> viewers;
    for (const VIEWER& viewer : Viewers())
        if (viewer.pageRef == page.reference)
            viewers.push_back(scriptValue(viewer.viewerRef));
    return listValue(viewers);
}

VALUE textSelectionOf(const Subject& viewer, Property property)
{
    const FocusText text = focusTextOf(viewer);
    if (text.object != noValue && property == Property::SelectedHotwords)
        return selectedHotwordsOf(text);
    if (text.isEmpty())
        return emptyValue;
    if (property == Property::SelectedText)
        return valueOr(Subject(text.object).get(Property::TextRange, &environment, text.range()));
    const TextSelection& s = text.selection;
    const VALUE state[] = {integerValue(s.start + 1), integerValue(s.end), integerValue(s.firstLine),
                           integerValue(s.lastLine), logicalValue(s.hasHotwords)};
    return listValue(state);
}

void setSelectedText(const Subject& viewer, const char* text)
{
    const FocusText focus = focusTextOf(viewer);
    if (focus.isEmpty() || classOfReference(focus.object) == ObjectClass::ComboBox)
        raiseError(SeverityNumber, ScriptError::NoSelection);
    else
        Subject(focus.object).set(Property::TextRange, focus.range(), text);
}

int EnumWinsForBook(BookEnumeration* found, uint32_t id)
{
    static_cast<ViewerIds*>(found)->ids.push_back(id);
    return 1;
}

}

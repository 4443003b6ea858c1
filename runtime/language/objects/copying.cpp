// Copying, moving and deleting objects without the clipboard. The store does the work; here scripts are told: a copy
// gets "Make", and "Destroy" comes before a deletion, which a script that fails there prevents.

#include "base/authoring/objectcopies.h"
#include "base/model/stored.h"
#include "base/tables/objectclass.h"
#include "base/tables/storemessage.h"
#include "generated/scriptmessage.h"
#include "pcode/property.h"
#include "pcode/routinecalls.h"
#include "runtime/language/subject.h"
#include "runtime/machine/bridge.h"
#include "runtime/shared/references.h"
#include "runtime/shared/storecalls.h"

#include <algorithm>

namespace runtime {
namespace {

// The record field as the page shows it, or as it was named when it isn't on that page's background. Of a
// background alone it shows nothing.
Reference shownOn(const Subject& page, const Subject& recordField)
{
    const Result<Reference> layer = askReference(CdbLayerOfVALUE, recordField.reference);
    const Result<Reference> background = askReference(CdbParentVALUE, page.reference);
    if (!layer || !background)
        return {};
    const bool isNamedOnPage = classOfReference(**layer) == ObjectClass::Page;
    const Result<Reference> own =
        isNamedOnPage ? askReference(CdbParentVALUE, **layer) : Reference(CdbRefVALUE(**layer));
    ObjectFacts facts;
    if (own && CdbSameVALUEP(**own, **background, Same::Layer) && ask(CdbQueryVALUE, recordField.reference, &facts))
        if (auto shown = askReference(CdbCreateGraphicRef, page.reference, ObjectClass::RecordField, ObjectBy::Id,
                                      facts.objectId))
            return std::move(*shown);
    return isNamedOnPage ? Reference(CdbRefVALUE(recordField.reference)) : Reference();
}

// A record field becomes a field on a page, and brings along the text that is read there.
bool bringTexts(const Subject& page, const Subject& from, const Subject& copy)
{
    if (from.objectClass() == ObjectClass::Group) {
        const auto members = elementsOf(objectsOf(from)), copies = elementsOf(objectsOf(copy));
        for (size_t i = 0; members && copies && i < std::min(members->size(), copies->size()); i++)
            if (!bringTexts(page, Subject((*members)[i]), Subject((*copies)[i])))
                return false;
    }
    if (from.objectClass() != ObjectClass::RecordField || copy.objectClass() != ObjectClass::Field)
        return !environment.severity;
    const Reference shown = shownOn(page, from);
    const std::optional<std::string> text = shown ? asText(valueOr(Subject(*shown).get(Property::RichText))) : "";
    return text && (text->empty() || copy.set(Property::RichText, text->c_str()));
}

VALUE copyObject(VALUE destination, VALUE value)
{
    const Subject object(value), target(destination);
    if (object.objectClass() == ObjectClass::Page && target.objectClass() != ObjectClass::Page)
        return emptyValue;
    const Reference copy(CdbCopyObjectVALUE(&environment, 0, environment.instance, object.reference, target.reference));
    if (!copy || environment.severity)
        return noValue;
    const VALUE result = scriptValue(*copy);
    if (target.objectClass() == ObjectClass::Page && !bringTexts(target, object, Subject(result)))
        return noValue;
    if (!environment.severity && !object.isViewer())
        tellScripts(*copy, ScriptMessage::Make);
    return result;
}

// A record field that was named on a page is that of the background. None: see the script error.
Reference storedObjectOf(const Subject& object)
{
    ObjectFacts facts;
    if (!succeeded(ask(CdbQueryVALUE, object.reference, &facts).status()))
        return {};
    const Result<Reference> layer = askReference(CdbLayerOfVALUE, object.reference);
    if (object.objectClass() != ObjectClass::RecordField || !layer || classOfReference(**layer) != ObjectClass::Page)
        return Reference(CdbRefVALUE(object.reference));
    const Result<Reference> background = askReference(CdbParentVALUE, **layer);
    return succeeded(background.status())
        ? findGraphic(**background, ObjectClass::RecordField, ObjectBy::Id, facts.objectId)
        : Reference();
}

Reference groupAround(const Subject& object)
{
    const Result<Reference> parent = askReference(CdbParentVALUE, object.reference);
    return parent && *parent && classOfReference(**parent) == ObjectClass::Group ? *parent : Reference();
}

bool deleteObject(VALUE value)
{
    const Subject object(value);
    if (object.isViewer() || object.isBook() || object.objectClass() == ObjectClass::Background || !object.isInStore())
        return raiseError(SeverityValue, ScriptError::NotAGraphic, value), false;
    const Reference stored = storedObjectOf(object);
    if (!stored || !tellScripts(*stored, ScriptMessage::Destroy))
        return false;
    return CdbDeleteObjectVALUE(&environment, environment.instance, *stored);
}

// A group is never left with fewer than two members.
bool isNeededInItsGroup(const Subject& object)
{
    const Reference group = groupAround(object);
    return group && storeGet(*group, Property::MemberCount).value_or(0) < 3;
}

bool moveWithinLayer(const Subject& object, const Subject& container)
{
    const OP record = CdbObjectOfVALUE(container.reference);
    return succeeded(record ? Status::Ok : Status::NotFound)
        && storeSend(object.reference, StoreMessage::MoveToContainer, handleOfRecord(record));
}

VALUE moveObject(VALUE destination, VALUE value)
{
    using enum ObjectClass;
    const Subject object(value), target(destination);
    if (object.reference == target.reference || isNeededInItsGroup(object))
        return emptyValue;
    if (!std::ranges::count(std::array{Book, Background, Page, Group}, target.objectClass()))
        return raiseError(SeverityValue, ScriptError::InvalidParameter, destination), emptyValue;
    // One that can't be deleted afterwards must not be copied either.
    if (object.isViewer())
        return raiseError(SeverityValue, ScriptError::NotAGraphic, value), emptyValue;
    if (kindOf(object.reference) == KindCdbGraphic && CdbSameVALUEP(object.reference, target.reference, Same::Layer))
        return moveWithinLayer(object, target) ? value : emptyValue;
    const VALUE copy = copyObject(destination, value);
    if (copy == noValue || copy == emptyValue || environment.severity)
        return emptyValue;
    ObjectFacts facts;
    if (deleteObject(value) || !ask(CdbQueryVALUE, object.reference, &facts))
        return copy;
    // The page on show, or what its own script keeps: it stays, and isn't there twice.
    CdbDeleteObjectVALUE(&environment, environment.instance, storeReference(copy));
    return emptyValue;
}

bool copyObjectProperties(VALUE to, VALUE from)
{
    const Subject source(from), target(to);
    if (source.reference == target.reference)
        return true;
    if (source.isViewer() || source.objectClass() != target.objectClass())
        return raiseError(SeverityValue, ScriptError::ValueNotValidHere, source.isViewer() ? from : to), false;
    return CdbCopyObjectPropertiesVALUE(&environment, environment.instance, source.reference, target.reference);
}

}

BUILTIN(CopyObject, copyObject)
BUILTIN(DeleteObject, deleteObject)
BUILTIN(MoveObject, moveObject)
BUILTIN(CopyObjectProperties, copyObjectProperties)

}

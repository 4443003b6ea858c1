// Routines that make automation objects, and those that give a control something to do.

#include "base/model/classes.h"
#include "base/model/resourcedata.h"
#include "base/store/automation.h"
#include "base/tables/storemessage.h"
#include "common/globalblock.h"
#include "pcode/routinecalls.h"
#include "runtime/language/subject.h"
#include "runtime/machine/extensions.h"
#include "runtime/machine/routines.h"
#include "runtime/shared/storecalls.h"
#include "runtime/shared/viewer.h"
#include "util/controlcommands.h"
#include "util/late.h"

namespace runtime {
namespace {

// A text may name it.
Subject containerIn(VALUE given)
{
    const ErrorsOff quietly;
    VALUE object = noValue;
    if (given != emptyValue && given != noValue)
        ObjectArgResolve(given, &object, false);
    return Subject(object);
}

// The container gets the object's events.
VALUE createAutoObject(VALUE container, const char* className)
{
    const Subject target = containerIn(container);
    if (target.given != noValue && !target.isInStore())
        return raiseError(SeverityValue, ScriptError::NotAnObject, container), emptyValue;
    const Reference counted(CdbRefVALUE(target.reference));
    const VALUE made =
        CreateAutomationObject(&environment, className ? className : "", mainViewer().instance, *counted);
    if (made == emptyValue)
        raiseError(SeverityNumber, Status::CreateObjectFailed);
    return made;
}

bool urlDownloadAbort(uint32_t download) { return UrlDownloadAbortEx(download) != 0; }

bool oleAction(const char* action, VALUE object)
{
    return storeSend(object, StoreMessage::OleAction, action ? action : "").has_value();
}

// An argument by reference of the event that is being handled.
bool ocxSetParameterValue(VALUE value, VALUE position, VALUE control)
{
    const VALUE both = listValue(std::array{position, value});
    if (both == emptyValue)
        return false;
    if (storeSend(control, StoreMessage::SetControlParameter, &environment, both).value_or(0))
        return true;
    raiseError(SeverityNumber, Status::OutOfRange);
    return false;
}

VALUE importPhoto(VALUE, VALUE, VALUE, VALUE, VALUE, VALUE)
{
    raiseError(SeverityNumber, Status::NoLongerSupported);
    return emptyValue;
}

bool IsOcxObject(VALUE object)
{
    const SourceKind kind = ExtObjectKind(object);
    return kind == SourceKind::OldControl || kind == SourceKind::Control;
}

VALUE ocxLoadPicture(VALUE source, VALUE control)
{
    if (!IsOcxObject(control))
        return raiseError(SeverityValue, ScriptError::NotAControl, control), noValue;
    const auto send = [&](const OcxPicture& picture) {
        return valueOr(storeSend(control, StoreMessage::LoadControlPicture, &environment, &picture), noValue);
    };
    if (isString(source)) {
        const std::string file(textOf(&environment, source));
        return send({OcxPicture::File, std::as_bytes(std::span(file.c_str(), file.size() + 1))});
    }
    if (kindOf(source) != KindResource)
        return raiseError(SeverityValue, ScriptError::InvalidParameter, source), noValue;
    const RESREF resource = resourceOfValue(&environment, source);
    const auto extracted = ask(ResMgrExtract, resource.type, resource.id, resource.book);
    const GlobalBlock data(extracted ? *extracted : 0);
    if (data.bytes().size() < sizeof(RESDATAHEADER))
        return raiseError(SeverityNumber, ScriptError::NoMemory), noValue;
    return send({int16_t(resource.type), data.bytes()});
}

}

BUILTIN(CreateAutoObject, createAutoObject)
BUILTIN(UrlDownloadAbort, urlDownloadAbort)
BUILTIN(Ole2action, oleAction)
BUILTIN(OcxSetParameterValue, ocxSetParameterValue)
BUILTIN(ImportPhoto, importPhoto)
BUILTIN(OcxLoadPicture, ocxLoadPicture)

}

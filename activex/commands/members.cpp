// The commands that reach a control's own properties and methods. A failure is told to the script at once,
// and the store then sees Status::Failed.

#include "activex/commands.h"

#include "activex/inner/host.h"
#include "activex/inner/object.h"
#include "activex/inner/site.h"
#include "base/value/value.h"
#include "common/guards.h"

using namespace activex;

namespace {

// Finds a control's members in the tables of its type descriptor, and reads, writes or calls them
// through the site's dispatch object. A command looks up the site and the member, runs its work
// with a cleared error, and reports a failure from there. Permission checks come before the object
// is asked, and commands that may alter the control let the site note the change afterwards. The
// shared state is site.error: the steps leave their failure in it, and both the report and the
// noting of changes read it. Script commands convert script values, while the Variant ones work on
// the caller's VARIANTs.
const CPropertyDescriptor* findProperty(const ComPtr<Site>& site, auto key)
{
    const CControlTypeDescriptor* const type = site ? site->typeDescriptor() : nullptr;
    return type && type->propertyTable ? type->propertyTable->find(key) : nullptr;
}

// The pointer to member picks the table, so methods and events share this lookup. The result
// points into the type descriptor and isn't a copy; it is null without a site, a descriptor or
// that table.
const CMemberTable* tableOf(const ComPtr<Site>& site, std::optional<CMemberTable> CControlTypeDescriptor::*which)
{
    const CControlTypeDescriptor* const type = site ? site->typeDescriptor() : nullptr;
    return type && type->*which ? &*(type->*which) : nullptr;
}

const CMemberTable* methodsOf(const ComPtr<Site>& site) { return tableOf(site, &CControlTypeDescriptor::methodTable); }

const FUNCDESC* findMethod(const CMemberTable* table, const char* name)
{
    const FUNCDESC* const function = table && name ? table->FindFunction(table->FindMemberId(name)) : nullptr;
    // The table can also describe property accessors under a name, and those must not pass for
    // methods.
    return function && function->invkind == DISPATCH_METHOD ? function : nullptr;
}

// A control that isn't in a view is called for whoever is current.
Caller callerOf(Site& site)
{
    const uint16_t view = site.viewId() ? site.viewId() : host::VLCurrentCDBID(0);
    return {site.error.GetEnvironment(view), view};
}

bool fail(Site& site, Failure failure, std::string_view name = {})
{
    site.error.SetCodeAndText(failure, name);
    return false;
}

// The events that the work causes get through, also when it is the script of an event that asks for it.
bool call(STATUS* status, Site& site, auto work)
{
    const Replaced sending(site.isSendingEvent, false);
    const Caller caller = callerOf(site);
    // Cleared first, so that the report below and the later look in noteChange see only what this
    // work has left.
    site.error.SetCode(Failure::None);
    if (site.dispatch.GetDispatch() ? work() : fail(site, Failure::InObject))
        return true;
    // The one place where a failed work is told to the script. The steps inside only fill in
    // site.error, so that nothing is reported twice.
    site.error.ReportForSite(caller.packet, caller.instance);
    *status = STATUS(Status::Failed);
    return false;
}

// The key is a number or a name.
bool withProperty(STATUS* status, OcxSite* given, auto key, auto work)
{
    // This counted reference keeps the site alive while the work runs, even if a script that it
    // sets off lets the object go.
    const ComPtr<Site> site = Site::find(given);
    if (const CPropertyDescriptor* const property = findProperty(site, key))
        return call(status, *site, [&] { return work(*site, *property); });
    *status = STATUS(Status::PropertyFailed);
    return false;
}

// What fails may have done half of its work.
bool noteChange(STATUS* status, OcxSite* given, bool isDone)
{
    // Looked up afresh, since the work has already run and may have ended the site. Then there is
    // nothing to note and isDone stands.
    const ComPtr<Site> site = Site::find(given);
    const Status kept = site ? site->noteChange() : Status::Ok;
    // A control that has no way to save itself can be used all the same.
    if (!isDone || kept == Status::Ok || (kept == Status::Failed && site->error.code == Failure::None))
        return isDone;
    *status = STATUS(kept);
    // The work itself was done; false and the status say that its effect couldn't be kept.
    return false;
}

bool changeProperty(STATUS* status, OcxSite* given, auto key, auto work)
{
    // The work is an argument here, so it has finished before noteChange begins, which then runs
    // whether it succeeded or not.
    return noteChange(status, given, withProperty(status, given, key, work));
}

// A method may alter the control in ways that can't be told from outside, so each call that is
// made counts as a change. A plain read of a property doesn't.
bool withMethod(STATUS* status, OcxSite* given, const char* name, auto work)
{
    const ComPtr<Site> site = Site::find(given);
    if (const FUNCDESC* const method = findMethod(methodsOf(site), name))
        return noteChange(status, given, call(status, *site, [&] { return work(*site, *methodsOf(site), *method); }));
    *status = STATUS(Status::UnknownControlMember);
    return false;
}

// Without an id to get by, the property can't be read in either mode. A missing readable flag
// holds back only an author, with NotGettableNow; a reader passes and leaves the answer to the
// object.
bool mayRead(Site& site, const CPropertyDescriptor& property)
{
    if (property.getId == DISPID_UNKNOWN)
        return fail(site, Failure::NotGettable, property.name);
    return property.readable || !site.isAuthorMode() || fail(site, Failure::NotGettableNow, property.name);
}

bool mayWrite(Site& site, const CPropertyDescriptor& property)
{
    // One id is enough, because putPropertyEitherWay can do with either of them.
    if (property.putId == DISPID_UNKNOWN && property.putRefId == DISPID_UNKNOWN)
        return fail(site, Failure::NotSettable, property.name);
    return property.writable || !site.isAuthorMode() || fail(site, Failure::NotSettableNow, property.name);
}

// Judged by the declared type alone, without asking the control. Such a property accepts indexes
// although it has no parameters, since they may be meant for the object that it holds.
bool mayBeCollection(const CPropertyDescriptor& property)
{
    return property.typeCode == ArgumentType::Object || property.typeCode == ArgumentType::Variant;
}

bool normalize(Site& site, VARIANT& result) { return NormalizeVariant(result) || fail(site, Failure::TypeMismatch); }

bool read(Site& site, const CPropertyDescriptor& property, std::span<const VARIANT> indexes, VARIANT& result)
{
    // Frees what the caller's VARIANT held, so it must be initialised. A refusal by mayRead then
    // leaves it empty rather than with an old value.
    VariantClear(&result);
    return mayRead(site, property)
        && site.dispatch.GetProperty(property.getId, indexes, result, property.name, site.error)
        && normalize(site, result);
}

// An author sets no value that he couldn't read back.
bool mayWriteVariant(Site& site, const CPropertyDescriptor& property)
{
    // Takes the trial read and is thrown away. Only an author's write is tried like this, and not
    // for a property with parameters, as there are no indexes to read it by. A failed trial is
    // told as NotSettableNow.
    OwnedVariant present;
    return mayWrite(site, property)
        && (!site.isAuthorMode() || property.parameterCount > 0 || read(site, property, {}, present)
            || fail(site, Failure::NotSettableNow, property.name));
}

// The value comes first.
bool write(Site& site, const CPropertyDescriptor& property, std::span<VARIANT> arguments)
{
    fillInMissing(arguments[0], property.declaredType);
    // Coerces in place, so the caller's VARIANT may have another type afterwards. The table can be
    // reached without a check because the property was found in it. The arguments can't be empty
    // here.
    if (!CoerceVariant(arguments[0], site.typeDescriptor()->propertyTable->typeInfo(), property.type))
        return fail(site, Failure::TypeMismatch, property.name);
    return site.dispatch.putPropertyEitherWay(property.putId, property.putRefId, arguments, property.name, site.error);
}

bool writeIndexed(Site& site, const CPropertyDescriptor& property, std::span<VARIANT> arguments)
{
    if (!mayWriteVariant(site, property))
        return false;
    if (arguments.empty() || (property.parameterCount == 0 && !mayBeCollection(property)))
        return fail(site, Failure::IndexCount, property.name);
    OwnedVariant held;
    // The property is written directly when it takes indexes itself, when there is only a value,
    // or when reading it gives no object. Otherwise the indexes belong to the object it holds:
    // with no parameters and the arguments {value, 3}, that object is fetched and its default
    // member gets both.
    if (property.parameterCount > 0 || arguments.size() == 1 || !read(site, property, {}, held)
        || held.vt != VT_DISPATCH || !held.pdispVal)
        return write(site, property, arguments);

    CAutomationObject collection(site.viewId());
    collection.Attach(held.pdispVal);
    const bool isDone = collection.SetPropertyVariant(DISPID_VALUE, arguments);
    // The collection has an error of its own, and the report is made from that of the site. It is
    // copied after a success too, since noteChange looks at the code.
    site.error = collection.error;
    return isDone;
}

// A failure shows in status, which callers have to look at; the value returned doesn't tell.
// Checking the index count and converting the result are left to GetPropertyToScript.
VALUE readAsValue(STATUS* status, OcxSite* given, auto key, VALUE indexes)
{
    ArgumentValue result;
    withProperty(status, given, key, [&](Site& site, const CPropertyDescriptor& property) {
        return mayRead(site, property)
            && site.dispatch.GetPropertyToScript(callerOf(site), property, indexes, ResultAs::ScriptValue, result,
                                                 site.error);
    });
    return valueIn(result.value);
}

BSTR describe(const CMemberTable* table, const char* name, bool isEvent)
{
    const FUNCDESC* const function = findMethod(table, name);
    // The caller owns the string and frees it with SysFreeString. An unknown name gets a string as
    // well, not null.
    return SysAllocString(function ? table->describe(*function, isEvent) : "");
}

}

// Properties

VALUE DoGetInstalledProp(OP, STATUS* status, Property number, ARG, ARG, OcxSite* given)
{
    return readAsValue(status, given, uint16_t(number), emptyValue);
}

int DoSetInstalledProp(OP, STATUS* status, Property number, ARG value, ARG, OcxSite* given)
{
    return changeProperty(status, given, uint16_t(number), [&](Site& site, const CPropertyDescriptor& property) {
        // Unlike the Variant command, this one makes no trial read for an author.
        return mayWrite(site, property)
            && site.dispatch.SetPropertyFromScript(callerOf(site), property, {property.typeCode, value}, site.error);
    });
}

int DoGetInstalledPropVariant(OP, STATUS* status, Property number, VARIANT* result, OcxSite* given)
{
    return withProperty(status, given, uint16_t(number), [&](Site& site, const CPropertyDescriptor& property) {
        return read(site, property, {}, *result);
    });
}

int DoSetInstalledPropVariant(OP, STATUS* status, Property number, VARIANT* value, OcxSite* given)
{
    return changeProperty(status, given, uint16_t(number), [&](Site& site, const CPropertyDescriptor& property) {
        return mayWriteVariant(site, property) && write(site, property, {value, 1});
    });
}

// Properties with indexes

int DoCmdQueryPropertyArray(OP, STATUS*, const char* name, OcxSite* given)
{
    const CPropertyDescriptor* const property =
        name ? findProperty(Site::find(given), std::string_view(name)) : nullptr;
    return property && (property->parameterCount > 0 || mayBeCollection(*property));
}

VALUE DoCmdGetPropertyArrayValue(OP, STATUS* status, const char* name, VALUE indexes, OcxSite* given)
{
    // The name can't be null in the commands that build a string_view from it at once; the query
    // above checks it first.
    return readAsValue(status, given, std::string_view(name), indexes);
}

// It has no indexes to go by.
int DoCmdSetPropertyArrayValue(OP, STATUS* status, const char* name, VALUE, OcxSite* given)
{
    return withProperty(status, given, std::string_view(name), [](Site& site, const CPropertyDescriptor& property) {
        return fail(site, Failure::IndexCount, property.name);
    });
}

int DoCmdGetPropertyArrayValueVariant(OP, STATUS* status, const char* name, VARIANT* result, int count,
                                      VARIANT* indexes, OcxSite* given)
{
    return withProperty(status, given, std::string_view(name), [&](Site& site, const CPropertyDescriptor& property) {
        if (property.parameterCount > 0)
            return read(site, property, {indexes, size_t(count)}, *result);
        // A possible collection is handed over whole and the indexes aren't used: unlike in
        // writeIndexed, nothing is looked up in it here.
        return mayBeCollection(property) ? read(site, property, {}, *result)
                                         : fail(site, Failure::IndexCount, property.name);
    });
}

int DoCmdSetPropertyArrayValueVariant(OP, STATUS* status, const char* name, int count, VARIANT* arguments,
                                      OcxSite* given)
{
    return changeProperty(status, given, std::string_view(name), [&](Site& site, const CPropertyDescriptor& property) {
        // The count includes the value, so a value with one index makes 2.
        return writeIndexed(site, property, {arguments, size_t(count)});
    });
}

// Methods and events

int DoCmdQueryInstalledMethod(OP, STATUS*, const char* name, OcxSite* given)
{
    return findMethod(methodsOf(Site::find(given)), name) != nullptr;
}

VALUE DoCmdCallInstalledMethod(OP, STATUS* status, const char* name, VALUE arguments, OcxSite* given)
{
    // Set beforehand, so that an unknown method, or a call that fails before it has a result,
    // returns emptyValue.
    ArgumentValue result = {ArgumentType::Variant, toArg(emptyValue)};
    withMethod(status, given, name, [&](Site& site, const CMemberTable& methods, const FUNCDESC& method) {
        return site.dispatch.CallMethodWithScriptArgs(callerOf(site), methods, method, arguments, ResultAs::ScriptValue,
                                                      result, site.error);
    });
    return valueIn(result.value);
}

int DoCmdCallInstalledMethodVariant(OP, STATUS* status, const char* name, VARIANT* result, int count, VARIANT* given,
                                    OcxSite* ofSite)
{
    const std::span arguments(given, size_t(count));
    return withMethod(status, ofSite, name, [&](Site& site, const CMemberTable& methods, const FUNCDESC& method) {
        fitArguments(methods.typeInfo(), method, arguments);
        // The result can't be null, as normalize needs it. When normalize fails the method has
        // already run, and its effects remain.
        return site.dispatch.CallMember({method.memid, DISPATCH_METHOD, arguments, result}, method.name, site.error)
            && normalize(site, *result);
    });
}

int DoCmdSendOcxSetParam(OP, STATUS*, int position, VARIANT* value, OcxSite* given)
{
    const ComPtr<Site> site = Site::find(given);
    // Goes to the event sink and not through call, so a failure is neither reported to the script
    // nor put into status.
    return site && site->eventSink.WriteBackArgument(position, *value);
}

// Without a count.
IDispatch* DoCmdGetIDispatch(OP, STATUS*, OcxSite* given)
{
    const ComPtr<Site> site = Site::find(given);
    // A caller that keeps the pointer longer than the site lives has to add a reference of its
    // own.
    return site ? site->dispatch.GetDispatch() : nullptr;
}

VALUE DoGetMethodNames(OP, STATUS*, OcxSite* given)
{
    const ComPtr<Site> site = Site::find(given);
    if (!methodsOf(site))
        return emptyValue;
    const auto [packet, instance] = callerOf(*site);
    VALUE list, item;
    if (!packet || !host::VLVALUEnewSTACK(packet, &list, 0, instance))
        return emptyValue;
    // All names or none: if one can't be converted or pushed, the part of the list made so far is
    // dropped.
    for (const std::string& name : methodsOf(site)->methodNames())
        if (!host::VLCtoVALUE(packet, &item, KindString, name.c_str(), instance)
            || !host::VLSTACKpush(packet, list, item, instance))
            return emptyValue;
    return list;
}

BSTR DoGetMethodNamesBSTR(OP, OcxSite* given)
{
    std::string all;
    // The names are joined by commas without spaces, as in "Play,Stop". With no methods the result
    // is null.
    if (const CMemberTable* const methods = methodsOf(Site::find(given)))
        for (const std::string& name : methods->methodNames())
            all += (all.empty() ? "" : ",") + name;
    return all.empty() ? nullptr : SysAllocString(all);
}

BSTR DoGetMethodInfoBSTR(OP, OcxSite* given, const char* name)
{
    return describe(methodsOf(Site::find(given)), name, false);
}

BSTR DoGetEventInfoBSTR(OP, OcxSite* given, const char* name)
{
    // Events are described from their own table, but findMethod filters them the same way, so only
    // entries of the method kind are found.
    return describe(tableOf(Site::find(given), &CControlTypeDescriptor::eventTable), name, true);
}

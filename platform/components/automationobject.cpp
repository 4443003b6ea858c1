// A call that arrives at an object is fitted to its description; an event leaves it for all who listen.

#include "platform/automationobject.h"

#include "common/guards.h"
#include "platform/settings.h"

namespace platform {
namespace {

// Masks an INVOKEKIND or the flags of Invoke: non-zero means that a property is set, by value or
// by reference, and so that the last parameter is the new value.
constexpr uint16_t anyPut = DISPATCH_PROPERTYPUT | DISPATCH_PROPERTYPUTREF;

// The type that an argument has when it is passed for this one.
VARTYPE passedType(ITypeInfo& owner, const TYPEDESC& type)
{
    // Recurses through what is pointed to, so a pointer to an alias of VT_I4 becomes VT_BYREF |
    // VT_I4.
    if (type.vt == VT_PTR)
        return VT_BYREF | passedType(owner, *type.lptdesc);
    // Whatever its elements are declared as, an array is passed as one of variants.
    if (type.vt == VT_SAFEARRAY)
        return VT_ARRAY | VT_VARIANT;
    ComPtr<ITypeInfo> named;
    if (type.vt != VT_USERDEFINED || FAILED(owner.GetRefTypeInfo(type.hreftype, named.put())))
        return type.vt;
    const TYPEATTR& meant = named->GetTypeAttr();
    // The alias is resolved by the description that holds it, not by the owner: a hreftype has a
    // meaning only for the ITypeInfo that it comes from.
    if (meant.typekind == TKIND_ALIAS)
        return passedType(*named, meant.tdescAlias);
    return meant.typekind == TKIND_ENUM ? VT_I4 : VT_DISPATCH;
}

// Null when the call has none for that position. The new value of a property is the last.
const VARIANT* findArgument(const DISPPARAMS& given, uint32_t position, bool isNewValue = false)
{
    // Names come first, as named arguments stand at the front of rgvarg and may be in any order.
    for (uint32_t i = 0; i < given.cNamedArgs; ++i)
        if (given.rgdispidNamedArgs[i] == (isNewValue ? DISPID_PROPERTYPUT : DISPID(position)))
            return &given.rgvarg[i];
    // The arguments without a name follow the named ones, last first. With cArgs 3 and cNamedArgs
    // 1, position 0 is rgvarg[2], position 1 is rgvarg[1], and position 2 is null. The subtraction
    // needs cNamedArgs <= cArgs, which DispInvoke checks.
    return position < given.cArgs - given.cNamedArgs ? &given.rgvarg[given.cArgs - 1 - position] : nullptr;
}

// A value that is given for a reference lies in `spare` during the call.
HRESULT fitArgument(const VARIANT& given, VARTYPE type, VARIANT& argument, VARIANT& spare)
{
    // The same type with nothing to own is passed on bit for bit. A reference of the right type
    // thus still points to the caller's variable, and what the object writes arrives there.
    if (given.vt == type && !VariantOwnsData(type)) {
        argument = given;
        return S_OK;
    }
    const auto valueType = VARTYPE(type & ~VT_BYREF);
    VARIANT& value = type & VT_BYREF ? spare : argument;
    const HRESULT result =
        valueType == VT_VARIANT ? VariantCopyInd(&value, &given) : VariantChangeType(&value, &given, valueType);
    // The reference leads into the spare: to the whole VARIANT when one is declared, else to its
    // value. What the object writes there stays in the spare and doesn't reach the caller.
    if (type & VT_BYREF)
        argument = VariantOfPointer(type, valueType == VT_VARIANT ? static_cast<void*>(&spare) : &spare.llVal);
    return result;
}

VARIANT leftOut() { return VariantOfNumber(VT_ERROR, DISP_E_PARAMNOTFOUND); }

// The object may change a variant in place, so that one must not share anything with the caller's.
bool canBeLent(VARTYPE given, VARTYPE declared)
{
    if (declared == VT_VARIANT)
        return given <= VT_DATE || given == VT_BOOL;
    // A lent text or object is still the caller's. VT_ERROR goes the slow way, since it may mean
    // that the argument was left out. Declared pointers and named types equal no given type, so
    // they go that way too.
    return given == declared && given != VT_ERROR;
}

// One call of Invoke, held as references to what the caller has passed, so it must not outlive
// that call. The quick way in call() lends the arguments as they are; callWithCopies() finds them
// by name and converts them. Both end in hand().
struct Incoming {
    DispatchTarget& target;
    ITypeInfo& type;
    DISPID id;
    const DISPPARAMS& given;
    VARIANT* result;
    EXCEPINFO* exception;
    uint32_t* badArgument;

    HRESULT call(INVOKEKIND kind, std::span<const PARAMDESC> parameters) const
    {
        if (given.cArgs > parameters.size())
            return DISP_E_BADPARAMCOUNT;
        // Mostly the caller has read the description, and nothing must be made or freed.
        std::array<VARIANT, 4> lent;
        if (parameters.size() > lent.size() || !isInOrder(kind, parameters.size()))
            return callWithCopies(kind, parameters);
        for (uint32_t i = 0; i < parameters.size(); ++i) {
            const VARIANT* const argument = i < given.cArgs ? &given.rgvarg[given.cArgs - 1 - i] : nullptr;
            // Neither case is a failure yet: callWithCopies() converts an argument of another
            // type, and picks the error for a required one that is missing. What was lent so far
            // owns nothing, so it can be dropped here.
            if (argument ? !canBeLent(argument->vt, parameters[i].type.vt) : !(parameters[i].flags & PARAMFLAG_FOPT))
                return callWithCopies(kind, parameters);
            // Field by field, as it has just been written: reading it whole would have to wait for that.
            lent[i] = argument ? VariantOfNumber(argument->vt, argument->llVal) : leftOut();
        }
        // What the object has made of a variant is ours.
        const AtExit clear([&] {
            // Only variants are looked at. A parameter declared as VT_BSTR still holds the
            // caller's own text, which must not be freed here.
            for (uint32_t i = 0; i < parameters.size(); ++i)
                if (parameters[i].type.vt == VT_VARIANT && VariantOwnsData(lent[i].vt))
                    VariantClear(&lent[i]);
        });
        return hand(kind, std::span(lent).first(parameters.size()));
    }

    // The new value of a property has a name, but stands where the last argument would.
    bool isInOrder(INVOKEKIND kind, size_t parameterCount) const
    {
        // With two parameters and two arguments, the new value is rgvarg[0], just where the
        // reversed order has the last parameter. With an optional one left out before it, the
        // places no longer match, and findArgument() must look for the name.
        return given.cNamedArgs == 0
            || (kind & anyPut && given.cNamedArgs == 1 && given.rgdispidNamedArgs[0] == DISPID_PROPERTYPUT
                && given.cArgs == parameterCount);
    }

    [[gnu::noinline]] HRESULT callWithCopies(INVOKEKIND kind, std::span<const PARAMDESC> parameters) const
    {
        // Both lists have their full length from the start and live until the call is over,
        // because arguments[i] may point into spare[i].
        VariantList arguments(parameters.size()), spare(parameters.size());
        for (uint32_t i = 0; i < parameters.size(); ++i) {
            const VARIANT* const argument = findArgument(given, i, kind & anyPut && i + 1 == parameters.size());
            // A caller can leave out an argument in the middle by passing this error value in its
            // place. For a required parameter that gives another error than passing nothing at
            // all.
            if (!argument || (argument->vt == VT_ERROR && argument->scode == DISP_E_PARAMNOTFOUND)) {
                if (!(parameters[i].flags & PARAMFLAG_FOPT))
                    return argument ? DISP_E_PARAMNOTOPTIONAL : DISP_E_BADPARAMCOUNT;
                arguments[i] = leftOut();
            } else if (const HRESULT fitted =
                           fitArgument(*argument, passedType(type, parameters[i].type), arguments[i], spare[i]);
                       FAILED(fitted)) {
                // The index is that in rgvarg, which runs backwards: of two arguments without
                // names, the first is number 1.
                if (badArgument)
                    *badArgument = uint32_t(argument - given.rgvarg);
                return fitted;
            }
        }
        return hand(kind, arguments);
    }

    [[gnu::always_inline]] HRESULT hand(INVOKEKIND kind, std::span<VARIANT> arguments) const
    {
        // A caller may pass null for the result or the exception, but callMember() gets
        // references, so these two stand in and are dropped afterwards.
        OwnedVariant unwanted;
        EXCEPINFO unheard;
        return target.callMember({id, kind, arguments, result ? *result : unwanted, exception ? *exception : unheard});
    }
};

// An object without a class of its own: one function answers for all members, and tells them apart
// by what the MemberCall says.
class FunctionObject final : public AutomationObject<> {
public:
    FunctionObject(ITypeInfo* type, std::function<HRESULT(const MemberCall&)> work)
        : AutomationObject(type), work_(std::move(work))
    {
    }

private:
    HRESULT callMember(const MemberCall& call) override { return work_(call); }

    std::function<HRESULT(const MemberCall&)> work_;
};

}

HRESULT DispGetParam(const DISPPARAMS* parameters, uint32_t position, VARTYPE type, VARIANT* result,
                     uint32_t* badArgument)
{
    const VARIANT* const argument = findArgument(*parameters, position);
    if (!argument)
        return DISP_E_PARAMNOTFOUND;
    // The caller's argument stays as it is; the converted value replaces what the result held, and
    // only when the conversion succeeds.
    const HRESULT changed = VariantChangeType(result, argument, type);
    if (FAILED(changed) && badArgument)
        *badArgument = uint32_t(argument - parameters->rgvarg);
    return changed;
}

HRESULT DispInvoke(DispatchTarget& target, ITypeInfo& type, DISPID id, uint16_t flags, DISPPARAMS* parameters,
                   VARIANT* result, EXCEPINFO* exception, uint32_t* badArgument)
{
    if (!parameters || parameters->cNamedArgs > parameters->cArgs)
        return E_INVALIDARG;
    const Incoming incoming = {target, type, id, *parameters, result, exception, badArgument};
    const TYPEATTR& members = type.GetTypeAttr();
    // Flags may name several kinds at once, such as a method or a property that is read. The first
    // function that fits decides, and the object is told that function's kind, not the flags.
    for (const FUNCDESC& function : members.functions)
        if (function.memid == id && function.invkind & flags)
            return incoming.call(function.invkind, function.parameters);
    for (const VARDESC& variable : members.variables) {
        if (variable.memid == id && flags & DISPATCH_PROPERTYGET)
            return incoming.call(DISPATCH_PROPERTYGET, {});
        // A variable is set like a property with one unnamed parameter. One that is read-only
        // falls through and counts as not found.
        if (variable.memid == id && flags & anyPut && !(variable.flags & MEMBERFLAG_READONLY))
            return incoming.call(DISPATCH_PROPERTYPUT, std::array{PARAMDESC{"", variable.type}});
    }
    return DISP_E_MEMBERNOTFOUND;
}

HRESULT CreateStdDispatch(ITypeInfo* type, std::function<HRESULT(const MemberCall&)> work, IDispatch** object)
{
    // The arguments are checked before anything is made. The new object has no count yet;
    // GiveOut() gives it the first, which is the caller's.
    return type && object ? GiveOut(new FunctionObject(type, std::move(work)), object) : E_INVALIDARG;
}

HRESULT EventSource::find(const IID& events, IConnectionPoint** point)
{
    GiveOut(events == events_ ? this : nullptr, point);
    return events == events_ ? S_OK : CONNECT_E_NOCONNECTION;
}

HRESULT EventSource::raise(DISPID event, std::span<const VARIANT> arguments)
{
    // A sink may let go of the last other count of the owner, and this source with it, while the
    // loop still runs.
    const ComPtr<IUnknown> stays = &owner_;
    HRESULT outcome = S_OK;
    // A sink may leave, and others may come, while it is called.
    for (size_t i = 0; i < sinks_.size(); ++i) {
        // A count of its own, not a reference into the list: the list may move when a sink is
        // added, and Unadvise() may empty this place during the call.
        const ComPtr<IDispatch> sink = sinks_[i];
        // Invoke wants the last argument first. The array is made anew for each sink, so that one
        // which writes to its entries doesn't change what the next one gets.
        std::vector<VARIANT> lastFirst(arguments.rbegin(), arguments.rend());
        DISPPARAMS parameters = {lastFirst.data(), nullptr, uint32_t(lastFirst.size())};
        const HRESULT result = !sink ? S_OK
                                     : sink->Invoke(event, IID_NULL, LOCALE_USER_DEFAULT, DISPATCH_METHOD, &parameters,
                                                    nullptr, nullptr, nullptr);
        // A failure doesn't keep the event from the other sinks; the last failure is what the
        // caller hears.
        if (FAILED(result))
            outcome = result;
    }
    return outcome;
}

HRESULT EventSource::QueryInterface(const IID& wanted, void** object)
{
    // The connection point is an object apart from its owner: it answers for its own interface and
    // those that this extends, and never leads to the owner's.
    const bool has = HasInterface<IConnectionPoint>(wanted);
    *object = ComPtr<IConnectionPoint>(has ? this : nullptr).detach();
    return has ? S_OK : E_NOINTERFACE;
}

HRESULT EventSource::Advise(IUnknown* sink, uint32_t* cookie)
{
    *cookie = 0;
    ComPtr<IDispatch> listener = QueryAs<IDispatch>(sink);
    if (!listener)
        return CONNECT_E_CANNOTCONNECT;
    // Always at the end, even when places before it are empty. The cookie is the place plus one,
    // so 0 can stand for none.
    sinks_.push_back(std::move(listener));
    *cookie = uint32_t(sinks_.size());
    return S_OK;
}

HRESULT EventSource::Unadvise(uint32_t cookie)
{
    if (cookie == 0 || cookie > sinks_.size() || !sinks_[cookie - 1])
        return CONNECT_E_NOCONNECTION;
    // The sink's count is held until the end, since letting it go may run foreign code that comes
    // back here; by then the list is in order.
    const ComPtr<IDispatch> left = std::move(sinks_[cookie - 1]);
    // Only empty places at the end go, so other cookies stay valid. Of three sinks, when 2 leaves,
    // its place stays empty; when 3 leaves too, both go, and the next sink gets cookie 2.
    while (!sinks_.empty() && !sinks_.back())
        sinks_.pop_back();
    return S_OK;
}

}

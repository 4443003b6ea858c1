// What all sinks do, and the events of objects that lie on no page.

#include "activex/inner/sinks.h"

#include "activex/inner/host.h"
#include "activex/inner/object.h"
#include "base/store/keywords.h"
#include "common/guards.h"

namespace activex {

HRESULT CopyEventArgument(const VARIANT& source, VARIANT& destination)
{
    // Follows a reference, so the destination owns a value of its own. Arrays are left as they
    // are.
    const HRESULT result = VariantCopyInd(&destination, &source);
    if (FAILED(result) || destination.vt & VT_ARRAY)
        return result;
    // Types are changed to ones that scripts can take: money and dates become text, a byte of 200
    // becomes a VT_I2 of 200, and 64-bit integers become reals, which are exact up to 2^53.
    switch (destination.vt) {
    case VT_CY:
    case VT_DATE:
        return VariantChangeType(&destination, &destination, VT_BSTR);
    case VT_I1:
    case VT_UI1:
        return VariantChangeType(&destination, &destination, VT_I2);
    case VT_I8:
    case VT_UI8:
        return VariantChangeType(&destination, &destination, VT_R8);
    case VT_BOOL:
        // Whoever takes the data for a script value finds one.
        destination.ulVal = logicalValue(destination.boolVal != 0).word;
        return S_OK;
    default:
        // A value that can't be changed arrives empty; the event is still delivered.
        if (!NormalizeVariant(destination))
            VariantClear(&destination);
        return S_OK;
    }
}

HRESULT EventSink::QueryInterface(const IID& wanted, void** object)
{
    // Objects may ask for the event interface by its own id, and get the same IDispatch. Without
    // an event table that id is refused.
    const bool has = HasInterface<IDispatch>(wanted) || (eventTable() && wanted == eventTable()->guid());
    *object = ComPtr<IDispatch>(has ? this : nullptr).detach();
    return has ? S_OK : E_NOINTERFACE;
}

HRESULT EventSink::GetTypeInfoCount(uint32_t* count)
{
    *count = 0;
    return E_NOTIMPL;
}

HRESULT EventSink::GetTypeInfo(uint32_t, uint32_t, ITypeInfo** info)
{
    *info = nullptr;
    return E_NOTIMPL;
}

HRESULT EventSink::GetIDsOfNames(std::string_view, uint32_t, DISPID* id)
{
    *id = 0;
    return E_NOTIMPL;
}

// Tests what is common to the sinks, then leaves the event to the deliver of the derived class.
HRESULT EventSink::Invoke(DISPID event, const IID& reserved, uint32_t, uint16_t flags, DISPPARAMS* parameters,
                          VARIANT* result, EXCEPINFO*, uint32_t* badArgument)
{
    constexpr uint32_t mostArguments = 255;
    // A null pointer counts as a call without arguments.
    const DISPPARAMS given = parameters ? *parameters : DISPPARAMS();
    // More names than arguments would make copyArguments read past the end of the arguments.
    if (reserved != IID_NULL || given.cNamedArgs > given.cArgs || given.cArgs > mostArguments)
        return E_INVALIDARG;
    if (result)
        *result = {};
    if (!(flags & DISPATCH_METHOD))
        return DISP_E_MEMBERNOTFOUND;
    // The handler may have the sink's owner ended.
    const ComPtr<IDispatch> stays = this;
    return deliver(event, given, badArgument);
}

HRESULT EventSink::copyArguments(const DISPPARAMS& parameters, Named named, VariantList& out, uint32_t* badArgument)
{
    for (uint32_t i = 0; i < parameters.cArgs; ++i) {
        const bool hasName = i < parameters.cNamedArgs;
        // Named arguments stand first in rgvarg and carry their position as id. The others run
        // from last to first: of three unnamed ones, i = 0 goes to position 2.
        const uint32_t position = hasName ? uint32_t(parameters.rgdispidNamedArgs[i]) : parameters.cArgs - 1 - i;
        // The place of a dropped argument is not filled; the list keeps its size.
        if (hasName && named == Named::Dropped)
            continue;
        // A negative id turns into a huge position and is refused here too. The index reported is
        // that in rgvarg, not the position.
        if (position >= out.size() || FAILED(CopyEventArgument(parameters.rgvarg[i], out[position]))) {
            if (badArgument)
                *badArgument = i;
            return DISP_E_TYPEMISMATCH;
        }
    }
    return S_OK;
}

uint32_t ObjectEventSink::Release()
{
    // The count is kept in a local because the member is gone after the delete.
    const uint32_t left = --count_;
    if (left == 0)
        delete this;
    return left;
}

const CMemberTable* ObjectEventSink::eventTable() const { return owner_ ? owner_->events() : nullptr; }

HRESULT ObjectEventSink::deliver(DISPID id, const DISPPARAMS& parameters, uint32_t* badArgument)
{
    // Events fired during a handler are dropped. eventTable() is null without an owner, so it must
    // be tested before owner_ is followed.
    if (firing_ || !eventTable() || owner_->suspended_)
        return S_OK;
    const FUNCDESC* const event = eventTable()->FindFunction(id);
    if (!event)
        return DISP_E_MEMBERNOTFOUND;
    VariantList arguments(parameters.cArgs);
    if (const HRESULT copied = copyArguments(parameters, Named::Dropped, arguments, badArgument); FAILED(copied))
        return copied;
    // Tested after the arguments, so a bad one is reported even if nobody listens.
    if (owner_->eventTarget_ == noValue)
        return S_OK;
    // The handler's name is the prefix followed by the event's name from the type description.
    const std::string name = std::string(namePrefix) + event->name;
    // Put back after the handler returns; the reference held in Invoke keeps the sink alive until
    // then. The handler may end the owner, so nothing after the call may read owner_.
    const Replaced firing(firing_, true);
    STATUS status = 0;
    host::VLAutoExecScriptVariant(&status, owner_->eventTarget_, owner_->ownerId_, name.c_str(),
                                  uint16_t(arguments.size()), arguments.data(), owner_->instanceId);
    return status ? E_FAIL : S_OK;
}

}

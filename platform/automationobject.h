// For those who write an object that scripts call: the type description answers for names and
// checks the arguments, and the object only does the work.
#pragma once

#include "platform/dispatch.h"

#include <functional>

namespace platform {

#pragma GCC visibility push(default)

// One call, fitted to its description. There is an argument for each parameter, the first one first, in the
// type declared; one for a pointer is a reference, one that was left out the VT_ERROR DISP_E_PARAMNOTFOUND.
// One that was given for a variant may be changed in place; the others may be the caller's own.
struct MemberCall {
    DISPID id;
    INVOKEKIND kind;
    std::span<VARIANT> arguments;
    VARIANT& result;
    EXCEPINFO& exception;
};

struct DispatchTarget {
    virtual HRESULT callMember(const MemberCall& call) = 0;

protected:
    ~DispatchTarget() = default;
};

HRESULT DispInvoke(DispatchTarget& target, ITypeInfo& type, DISPID id, uint16_t flags, DISPPARAMS* parameters,
                   VARIANT* result, EXCEPINFO* exception, uint32_t* badArgument);

// An object that is nothing but the function that does its calls.
HRESULT CreateStdDispatch(ITypeInfo* type, std::function<HRESULT(const MemberCall&)> work, IDispatch** object);

// The events of one interface. It is a member of the object that raises them, and shares its count.
class EventSource final : public IConnectionPoint {
public:
    EventSource(IUnknown& owner, const IID& events) : owner_(owner), events_(events) {}

    // For the owner's FindConnectionPoint.
    HRESULT find(const IID& events, IConnectionPoint** point);
    // To every sink, in the order in which they came. The first argument comes first. Answers the last failure.
    HRESULT raise(DISPID event, std::span<const VARIANT> arguments = {});

    HRESULT QueryInterface(const IID& wanted, void** object) override;
    uint32_t AddRef() override { return owner_.AddRef(); }
    uint32_t Release() override { return owner_.Release(); }
    HRESULT Advise(IUnknown* sink, uint32_t* cookie) override;
    HRESULT Unadvise(uint32_t cookie) override;

private:
    IUnknown& owner_;
    IID events_;
    std::vector<ComPtr<IDispatch>> sinks_;  // by cookie - 1
};

#pragma GCC visibility pop

// An object with IDispatch and further interfaces. It defines callMember.
template<class... Interfaces> class AutomationObject : public ComObject<IDispatch, Interfaces...>,
                                                       protected DispatchTarget {
public:
    explicit AutomationObject(ComPtr<ITypeInfo> type) : type_(std::move(type)) {}

    HRESULT GetTypeInfoCount(uint32_t* count) override
    {
        *count = 1;
        return S_OK;
    }
    HRESULT GetTypeInfo(uint32_t index, uint32_t, ITypeInfo** info) override
    {
        return index == 0 ? GiveOut(type_.get(), info) : DISP_E_BADINDEX;
    }
    HRESULT GetIDsOfNames(std::string_view name, uint32_t, DISPID* id) override
    {
        return type_->GetIDsOfNames(name, id);
    }
    HRESULT Invoke(DISPID id, const IID&, uint32_t, uint16_t flags, DISPPARAMS* parameters, VARIANT* result,
                   EXCEPINFO* exception, uint32_t* badArgument) override
    {
        return DispInvoke(*this, *type_, id, flags, parameters, result, exception, badArgument);
    }

private:
    ComPtr<ITypeInfo> type_;
};

// The type of that identifier in the text of a library; null when there is none.
inline ComPtr<ITypeInfo> TypeInfoOfText(std::string_view text, const GUID& id)
{
    ComPtr<ITypeLib> library;
    ComPtr<ITypeInfo> type;
    if (SUCCEEDED(LoadTypeLibFromText(text, library.put())))
        library->GetTypeInfoOfGuid(id, type.put());
    return type;
}

}

// What a type library says about an object: its methods, properties and events, and their types as scripts see them.
//
// Scripts write the name of a member with "ext" in front.
#pragma once

#include "base/store/variants.h"
#include "platform/dispatch.h"

#include <optional>

namespace activex {

constexpr std::string_view namePrefix = "ext";
// Looks for the name without its prefix, if it has one, and then for the whole.
DISPID findWithoutPrefix(std::string_view name, auto find)
{
    const bool hasPrefix = name.size() >= namePrefix.size()
        && std::ranges::equal(name.substr(0, namePrefix.size()), namePrefix, {}, [](char c) { return char(c | 0x20); });
    const DISPID id = hasPrefix ? find(name.substr(namePrefix.size())) : DISPID_UNKNOWN;
    return id != DISPID_UNKNOWN ? id : find(name);
}

// Types

ArgumentType ArgumentTypeCode(ITypeInfo& owner, const TYPEDESC& type);

// Pointers are followed, and named types stand for what they are passed as.
struct ResolvedType {
    VARTYPE vt = VT_VOID;
    bool isColor = false;
};
ResolvedType resolveType(ITypeInfo& owner, const TYPEDESC& type);
// The same, but money and dates are texts, and numbers of 64 bits reals.
VARTYPE ValueType(ITypeInfo& owner, const TYPEDESC& type);
// Null when it is none.
ComPtr<ITypeInfo> findEnumeration(ITypeInfo& owner, const TYPEDESC& type);

// Libraries

struct CTypeLibReference {
    GUID classId;
    ComPtr<ITypeLib> typeLib;  // null: it couldn't be loaded

    ComPtr<ITypeInfo> GetClassTypeInfo() const;
};
// Without a library, the one that the registry names for the class, or that of its server.
CTypeLibReference MakeTypeLibReference(const GUID& classId, ITypeLib* library);

using CTypeInfoHolder = ComPtr<ITypeInfo>;
enum class DefaultOf { Members, Events };
// Null when the class has none. For events without a class, that of the first class that has one.
CTypeInfoHolder findDefaultInterface(const CTypeLibReference& library, DefaultOf what);
CTypeInfoHolder findDefaultInterface(ITypeInfo& coclass, DefaultOf what);

// Members

// One call. The arguments are the last one first, and stay as they are.
struct Invocation {
    DISPID id;
    uint16_t flags;
    std::span<const VARIANT> arguments;
    VARIANT* result = nullptr;
};

// What an object has answered.
struct Outcome {
    HRESULT result = S_OK;
    EXCEPINFO exception = {};
    uint32_t badArgument = UINT32_MAX;
};

// The arguments as the object wants them: a put names its new value.
inline DISPPARAMS parametersOf(uint16_t flags, std::span<VARIANT> lastFirst)
{
    const bool isPut = flags & (DISPATCH_PROPERTYPUT | DISPATCH_PROPERTYPUTREF) && !lastFirst.empty();
    return {lastFirst.data(), isPut ? &DISPID_PROPERTYPUT : nullptr, uint32_t(lastFirst.size()), isPut};
}

// Gives the work those of a copy of the arguments.
HRESULT withParameters(const Invocation& call, auto work)
{
    VariantList copies(call.arguments.size());
    for (size_t i = 0; i < copies.size(); ++i) {
        if (!VariantOwnsData(call.arguments[i].vt))
            copies[i] = call.arguments[i];
        else if (const HRESULT copied = VariantCopy(&copies[i], &call.arguments[i]); FAILED(copied))
            return copied;
    }
    DISPPARAMS parameters = parametersOf(call.flags, copies);
    return work(parameters);
}

class CMemberTable {
public:
    explicit CMemberTable(CTypeInfoHolder type) : type_(std::move(type)), attributes_(&type_->GetTypeAttr()) {}

    ITypeInfo& typeInfo() const { return *type_; }
    const GUID& guid() const { return attributes_->guid; }
    std::span<const FUNCDESC> functions() const { return attributes_->functions; }

    // DISPID_UNKNOWN when there is none.
    DISPID FindMemberId(std::string_view name) const;
    // The first with that number, or null.
    const FUNCDESC* FindFunction(DISPID id) const;
    // The one that a call reaches, or null. Scripts read properties that way too, so it is never one that puts.
    const FUNCDESC* findCallable(DISPID id) const;
    // The names for scripts of the functions that aren't restricted.
    std::vector<std::string> methodNames() const;
    // "extMove,x,15,y,15"; a method has the type of its result in front.
    std::string describe(const FUNCDESC& function, bool isEvent) const;

    // True when it has succeeded. The object gets the arguments themselves: they were made for this call.
    bool InvokeMember(IDispatch* object, DISPID id, INVOKEKIND kind, std::span<VARIANT> lastFirst, VARIANT* result,
                      Outcome& outcome) const
    {
        DISPPARAMS parameters = parametersOf(kind, lastFirst);
        outcome.result = type_->Invoke(object, id, kind, &parameters, result, &outcome.exception, &outcome.badArgument);
        return SUCCEEDED(outcome.result);
    }

protected:
    CTypeInfoHolder type_;
    const TYPEATTR* attributes_;
};

struct CPropertyDescriptor {
    std::string name;
    TYPEDESC type = {};
    VARTYPE declaredType = VT_VOID;  // what a new value is changed to
    VARTYPE valueType = VT_VOID;
    ArgumentType typeCode = ArgumentType::None;
    DISPID getId = DISPID_UNKNOWN, putId = DISPID_UNKNOWN, putRefId = DISPID_UNKNOWN;
    uint16_t parameterCount = 0;  // its indexes
    bool visible = false, readable = false, writable = false;

    // PropertyFlags, as the store and scripts are told.
    uint16_t flags() const;
};

class CPropertyTable : public CMemberTable {
public:
    // That of the first property of a control.
    static constexpr uint16_t firstNumber = 0x9064;

    explicit CPropertyTable(CTypeInfoHolder type);

    std::span<const CPropertyDescriptor> properties() const { return properties_; }
    // By its own name, or that for scripts; by its number in the class. Null when there is none.
    const CPropertyDescriptor* find(std::string_view name) const;
    const CPropertyDescriptor* find(uint16_t number) const;

private:
    void add(const VARDESC& variable);
    void add(const FUNCDESC& accessor);
    CPropertyDescriptor& addNew(const std::string& name, const TYPEDESC& type);

    std::vector<CPropertyDescriptor> properties_;
};

}

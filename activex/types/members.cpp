// Tables of the members of one interface.

#include "activex/inner/members.h"

#include "base/model/properties.h"
#include "platform/text.h"

namespace activex {
namespace {

constexpr uint16_t notForBrowsing = MEMBERFLAG_RESTRICTED | MEMBERFLAG_HIDDEN | MEMBERFLAG_NONBROWSABLE;

}

DISPID CMemberTable::FindMemberId(std::string_view name) const
{
    return findWithoutPrefix(name, [&](std::string_view tried) {
        DISPID id;
        return SUCCEEDED(type_->GetIDsOfNames(tried, &id)) ? id : DISPID_UNKNOWN;
    });
}

const FUNCDESC* CMemberTable::FindFunction(DISPID id) const
{
    const auto found = std::ranges::find(functions(), id, &FUNCDESC::memid);
    return found != functions().end() ? &*found : nullptr;
}

const FUNCDESC* CMemberTable::findCallable(DISPID id) const
{
    for (const FUNCDESC& function : functions())
        if (function.memid == id && function.invkind & (DISPATCH_METHOD | DISPATCH_PROPERTYGET))
            return &function;
    return nullptr;
}

std::vector<std::string> CMemberTable::methodNames() const
{
    std::vector<std::string> names;
    for (const FUNCDESC& function : functions())
        if (function.invkind == DISPATCH_METHOD && !(function.flags & MEMBERFLAG_RESTRICTED))
            names.push_back(std::string(namePrefix) + function.name);
    return names;
}

std::string CMemberTable::describe(const FUNCDESC& function, bool isEvent) const
{
    std::string text = isEvent ? "" : Format("%u,", ArgumentTypeCode(*type_, function.result));
    text.append(namePrefix).append(function.name);
    for (const PARAMDESC& parameter : function.parameters)
        text += Format(",%s,%u", parameter.name, ArgumentTypeCode(*type_, parameter.type));
    return text;
}

uint16_t CPropertyDescriptor::flags() const
{
    return (readable && getId != DISPID_UNKNOWN ? PROP_READABLE : 0)
        | (writable && (putId != DISPID_UNKNOWN || putRefId != DISPID_UNKNOWN) ? PROP_SETTABLE : 0)
        | (visible ? 0 : PROP_INTERNAL) | PROP_OPTION_B | (parameterCount ? PROP_OPTION_C : 0);
}

CPropertyTable::CPropertyTable(CTypeInfoHolder type) : CMemberTable(std::move(type))
{
    for (const VARDESC& variable : attributes_->variables)
        add(variable);
    for (const FUNCDESC& function : functions())
        if (function.invkind != DISPATCH_METHOD)
            add(function);
}

const CPropertyDescriptor* CPropertyTable::find(std::string_view name) const
{
    const DISPID index = findWithoutPrefix(name, [&](std::string_view tried) {
        for (const CPropertyDescriptor& property : properties_)
            if (property.name.size() == tried.size()
                && (property.name == tried || AsciiCompare(property.name, tried) == 0))
                return DISPID(&property - properties_.data());
        return DISPID_UNKNOWN;
    });
    return index != DISPID_UNKNOWN ? &properties_[size_t(index)] : nullptr;
}

const CPropertyDescriptor* CPropertyTable::find(uint16_t number) const
{
    const size_t index = size_t(number - firstNumber);
    return index < properties_.size() ? &properties_[index] : nullptr;
}

void CPropertyTable::add(const VARDESC& variable)
{
    const uint16_t direction = variable.parameterFlags & (PARAMFLAG_FIN | PARAMFLAG_FOUT);
    CPropertyDescriptor& property = addNew(variable.name, variable.type);
    property.getId = property.putId = property.putRefId = variable.memid;
    property.readable = direction != PARAMFLAG_FIN;
    property.writable = direction != PARAMFLAG_FOUT && !(variable.flags & MEMBERFLAG_READONLY);
    property.visible = property.readable && !(variable.flags & notForBrowsing);
}

void CPropertyTable::add(const FUNCDESC& accessor)
{
    const auto known = std::ranges::find_if(
        properties_, [&](const auto& each) { return AsciiCompare(each.name, accessor.name) == 0; });
    CPropertyDescriptor* property = known != properties_.end() ? &*known : nullptr;
    if (!property) {
        // The new value of a put is no index.
        const bool hasValue = accessor.invkind != DISPATCH_PROPERTYGET && !accessor.parameters.empty();
        property = &addNew(accessor.name, hasValue ? accessor.parameters.back().type : accessor.result);
        property->parameterCount = uint16_t(accessor.parameters.size() - hasValue);
        property->readable = property->writable = !(accessor.flags & MEMBERFLAG_RESTRICTED);
        property->visible = !(accessor.flags & notForBrowsing);
    }
    (accessor.invkind == DISPATCH_PROPERTYGET       ? property->getId
         : accessor.invkind == DISPATCH_PROPERTYPUT ? property->putId
                                                    : property->putRefId) = accessor.memid;
}

CPropertyDescriptor& CPropertyTable::addNew(const std::string& name, const TYPEDESC& type)
{
    return properties_.emplace_back(name, type, resolveType(*type_, type).vt, ValueType(*type_, type),
                                    ArgumentTypeCode(*type_, type));
}

}

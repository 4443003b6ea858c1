// The type of a parameter or property, as VARIANTs and as scripts have it.

#include "activex/inner/members.h"

namespace activex {
namespace {

using enum ArgumentType;

constexpr std::pair<VARTYPE, ArgumentType> codes[] = {
    // clang-format off
    {VT_I2, Int},       {VT_I4, Long},       {VT_INT, Long},      {VT_R4, Real},       {VT_R8, Real},
    {VT_I8, Real},      {VT_UI8, Real},      {VT_CY, Text},       {VT_DATE, Text},     {VT_BSTR, Text},
    {VT_LPSTR, Text},   {VT_LPWSTR, Text},   {VT_DISPATCH, Object}, {VT_ERROR, Dword}, {VT_UNKNOWN, Dword},
    {VT_UI4, Dword},    {VT_UINT, Dword},    {VT_HRESULT, Dword}, {VT_BLOB, Dword},    {VT_BOOL, Logical},
    {VT_VARIANT, Variant}, {VT_I1, Word},    {VT_UI1, Word},      {VT_UI2, Word},      {VT_SAFEARRAY, Array},
    {VT_CARRAY, Array}, {VT_ARRAY, Array},
    // clang-format on
};

// A type behind its pointers, aliases and classes: a simple one, or the description at which they end.
struct Meant {
    VARTYPE vt = VT_USERDEFINED;
    ComPtr<ITypeInfo> named = {};
};

Meant follow(ITypeInfo& owner, const TYPEDESC& type, int depth = 0);

Meant followNamed(ITypeInfo& owner, HREFTYPE reference, int depth)
{
    constexpr int deepest = 32;
    ComPtr<ITypeInfo> named;
    if (depth > deepest || FAILED(owner.GetRefTypeInfo(reference, named.put())))
        return {};
    const TYPEATTR& attributes = named->GetTypeAttr();
    if (attributes.typekind == TKIND_ALIAS && attributes.guid != GUID_COLOR)
        return follow(*named, attributes.tdescAlias, depth + 1);
    if (attributes.typekind == TKIND_COCLASS && !attributes.interfaces.empty())
        return followNamed(*named, attributes.interfaces[0].type, depth + 1);
    return {VT_USERDEFINED, named};
}

Meant follow(ITypeInfo& owner, const TYPEDESC& type, int depth)
{
    if (type.vt == VT_PTR && type.lptdesc)
        return follow(owner, *type.lptdesc, depth);
    return type.vt == VT_USERDEFINED ? followNamed(owner, type.hreftype, depth) : Meant{type.vt};
}

ArgumentType codeOfNamed(const TYPEATTR& type)
{
    if (type.guid == GUID_COLOR)
        return Color;
    if (type.guid == IID_IFontDisp)
        return Font;
    if (type.guid == IID_IPictureDisp)
        return Picture;
    if (type.typekind == TKIND_ENUM)
        return Enumeration;
    return type.typekind == TKIND_INTERFACE || type.typekind == TKIND_DISPATCH ? Object : Long;
}

}

ArgumentType ArgumentTypeCode(ITypeInfo& owner, const TYPEDESC& type)
{
    const Meant meant = follow(owner, type);
    if (meant.named)
        return codeOfNamed(meant.named->GetTypeAttr());
    const auto found = std::ranges::find(codes, meant.vt, &std::pair<VARTYPE, ArgumentType>::first);
    return found != std::end(codes) ? found->second : meant.vt == VT_PTR ? Long : None;
}

ResolvedType resolveType(ITypeInfo& owner, const TYPEDESC& type)
{
    const Meant meant = follow(owner, type);
    if (!meant.named)
        return {meant.vt};
    const ArgumentType code = codeOfNamed(meant.named->GetTypeAttr());
    return {code == Enumeration ? VT_I2 : code == Color || code == Long ? VT_I4 : VT_DISPATCH, code == Color};
}

VARTYPE ValueType(ITypeInfo& owner, const TYPEDESC& type)
{
    const VARTYPE vt = resolveType(owner, type).vt;
    if (vt == VT_CY || vt == VT_DATE || vt == VT_LPSTR || vt == VT_LPWSTR)
        return VT_BSTR;
    return vt == VT_I8 || vt == VT_UI8 ? VARTYPE(VT_R8) : vt;
}

ComPtr<ITypeInfo> findEnumeration(ITypeInfo& owner, const TYPEDESC& type)
{
    const Meant meant = follow(owner, type);
    return meant.named && meant.named->GetTypeAttr().typekind == TKIND_ENUM ? meant.named : nullptr;
}

}

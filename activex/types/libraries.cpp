// From a class to its type library, and from there to the interfaces that matter.

#include "activex/inner/members.h"

#include "platform/text.h"

namespace activex {
namespace {

ComPtr<ITypeLib> loadLibraryOf(const GUID& classId)
{
    ComPtr<ITypeLib> library;
    const std::string id = ClassKeyValue(classId, "TypeLib"), version = ClassKeyValue(classId, "Version");
    const size_t point = version.find('.');
    if (IsGuidText(id) && point != version.npos
        && SUCCEEDED(LoadRegTypeLib(GuidOfText(id), uint16_t(IntegerOfText(version)),
                                    uint16_t(IntegerOfText(version.substr(point + 1))), library.put())))
        return library;
    const std::string inProcess = ClassKeyValue(classId, "InprocServer32");
    const std::string server = inProcess.empty() ? ClassKeyValue(classId, "LocalServer32") : inProcess;
    if (!server.empty())
        LoadTypeLib(server.c_str(), library.put());
    return library;
}

}

ComPtr<ITypeInfo> CTypeLibReference::GetClassTypeInfo() const
{
    ComPtr<ITypeInfo> type;
    if (typeLib)
        typeLib->GetTypeInfoOfGuid(classId, type.put());
    return type;
}

CTypeLibReference MakeTypeLibReference(const GUID& classId, ITypeLib* library)
{
    return {classId, library ? library : loadLibraryOf(classId)};
}

CTypeInfoHolder findDefaultInterface(const CTypeLibReference& library, DefaultOf what)
{
    if (const ComPtr<ITypeInfo> coclass = library.GetClassTypeInfo())
        return findDefaultInterface(*coclass, what);
    CTypeInfoHolder found;
    const bool takesAny = library.typeLib && library.classId.isNull() && what == DefaultOf::Events;
    for (uint32_t i = 0; takesAny && !found && i < library.typeLib->GetTypeInfoCount(); ++i)
        if (ComPtr<ITypeInfo> type; SUCCEEDED(library.typeLib->GetTypeInfo(i, type.put())))
            found = findDefaultInterface(*type, what);
    return found;
}

CTypeInfoHolder findDefaultInterface(ITypeInfo& coclass, DefaultOf what)
{
    constexpr uint16_t both = IMPLTYPEFLAG_FDEFAULT | IMPLTYPEFLAG_FSOURCE;
    CTypeInfoHolder found;
    for (const IMPLTYPE& implemented : coclass.GetTypeAttr().interfaces)
        if (!found && (implemented.flags & both) == (what == DefaultOf::Events ? both : IMPLTYPEFLAG_FDEFAULT))
            coclass.GetRefTypeInfo(implemented.type, found.put());
    return found;
}

}

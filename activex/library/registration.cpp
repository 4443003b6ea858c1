// Classes of controls and embedded objects enter a book's table.

#include "activex/hosting.h"

#include "activex/classhandlers.h"
#include "activex/inner/descriptor.h"
#include "activex/inner/host.h"
#include "activex/inner/library.h"
#include "base/model/extension.h"
#include "base/model/hostedcontrol.h"
#include "base/store/classtable.h"
#include "common/guards.h"
#include "pcode/property.h"
#include "platform/separators.h"
#include "platform/text.h"

using namespace activex;

namespace {

constexpr uint16_t toolWord = 1000;
constexpr uint16_t readOnlyInternal = PROP_READABLE | PROP_INTERNAL;

// The store answers these for every control.
constexpr PropTemplate ownProperties[] = {
    {"methods", Property::MethodNames, PropertyType::Mixed, readOnlyInternal},
    {"suspendMessages", Property::SuspendMessages, PropertyType::Logical},
    {"sendVellumiaMessages", Property::SendVellumiaMessages, PropertyType::Logical},
    {"hasPropertyDialog", Property::HasPropertyDialog, PropertyType::Logical, readOnlyInternal},
    {"allowAuthorActivate", Property::AllowAuthorActivate, PropertyType::Logical},
    {"allowReaderActivate", Property::AllowReaderActivate, PropertyType::Logical},
};

VlxClassInfo describeClass(STATUS* status, CLASSDESC* desc, const char* name, ClassHandlers handlers)
{
    clipboardFormats();
    return {{.version = 1,
             .extraBytes = sizeof(OCXOBJDATA),
             .name = name,
             .parentName = placeholderBaseName,
             .handlers = handlers,
             .isTool = true,
             .toolWords = {toolWord, 0},
             .desc = desc,
             .status = status},
            {Behaviour::TakesFocus, Behaviour::Graphic, Behaviour::HearsAuthorMode, Behaviour::PlacesWindow}};
}

// Without its folder, as a book names its libraries. Empty for a class that another program serves.
std::string fileOfClass(const GUID& classId)
{
    const std::string path = ClassKeyValue(classId, "InprocServer32");
    return CharUpper(path.substr(FindLastSeparator(path) + 1));
}

}

int VLXinit(STATUS* status, int version, CLASSDESC* desc)
{
    if (version != extensionVersion)
        return 0;
    VlxClassInfo info =
        describeClass(status, desc, "VlxOle2Site", {VLXOleSite::SendProc, VLXOleSite::GetProc, VLXOleSite::SetProc});
    return host::VLRegisterClass(DoGetDLLInstance(), &info, 0) != 0;
}

int OCXInit(STATUS* status, int version, CLASSDESC* desc, const GUID* classId, int kind, const char* name,
            uint16_t word)
{
    if (version != extensionVersion)
        return 0;
    // The store keeps it in bytes, at any address.
    GUID id;
    std::memcpy(static_cast<void*>(&id), classId, sizeof id);
    const Stored<uint32_t> number = holdDescriptor(id, SourceKind(kind), name);
    const CControlTypeDescriptor* const type = findDescriptor(number);
    if (!type)
        return 0;

    VlxClassInfo info = describeClass(status, desc, type->name.c_str(),
                                      {VLXOCXSite::SendProc, VLXOCXSite::GetProc, VLXOCXSite::SetProc});
    std::vector<PropertyListEntry> properties(type->propertyTemplates().begin(), type->propertyTemplates().end());
    properties.insert(properties.end(), std::begin(ownProperties), std::end(ownProperties));
    info.properties = properties;
    info.messages = type->messages();
    info.ownData = std::as_bytes(std::span(&number, 1));
    info.isControl = true;
    if (!type->isServer())
        info.behaviours.add(Behaviour::WindowBelow);
    if (type->kind == SourceKind::Embedded)
        info.toolBitmap = type->GetToolboxBitmap();

    const std::string file = fileOfClass(id);
    const Replaced<const char*> named(desc->controlFile, file.empty() ? nullptr : file.c_str());
    const int isRegistered = host::VLRegisterClass(DoGetDLLInstance(), &info, word);
    if (!isRegistered)
        releaseDescriptor(number);
    return isRegistered;
}

int DoCmdUnloadClass(STATUS*, uint32_t descriptor)
{
    releaseDescriptor(descriptor);
    return 1;
}

HBITMAP OCXGetToolboxBitmap(const GUID* classId)
{
    GUID id;
    std::memcpy(static_cast<void*>(&id), classId, sizeof id);
    return loadToolboxBitmap(id, "ToolboxBitmap32");
}

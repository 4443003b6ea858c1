// From the name of a class to its objects: the registry, the libraries that it names, and the
// classes and running objects of this process.

#include "platform/com.h"

#include "platform/file.h"
#include "platform/inner/running.h"
#include "platform/module.h"
#include "platform/settings.h"
#include "platform/window.h"

#include <cstring>
#include <map>
#include <mutex>
#include <random>
#include <unordered_map>
#include <unordered_set>

namespace platform {
namespace {

// Objects that are entered under their class until their cookie is given back.
class ObjectTable {
public:
    HRESULT add(const GUID& classId, IUnknown* object, uint32_t* cookie)
    {
        if (!object || !cookie)
            return E_INVALIDARG;
        const std::lock_guard hold(lock_);
        *cookie = ++lastCookie_;
        entries_[*cookie] = {classId, object};
        return S_OK;
    }
    HRESULT remove(uint32_t cookie)
    {
        std::unique_lock hold(lock_);
        const auto entry = entries_.extract(cookie);
        hold.unlock();  // the object may end now, and call us
        return entry ? S_OK : E_INVALIDARG;
    }
    ComPtr<IUnknown> find(const GUID& classId)
    {
        const std::lock_guard hold(lock_);
        for (const auto& [cookie, entry] : entries_)
            if (entry.first == classId)
                return entry.second;
        return {};
    }

private:
    std::mutex lock_;
    std::map<uint32_t, std::pair<GUID, ComPtr<IUnknown>>> entries_;
    uint32_t lastCookie_ = 0;
};

struct Components {
    ObjectTable factories, running;
    std::mutex lock;
    std::unordered_map<uint32_t, HWND> runningWindows;  // by cookie
    std::unordered_set<HMODULE> libraries;              // each counted once
    std::unordered_set<const IUnknown*> live;
};

// It never ends: libraries release their objects while the process does.
Components& components()
{
    static Components& all = *new Components;
    return all;
}

thread_local uint32_t starts = 0;

std::string classesValue(const std::string& path) { return RegDefault(("HKEY_CLASSES_ROOT\\" + path).c_str()); }

std::string keyOfClass(const GUID& id, std::string_view key)
{
    return "CLSID\\" + StringFromCLSID(id) + (key.empty() ? "" : "\\") + std::string(key);
}

HMODULE loadServer(const std::string& file)
{
    const HMODULE library = LoadLibrary(file.c_str());
    std::unique_lock hold(components().lock);
    if (library && !components().libraries.insert(library).second) {
        hold.unlock();
        FreeLibrary(library);
    }
    return library;
}

// Gives everybody the one object that another process runs.
class FarFactory : public ComObject<IClassFactory> {
public:
    explicit FarFactory(ComPtr<IUnknown> object) : object_(std::move(object)) {}

    HRESULT CreateInstance(IUnknown* outer, const IID& wanted, void** object) override
    {
        return outer ? CLASS_E_NOAGGREGATION : object_->QueryInterface(wanted, object);
    }
    HRESULT LockServer(bool) override { return S_OK; }

private:
    ComPtr<IUnknown> object_;
};

// The root of a compound file is the first entry of its directory.
bool readStorageClass(HANDLE file, GUID* id)
{
    constexpr uint64_t signature = 0xE11AB1A1E011CFD0;
    constexpr int sectorShiftAt = 30, directoryAt = 48, classInEntry = 80;
    const auto readAt = [&](int64_t place, auto* value) {
        uint32_t done = 0;
        return SetFilePointer(file, place, FILE_BEGIN) == place && ReadFile(file, value, sizeof *value, &done)
            && done == sizeof *value;
    };
    uint64_t head;
    uint16_t shift;
    uint32_t directory;
    return readAt(0, &head) && head == signature && readAt(sectorShiftAt, &shift) && shift <= 12
        && readAt(directoryAt, &directory) && readAt(((int64_t(directory) + 1) << shift) + classInEntry, id);
}

}

HRESULT CoInitialize() { return starts++ == 0 ? S_OK : S_FALSE; }

void CoUninitialize()
{
    if (starts > 0)
        --starts;
}

HRESULT CoGetClassObject(const GUID& classId, uint32_t context, const IID& wanted, void** factory)
{
    if (!factory)
        return E_POINTER;
    *factory = nullptr;
    const std::string other = ClassKeyValue(classId, "TreatAs");
    const GUID id = IsGuidText(other) ? GuidOfText(other) : classId;
    // A program that asks for a class of its own kind wants to drive another one, if there is one.
    if (context & CLSCTX_LOCAL_SERVER && ClassKeyExists(id, "LocalServer"))
        if (ComPtr<IUnknown> far = findInOtherProcesses(id))
            return ComPtr<IClassFactory>(new FarFactory(std::move(far)))->QueryInterface(wanted, factory);
    if (const ComPtr<IUnknown> own = components().factories.find(id))
        return own->QueryInterface(wanted, factory);

    std::string file = context & CLSCTX_INPROC_SERVER ? ClassKeyValue(id, "InprocServer32") : "";
    // The library that stands in this process for the objects of another program.
    if (file.empty() && context & CLSCTX_INPROC_HANDLER)
        file = ClassKeyValue(id, "InprocHandler32");
    if (file.empty())
        return REGDB_E_CLASSNOTREG;
    const HMODULE library = loadServer(file);
    if (!library)
        return CO_E_DLLNOTFOUND;
    const auto entry =
        reinterpret_cast<HRESULT (*)(const GUID&, const IID&, void**)>(GetProcAddress(library, "DllGetClassObject"));
    return entry ? GuardedCall([&] { return entry(id, wanted, factory); }) : CO_E_ERRORINDLL;
}

HRESULT CoCreateInstance(const GUID& classId, IUnknown* outer, uint32_t context, const IID& wanted, void** object)
{
    if (!object)
        return E_POINTER;
    *object = nullptr;
    ComPtr<IClassFactory> factory;
    const HRESULT found = CoGetClassObject(classId, context, IClassFactory::iid, factory.putVoid());
    return FAILED(found) ? found : GuardedCall([&] { return factory->CreateInstance(outer, wanted, object); });
}

HRESULT CoRegisterClassObject(const GUID& classId, IUnknown* factory, uint32_t* cookie)
{
    return components().factories.add(classId, factory, cookie);
}

HRESULT CoRevokeClassObject(uint32_t cookie) { return components().factories.remove(cookie); }

void CoFreeUnusedLibraries()
{
    std::unique_lock hold(components().lock);
    const std::unordered_set<HMODULE> loaded = components().libraries;
    hold.unlock();
    for (const HMODULE library : loaded) {
        const auto ask = reinterpret_cast<HRESULT (*)()>(GetProcAddress(library, "DllCanUnloadNow"));
        if (!ask || GuardedCall(ask) != S_OK)
            continue;
        hold.lock();
        const bool isOurs = components().libraries.erase(library) != 0;
        hold.unlock();
        if (isOurs)
            FreeLibrary(library);
    }
}

HRESULT RegisterActiveObject(IUnknown* object, const GUID& classId, uint32_t* cookie)
{
    if (const HRESULT added = components().running.add(classId, object, cookie); FAILED(added))
        return added;
    const HWND window = offerToOtherProcesses(object, classId);
    const std::lock_guard hold(components().lock);
    components().runningWindows[*cookie] = window;
    return S_OK;
}

HRESULT RevokeActiveObject(uint32_t cookie)
{
    std::unique_lock hold(components().lock);
    const auto window = components().runningWindows.extract(cookie);
    hold.unlock();
    if (window)
        DestroyWindow(window.mapped());
    return components().running.remove(cookie);
}

std::string StringFromCLSID(const GUID& id)
{
    const auto& b = id.Data4;
    return Format("{%08X-%04X-%04X-%02X%02X-%02X%02X%02X%02X%02X%02X}", id.Data1, id.Data2, id.Data3, b[0], b[1], b[2],
                  b[3], b[4], b[5], b[6], b[7]);
}

HRESULT CLSIDFromString(std::string_view text, GUID* id)
{
    if (!text.starts_with('{'))
        return CLSIDFromProgID(text, id);
    const bool isRead = IsGuidText(text) && AsciiCompare(StringFromCLSID(GuidOfText(text)), text) == 0;
    *id = isRead ? GuidOfText(text) : GUID();
    return isRead ? S_OK : CO_E_CLASSSTRING;
}

HRESULT CLSIDFromProgID(std::string_view name, GUID* id)
{
    const bool isName = !name.empty() && name.find('\\') == name.npos;
    const std::string text = isName ? classesValue(std::string(name) + "\\CLSID") : "";
    *id = IsGuidText(text) ? GuidOfText(text) : GUID();
    return IsGuidText(text) ? S_OK : CO_E_CLASSSTRING;
}

HRESULT ProgIDFromCLSID(const GUID& id, std::string* name)
{
    *name = ClassKeyValue(id, "ProgID");
    return name->empty() ? REGDB_E_CLASSNOTREG : S_OK;
}

std::string ClassKeyValue(const GUID& id, std::string_view key) { return classesValue(keyOfClass(id, key)); }

bool ClassKeyExists(const GUID& id, std::string_view key)
{
    HKEY opened;
    return RegOpenKeyEx(HKEY_CLASSES_ROOT, keyOfClass(id, key).c_str(), &opened) == 0 && RegCloseKey(opened) == 0;
}

HRESULT CoCreateGuid(GUID* id)
{
    std::random_device random;
    *id = std::bit_cast<GUID>(std::array<uint32_t, 4>{random(), random(), random(), random()});
    id->Data3 = (id->Data3 & 0x0FFF) | 0x4000;  // version 4: random
    id->Data4[0] = (id->Data4[0] & 0x3F) | 0x80;
    return S_OK;
}

HRESULT GetClassFile(const char* file, GUID* id)
{
    *id = {};
    const HANDLE opened = CreateFile(file, GENERIC_READ, FILE_SHARE_READ | FILE_SHARE_WRITE, OPEN_EXISTING);
    if (opened == INVALID_HANDLE_VALUE)
        return MK_E_CANTOPENFILE;
    const bool isStorage = readStorageClass(opened, id);
    CloseHandle(opened);
    if (isStorage && !id->isNull())
        return S_OK;
    const char* const ending = std::strrchr(file, '.');
    return SUCCEEDED(CLSIDFromProgID(ending ? classesValue(ending) : "", id)) ? S_OK : MK_E_INVALIDEXTENSION;
}

void NoteLiveObject(const IUnknown* object, bool lives)
{
    const std::lock_guard hold(components().lock);
    if (lives)
        components().live.insert(object);
    else
        components().live.erase(object);
}

bool IsLiveObject(const IUnknown* object)
{
    const std::lock_guard hold(components().lock);
    return components().live.contains(object);
}

size_t LiveObjectCount()
{
    const std::lock_guard hold(components().lock);
    return components().live.size();
}

}

// Reads the keys below HKEY_CLASSES_ROOT\CLSID.

#include "util/classregistry.h"

#include "platform/file.h"
#include "platform/libraryfile.h"
#include "platform/module.h"
#include "platform/settings.h"
#include "platform/window.h"
#include "util/classkeys.h"
#include "util/clientrequests.h"
#include "util/systemfolders.h"

namespace {

constexpr char inProcessKey[] = "InprocServer32", localKey[] = "LocalServer32", oldClassKey[] = "Ole1Class";

// No answer: the registry can't be read.
std::optional<std::vector<GUID>> registeredClasses()
{
    HKEY all;
    const uint32_t error = RegOpenKeyEx(HKEY_CLASSES_ROOT, "CLSID", &all);
    if (error)
        return error == ERROR_FILE_NOT_FOUND ? std::optional(std::vector<GUID>()) : std::nullopt;
    std::vector<GUID> ids;
    char name[MAX_PATH];
    for (uint32_t i = 0; RegEnumKey(all, i, name, sizeof name) == 0; ++i)
        if (IsGuidText(name))
            ids.push_back(GuidOfText(name));
    RegCloseKey(all);
    return ids;
}

bool exists(const std::string& file) { return !file.empty() && GetFileAttributes(file) != INVALID_FILE_ATTRIBUTES; }

std::string serverOfOldClass(const GUID& id)
{
    const std::string name = ClassKeyValue(id, oldClassKey);
    const std::string file = name.empty() ? "" : classesValue(name + "\\protocol\\StdFileEditing\\server");
    return file.empty() || file.find(':') != file.npos ? file : GetWindowsDirectory() + "\\" + file;
}

std::string foundOnPath(const std::string& name)
{
    char path[MAX_PATH + 1];
    return !name.empty() && FileInWinPath(name.c_str(), nullptr, path) ? path : "";
}

void addClassesOf(const std::string& file, const std::vector<GUID>& ids, std::vector<ServedClass>& classes)
{
    const auto isFile = [&](const std::string& server) { return !server.empty() && lstrcmpi(server, file) == 0; };
    for (const GUID& id : ids) {
        if (ClassKeyExists(id, "Insertable") || ClassKeyExists(id, "Control")) {
            if (isFile(ClassKeyValue(id, inProcessKey)))
                classes.push_back({kindInProcess, id});
            if (const std::string program = ClassKeyValue(id, localKey);
                isFile(program) || isFile(foundOnPath(program)))
                classes.push_back({kindLocalServer, id});
        } else if (!ClassKeyExists(id, "TreatAs") && isFile(serverOfOldClass(id))) {
            classes.push_back({kindOldServer, id});
        }
    }
}

// The class itself when its name without a version leads nowhere.
GUID currentVersionOf(const GUID& id)
{
    const std::string name = ClassKeyValue(id, "VersionIndependentProgID");
    GUID current;
    return !name.empty() && SUCCEEDED(CLSIDFromProgID(classesValue(name + "\\CurVer"), &current)) ? current : id;
}

std::string serverOf(const GUID& id, int32_t kind)
{
    constexpr int32_t kindOldInProcess = 4;
    const bool liesOnPages = ClassKeyExists(id, "Insertable") || ClassKeyExists(id, "Control");
    if (kind == kindOldServer && ClassKeyExists(id, oldClassKey))
        return serverOfOldClass(id);
    if (!liesOnPages || kind < kindOldInProcess || kind > kindLocalServer)
        return "";
    constexpr const char* keys[] = {"InprocServer", inProcessKey, "LocalServer", localKey};
    return ClassKeyValue(id, keys[kind - kindOldInProcess]);
}

bool isSystemBook(HWND window, const char* file)
{
    const CallBackRequest request = {0, reinterpret_cast<ARG>(file), uint16_t(clientNotice::GetBookVersion)};
    return window
        && SendMessage(GetParent(window), callBackMessage, WPARAM(CallBackKind::Store),
                       reinterpret_cast<LPARAM>(&request));
}

}

HRESULT BRIS_StringFromCLSID(const GUID& id, char* buffer, uint32_t size)
{
    const std::string text = StringFromCLSID(id);
    if (size <= text.size())
        return E_INVALIDARG;
    CopyText(buffer, size, text);
    return S_OK;
}

HRESULT BRIS_CLSIDFromString(const char* text, GUID* id)
{
    if (!IsGuidText(text))
        return FAILED(BRIS_CLSIDFromProgID(text, id)) ? CO_E_CLASSSTRING : S_OK;
    *id = GuidOfText(text);
    return S_OK;
}

HRESULT BRIS_CLSIDFromProgID(const char* name, GUID* id)
{
    *id = {};
    const auto ids = registeredClasses();
    if (!ids)
        return REGDB_E_READREGDB;
    const auto found = std::ranges::find_if(
        *ids, [&](const GUID& each) { return *name && lstrcmpi(ClassKeyValue(each, "ProgID"), name) == 0; });
    if (found == ids->end())
        return CO_E_OBJNOTREG;
    *id = *found;
    return S_OK;
}

HRESULT BRIS_ProgIDFromCLSID(const GUID& id, char* buffer, uint32_t size)
{
    if (!ClassKeyExists(id, ""))
        return REGDB_E_CLASSNOTREG;
    return CopyText(buffer, size, ClassKeyValue(id, "ProgID")) ? S_OK : REGDB_E_READREGDB;
}

int BRIS_IsEqualCLSID(const GUID& one, const GUID& other) { return one == other; }

int32_t BRIS_DetermineGUIDType(const GUID& id)
{
    constexpr std::pair<const char*, int32_t> kinds[] = {{inProcessKey, kindInProcess},
                                                         {localKey, kindLocalServer},
                                                         {oldClassKey, kindLocalServer},
                                                         {"", kindWithoutServer}};
    for (const auto& [key, kind] : kinds)
        if (ClassKeyExists(id, key))
            return kind;
    return kindNotRegistered;
}

int BRIS_ConvertToTreatAs(GUID* id)
{
    const std::string text = ClassKeyValue(*id, "TreatAs");
    const GUID other = IsGuidText(text) ? GuidOfText(text) : *id;
    if (other == *id || !(exists(ClassKeyValue(other, inProcessKey)) || exists(ClassKeyValue(other, localKey))))
        return 0;
    *id = other;
    return 1;
}

bool BRIS_GetOleClsidsFromOleFile(const char* file, std::vector<ServedClass>* classes)
{
    classes->clear();
    const auto ids = registeredClasses();
    if (!ids)
        return false;
    const std::string longName = GetLongPathName(file);
    addClassesOf(longName.empty() ? file : longName, *ids, *classes);
    if (classes->empty())
        addClassesOf(GetShortPathName(file), *ids, *classes);
    return true;
}

int BRIS_FileFromGUIDAndType(const GUID& id, int32_t kind, char* buffer)
{
    const std::string own = serverOf(id, kind);
    const std::string file = own.empty() ? serverOf(currentVersionOf(id), kind) : own;
    return CopyText(buffer, MAX_PATH, file.size() < MAX_PATH ? file : "") != 0;
}

int BRIS_GetOleClsidFromFile(const char* file, GUID* id, STATUS* status)
{
    constexpr STATUS noName = 1, noClass = 2;
    std::string name;
    *status = FAILED(GetClassFile(file, id)) ? noClass : FAILED(ProgIDFromCLSID(*id, &name)) ? noName : 0;
    return *status == 0;
}

HRESULT BRIS_DllRegisterServer(const char* library, int* found)
{
    const HMODULE module = LoadLibrary(library);
    const auto entry = reinterpret_cast<HRESULT (*)()>(module ? GetProcAddress(module, "DllRegisterServer") : nullptr);
    *found = entry != nullptr;
    const HRESULT result = entry ? GuardedCall(entry) : S_OK;
    if (module)
        FreeLibrary(module);
    return result;
}

int32_t BRIS_DetermineExtensionType(HWND window, const char* file)
{
    if (!exists(file))
        return -1;
    if (isSystemBook(window, file))
        return kindSystemBook;
    const std::optional<bool> registers = FileExportsFunction(file, "DllRegisterServer");
    if (!registers)
        return -1;
    return *registers ? kindInProcess : FileExportsFunction(file, "VLXInit") == true ? kindLibrary : kindLocalServer;
}

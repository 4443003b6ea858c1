// What a library of component objects exports, and how it enters its class.
#pragma once

#include "platform/com.h"
#include "platform/module.h"
#include "platform/settings.h"

#pragma GCC visibility push(default)

platform::HRESULT DllRegisterServer();
platform::HRESULT DllGetClassObject(const platform::GUID& classId, const platform::IID& wanted, void** factory);
platform::HRESULT DllCanUnloadNow();
const char* DllGetTypeLibText();

#pragma GCC visibility pop

// Writes the text as the unnamed default value of a key under HKEY_CLASSES_ROOT, creating the key
// if needed. The size counts the terminator, as REG_SZ asks: "abc" is stored with 4 bytes.
inline void enterClassKey(const std::string& path, const std::string& text)
{
    using namespace platform;
    HKEY key;
    RegCreateKeyEx(HKEY_CLASSES_ROOT, path.c_str(), 0, &key);
    RegSetValueEx(key, nullptr, REG_SZ, text.c_str(), uint32_t(text.size() + 1));
    RegCloseKey(key);
}

// Links name and class id both ways, so that either leads to the other. The module must already be
// loaded, since GetModuleHandle only finds loaded ones and its path becomes the server of the
// class.
inline void registerControl(const platform::GUID& classId, const std::string& name, const char* module,
                            const char* typeLibrary)
{
    using namespace platform;
    const std::string id = StringFromCLSID(classId), key = "CLSID\\" + id;
    enterClassKey(name + "\\CLSID", id);
    enterClassKey(key + "\\ProgID", name);
    enterClassKey(key + "\\InprocServer32", GetModuleFileName(GetModuleHandle(module)));
    enterClassKey(key + "\\TypeLib", typeLibrary);
    enterClassKey(key + "\\Control", "");
}

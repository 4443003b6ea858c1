// The default values of keys below HKEY_CLASSES_ROOT, for whoever looks classes up or enters them there.
#pragma once

#include "common/types.h"
#include "platform/settings.h"

#include <string>

// "" when there is none.
inline std::string classesValue(const std::string& path) { return RegDefault(("HKEY_CLASSES_ROOT\\" + path).c_str()); }

// Makes the key when it is missing. A default value that is right already isn't written.
inline bool setClassesValue(const std::string& path, const std::string& text, const char* name = nullptr)
{
    if (!name && !text.empty() && classesValue(path) == text)
        return true;
    HKEY key;
    if (RegCreateKeyEx(HKEY_CLASSES_ROOT, path.c_str(), 0, &key) != 0)
        return false;
    const bool isSet = RegSetValueEx(key, name, REG_SZ, text.c_str(), uint32_t(text.size() + 1)) == 0;
    RegCloseKey(key);
    return isSet;
}

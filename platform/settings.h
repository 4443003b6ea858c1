// What is set up for the user and the machine: profile files, the registry,
// language and formats, the environment.
//
// Text results come as a string, and in a form that fills a buffer, ended by
// NUL, and answers the length.
#pragma once

#include "platform/types.h"

namespace platform {

// Roots of the registry.
constexpr HKEY HKEY_CLASSES_ROOT = 0x80000000;
constexpr HKEY HKEY_CURRENT_USER = 0x80000001;
constexpr HKEY HKEY_LOCAL_MACHINE = 0x80000002;
constexpr HKEY HKEY_USERS = 0x80000003;
constexpr HKEY HKEY_PERFORMANCE_DATA = 0x80000004;
constexpr HKEY HKEY_CURRENT_CONFIG = 0x80000005;
constexpr HKEY HKEY_DYN_DATA = 0x80000006;

constexpr uint32_t REG_NONE = 0;
constexpr uint32_t REG_SZ = 1;
constexpr uint32_t REG_EXPAND_SZ = 2;
constexpr uint32_t REG_BINARY = 3;
constexpr uint32_t REG_DWORD = 4;
constexpr uint32_t REG_DWORD_BIG_ENDIAN = 5;
constexpr uint32_t REG_LINK = 6;
constexpr uint32_t REG_MULTI_SZ = 7;

constexpr uint32_t REG_OPTION_VOLATILE = 1;  // the key ends when the user logs out
constexpr uint32_t REG_CREATED_NEW_KEY = 1;
constexpr uint32_t REG_OPENED_EXISTING_KEY = 2;

constexpr uint32_t LOCALE_SABBREVLANGNAME = 3;  // "enu"
constexpr uint32_t LOCALE_USER_DEFAULT = 0x400;
constexpr uint32_t LOCALE_SYSTEM_DEFAULT = 0x800;

struct OSVERSIONINFO {
    uint32_t dwOSVersionInfoSize = sizeof(OSVERSIONINFO);
    uint32_t dwMajorVersion = 0, dwMinorVersion = 0, dwBuildNumber = 0, dwPlatformId = 0;
    char szCSDVersion[128] = {};
};
static_assert(sizeof(OSVERSIONINFO) == 148);

#pragma GCC visibility push(default)

// A value of a profile file ("[section]", "key=value"), without blanks around it
// and one pair of quotes. Letter case of section and key doesn't matter. Without
// a section or key: the names there are, each ended by NUL (in the buffer, the
// list by another one). A bare file name lies in the Windows folder.
uint32_t GetPrivateProfileString(const char* section, const char* key, const char* otherwise, char* buffer,
                                 uint32_t size, const char* file);
std::string GetPrivateProfileString(const char* section, const char* key, const char* otherwise, const char* file);
// The number that the value begins with, 0 when there is none.
int GetPrivateProfileInt(const char* section, const char* key, int otherwise, const char* file);
// No value: the key goes; no key: the section. All other lines stay as they are,
// and what other processes write meanwhile stays too.
bool WritePrivateProfileString(const char* section, const char* key, const char* value, const char* file);

// The same for the user's profile, where the layer adds what it knows itself:
// formats of the user's country, printers.
uint32_t GetProfileString(const char* section, const char* key, const char* otherwise, char* buffer, uint32_t size);
std::string GetProfileString(const char* section, const char* key, const char* otherwise);
int GetProfileInt(const char* section, const char* key, int otherwise);
bool WriteProfileString(const char* section, const char* key, const char* value);

// The servers whose books count as the user's own, as platform.ini names them, separated by commas.
std::string ServersOfUser();

// The registry. All functions answer an error number, 0 when done. Keys are paths
// below an open key or a root, letter case doesn't matter; a null or empty value
// name is the key's default value.
uint32_t RegOpenKeyEx(HKEY key, const char* path, HKEY* result);
// Makes the keys in between too. *disposition: whether it is new.
uint32_t RegCreateKeyEx(HKEY key, const char* path, uint32_t options, HKEY* result, uint32_t* disposition = nullptr);
uint32_t RegCloseKey(HKEY key);
// *size: room in bytes, then the value's size; without data only the size is told.
// 234: the room is too small.
uint32_t RegQueryValueEx(HKEY key, const char* name, uint32_t* type, void* data, uint32_t* size);
uint32_t RegSetValueEx(HKEY key, const char* name, uint32_t type, const void* data, uint32_t size);
uint32_t RegDeleteValue(HKEY key, const char* name);
// Refused (5) while the key has subkeys.
uint32_t RegDeleteKey(HKEY key, const char* path);
// In the order of creation; 259 behind the last one.
uint32_t RegEnumKey(HKEY key, uint32_t index, char* name, uint32_t size);
uint32_t RegEnumValue(HKEY key, uint32_t index, char* name, uint32_t* nameSize, uint32_t* type = nullptr,
                      void* data = nullptr, uint32_t* size = nullptr);
// Lengths without the NUL. Any pointer may be null.
uint32_t RegQueryInfoKey(HKEY key, uint32_t* subkeys, uint32_t* longestSubkey, uint32_t* values, uint32_t* longestName,
                         uint32_t* largestData);
// Default value of a key named from its root on ("HKEY_CLASSES_ROOT\.vlk"); "" when
// there is none.
std::string RegDefault(const char* path);

// Language identifiers: the lower 10 bits are the language, the others its land.
LANGID GetUserDefaultLangID();
LANGID GetSystemDefaultLangID();
// Only LOCALE_SABBREVLANGNAME is known.
std::string GetLocaleInfo(uint32_t locale, uint32_t type);
// "German (Germany)"
std::string VerLanguageName(uint32_t language);

// Names are found in any letter case. Without such a variable: 0 with last error
// 203. A buffer that is too small: the size it needs.
uint32_t GetEnvironmentVariable(const char* name, char* buffer, uint32_t size);
std::string GetEnvironmentVariable(const char* name);
// No value: the variable goes.
bool SetEnvironmentVariable(const char* name, const char* value);
// "name=value" texts, each ended by NUL, the list by another one.
std::string GetEnvironmentStrings();

bool GetVersionEx(OSVERSIONINFO* version);

#pragma GCC visibility pop

}

// What the registry knows about the classes of controls and embedded objects, and what kind of extension a file is.
// Nothing is loaded for that. Kinds are the numbers that books keep for the source of a class.
#pragma once

#include "common/types.h"
#include "platform/com.h"

#include <vector>

struct ServedClass {
    int32_t kind = 0;
    GUID id = {};
};

constexpr int32_t kindNotRegistered = 0, kindSystemBook = 1, kindLibrary = 3, kindInProcess = 5, kindOldServer = 6,
                  kindLocalServer = 7, kindWithoutServer = 50;

#pragma GCC visibility push(default)

// The buffer needs 39 characters.
HRESULT BRIS_StringFromCLSID(const GUID& id, char* buffer, uint32_t size);
// Of "{...}", or of a class's name. The identifier is cleared when they fail.
HRESULT BRIS_CLSIDFromString(const char* text, GUID* id);
HRESULT BRIS_CLSIDFromProgID(const char* name, GUID* id);
HRESULT BRIS_ProgIDFromCLSID(const GUID& id, char* buffer, uint32_t size);
int BRIS_IsEqualCLSID(const GUID& one, const GUID& other);

int32_t BRIS_DetermineGUIDType(const GUID& id);
// 1: another class stands in for it, and that one's server is there.
int BRIS_ConvertToTreatAs(GUID* id);
// The classes that the file serves. False: the registry can't be read.
bool BRIS_GetOleClsidsFromOleFile(const char* file, std::vector<ServedClass>* classes);
// The buffer holds MAX_PATH characters. 0: the class has no server of that kind.
int BRIS_FileFromGUIDAndType(const GUID& id, int32_t kind, char* buffer);
// The class of a document. 0 with status 2: it has none; with status 1: the class has no name.
int BRIS_GetOleClsidFromFile(const char* file, GUID* id, STATUS* status);

// Lets a library enter its classes. 0 when it isn't found or has no such function.
HRESULT BRIS_DllRegisterServer(const char* library, int* found);
// -1: there is no such file, or it is no library. The window's parent is asked whether it is a system book.
int32_t BRIS_DetermineExtensionType(HWND window, const char* file);

#pragma GCC visibility pop

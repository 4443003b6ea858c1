// Settings: up to five ini files in up to five folders. They are read in a fixed
// order, and the last one that holds a key decides. Also the report of internal
// errors.
#pragma once

#include "common/types.h"

// Places for the file and folder arguments.
enum : int {
    CONFIG_PRODUCT_FILE = 0,  // "Vellumia.ini"
    CONFIG_VERSION_FILE = 1,  // "VL90.INI"
    CONFIG_READER_FILE = 2,   // "VL90R.INI"
    CONFIG_AUTHOR_FILE = 3,   // "VL90A.INI"
    CONFIG_PROGRAM_FILE = 4,  // the one given to InitConfig
    CONFIG_PLAIN_FILE = 252,  // the caller's own, straight in the system's folders
    CONFIG_OWN_FILE = 253,    // the caller's own, in the system's own folders

    CONFIG_PROGRAM_FOLDER = 0,
    CONFIG_SECOND_FOLDER = 1,
    CONFIG_COMMON_FOLDER = 2,
    CONFIG_LOCAL_FOLDER = 3,
    CONFIG_ROAMING_FOLDER = 4,

    CONFIG_ALL = 254,  // when writing: "VL90.INI" in the local folder
};

// Arguments of x_GetVlkIniProfileString.
struct ProfileRequest {
    const char* section;
    const char* key;
    const char* fallback;
    char* buffer;
    uint32_t size;
};

#pragma GCC visibility push(default)

// Reports an inconsistency of our own: never what a damaged file can cause, which ends with a
// status. The user may go on when that is allowed; otherwise the program ends here. A reader that
// he leaves then goes on, too, until its main loop has asked about unsaved work.
void VellumiaFatal(const char* source, int line, int mayContinue);
inline void internalError(int line) { VellumiaFatal(nullptr, line, 1); }
// He has been asked, and stays.
void UserStaysAfterFatal();

// A module counts before the path beside it. Names that are known already stay.
// Writes *status only when it fails.
void InitConfig(STATUS* status, HMODULE module1, const char* path1, HMODULE module2, const char* path2,
                const char* iniName);
void ShutdownConfig();

// Without a section or a key: the list of sections or keys of all files.
uint32_t GetConfigString(STATUS* status, const char* section, const char* key, const char* fallback, char* buffer,
                         uint32_t size, int file, int folder, const char* subfolder, const char* fileName);
int GetConfigInt(STATUS* status, const char* section, const char* key, int fallback, int file, int folder,
                 const char* subfolder, const char* fileName);
int SetConfigString(STATUS* status, const char* section, const char* key, const char* value, int file, int folder,
                    const char* subfolder, const char* fileName);

// The same over all files, without a status.
uint32_t GetVlkIniProfileString(const char* section, const char* key, const char* fallback, char* buffer,
                                uint32_t size);
int GetVlkIniProfileInt(const char* section, const char* key, int fallback);
int WriteVlkIniProfileString(const char* section, const char* key, const char* value);
int WriteBrisIniProfileString(const char* section, const char* key, const char* value);  // to "Vellumia.ini"
uint32_t x_GetVlkIniProfileString(const ProfileRequest* request);

#pragma GCC visibility pop

// Files in the folders of the system.
#pragma once

#include "common/types.h"

#pragma GCC visibility push(default)

// Makes an empty file and answers its name.
int GetTemporaryFileName(const char* prefix, char* buffer, uint32_t size);
uint32_t GetSystemDirectoryOld(char* buffer, uint32_t size);
// Looks beside the base path, then along the system's places. The buffer holds
// at least 260 characters.
int FileInWinPath(const char* name, const char* basePath, char* buffer);
// Where a library lies: beside the base path, or among the system's. The current
// folder doesn't count. "": nowhere.
std::string findLibraryFile(const std::string& name, const std::string& basePath);

#pragma GCC visibility pop

// Where the files of a remote book come from, and what a process knows about
// the browser that it runs in.
#pragma once

#include "common/types.h"

#include <cstddef>

constexpr size_t urlSize = 522, localPathSize = 261;  // with the NUL

// Maps the file names of a remote book to URLs. An empty URL: a local book.
struct DOWNLOADCONTEXT {
    uint32_t size = sizeof(DOWNLOADCONTEXT);
    uint32_t flags = 0;
    HWND notifyWindow = 0;
    char url[urlSize] = {};
    char folder[localPathSize] = {};  // the local folder that stands for the URL
};

struct PLUGINDATA {
    uint32_t instance = 0;  // not 0: the process runs inside a browser
    uint32_t useServices = 0;
    HWND window = 0;  // the browser's, through which it fetches files
    HWND frameWindow = 0;
    char launchBook[localPathSize] = {};
    DOWNLOADCONTEXT context = {};
};

#pragma GCC visibility push(default)

// The record exists between these two; 0: no memory.
int PluginSvcInit(uint32_t, uint32_t instance, HWND window, uint32_t useServices);
int PluginSvcShutdown();
// The record of this process, or null.
PLUGINDATA* GetTaskRemoteData();
// The URL by which the browser knows a file.
int PluginGetFileUrl(STATUS* status, const char* name, char* buffer, uint32_t size);

#pragma GCC visibility pop

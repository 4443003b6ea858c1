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

struct PluginData {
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
PluginData* GetTaskRemoteData();
// 0: there is no record, or a text doesn't fit.
int SetTaskDownloadContextPaths(const char* url, const char* folder);

// Whether a file must be downloaded; the buffer gets its URL then.
int FileRequiresINetAPI(STATUS* status, const char* name, const DOWNLOADCONTEXT* context, char* buffer, uint32_t size);
int GetUrlFromContext(const char* path, const DOWNLOADCONTEXT* context, char* buffer, uint32_t size);
// Whether it must come through the browser; the buffer gets its local name.
int FileRequiresPluginAPIEx(STATUS* status, const char* name, char* buffer, uint32_t size, int preferLocal);
// Above 0 when the browser has fetched it; the buffer gets the path of the copy.
int PluginGetFileEx(const char* name, char* buffer, uint32_t size);
// The URL by which the browser knows a file.
int PluginGetFileUrl(STATUS* status, const char* name, char* buffer, uint32_t size);
// Who hears how downloads get on. 0: there is no record.
int SetTaskDownloadNotifyWnd(HWND window);

#pragma GCC visibility pop

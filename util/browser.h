// Files of a book that runs in a browser or came from a URL, beyond what the object
// store needs (util/plugin.h), and the records by which the network window is asked
// to talk to the browser.
#pragma once

#include "util/plugin.h"

#include <optional>
#include <string>

namespace platform {
struct OFSTRUCT;
}

// A result is 0 when the browser has done it, else 11.
struct FetchFileRecord {
    static constexpr WPARAM request = 60;

    HWND host = 0;
    std::string name;
    std::string localPath{};  // of the copy
    STATUS result = 0;
};

struct LaunchFolderRecord {
    HWND host = 0;
    std::string folder{};  // of the URL that the browser was started with, up to its last separator
};

struct FileUrlRecord {
    static constexpr WPARAM request = 100;

    HWND host = 0;
    std::string name;
    std::optional<std::string> url{};
    STATUS result = 0;
};

#pragma GCC visibility push(default)

// Without PluginSvcInit all of these answer 0.
PluginData* GetPluginData();
// All but the download context.
int SetPluginData(const PluginData* from);
int IsPluginInstance();
int UsePluginServices();
HWND GetPluginWindow();
// Kept only inside a browser.
int PluginSetVLFrameWnd(HWND frame);
int PluginSetLaunchBook(const char* path);
int SetTaskDownloadFlags(uint32_t flags);
DOWNLOADCONTEXT* GetTaskDownloadContext();
int TaskContextIsRemote();

// Has the browser fetch a file, and answers as OpenFile does when it looks for the copy.
HANDLE PluginGetFile(const char* name, OFSTRUCT* record);
int FileRequiresPluginAPI(STATUS* status, const char* name, char* buffer, uint32_t size);
// CreateFile; a name that the context makes a URL of is downloaded first.
HANDLE UrlContextCreateFile(const char* name, uint32_t access, uint32_t share, uint32_t disposition,
                            const DOWNLOADCONTEXT* context);

#pragma GCC visibility pop

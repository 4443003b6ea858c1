// The browser that has started this process and fetches its files: the host. All of
// this runs on the network thread.
#pragma once

#include "platform/window.h"
#include "util/browser.h"

#include <atomic>

namespace net {

extern std::atomic<HWND> networkWindow;

// Waits for the host, and serves other requests meanwhile.
void fetchFile(FetchFileRecord& record);
void findUrl(FileUrlRecord& record);
bool findLaunchFolder(LaunchFolderRecord& record);
// Lets the host say which book it has started, for the launch list.
bool askForLaunchInformation(HWND host);

// WM_COPYDATA: 1 taken, 7 nobody has asked the sender for this, 0 it is no reply.
LRESULT takeReply(HWND sender, const COPYDATASTRUCT& reply);

}

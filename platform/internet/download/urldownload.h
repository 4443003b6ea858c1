// What URLMON.DLL exports. The call-back may be null.
#pragma once

#include "platform/download.h"

#pragma GCC visibility push(default)

// The file is replaced only when all has come.
platform::DownloadResult URLDownloadToFileA(void* caller, const char* url, const char* file, uint32_t reserved,
                                            platform::DownloadCallback* callback);
// Into a stored copy; the buffer gets its path.
platform::DownloadResult URLDownloadToCacheFileA(void* caller, const char* url, char* file, uint32_t size,
                                                 uint32_t reserved, platform::DownloadCallback* callback);

#pragma GCC visibility pop

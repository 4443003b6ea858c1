// Downloads of which scripts hear while they run, by the message UrlDownloadProgress.
#pragma once

#include "util/paths.h"

#pragma GCC visibility push(default)

// Returns when it has ended: 1 when the request's result is FILE_DONE.
int UrlDownloadEx(DownloadRequest* request);
int UrlDownload(DownloadRequest* request, ARG);
// By the number that the messages tell. 0: no such download is under way, or all of it has come.
int AbortDownload(uint32_t id);
int UrlDownloadAbort(uint32_t id, ARG);

#pragma GCC visibility pop

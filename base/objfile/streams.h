// Files of the object store: books, their temporary files, cache files.
//
// The files are served by the network window (net/service.h), which runs on a
// thread of its own. A record is sent to it with a registered message, the code
// of the request beside it; the sender waits. Files that need nothing but the
// disk are read and written by the sender itself, with the provider's own
// function, so that a small request costs no change of threads.
//
// A record belongs to one thread at a time, and stays where it is while its file
// is open.
#pragma once

#include "common/result.h"
#include "common/types.h"
#include "util/plugin.h"

#include <cstddef>
#include <memory>

namespace base {

// Codes of requests (wParam); lParam is the record.
enum StreamRequest : uint16_t {
    NET_OPEN = 10,
    NET_READ = 20,
    NET_WRITE = 30,
    NET_CLOSE = 40,
    NET_EXISTS = 50,
    NET_FETCH_FILE = 60,
    NET_BREAK_ADDRESS = 70,
    NET_LAUNCH_FOLDER = 80,
    NET_BACK_UP = 90,
    NET_FILE_URL = 100,
};

enum StreamFlags : uint16_t {
    STREAM_WRITABLE = 1,       // open for writing
    STREAM_WANTS_WRITING = 2,  // a temporary file: opened for writing at once
    STREAM_ROUTED = 4,         // served by the network window
    STREAM_ON_CDROM = 8,
    STREAM_BOOK = 16,       // the book itself: slow media may be read ahead
    STREAM_ONLY_READ = 32,  // opened for nothing else
};

enum StreamDriveFlags : uint16_t { STREAM_ON_NETWORK_DRIVE = 1, STREAM_READ_ONLY = 2 };

enum StreamOpenRequest : uint16_t { STREAM_MAY_OPEN = 1, STREAM_DELETE = 2 };

constexpr uint32_t unknownPosition = 0xFFFFFFFF;

// One file, and the request that is made of it. The provider's fields are for
// the network window alone.
struct ObjFileStream {
    char path[260] = {};
    uint16_t flags = 0;       // StreamFlags
    uint16_t driveFlags = 0;  // StreamDriveFlags
    HANDLE file = INVALID_HANDLE_VALUE;
    uint32_t base = 0;  // where the book begins in the file

    uint16_t openRequest = 0;                         // StreamOpenRequest
    uint32_t access = 0, share = 0, disposition = 0;  // as for CreateFile

    uint32_t position = 0;
    void* buffer = nullptr;
    uint32_t count = 0;
    uint32_t done = 0;  // bytes transferred
    STATUS result = 0;  // 10: disk full, 11: failed, 119: not opened, as others have it open

    HWND hostWindow = 0;  // the browser's, while a request runs
    DOWNLOADCONTEXT context = {};

    // Provider
    uint16_t providerFlags = 0;
    uint32_t filePosition = unknownPosition;  // where the handle stands
    uint32_t cacheStart = unknownPosition;
    uint32_t cacheFill = 0;
    std::unique_ptr<std::byte[]> cache;
    // Set while the file is open and needs nothing but the disk: reads and
    // writes on any thread, as the network window would.
    uint32_t (*serve)(StreamRequest request, ObjFileStream* stream) = nullptr;
};

struct NetComInfo {
    HMODULE module = 0;    // the object store's
    uint32_t message = 0;  // number of "VlkNet IO Message"
};

#pragma GCC visibility push(default)

// All the bytes, or a failure. The short forms take up to 65535.
Result<void> ObjFileRead(ObjFileStream* stream, uint32_t position, void* buffer, uint32_t count);
Result<void> ObjFileWrite(ObjFileStream* stream, uint32_t position, const void* buffer, uint32_t count);
Result<void> ObjFileReadLong(ObjFileStream* stream, uint32_t position, void* buffer, uint32_t count);
Result<void> ObjFileWriteLong(ObjFileStream* stream, uint32_t position, const void* buffer, uint32_t count);

// 0 when the long form of the path has 260 characters or more.
int ObjStreamSetPath(ObjFileStream* stream, const char* path);
// Gives the file to the network window. 120: there is none; 73: the path has no
// drive and no share.
Result<void> ObjStreamMarkNet(ObjFileStream* stream);
int ObjStreamIsReadOnly(ObjFileStream* stream);

// Opens a routed file, or deletes it. 1 when done. Without a disposition (0) the
// file must exist, and one that this user may not write is opened for reading.
int ObjNetOpen(ObjFileStream* stream, int deleteIt, uint32_t disposition);
// Only to be read, also when it was open for more.
int openStreamToRead(ObjFileStream* stream);
// A book that was opened to be read: 1 when it can be written now.
int takeStreamForWriting(ObjFileStream* stream);
int ObjNetClose(ObjFileStream* stream);

int ObjFileExists(ObjFileStream* stream);
// A routed file is open afterwards.
int ObjFileCreateEmpty(ObjFileStream* stream);
int ObjFileDelete(ObjFileStream* stream);
// Makes a new temporary file, routed. NoTemporaryFile when there is none.
Result<void> ObjTempCreate(ObjFileStream* stream);
// Free bytes for the user, 2^31 - 1 at most; -1 when unknown.
int32_t ObjDiskFree(const char* folder);

// Closes the files that are not routed and that the present call of the store has
// opened. Each exported function of the store ends with it.
void ObjFlushPendingCloses();

// The book is about to change: the network window may make a backup.
void ObjNetFlushDirty(ObjFileStream* book, int isDirty);
// Any other request; answers what the window answers.
ARG ObjNetRequest(StreamRequest request, ObjFileStream* stream);
ARG ObjNetGetAxoliteUrl(void* record);
int ObjNetGetBreakAddress(void** address);

// While a request waits for the network window, other messages may enter the
// store. What is saved before is restored afterwards.
struct NetWaitHooks {
    void* (*save)() = nullptr;
    void (*restore)(void* saved) = nullptr;
};
void setWaitHooks(const NetWaitHooks& hooks);
// Reads the settings of this layer; the store calls it when it starts.
void readStreamSettings();

// The network window tells the store that it exists, or (0) that it is gone.
uint32_t ObjNetComInit(HWND window);
Result<void> ObjNetComReady();
int CdbNetComInit(HWND window, NetComInfo* info);
// 1 while a request waits: no message that arrives meanwhile may enter the store.
int CdbInMsgToVlkNet3();

#pragma GCC visibility pop

}

// Files of the object store, most of them served by the network window.
//
// Between calls:
// - A file that isn't routed is closed when the call of the store ends that has
//   opened it.
// - When the network window is gone, requests fail and none waits.

#include "base/objfile/streams.h"

#include "common/guards.h"
#include "platform/file.h"
#include "platform/filesharing.h"
#include "platform/module.h"
#include "platform/separators.h"
#include "platform/window.h"
#include "util/config.h"
#include "util/paths.h"
#include "util/systemfolders.h"

#include <atomic>
#include <cstring>
#include <string>
#include <vector>

namespace base {
namespace {

// Carries reads, writes and other requests from the store to its files. A stream that isn't routed
// is opened on demand, used on the calling thread and listed in openLocals until
// ObjFlushPendingCloses. A routed one carries the request in its own fields, either to its serve
// function or through ObjNetRequest to the network window, while the sender waits. For a routed
// file the order is ObjStreamSetPath, ObjStreamMarkNet, ObjNetOpen, and the window must have been
// announced with ObjNetComInit before.
constexpr uint32_t shortTransfer = 65535;
constexpr size_t localFilesAtOnce = 60;
constexpr uint32_t pluginWindowCounts = 8;  // flag of a download context

// Set by the network thread.
std::atomic<HWND> netWindow;
std::atomic<uint32_t> netMessage;
// Stays true once a window has been announced, so that a window that is gone can be told from one
// that never came.
std::atomic<bool> netWindowSeen;

bool requestRuns;
bool sendsWithTimeout;
NetWaitHooks waitHooks;
// Holds plain pointers: a stream in this list must stay where it is until the list is flushed or
// the stream is taken out.
std::vector<ObjFileStream*> openLocals;

ARG sendToWindow(StreamRequest code, void* record)
{
    const Replaced running(requestRuns, true);
    const auto lParam = reinterpret_cast<LPARAM>(record);
    // SMTO_BLOCK keeps this thread from handling other messages while it waits, so this branch
    // needs no hooks.
    if (sendsWithTimeout) {
        constexpr uint32_t oneTry = 65535;
        uintptr_t result = 0;
        // A window that dies ends this; a slow one is asked again.
        while (IsWindow(netWindow))
            if (SendMessageTimeout(netWindow, netMessage, code, lParam, SMTO_BLOCK, oneTry, &result))
                return ARG(result);
        return 0;
    }
    // A plain SendMessage lets messages sent by other threads in while it waits. They may change
    // the store's state, so it is saved here and put back after the answer has arrived.
    void* const saved = waitHooks.save ? waitHooks.save() : nullptr;
    const AtExit restore([&] {
        if (waitHooks.restore)
            waitHooks.restore(saved);
    });
    return SendMessage(netWindow, netMessage, code, lParam);
}

// A window that is gone has left the file open, and others may be waiting for it.
void closeOrphan(ObjFileStream* stream)
{
    if (stream->file != INVALID_HANDLE_VALUE)
        CloseHandle(stream->file);
    stream->file = INVALID_HANDLE_VALUE;
    stream->serve = nullptr;
}

// What a request answers when there is no network window.
ARG answerWithoutWindow(StreamRequest code, ObjFileStream* stream)
{
    if (!netWindowSeen)
        VellumiaFatal(__FILE__, 1065, 1);
    if (!stream)
        return 0;
    switch (code) {
    case NET_OPEN:
        // The handle is INVALID_HANDLE_VALUE afterwards, and from that openRouted learns that the
        // file wasn't opened.
        closeOrphan(stream);
        return 0;
    case NET_READ:
    case NET_WRITE:
        // Writes get ReadFailed too. transfer passes this result on, as 0 bytes done differs from
        // the count.
        stream->done = 0;
        stream->result = STATUS(Status::ReadFailed);
        return 0;
    case NET_CLOSE:
        closeOrphan(stream);
        return 1;
    default:
        return 0;
    }
}

// "C:\" or "\\server\share\"; empty when the path has neither.
std::string rootOf(std::string_view path)
{
    const auto isSeparator = [](char c) { return c == '\\' || c == '/'; };
    if (path.size() >= 2 && path[1] == ':')
        return std::string(path.substr(0, 2)) + '\\';
    if (path.size() < 3 || !isSeparator(path[0]) || !isSeparator(path[1]))
        return "";
    const size_t share = FindSeparator(path, 2);
    if (share == std::string_view::npos || share + 1 >= path.size())
        return "";
    return std::string(path.substr(0, FindSeparator(path, share + 1))) + '\\';
}

// Leaves openLocals alone; callers that drop the stream erase it themselves. An invalid handle is
// skipped, so closing twice does no harm.
void closeLocal(ObjFileStream* stream)
{
    if (stream->file == INVALID_HANDLE_VALUE)
        return;
    if (stream->flags & STREAM_WRITABLE)
        FlushFileBuffers(stream->file);
    CloseHandle(stream->file);
    stream->file = INVALID_HANDLE_VALUE;
    stream->flags &= uint16_t(~STREAM_WRITABLE);
}

bool openLocal(ObjFileStream* stream, bool writing)
{
    // A handle opened for reading can't be used for writing, so it is closed and the file opened
    // again with more access.
    if (stream->file != INVALID_HANDLE_VALUE && (!writing || stream->flags & STREAM_WRITABLE))
        return true;
    closeLocal(stream);
    // The stream may still be listed from an earlier opening; without this it would be listed
    // twice.
    std::erase(openLocals, stream);
    // At the limit all listed files are closed, not just one. Their streams open again when they
    // are next used.
    if (openLocals.size() >= localFilesAtOnce)
        ObjFlushPendingCloses();

    const bool writable = writing || stream->flags & STREAM_WANTS_WRITING;
    const uint32_t access = writable ? GENERIC_READ | GENERIC_WRITE : GENERIC_READ;
    stream->file = CreateFile(stream->path, access, FILE_SHARE_READ, OPEN_EXISTING);
    if (stream->file == INVALID_HANDLE_VALUE) {
        ObjFlushPendingCloses();  // one of them may hold this very file
        stream->file = CreateFile(stream->path, access, FILE_SHARE_READ, OPEN_EXISTING);
    }
    if (stream->file == INVALID_HANDLE_VALUE)
        return false;
    if (writable)
        stream->flags |= STREAM_WRITABLE;
    openLocals.push_back(stream);
    return true;
}

Status transferLocal(StreamRequest code, ObjFileStream* stream, uint32_t position, void* buffer, uint32_t count)
{
    const bool writing = code == NET_WRITE;
    if (!openLocal(stream, writing))
        return Status::ReadFailed;
    if (SetFilePointer(stream->file, position, FILE_BEGIN) < 0) {
        // The stream stays in openLocals with an invalid handle. The flush passes over it, and
        // openLocal takes it out before opening again.
        closeLocal(stream);
        return Status::ReadFailed;
    }
    uint32_t done = 0;
    if (!writing)
        return ReadFile(stream->file, buffer, count, &done) && done == count ? Status::Ok : Status::ReadFailed;
    if (WriteFile(stream->file, buffer, count, &done) && done == count)
        return Status::Ok;
    // Tells a full disk from other failures by comparing the end of the write with what the file
    // could grow to. With a size of 1000 and 500 bytes free, writing 1000 bytes at 1000 needs
    // 2000, more than 1500, so it is DiskFull. When size or room is unknown the answer is
    // WriteFailed.
    const int32_t room = ObjDiskFree(WithoutFileName(stream->path).c_str());
    const int64_t size = GetFileSize(stream->file);
    return room >= 0 && size >= 0 && size + room < int64_t{position} + count ? Status::DiskFull : Status::WriteFailed;
}

// Both kinds of stream meet here. A routed stream holds a single request, so its fields are
// overwritten by each transfer.
Result<void> transfer(StreamRequest code, ObjFileStream* stream, uint32_t position, void* buffer, uint32_t count)
{
    if (!(stream->flags & STREAM_ROUTED))
        return transferLocal(code, stream, position, buffer, count);
    stream->position = position;
    stream->buffer = buffer;
    stream->count = count;
    stream->result = STATUS(Status::ReadFailed);  // unless the window says otherwise
    // Served directly, the request needs no change of threads. Without a window even a stream with
    // serve goes through ObjNetRequest, which closes nothing here but reports the failure.
    const ARG done = stream->serve && netWindow ? ARG(stream->serve(code, stream)) : ObjNetRequest(code, stream);
    // A partial transfer is a failure, even when the result claims nothing.
    if (done == ARG(count))
        return Status::Ok;
    return stream->result ? Status(stream->result) : Status::ReadFailed;
}

Result<void> shortForm(StreamRequest code, ObjFileStream* stream, uint32_t position, void* buffer, uint32_t count)
{
    // 65535 bytes still pass; 65536 fail before a byte is moved.
    if (count > shortTransfer)
        return Status::Failed;
    return transfer(code, stream, position, buffer, count);
}

void setReadOnly(ObjFileStream* stream, bool on)
{
    stream->driveFlags = uint16_t((stream->driveFlags & ~STREAM_READ_ONLY) | (on ? STREAM_READ_ONLY : 0));
}

bool openRouted(ObjFileStream* stream, uint32_t access, uint32_t disposition)
{
    stream->openRequest = STREAM_MAY_OPEN;
    // STREAM_ONLY_READ wins over whatever access the caller asks for, and the share mode below
    // follows from the access that remains.
    stream->access = stream->flags & STREAM_ONLY_READ ? GENERIC_READ : access;
    // Who only reads keeps nobody from writing.
    stream->share = stream->access & GENERIC_WRITE ? FILE_SHARE_READ : FILE_SHARE_READ | FILE_SHARE_WRITE;
    stream->disposition = disposition;
    // Cleared so that ObjNetOpen judges the reason of this attempt and not that of an earlier
    // request.
    stream->result = 0;
    ObjNetRequest(NET_OPEN, stream);
    // The handle decides, not the answer of the request. STREAM_WRITABLE is then set or cleared to
    // match it.
    const bool opened = stream->file != INVALID_HANDLE_VALUE;
    const bool writable = opened && stream->access & GENERIC_WRITE;
    stream->flags = uint16_t(writable ? stream->flags | STREAM_WRITABLE : stream->flags & ~STREAM_WRITABLE);
    return opened;
}

}

Result<void> ObjFileRead(ObjFileStream* stream, uint32_t position, void* buffer, uint32_t count)
{
    return shortForm(NET_READ, stream, position, buffer, count);
}

Result<void> ObjFileWrite(ObjFileStream* stream, uint32_t position, const void* buffer, uint32_t count)
{
    return shortForm(NET_WRITE, stream, position, const_cast<void*>(buffer), count);
}

Result<void> ObjFileReadLong(ObjFileStream* stream, uint32_t position, void* buffer, uint32_t count)
{
    return transfer(NET_READ, stream, position, buffer, count);
}

Result<void> ObjFileWriteLong(ObjFileStream* stream, uint32_t position, const void* buffer, uint32_t count)
{
    return transfer(NET_WRITE, stream, position, const_cast<void*>(buffer), count);
}

int ObjStreamSetPath(ObjFileStream* stream, const char* path)
{
    stream->flags &= uint16_t(~(STREAM_WRITABLE | STREAM_WANTS_WRITING));
    // The old handle is forgotten, not closed, so the stream must be closed before it gets a new
    // path.
    stream->file = INVALID_HANDLE_VALUE;
    return BRIS_GetLongFileName(path, 1, stream->path, sizeof stream->path) == FILE_DONE;
}

// Fails before it changes the stream when there is no window or no root. Otherwise the marks of an
// earlier drive are dropped and set anew.
Result<void> ObjStreamMarkNet(ObjFileStream* stream)
{
    TRY(ObjNetComReady());
    const std::string root = rootOf(stream->path);
    if (root.empty())
        return Status::BadPath;
    stream->flags = uint16_t((stream->flags & ~STREAM_ON_CDROM) | STREAM_ROUTED);
    stream->driveFlags = 0;
    const uint32_t drive = GetDriveType(root);
    if (drive == DRIVE_CDROM)
        stream->flags |= STREAM_ON_CDROM;
    if (drive == DRIVE_REMOTE)
        stream->driveFlags |= STREAM_ON_NETWORK_DRIVE;
    return Status::Ok;
}

int ObjStreamIsReadOnly(ObjFileStream* stream)
{
    if (!(stream->flags & STREAM_ROUTED)) {
        // A file whose attributes can't be read, for instance a missing one, counts as not
        // read-only.
        const uint32_t attributes = GetFileAttributes(stream->path);
        const bool readOnly = attributes != INVALID_FILE_ATTRIBUTES && attributes & FILE_ATTRIBUTE_READONLY;
        setReadOnly(stream, readOnly);
    } else if (stream->file != INVALID_HANDLE_VALUE) {
        setReadOnly(stream, !(stream->flags & STREAM_WRITABLE));
    } else {
        // A closed file is opened on trial: ObjNetOpen leaves the answer in driveFlags, and
        // closing doesn't touch it. Disposition 0 means OPEN_EXISTING, so nothing is created.
        ObjNetOpen(stream, 0, 0);
        ObjNetClose(stream);
    }
    return (stream->driveFlags & STREAM_READ_ONLY) != 0;
}

int ObjNetOpen(ObjFileStream* stream, int deleteIt, uint32_t disposition)
{
    // Deleting has no code of its own: it is a NET_OPEN with STREAM_DELETE set, and the answer
    // alone tells whether it worked.
    if (deleteIt) {
        stream->openRequest = STREAM_MAY_OPEN | STREAM_DELETE;
        return ObjNetRequest(NET_OPEN, stream) != 0;
    }
    const uint32_t how = disposition ? disposition : OPEN_EXISTING;
    setReadOnly(stream, false);
    // Writing is tried first. Reading is the second choice, and only for an existing file, a
    // stream without STREAM_WANTS_WRITING, and a failure other than OpenFailed, which means that
    // others have the file open.
    if (openRouted(stream, GENERIC_READ | GENERIC_WRITE, how))
        return 1;
    // Who may write, and can't now, hears so before he has written anything.
    return how == OPEN_EXISTING && !(stream->flags & STREAM_WANTS_WRITING) && stream->result != Status::OpenFailed
        && openStreamToRead(stream);
}

int openStreamToRead(ObjFileStream* stream)
{
    // Access and share mode are fixed when a file is opened, so a file open for more has to be
    // closed first.
    if (stream->file != INVALID_HANDLE_VALUE)
        ObjNetClose(stream);
    setReadOnly(stream, true);  // told first: such files may be read ahead
    if (openRouted(stream, GENERIC_READ, OPEN_EXISTING))
        return 1;
    setReadOnly(stream, false);
    return 0;
}

int takeStreamForWriting(ObjFileStream* stream)
{
    // One that is read in parts has nobody who serves it directly.
    if (!stream->serve || !TakeForWriting(stream->file))
        return 0;
    // From here on the stream must look as if openRouted had opened it for writing, since other
    // functions go by these flags and by access.
    setReadOnly(stream, false);
    stream->flags |= STREAM_WRITABLE;
    stream->access = GENERIC_READ | GENERIC_WRITE;
    stream->cache.reset();  // only for what nobody writes
    return 1;
}

// Always answers 1. closeOrphan acts only if the handle is still valid after the request.
int ObjNetClose(ObjFileStream* stream)
{
    ObjNetRequest(NET_CLOSE, stream);
    closeOrphan(stream);  // the window may have died meanwhile
    stream->flags &= uint16_t(~STREAM_WRITABLE);
    return 1;
}

int ObjFileExists(ObjFileStream* stream)
{
    if (stream->flags & STREAM_ROUTED)
        return ObjNetRequest(NET_EXISTS, stream) != 0;
    int exists = 0;
    BRIS_FileExists(stream->path, 0, nullptr, &exists);
    return exists;
}

int ObjFileCreateEmpty(ObjFileStream* stream)
{
    if (stream->flags & STREAM_ROUTED)
        return ObjNetOpen(stream, 0, CREATE_ALWAYS);
    // Our own handle shares the file for reading only and would stand in the way of opening it for
    // writing. CREATE_ALWAYS then empties an existing file.
    closeLocal(stream);
    std::erase(openLocals, stream);
    const HANDLE file = CreateFile(stream->path, GENERIC_READ | GENERIC_WRITE, FILE_SHARE_READ, CREATE_ALWAYS);
    return file != INVALID_HANDLE_VALUE && CloseHandle(file);
}

int ObjFileDelete(ObjFileStream* stream)
{
    if (stream->flags & STREAM_ROUTED)
        return ObjNetOpen(stream, 1, 0);
    closeLocal(stream);
    std::erase(openLocals, stream);
    return DeleteFile(stream->path);
}

Result<void> ObjTempCreate(ObjFileStream* stream)
{
    char path[sizeof stream->path];
    if (!GetTemporaryFileName("OBJ", path, sizeof path) || !ObjStreamSetPath(stream, path))
        return Status::NoTemporaryFile;
    // Must follow ObjStreamSetPath, which clears this flag.
    stream->flags |= STREAM_WANTS_WRITING;
    if (const auto marked = ObjStreamMarkNet(stream); !marked) {
        DeleteFile(path);
        return marked;
    }
    return ObjFileExists(stream) ? Status::Ok : Status::NoTemporaryFile;
}

int32_t ObjDiskFree(const char* folder)
{
    uint64_t room = 0;
    if (!GetDiskFreeSpaceEx(folder, &room, nullptr, nullptr))
        return -1;
    // Capped so that -1 stays free for "unknown": 3 GiB free are told as 2147483647.
    return int32_t(std::min<uint64_t>(room, INT32_MAX));
}

void ObjFlushPendingCloses()
{
    for (; !openLocals.empty(); openLocals.pop_back())
        closeLocal(openLocals.back());
}

void ObjNetFlushDirty(ObjFileStream* book, int isDirty)
{
    if (isDirty)
        ObjNetRequest(NET_BACK_UP, book);
}

ARG ObjNetRequest(StreamRequest code, ObjFileStream* stream)
{
    if (!netWindow)
        return answerWithoutWindow(code, stream);
    if (!stream)
        return sendToWindow(code, nullptr);

    // The browser that this process runs in may have to fetch the file.
    DOWNLOADCONTEXT& context = stream->context;
    // Run before and after the request, so that a browser window from one request isn't taken for
    // that of the next.
    const auto clear = [&] {
        stream->hostWindow = context.notifyWindow = 0;
        context.flags &= ~pluginWindowCounts;
    };
    clear();
    const AtExit clearAgain(clear);
    if (const PluginData* data = GetTaskRemoteData()) {
        // The plugin's own window comes first if its services are in use; otherwise the window of
        // its download context serves, if the flag says it counts. A window that no longer exists
        // is passed over.
        if (data->instance && data->useServices && IsWindow(data->window)) {
            stream->hostWindow = data->window;
        } else if (data->context.flags & pluginWindowCounts && IsWindow(data->context.notifyWindow)) {
            context.notifyWindow = data->context.notifyWindow;
            context.flags |= pluginWindowCounts;
        }
    }
    // A window that dies is gone a moment before its thread says so.
    const ARG answer = sendToWindow(code, stream);
    // An answer other than 0 stands even if the window has died since. A 0 from a dead window is
    // replaced, which also closes a file it has left open.
    return answer || IsWindow(netWindow) ? answer : answerWithoutWindow(code, stream);
}

// Goes to the window directly because the record is not known to be a stream, whose fields
// ObjNetRequest would set. Without a window the answer is 0.
ARG ObjNetGetAxoliteUrl(void* record) { return netWindow ? sendToWindow(NET_LAUNCH_FOLDER, record) : 0; }

int ObjNetGetBreakAddress(void** address)
{
    *address = reinterpret_cast<void*>(ObjNetRequest(NET_BREAK_ADDRESS, nullptr));
    // An address of 0 is fatal, unlike most failures here, which are returned to the caller.
    if (!*address)
        VellumiaFatal(__FILE__, 3525, 1);
    return *address != nullptr;
}

void setWaitHooks(const NetWaitHooks& hooks) { waitHooks = hooks; }

void readStreamSettings()
{
    // Without the setting the value is 0, and requests use the plain SendMessage with the hooks.
    sendsWithTimeout = GetVlkIniProfileInt("Vellumia", "UseSendMessageTimeoutToVlkNet3", 0) != 0;
}

uint32_t ObjNetComInit(HWND window)
{
    if (window)
        netWindowSeen = true;
    // The message number must be there before the window: ObjNetRequest sends as soon as it sees a
    // window and doesn't look at the number.
    netMessage = RegisterWindowMessage("VlkNet IO Message");
    netWindow = window;
    return netMessage;
}

Result<void> ObjNetComReady() { return netWindow && netMessage ? Status::Ok : Status::NoFileService; }

int CdbNetComInit(HWND window, NetComInfo* info)
{
    // Without a place for the answer nothing is announced at all, and the window stays unknown to
    // the store.
    if (!info)
        return 0;
    info->message = ObjNetComInit(window);
    info->module = GetModuleHandle("VLBASE.DLL");
    return 1;
}

int CdbInMsgToVlkNet3() { return requestRuns; }

}

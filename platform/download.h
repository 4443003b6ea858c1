// A URL copied into a file in one call. The functions lie in URLMON.DLL, which the
// utilities load by name (UrlDownloadToFileA, UrlDownloadToCacheFileA); this is what
// their callers pass and get.
#pragma once

#include "platform/types.h"

namespace platform {

#pragma GCC visibility push(default)

// The native folder for the copies that downloads leave, until this process ends. It lies in memory on most machines.
std::string FolderForCopies();
// Whether that file is one of them, or another process's, whatever path leads there. None is to be trusted.
bool IsDownloadedCopy(std::string_view path);
// The URL to which the server has led whoever asked for this one; "" when it didn't.
std::string PlaceOfDownload(std::string_view copy);
void NotePlaceOfDownload(std::string_view copy, const std::string& url);
// Removes one that is needed no more. Whoever has it open reads on.
void DropDownloadedCopy(std::string_view path);
// Ends whatever this process fetches from servers or sends there, on all threads; from then on nothing reaches them.
void CutOffServers();
bool AreServersCutOff();
// Whether so many bytes more in a folder for temporary files leave some of its disk to other programs.
bool LeavesRoomForOthers(std::string_view folder, uint64_t bytes);

#pragma GCC visibility pop

enum class DownloadResult : uint32_t {
    Done = 0,
    Aborted = 0x80004004,
    SmallBuffer = 0x8007007A,
    InvalidUrl = 0x800C0002,
    CannotConnect = 0x800C0004,
    ResourceNotFound = 0x800C0005,  // no such server
    ObjectNotFound = 0x800C0006,    // no such file on it
    Failure = 0x800C0008,
    AuthenticationRequired = 0x800C0009,
    ConnectionTimeout = 0x800C000B,
    UnknownProtocol = 0x800C000D,
    SecurityProblem = 0x800C000E
};

enum class BindStatus : uint32_t {
    FindingResource = 1,
    Connecting = 2,
    Redirecting = 3,
    BeginDownload = 4,
    Downloading = 5,
    EndDownload = 6,
    SendingRequest = 11,
    MimeTypeAvailable = 13,
    CacheFileNameAvailable = 14
};

// A download that is under way.
class IBinding {
public:
    // It ends as Aborted, and tells no more progress. False: it is too late, or has been asked before.
    virtual bool Abort() = 0;

protected:
    ~IBinding() = default;
};

// On the calling thread. What is fetched is always the newest version.
class DownloadCallback {
public:
    // The binding is good from the one to the other.
    virtual void startBinding(IBinding& binding) = 0;
    virtual void stopBinding() = 0;
    // A maximum of 0 is unknown; the text may be a server's.
    virtual void progress(BindStatus status, uint64_t bytes, uint64_t maximum, std::string_view text) = 0;

protected:
    ~DownloadCallback() = default;
};

}

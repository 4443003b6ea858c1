// The internet client: HTTP, HTTPS and FTP behind handles. It is a library of its own,
// vlplatforminternet, so that only programs that go online load it.
//
// Every call waits until it is done, or the user wants all work to stop (platform/endrequest.h). One that
// fails leaves a last error other than 0. A tree of handles is used by one thread at a time. Certificates are always
// checked.
#pragma once

#include "platform/file.h"
#include "platform/urls.h"

#include <utility>

namespace platform {

constexpr uint32_t INTERNET_ERROR_BASE = 12000, INTERNET_ERROR_LAST = 12173;
constexpr uint32_t ERROR_INTERNET_TIMEOUT = 12002, ERROR_INTERNET_EXTENDED_ERROR = 12003,
                   ERROR_INTERNET_INTERNAL_ERROR = 12004, ERROR_INTERNET_INVALID_URL = 12005,
                   ERROR_INTERNET_UNRECOGNIZED_SCHEME = 12006, ERROR_INTERNET_NAME_NOT_RESOLVED = 12007,
                   ERROR_INTERNET_INVALID_OPTION = 12009, ERROR_INTERNET_LOGIN_FAILURE = 12015,
                   ERROR_INTERNET_INVALID_OPERATION = 12016, ERROR_INTERNET_OPERATION_CANCELLED = 12017,
                   ERROR_INTERNET_INCORRECT_HANDLE_TYPE = 12018, ERROR_INTERNET_CANNOT_CONNECT = 12029,
                   ERROR_INTERNET_CONNECTION_ABORTED = 12030, ERROR_INTERNET_CONNECTION_RESET = 12031,
                   ERROR_INTERNET_SEC_CERT_DATE_INVALID = 12037, ERROR_INTERNET_SEC_CERT_CN_INVALID = 12038,
                   ERROR_INTERNET_INVALID_CA = 12045, ERROR_FTP_TRANSFER_IN_PROGRESS = 12110,
                   ERROR_HTTP_HEADER_NOT_FOUND = 12150, ERROR_HTTP_INVALID_SERVER_RESPONSE = 12152,
                   ERROR_HTTP_REDIRECT_FAILED = 12156, ERROR_INTERNET_SECURITY_CHANNEL_ERROR = 12157,
                   ERROR_INTERNET_UNABLE_TO_CACHE_FILE = 12158;

// What is fetched always comes from the server, so RELOAD changes nothing. Without
// NEED_FILE or NO_CACHE_WRITE, a copy is stored of all but large bodies.
constexpr uint32_t INTERNET_FLAG_NEED_FILE = 0x10, INTERNET_FLAG_SECURE = 0x00800000,
                   INTERNET_FLAG_NO_CACHE_WRITE = 0x04000000, INTERNET_FLAG_PASSIVE = 0x08000000,
                   INTERNET_FLAG_RELOAD = 0x80000000;

// Preconfigured: by the proxy variables of the environment.
enum class InternetAccess : uint32_t { Preconfigured = 0, Direct = 1, Proxy = 3 };
enum class InternetService : uint32_t { Ftp = 1, Http = 3 };
// The bytes are passed on as they travel, also those of a text.
enum class FtpTransferType : uint32_t { Text = 1, Binary = 2 };

enum class InternetHandleType : uint32_t {
    None = 0,
    Root = 1,
    FtpConnection = 2,
    HttpConnection = 4,
    FtpSearch = 5,
    FtpFile = 7,
    HttpRequest = 13
};

// Times are milliseconds, and a time-out of 0 is none. A new handle starts with the values of its parent.
enum class InternetOption : uint32_t {
    ConnectTimeout = 2,
    ConnectBackoff = 4,
    SendTimeout = 5,
    ReceiveTimeout = 6,
    HandleType = 9,
    ReadBufferSize = 12,
    WriteBufferSize = 13
};

enum class InternetStatus : uint32_t {
    ResolvingName = 10,  // text: the name
    NameResolved = 11,   // text: the address
    Connecting = 20,
    Connected = 21,
    Sending = 30,
    Sent = 31,
    Receiving = 40,
    Received = 41,  // number: bytes
    ClosingConnection = 50,
    ConnectionClosed = 51,
    HandleCreated = 60,
    HandleClosing = 70,
    Waiting = 90,           // ten times a second, while nothing comes
    RequestComplete = 100,  // number: 1 when it went well; error
    Redirect = 110          // text: where to
};

struct InternetEvent {
    InternetStatus status;
    std::string text{};
    uint32_t number = 0, error = 0;
};

// Runs inside the calls on a handle that has a context. It may use and close any handle;
// the call that was running on a closed one then fails with error 6.
using InternetCallback = void (*)(HINTERNET handle, void* context, const InternetEvent& event);

enum class HttpInfo {
    ContentType,
    ContentLength,
    LastModified,
    StatusCode,
    StatusText,
    StatusLine,
    Headers,
    RequestHeaders
};

struct UrlCacheEntry {
    std::string file;
    uint64_t size = 0;
    FILETIME lastSync;
};

#pragma GCC visibility push(default)

// Proxies are "host:port" or "scheme=host:port", with blanks or ";" between them, as between
// the hosts that are reached without one ("*.domain"; "<local>": names without a dot).
HINTERNET InternetOpen(std::string_view agent, InternetAccess access, std::string_view proxies,
                       std::string_view bypass);
// Its children first. False when the server refuses a file that was written; the handle is gone all the same.
bool InternetCloseHandle(HINTERNET handle);
std::optional<uint32_t> InternetQueryOption(HINTERNET handle, InternetOption option);
bool InternetSetOption(HINTERNET handle, InternetOption option, uint32_t value);
// For this handle and those made from it later; null removes it.
bool InternetSetStatusCallback(HINTERNET handle, InternetCallback callback);
// The last reply of an FTP server to this thread, as the server wrote it.
std::string InternetGetLastResponseInfo();
// "ERROR_INTERNET_TIMEOUT"; empty for a number without a name.
std::string InternetErrorName(uint32_t error);

// FTP logs in at once, as "anonymous" without a name; HTTP only keeps the values.
HINTERNET InternetConnect(HINTERNET root, std::string_view host, uint16_t port, std::string_view userName,
                          std::string_view password, InternetService service, uint32_t flags, void* context);
// Waits for the headers. Only http, https and ftp, also after a redirection.
HINTERNET InternetOpenUrl(HINTERNET root, std::string_view url, uint32_t flags, void* context);

// GET, HEAD or POST. The version is "HTTP/1.0", or empty.
HINTERNET HttpOpenRequest(HINTERNET connection, std::string_view verb, std::string_view path, std::string_view version,
                          uint32_t flags, void* context);
// With one more header line, or none.
bool HttpSendRequest(HINTERNET request, std::string_view header, std::string_view body);
std::optional<std::string> HttpQueryInfo(HINTERNET request, HttpInfo what);
std::optional<uint64_t> HttpQueryNumber(HINTERNET request, HttpInfo what);
std::optional<FILETIME> HttpQueryTime(HINTERNET request, HttpInfo what);

// Fewer bytes than asked for come at the end, or before a failure; 0 bytes are the end.
bool InternetReadFile(HINTERNET handle, void* buffer, uint32_t bytes, uint32_t* done);
bool InternetWriteFile(HINTERNET handle, const void* bytes, uint32_t count, uint32_t* done);
// For reading, from FILE_BEGIN or FILE_CURRENT. The new position, -1 when it fails.
int64_t InternetSetFilePointer(HINTERNET handle, int64_t distance, uint32_t from);

// A connection does one thing at a time: while a file of it is on its way, error 12110.
// Names with line ends are refused with error 87.
HINTERNET FtpOpenFile(HINTERNET connection, std::string_view name, uint32_t access, FtpTransferType type,
                      void* context);
// The local file is replaced only when all has come. Error 13: it is longer.
bool FtpGetFile(HINTERNET connection, std::string_view name, std::string_view localFile, FtpTransferType type,
                int64_t mostBytes = INT64_MAX);
// The last part may hold "*" and "?"; empty is everything. Error 18: nothing found, nothing more.
HINTERNET FtpFindFirstFile(HINTERNET connection, std::string_view pattern, FindData* found, void* context);
bool InternetFindNextFile(HINTERNET search, FindData* found);
std::optional<std::string> FtpGetCurrentDirectory(HINTERNET connection);
bool FtpSetCurrentDirectory(HINTERNET connection, std::string_view name);
bool FtpCreateDirectory(HINTERNET connection, std::string_view name);
bool FtpRemoveDirectory(HINTERNET connection, std::string_view name);
bool FtpDeleteFile(HINTERNET connection, std::string_view name);
bool FtpRenameFile(HINTERNET connection, std::string_view from, std::string_view to);

// The stored copy of what was read to its end; error 2 without one.
std::optional<UrlCacheEntry> GetUrlCacheEntryInfo(std::string_view url);

#pragma GCC visibility pop

constexpr uint32_t HTTP_STATUS_FIRST_ERROR = 400;

inline InternetHandleType InternetTypeOf(HINTERNET handle)
{
    return InternetHandleType(InternetQueryOption(handle, InternetOption::HandleType).value_or(0));
}

// Closes a handle at the end of its scope, and leaves the last error alone.
class InternetHandle {
public:
    explicit InternetHandle(HINTERNET handle) : handle_(handle) {}
    ~InternetHandle()
    {
        const uint32_t error = GetLastError();
        if (handle_)
            InternetCloseHandle(handle_);
        SetLastError(error);
    }
    InternetHandle(const InternetHandle&) = delete;
    InternetHandle& operator=(const InternetHandle&) = delete;

    operator HINTERNET() const { return handle_; }
    HINTERNET release() { return std::exchange(handle_, 0); }

private:
    HINTERNET handle_;
};

}

// The transfers of a URL connection: download, HEAD and POST. The last two have handles of
// their own, and send the URL's path without its query.

#include "inet/inner/connections.h"

namespace inet {
namespace {

// Downloads what the URL names into a file, asks for its size and date with HEAD, and sends forms
// with POST. GetFile works on the connection's own handle and closes it before and after. HEAD and
// POST take their address anew from the URL's text through requestAddress, then go through
// connectTo to a request, with local handles that leave the connection's own alone.
// ResponseInfo::of gathers the answer's headers for all three, and errors end up in the shared
// status.
constexpr uint32_t replyPieceBytes = 199;
constexpr size_t longestReply = 64 << 20;  // a server may never stop

}

CINetUrlConnection::ResponseInfo CINetUrlConnection::ResponseInfo::of(HINTERNET request)
{
    // A header that isn't there becomes zero or empty, so callers can't tell a missing length from
    // a length of 0.
    return {HttpQueryNumber(request, HttpInfo::ContentLength).value_or(0),
            HttpQueryTime(request, HttpInfo::LastModified).value_or(FILETIME()),
            uint32_t(HttpQueryNumber(request, HttpInfo::StatusCode).value_or(0)),
            HttpQueryInfo(request, HttpInfo::StatusText).value_or("")};
}

bool CINetUrlConnection::checkResponse(const ResponseInfo& response)
{
    // A status code of 0, when the answer has none, passes as no error. Otherwise the result is
    // that of recordError.
    return response.statusCode < HTTP_STATUS_FIRST_ERROR
        || status.recordError(ERROR_INTERNET_EXTENDED_ERROR, response.statusCode, response.statusText);
}

void CINetUrlConnection::GetFile(const std::string& path, Overwrite overwrite)
{
    // Asked before the transfer starts, so a refusal leaves an open connection as it is.
    if (!mayWrite(path, overwrite))
        return;
    transferFile([&] {
        Close();  // what was read of it belongs into the file too
        if (Open()) {
            // Read while the handle is open, as the length and the date are needed for the file
            // that receiveFile writes.
            const ResponseInfo response = ResponseInfo::of(GetHandle());
            receiveFile(GetHandle(), path, response.contentLength, response.lastModified);
        }
        Close();
    });
}

std::optional<URL_COMPONENTS> CINetUrlConnection::requestAddress()
{
    UrlObject url;
    // A fresh object is cracked from the text, so parts that were set but not yet built into the
    // text don't count.
    if (url.setFrom(url_.text))
        return url.parts;
    status.recordLastError();
    return std::nullopt;
}

HINTERNET CINetUrlConnection::connectTo(const URL_COMPONENTS& address)
{
    const HINTERNET session = sessionHandle();
    return session ? InternetConnect(session, address.host, address.port, address.userName, address.password,
                                     InternetService::Http, 0, context())
                   : 0;
}

uint32_t CINetUrlConnection::secureFlag(const URL_COMPONENTS& address) const
{
    // Either is enough: the connection's own setting or a URL that begins with https.
    return secure_ || address.scheme == "https" ? INTERNET_FLAG_SECURE : 0;
}

CINetUrlConnection::ResponseInfo CINetUrlConnection::remoteInfo()
{
    const std::optional<URL_COMPONENTS> address = requestAddress();
    // The scheme has to be exactly "http"; https is turned down here too, so the secure flag can
    // only come from the connection's setting.
    if (!address || address->scheme != "http") {
        status.set(Outcome::OnlyHttp);
        return {};
    }
    // Reloading and not writing to the cache make the answer come from the server, not from an
    // earlier copy.
    const uint32_t flags = INTERNET_FLAG_RELOAD | INTERNET_FLAG_NO_CACHE_WRITE | secureFlag(*address);
    const InternetHandle connection(connectTo(*address));
    // Declared after the connection, so it is destroyed before the connection it belongs to.
    const InternetHandle request(connection ? HttpOpenRequest(connection, "HEAD", address->path, {}, flags, context())
                                            : 0);
    if (!request || !HttpSendRequest(request, {}, {}))
        status.recordLastError();
    // Size and date of a page that tells of an error are not those of the file.
    const ResponseInfo response = ResponseInfo::of(request);
    checkResponse(response);
    return response;
}

std::string CINetUrlConnection::remoteVersionSize()
{
    const uint64_t size = remoteInfo().contentLength;
    // 0 means that the length is missing or the file is empty; both count as not available, and
    // the text is still "0".
    if (size == 0)
        status.set(Outcome::NotAvailable);
    return std::to_string(size);
}

std::string CINetUrlConnection::remoteVersionDate()
{
    const FILETIME date = remoteInfo().lastModified;
    if (date == FILETIME())
        status.set(Outcome::NotAvailable);
    return dateProperty(date);
}

std::string CINetUrlConnection::post(const std::string& formData)
{
    const std::optional<URL_COMPONENTS> address = requestAddress();
    if (!address)
        return "";
    const uint32_t flags = INTERNET_FLAG_RELOAD | secureFlag(*address);
    const InternetHandle connection(connectTo(*address));
    const InternetHandle request(
        connection ? HttpOpenRequest(connection, "POST", address->path, "HTTP/1.0", flags, nullptr) : 0);
    if (request && HttpSendRequest(request, "Content-Type: application/x-www-form-urlencoded", formData)) {
        // The script gets the page that tells of an error, as any other. That it is one the server's code says.
        if (const ResponseInfo response = ResponseInfo::of(request); response.statusCode >= HTTP_STATUS_FIRST_ERROR) {
            status.remoteError = response.statusCode;
            status.remoteErrorText = response.statusText;
        }
        std::string reply;
        // One byte more than is read, for the zero that ends the piece: appending stops at a zero
        // byte and would otherwise run into old data.
        char piece[replyPieceBytes + 1];
        for (uint32_t count = 0; InternetReadFile(request, piece, replyPieceBytes, &count); reply += piece) {
            // A successful read of no bytes is the end of the reply, and the only way to return
            // it. A failed read ends the loop, and the part already received is dropped.
            if (count == 0)
                return reply;
            // Checked before the piece is added, so the reply can pass the limit of 64 MiB by at
            // most one piece of 199 bytes.
            if (reply.size() > longestReply) {
                status.set(Outcome::NoMemory);
                break;
            }
            piece[count] = '\0';
        }
    }
    status.recordLastError();
    return "";
}

}

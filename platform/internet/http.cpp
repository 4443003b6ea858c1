// Requests by URL or by verb, and the headers of their answers.

#include "platform/inner/time.h"
#include "platform/internet/inner/transfer.h"

#include <charconv>

namespace platform {

using namespace internet;

namespace {

constexpr uint16_t plainPort = 80;

struct HttpConnection : Node {
    using Node::Node;
    URL_COMPONENTS server;
};

struct Request : Body {
    using Body::Body;
    URL_COMPONENTS address;
    std::string verb = "GET";
    bool oldVersion = false;
};

// Once the secure form is asked for, nothing goes in the clear, whatever a server redirects to.
std::shared_ptr<Transfer> transferFor(const Request& request)
{
    URL_COMPONENTS address = request.address;
    const bool secure = request.flags & INTERNET_FLAG_SECURE;
    if (secure && address.scheme == "http") {
        address.scheme = "https";
        if (address.port == plainPort)
            address.port = 0;
    }
    const auto transfer = std::make_shared<Transfer>(request, std::make_shared<Line>(), address);
    if (secure) {
        transfer->set(CURLOPT_REDIR_PROTOCOLS_STR, "https");
        transfer->set(CURLOPT_USE_SSL, long{CURLUSESSL_ALL});
    }
    if (request.oldVersion)
        transfer->set(CURLOPT_HTTP_VERSION, long{CURL_HTTP_VERSION_1_0});
    transfer->set(CURLOPT_NOBODY, long{request.verb == "HEAD"});
    return transfer;
}

bool hasLineEnd(const URL_COMPONENTS& server)
{
    return internet::hasLineEnd(server.host + server.userName + server.password);
}

std::optional<std::string_view> infoOf(const Transfer& transfer, HttpInfo what)
{
    const std::string_view headers = transfer.headers, line = headers.substr(0, headers.find_first_of("\r\n"));
    const std::string_view fromCode = line.substr(line.find(' ') + 1);
    if (what == HttpInfo::RequestHeaders)
        return transfer.requestHeaders;
    if (headers.empty())
        return std::nullopt;
    switch (what) {
    case HttpInfo::ContentType:
        return headerIn(headers, "Content-Type");
    case HttpInfo::ContentLength:
        return headerIn(headers, "Content-Length");
    case HttpInfo::LastModified:
        return headerIn(headers, "Last-Modified");
    case HttpInfo::StatusCode:
        return fromCode.substr(0, 3);
    case HttpInfo::StatusText:
        return trimmed(fromCode.substr(std::min<size_t>(fromCode.size(), 3)));
    case HttpInfo::StatusLine:
        return line;
    default:
        return headers;
    }
}

}

HINTERNET InternetConnect(HINTERNET rootHandle, std::string_view host, uint16_t port, std::string_view userName,
                          std::string_view password, InternetService service, uint32_t flags, void* context)
{
    const std::shared_ptr<Root> root = find<Root>(rootHandle);
    if (!root)
        return 0;
    const URL_COMPONENTS server{service == InternetService::Ftp ? "ftp" : "http", std::string(host), port,
                                std::string(userName), std::string(password)};
    if (host.empty() || hasLineEnd(server))
        return failure(ERROR_INVALID_PARAMETER);
    if (service == InternetService::Ftp)
        return connectFtp(root, server, flags, context);
    const auto connection = std::make_shared<HttpConnection>(InternetHandleType::HttpConnection, root, context);
    connection->server = server;
    return enter(connection);
}

HINTERNET InternetOpenUrl(HINTERNET rootHandle, std::string_view url, uint32_t flags, void* context)
{
    lastResponse().clear();
    const std::shared_ptr<Root> root = find<Root>(rootHandle);
    const std::optional<URL_COMPONENTS> address = root ? InternetCrackUrl(url, ICU_DECODE) : std::nullopt;
    if (!address)
        return 0;
    const bool isFtp = address->scheme == "ftp";
    if (!isFtp && address->scheme != "http" && address->scheme != "https")
        return failure(ERROR_INTERNET_UNRECOGNIZED_SCHEME);

    const auto request =
        std::make_shared<Request>(isFtp ? InternetHandleType::FtpFile : InternetHandleType::HttpRequest, root, context);
    request->address = *address;
    if (hasLineEnd(request->address) || (isFtp && internet::hasLineEnd(decoded(address->path))))
        return failure(ERROR_INVALID_PARAMETER);
    request->url = url;
    request->flags = flags;
    request->makeTransfer = [&request = *request] { return transferFor(request); };
    InternetHandle handle(enter(request));
    return request->open() ? handle.release() : 0;
}

HINTERNET HttpOpenRequest(HINTERNET connectionHandle, std::string_view verb, std::string_view path,
                          std::string_view version, uint32_t flags, void* context)
{
    const std::shared_ptr<HttpConnection> connection = find<HttpConnection>(connectionHandle);
    if (!connection)
        return 0;
    if (verb != "GET" && verb != "HEAD" && verb != "POST")
        return failure(ERROR_INVALID_PARAMETER);
    const auto request = std::make_shared<Request>(InternetHandleType::HttpRequest, connection, context);
    request->address = connection->server;
    request->address.path = path;
    request->verb = verb;
    request->oldVersion = version == "HTTP/1.0";
    request->flags = flags | INTERNET_FLAG_NO_CACHE_WRITE;
    return enter(request);
}

bool HttpSendRequest(HINTERNET handle, std::string_view header, std::string_view body)
{
    const std::shared_ptr<Request> request = find<Request>(handle);
    if (!request)
        return false;
    if (internet::hasLineEnd(header))
        return failure(ERROR_INVALID_PARAMETER);
    request->makeTransfer = [&request = *request, header = std::string(header), body = std::string(body)] {
        const std::shared_ptr<Transfer> transfer = transferFor(request);
        if (!header.empty())
            transfer->set(CURLOPT_HTTPHEADER, std::vector{header});
        if (request.verb == "POST")
            transfer->post(body);
        return transfer;
    };
    request->position = 0;
    return request->open();
}

std::optional<std::string> HttpQueryInfo(HINTERNET handle, HttpInfo what)
{
    const std::shared_ptr<Request> request = find<Request>(handle);
    if (!request)
        return std::nullopt;
    const std::optional<std::string_view> text = request->transfer ? infoOf(*request->transfer, what) : std::nullopt;
    if (!text)
        return failure(ERROR_HTTP_HEADER_NOT_FOUND);
    return std::string(*text);
}

std::optional<uint64_t> HttpQueryNumber(HINTERNET request, HttpInfo what)
{
    const std::optional<std::string> text = HttpQueryInfo(request, what);
    if (!text)
        return std::nullopt;
    uint64_t number = 0;
    std::from_chars(text->data(), text->data() + text->size(), number);
    return number;
}

std::optional<FILETIME> HttpQueryTime(HINTERNET request, HttpInfo what)
{
    const std::optional<std::string> text = HttpQueryInfo(request, what);
    if (!text)
        return std::nullopt;
    const time_t seconds = curl_getdate(text->c_str(), nullptr);
    if (seconds < 0)
        return failure(ERROR_HTTP_INVALID_SERVER_RESPONSE);
    return fileTimeOf({seconds, 0});
}

}

// FTP connections, with their files and searches.
//
// libcurl logs in again when it has lost the connection, and the server is then back in the
// first directory. So the current directory is kept here, and every name is sent in full.
//
// Names travel in UTF-8. A server that lists others gets its own bytes back.

#include "platform/inner/path.h"
#include "platform/inner/wide.h"
#include "platform/internet/inner/listing.h"
#include "platform/internet/inner/transfer.h"

namespace platform {

using namespace internet;

namespace {

constexpr size_t longestListing = 64 << 20;
constexpr uint32_t firstSyntaxReply = 500, lastSyntaxReply = 504, notAvailableReply = 550;

struct FtpConnection : Node {
    using Node::Node;

    uint32_t finish() override
    {
        line.reset();
        reportConnectionEnd();
        return 0;
    }

    // As the server writes it.
    std::string pathOf(std::string_view name) const
    {
        return (name.starts_with('/')          ? ""
                    : directory.ends_with('/') ? directory
                                               : directory + "/")
            + (namesAreUtf8 ? nameForServer(name) : std::string(name));
    }

    // Null with the last error set. The node is the one whose call-back hears of it.
    std::shared_ptr<Transfer> transferFor(const Node& node, std::string_view path) const
    {
        lastResponse().clear();
        if (!line || line->busy)
            return failure(line ? ERROR_FTP_TRANSFER_IN_PROGRESS : ERROR_INVALID_HANDLE);
        if (hasLineEnd(path))
            return failure(ERROR_INVALID_PARAMETER);
        URL_COMPONENTS address = server;
        address.path = "/" + escaped(path, "%?#;");
        const auto transfer = std::make_shared<Transfer>(node, line, address);
        transfer->set(CURLOPT_FTP_FILEMETHOD, long{CURLFTPMETHOD_NOCWD});
        transfer->set(CURLOPT_PATH_AS_IS, 1L);
        transfer->set(CURLOPT_HTTPPROXYTUNNEL, 1L);
        if (!passive)
            transfer->set(CURLOPT_FTPPORT, "-");
        return transfer;
    }

    // The server is told the type behind libcurl's back, which would change the line ends of a text.
    std::shared_ptr<Transfer> fileTransferFor(const Node& node, std::string_view path, FtpTransferType type) const
    {
        const std::shared_ptr<Transfer> transfer = transferFor(node, path);
        if (transfer) {
            const bool isText = type == FtpTransferType::Text;
            transfer->set(CURLOPT_PREQUOTE, std::vector<std::string>{isText ? "TYPE A" : "TYPE I"});
            transfer->set(CURLOPT_IGNORE_CONTENT_LENGTH, long{isText});
        }
        return transfer;
    }

    // Up to the first that is refused.
    bool run(const std::vector<std::string>& commands) const
    {
        const std::shared_ptr<Transfer> transfer = transferFor(*this, "/");
        if (!transfer)
            return false;
        if (std::ranges::any_of(commands, hasLineEnd))
            return failure(ERROR_INVALID_PARAMETER);
        transfer->set(CURLOPT_NOBODY, 1L);
        transfer->set(CURLOPT_QUOTE, commands);
        return transfer->awaitEnd();
    }

    // Runs the commands, and asks where they have led: 257 "/a ""b""" is the current directory.
    bool followDirectory(std::vector<std::string> commands)
    {
        commands.push_back("PWD");
        if (!run(commands))
            return false;
        const std::string& reply = lastResponse();
        std::string name;
        for (size_t at = std::min(reply.find('"'), reply.size()) + 1; at < reply.size(); at++) {
            if (reply[at] == '"' && reply[++at] != '"')
                break;
            name += reply[at];
        }
        if (name.empty() || hasLineEnd(name))
            return failure(ERROR_HTTP_INVALID_SERVER_RESPONSE);
        directory = name;
        return true;
    }

    std::optional<std::string> listing(std::string_view folder, const char* command) const
    {
        const std::shared_ptr<Transfer> transfer = transferFor(*this, folder);
        if (!transfer)
            return std::nullopt;
        transfer->set(CURLOPT_CUSTOMREQUEST, command);
        std::string text;
        while (transfer->awaitBytes()) {
            if (transfer->received.empty())
                return text;
            text += std::exchange(transfer->received, {});
            if (text.size() > longestListing)
                return failure(ERROR_NOT_ENOUGH_MEMORY);
        }
        return std::nullopt;
    }

    // MLSD has exact times, but not every server has MLSD.
    std::optional<std::string> listing(std::string_view folder) const
    {
        std::optional<std::string> text = listing(folder, "MLSD");
        const uint32_t code = replyCodeIn(lastResponse());
        return text || code < firstSyntaxReply || code > lastSyntaxReply ? text : listing(folder, "LIST");
    }

    URL_COMPONENTS server;
    bool passive = false;
    std::string directory;  // as the server writes it
    bool namesAreUtf8 = true;
    std::shared_ptr<Line> line = std::make_shared<Line>();  // null once it is closed
};

struct Upload : Node {
    using Node::Node;

    // Only now does the server say whether it has taken the file.
    uint32_t finish() override { return !transfer || transfer->endSending() ? 0 : GetLastError(); }

    std::shared_ptr<Transfer> transfer;
};

struct Search : Node {
    using Node::Node;
    std::deque<FindData> entries;
};

bool matches(std::string_view name, std::string_view pattern)
{
    return pattern.empty() || pattern == "*.*" || MatchesPattern(Wide(name), Wide(pattern));
}

bool runOnName(HINTERNET handle, const char* command, std::string_view name)
{
    const std::shared_ptr<FtpConnection> connection = find<FtpConnection>(handle);
    if (!connection)
        return false;
    // An empty name would stand for the current directory.
    return name.empty() ? failure(ERROR_INVALID_PARAMETER) : connection->run({command + connection->pathOf(name)});
}

HINTERNET openForWriting(const std::shared_ptr<FtpConnection>& connection, const std::string& path,
                         FtpTransferType type, void* context)
{
    const auto upload = std::make_shared<Upload>(InternetHandleType::FtpFile, connection, context);
    InternetHandle handle(enter(upload));
    const std::shared_ptr<Transfer> transfer = connection->fileTransferFor(*upload, path, type);
    if (!transfer)
        return 0;
    transfer->set(CURLOPT_UPLOAD, 1L);
    if (!transfer->awaitAnswer())
        return 0;
    upload->transfer = transfer;
    return handle.release();
}

HINTERNET openForReading(const std::shared_ptr<FtpConnection>& connection, const std::string& path,
                         FtpTransferType type, void* context)
{
    const auto body = std::make_shared<Body>(InternetHandleType::FtpFile, connection, context);
    const URL_COMPONENTS& server = connection->server;
    body->url = *InternetCreateUrl(
        {.scheme = server.scheme, .host = server.host, .port = server.port, .path = nameFromServer(path)}, ICU_ESCAPE);
    body->makeTransfer = [&body = *body, connection, path, type] {
        return connection->fileTransferFor(body, path, type);
    };
    InternetHandle handle(enter(body));
    return body->open() ? handle.release() : 0;
}

}

HINTERNET internet::connectFtp(std::shared_ptr<Root> root, URL_COMPONENTS server, uint32_t flags, void* context)
{
    const auto connection =
        std::make_shared<FtpConnection>(InternetHandleType::FtpConnection, std::move(root), context);
    connection->server = std::move(server);
    connection->passive = flags & INTERNET_FLAG_PASSIVE;
    InternetHandle handle(enter(connection));
    return connection->followDirectory({}) ? handle.release() : 0;
}

HINTERNET FtpOpenFile(HINTERNET handle, std::string_view name, uint32_t access, FtpTransferType type, void* context)
{
    const std::shared_ptr<FtpConnection> connection = find<FtpConnection>(handle);
    if (!connection)
        return 0;
    const std::string path = connection->pathOf(name);
    if (path.ends_with('/') || (access != GENERIC_READ && access != GENERIC_WRITE))
        return failure(ERROR_INVALID_PARAMETER);
    return (access == GENERIC_READ ? openForReading : openForWriting)(connection, path, type, context);
}

bool InternetWriteFile(HINTERNET handle, const void* bytes, uint32_t count, uint32_t* done)
{
    const std::shared_ptr<Upload> upload = find<Upload>(handle);
    const bool sent = upload && upload->transfer && upload->transfer->send({static_cast<const char*>(bytes), count});
    *done = sent ? count : 0;
    return sent;
}

bool FtpGetFile(HINTERNET connection, std::string_view name, std::string_view localFile, FtpTransferType type,
                int64_t mostBytes)
{
    const InternetHandle remote(FtpOpenFile(connection, name, GENERIC_READ, type, nullptr));
    return remote && ReplaceFile(localFile, [&](HANDLE file) -> bool {
               std::vector<char> buffer(1 << 16);
               uint32_t count = 0;
               while (InternetReadFile(remote, buffer.data(), uint32_t(buffer.size()), &count)) {
                   if (count == 0)
                       return true;
                   if ((mostBytes -= count) < 0)
                       return failure(ERROR_INVALID_DATA);
                   if (!WriteFile(file, buffer.data(), count, &count))
                       break;
               }
               return false;
           });
}

HINTERNET FtpFindFirstFile(HINTERNET handle, std::string_view pattern, FindData* found, void* context)
{
    const std::shared_ptr<FtpConnection> connection = find<FtpConnection>(handle);
    if (!connection)
        return 0;
    if (hasLineEnd(pattern))
        return failure(ERROR_INVALID_PARAMETER);
    const std::string path = connection->pathOf(pattern);
    const std::optional<std::string> listing = connection->listing(path.substr(0, path.rfind('/') + 1));
    if (!listing)
        return failure(replyCodeIn(lastResponse()) == notAvailableReply ? ERROR_NO_MORE_FILES : GetLastError());

    const auto search = std::make_shared<Search>(InternetHandleType::FtpSearch, connection, context);
    const std::string_view wanted = pattern.substr(pattern.rfind('/') + 1);
    for (FindData& entry : entriesOfListing(*listing)) {
        connection->namesAreUtf8 &= isUtf8(entry.name);
        entry.name = nameFromServer(entry.name);
        if (matches(entry.name, wanted))
            search->entries.push_back(std::move(entry));
    }
    InternetHandle searching(enter(search));
    return InternetFindNextFile(searching, found) ? searching.release() : 0;
}

bool InternetFindNextFile(HINTERNET handle, FindData* found)
{
    const std::shared_ptr<Search> search = find<Search>(handle);
    if (!search)
        return false;
    if (search->entries.empty())
        return failure(ERROR_NO_MORE_FILES);
    *found = std::move(search->entries.front());
    search->entries.pop_front();
    return true;
}

std::optional<std::string> FtpGetCurrentDirectory(HINTERNET handle)
{
    const std::shared_ptr<FtpConnection> connection = find<FtpConnection>(handle);
    return connection ? std::optional(nameFromServer(connection->directory)) : std::nullopt;
}

bool FtpSetCurrentDirectory(HINTERNET handle, std::string_view name)
{
    const std::shared_ptr<FtpConnection> connection = find<FtpConnection>(handle);
    return connection && connection->followDirectory({"CWD " + connection->pathOf(name)});
}

bool FtpCreateDirectory(HINTERNET connection, std::string_view name) { return runOnName(connection, "MKD ", name); }

bool FtpRemoveDirectory(HINTERNET connection, std::string_view name) { return runOnName(connection, "RMD ", name); }

bool FtpDeleteFile(HINTERNET connection, std::string_view name) { return runOnName(connection, "DELE ", name); }

bool FtpRenameFile(HINTERNET handle, std::string_view from, std::string_view to)
{
    const std::shared_ptr<FtpConnection> connection = find<FtpConnection>(handle);
    if (!connection)
        return false;
    if (from.empty() || to.empty())
        return failure(ERROR_INVALID_PARAMETER);
    return connection->run({"RNFR " + connection->pathOf(from), "RNTO " + connection->pathOf(to)});
}

}

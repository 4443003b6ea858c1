// Connections to FTP servers: their settings, the current directory and file, and listings.

#include "inet/inner/connections.h"

#include "inet/inner/files.h"
#include "platform/separators.h"

namespace inet {
namespace {

// Opens FTP connections, searches and lists remote files, and offers the settings to scripts as
// properties. Work on the server goes through Open, which connects only when there is no handle;
// settings such as the server name take effect by closing the connection, so that the next
// operation reopens it. Failures go to the status record, where the first one stays, so a later
// step cannot hide the cause. currentFileInfo_ keeps one search result until the connection opens
// or closes, a command runs or the file name changes.
constexpr uint32_t attributesOfFiles = FILE_ATTRIBUTE_READONLY | FILE_ATTRIBUTE_ARCHIVE | FILE_ATTRIBUTE_NORMAL;

}

bool CINetFtpConnection::Open()
{
    // An open connection still answers false while the record holds an earlier failure, so callers
    // that test Open go no further until the record is reset.
    if (GetHandle())
        return !status.failed();
    currentFileInfo_.reset();
    if (serverName_.empty())
        return status.set(Outcome::NoServerName, textOf(Message::NoServerName, alias));
    const HINTERNET session = sessionHandle();
    if (!session)
        return false;
    const uint32_t flags = passive_ ? INTERNET_FLAG_PASSIVE : 0;
    const HINTERNET handle =
        InternetConnect(session, serverName_, port_, userName_, password_, InternetService::Ftp, flags, context());
    return finishOpening(handle, flags, serverName_);
}

void CINetFtpConnection::Close()
{
    currentFileInfo_.reset();
    CINetConnection::Close();
}

void CINetFtpConnection::command(const std::function<bool(HINTERNET)>& call)
{
    if (!Open())
        return;
    // The call may delete, rename or replace the current file, so what is known of it is dropped
    // even if the call then fails.
    currentFileInfo_.reset();
    if (!call(GetHandle()))
        status.recordLastError(Reply::Wanted);
    WriteLog();
}

std::string CINetFtpConnection::currentDirectory()
{
    const std::optional<std::string> name = Open() ? FtpGetCurrentDirectory(GetHandle()) : std::nullopt;
    if (!name)
        status.recordLastError(Reply::Wanted);
    return WithSlashes(name.value_or(""));
}

void CINetFtpConnection::setCurrentDirectory(const std::string& name)
{
    command([&](HINTERNET handle) { return FtpSetCurrentDirectory(handle, name); });
}

std::string CINetFtpConnection::currentUrl()
{
    if (currentFile_.empty())
        status.set(Outcome::NoCurrentFile);
    const std::string directory = status.failed() ? "" : currentDirectory();
    if (status.failed())
        return "";
    UrlObject url;
    // The closing slash keeps the last directory when the file is combined: "/pub/" and "a.txt"
    // give "/pub/a.txt", while "/pub" would give "/a.txt".
    url.parts = {
        .scheme = "ftp", .host = serverName_, .port = port_, .path = directory + (directory.ends_with('/') ? "" : "/")};
    const std::optional<std::string> combined = url.build() ? url.combine(currentFile_) : std::nullopt;
    if (!combined)
        status.set(Outcome::UrlNotBuilt);
    return combined.value_or("");
}

bool CINetFtpConnection::hasCurrentFile()
{
    return (!currentFile_.empty() && currentFile_ != "*") || status.set(Outcome::NoCurrentFile);
}

std::optional<FindData> CINetFtpConnection::currentFileInfo()
{
    if (hasCurrentFile() && !currentFileInfo_) {
        if (const std::vector<FindData> found = search(currentFile_); !found.empty())
            currentFileInfo_ = found.front();
    }
    return currentFileInfo_;
}

std::vector<FindData> CINetFtpConnection::search(const std::string& pattern)
{
    if (!Open())
        return {};
    // Made before the server is asked, because currentFileInfo passes currentFile_ itself as the
    // pattern, and a script that a notification runs during the search may change it.
    const std::string notFound = textOf(Message::NotOnServer, pattern);
    std::vector<FindData> entries;
    FindData entry;
    const InternetHandle searching(FtpFindFirstFile(GetHandle(), pattern, &entry, context()));
    for (bool found = searching != 0; found; found = InternetFindNextFile(searching, &entry))
        entries.push_back(entry);

    const uint32_t error = GetLastError();
    // ERROR_NO_MORE_FILES is the normal end of a search. ERROR_INVALID_HANDLE is recorded only for
    // "*"; with other patterns the check for missing entries below decides.
    if (error != ERROR_NO_MORE_FILES && (error != ERROR_INVALID_HANDLE || pattern == "*"))
        status.recordLastError(Reply::Wanted);
    // Scripts take a single empty file for nothing at all.
    if (entries.empty() || (entries.size() == 1 && entry.size == 0 && !(entry.attributes & FILE_ATTRIBUTE_DIRECTORY)))
        status.set(Outcome::NotOnServer, notFound);
    WriteLog();
    return status.failed() ? std::vector<FindData>() : entries;
}

std::string CINetFtpConnection::list(const std::string& pattern, uint32_t attributes)
{
    std::vector<std::string> items;
    for (const FindData& entry : search(pattern)) {
        // With the mask 0x10 (directories), a hidden directory 0x12 passes the first test, but
        // 0x12 & 0x02 & ~0x10 is 0x02, so it is skipped. With the mask 0x12 that term is 0 and it
        // is listed.
        if (!(entry.attributes & attributes) || entry.attributes & FILE_ATTRIBUTE_HIDDEN & ~attributes)
            continue;
        items.push_back(entry.name);
        // A long listing has three items for each entry, parted by the same delimiter as the
        // entries, so readers must count in threes.
        if (longListing_)
            items.insert(items.end(), {std::to_string(entry.size), dateProperty(entry.lastWrite)});
    }
    return joined(items, delimiters_.output);
}

CINetObject::Pointer CINetFtpConnection::makeOwnedObject(const std::string& type, const std::string& newAlias)
{
    return mayOwnFile() && isWord(type, Word::FtpFile) ? std::make_shared<CINetFtpFile>(newAlias, shared_from_this())
                                                       : nullptr;
}

std::vector<PropertyTable> CINetFtpConnection::propertyTables()
{
    // Host names ignore case, so a new spelling of the same name is stored without closing the
    // connection.
    const auto setServerName = [this](const std::string& name) {
        if (lstrcmpi(std::exchange(serverName_, name), name) != 0)
            closeForSetting();
    };
    const auto setCurrentFile = [this](const std::string& name) {
        if (std::exchange(currentFile_, WithSlashes(name)) != name)
            currentFileInfo_.reset();
    };
    std::vector<PropertyTable> tables = CINetConnection::propertyTables();
    tables.push_back({
        {Word::CurrentDirectory, [this] { return currentDirectory(); },
         std::bind_front(&CINetFtpConnection::setCurrentDirectory, this)},
        {Word::ServerName, [this] { return serverName_; }, setServerName},
        portProperty(Word::Port, port_),
        {Word::DirectoryList, [this] { return list("", FILE_ATTRIBUTE_DIRECTORY); }},
        {Word::FileList, [this] { return list("", attributesOfFiles); }},
        choiceProperty(Word::FileListFormat, longListing_, {{Word::Short, false}, {Word::Long, true}}),
        choiceProperty(Word::TransferMethod, transferType_,
                       {{Word::Ascii, FtpTransferType::Text}, {Word::Binary, FtpTransferType::Binary}}, closer()),
        flagProperty(Word::IsPassiveMode, passive_, closer()),
        {Word::CurrentFile, [this] { return currentFile_; }, setCurrentFile},
        {Word::CurrentUrl, [this] { return currentUrl(); }},
        textProperty(Word::UserName, userName_),
        textProperty(Word::Password, password_),
    });
    return tables;
}

}

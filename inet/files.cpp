// File objects: reading, writing and seeking, and what is known of the remote and the stored version.

#include "inet/inner/files.h"

#include "common/urls.h"

namespace inet {

uint32_t CINetFile::read(std::span<char> to)
{
    if (!ensureOpen(Mode::Reading))
        return 0;
    uint32_t count = 0;
    if (InternetReadFile(GetHandle(), to.data(), uint32_t(to.size()), &count))
        offset_ += count;
    else
        recordLastErrorOf(GetHandle());
    return count;
}

void CINetFile::seek(int32_t distance, uint32_t from)
{
    if (GetOpenFlags() & INTERNET_FLAG_NO_CACHE_WRITE)
        status.set(Outcome::SeekNeedsCache);
    if (from == FILE_END)
        status.set(Outcome::SeekFromEnd);
    // The handle is the connection's, which uses it for a download of its own.
    if (GetHandle() && mode_ == Mode::Closed)
        status.set(Outcome::OwnsFileObject);
    if (status.failed())
        return;
    SetLastError(0);
    if (const int64_t position = InternetSetFilePointer(GetHandle(), distance, from); position >= 0)
        offset_ = uint64_t(position);
    else if (GetLastError() != 0)
        recordLastErrorOf(GetHandle());
    else
        status.set(Outcome::SeekFailed, textOf(Message::SeekFailed, alias));
}

bool CINetFile::ensureOpen(Mode mode)
{
    if (GetHandle())
        return mode == mode_
            || status.set(Outcome::AlreadyOpen,
                          textOf(Message::AlreadyOpen, textOf(mode_ == Mode::Writing ? Word::Writing : Word::Reading)));
    offset_ = 0;
    const bool opened = Open(mode);
    mode_ = GetHandle() ? mode : Mode::Closed;
    return opened;
}

CINetObject::Pointer CINetFile::makeOwnedObject(const std::string&, const std::string&)
{
    status.set(Outcome::BadOwner);
    return nullptr;
}

void CINetFile::recordLastErrorOf(HINTERNET handle)
{
    const uint32_t error = GetLastError();
    const Reply reply = isFtp(InternetTypeOf(handle)) ? Reply::Wanted : Reply::Unwanted;
    SetLastError(error);
    status.recordLastError(reply);
}

UrlCacheEntry CINetFile::cacheEntry()
{
    const std::string url = GetUrl();
    const std::optional<UrlCacheEntry> entry = GetUrlCacheEntryInfo(url);
    if (!entry && !status.failed()) {
        recordLastErrorOf(owner_->GetHandle());
        if (status.systemError == ERROR_FILE_NOT_FOUND)
            status.errorText = textOf(Message::NoCacheEntry, withoutLogin(url));
    }
    return entry.value_or(UrlCacheEntry());
}

std::vector<PropertyTable> CINetFile::propertyTables()
{
    std::vector<PropertyTable> tables = CINetObject::propertyTables();
    tables.push_back({
        {Word::Connection, [this] { return owner_->alias; }},
        {Word::CurrentOffset, [this] { return std::to_string(offset_); }},
        {Word::IsInCache, [this] { return flagText(GetUrlCacheEntryInfo(GetUrl()).has_value()); }},
        {Word::CachedVersionSize, [this] { return std::to_string(cacheEntry().size); }},
        {Word::CachedVersionDate, [this] { return dateProperty(cacheEntry().lastSync); }},
    });
    return tables;
}

void CINetUrlFile::Close()
{
    state = State::Closing;
    // The connection may be the one that is closing this file, with a failure in its record.
    const CINetStatus before = connection().status;
    delegate(connection(), [&] { connection().Close(); });
    if (before.failed())
        connection().status = before;
    state = State::Closed;
    mode_ = Mode::Closed;
}

bool CINetUrlFile::Open(Mode)
{
    const bool opened = delegate(connection(), [&] { connection().Open(); });
    if (GetHandle())
        state = State::Open;
    return opened;
}

std::vector<PropertyTable> CINetUrlFile::propertyTables()
{
    const auto ofConnection = [this](std::string (CINetUrlConnection::*get)()) {
        return [this, get] {
            std::string value;
            delegate(connection(), [&] { value = (connection().*get)(); });
            return value;
        };
    };
    std::vector<PropertyTable> tables = CINetFile::propertyTables();
    tables.push_back({
        {Word::RemoteVersionSize, ofConnection(&CINetUrlConnection::remoteVersionSize)},
        {Word::RemoteVersionDate, ofConnection(&CINetUrlConnection::remoteVersionDate)},
    });
    return tables;
}

void CINetFtpFile::Close()
{
    if (GetHandle()) {
        closeHandle();
        connection().WriteLog();
    }
    mode_ = Mode::Closed;
}

uint32_t CINetFtpFile::write(std::span<const char> bytes)
{
    uint32_t count = 0;
    if (ensureOpen(Mode::Writing) && !InternetWriteFile(GetHandle(), bytes.data(), uint32_t(bytes.size()), &count))
        status.recordLastError(Reply::Wanted);
    offset_ += count;
    return count;
}

std::string CINetFtpFile::GetUrl()
{
    std::string url;
    delegate(connection(), [&] { url = connection().currentUrl(); });
    return url;
}

bool CINetFtpFile::Open(Mode mode)
{
    CINetFtpConnection& ftp = connection();
    if (ftp.currentFile().empty())
        return status.set(Outcome::NoCurrentFile);
    if (!delegate(ftp, [&] { ftp.Open(); }))
        return false;
    const uint32_t access = mode == Mode::Writing ? GENERIC_WRITE : GENERIC_READ;
    if (const HINTERNET handle = FtpOpenFile(ftp.GetHandle(), ftp.currentFile(), access, ftp.transferType(), context()))
        attach(handle, uint32_t(ftp.transferType()));
    else
        status.recordLastError(Reply::Wanted);
    ftp.WriteLog();
    return !status.failed();
}

FindData CINetFtpFile::remoteVersion()
{
    std::optional<FindData> info;
    delegate(connection(), [&] { info = connection().currentFileInfo(); });
    return info.value_or(FindData());
}

std::vector<PropertyTable> CINetFtpFile::propertyTables()
{
    std::vector<PropertyTable> tables = CINetFile::propertyTables();
    tables.push_back({
        {Word::RemoteVersionSize, [this] { return std::to_string(remoteVersion().size); }},
        {Word::RemoteVersionDate, [this] { return dateProperty(remoteVersion().lastWrite); }},
    });
    return tables;
}

}

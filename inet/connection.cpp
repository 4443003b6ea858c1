// What both kinds of connections do: settings, the log file, and the copy into a local file.

#include "inet/inner/connections.h"

#include "common/guards.h"

namespace inet {
namespace {

constexpr uint32_t smallestPiece = 1024, usualPiece = 65536;
// Whatever a script asks for. The machine would grant more, and fail when it is used.
constexpr uint32_t largestPiece = 64 << 20;
// Small pieces are gathered: writing each by itself would take longer than fetching it.
constexpr uint32_t bytesOfAWrite = 256 * 1024;

}

void CINetConnection::Close()
{
    if (!GetHandle())
        return;
    closeOwnedObjects();
    closeHandle();
    WriteLog();
}

void CINetConnection::closeForSetting()
{
    if (transfersFile_)
        closesAfterTransfer_ = true;
    else
        Close();
}

void CINetConnection::tellWaiting()
{
    if (tellProgress_)
        tellProgress_();
}

void CINetConnection::WriteLog()
{
    if (!logging_ || logFileName_.empty())
        return;
    const std::string text = isFtp(handleType_) ? InternetGetLastResponseInfo()
                                                : HttpQueryInfo(GetHandle(), HttpInfo::StatusLine).value_or("");
    if (!logError_ && log_ == INVALID_HANDLE_VALUE)
        log_ = CreateFile(logFileName_, GENERIC_WRITE, FILE_SHARE_READ | FILE_SHARE_WRITE, CREATE_ALWAYS);
    uint32_t done = 0;
    if (!logError_ && (log_ == INVALID_HANDLE_VALUE || !WriteFile(log_, text.data(), uint32_t(text.size()), &done)))
        logError_ = GetLastError();
    if (!logError_)
        return;
    logging_ = false;
    if (status.failed())
        return;
    status.recordError(logError_);
    status.errorText = textOf(Message::LoggingFailed);
}

void CINetConnection::setLogFileName(const std::string& name)
{
    if (lstrcmpi(name, logFileName_) != 0)
        closeLog();
    logFileName_ = name;
    logging_ = true;
}

void CINetConnection::closeLog()
{
    if (log_ != INVALID_HANDLE_VALUE)
        CloseHandle(std::exchange(log_, INVALID_HANDLE_VALUE));
}

std::vector<PropertyTable> CINetConnection::propertyTables()
{
    const auto setBufferSize = [this](const std::string& text) {
        if (const std::optional<int64_t> size = numberIn(text, -int64_t{UINT32_MAX}, UINT32_MAX))
            bufferSize_ = uint32_t(*size);
        else
            status.set(Outcome::BadValue);
    };
    const auto fileObject = [this]() -> std::string {
        for (const Pointer& file : ownedObjects())
            return file->alias;
        status.set(Outcome::NoCurrentFile);
        return "";
    };
    using enum CacheMode;
    std::vector<PropertyTable> tables = CINetObject::propertyTables();
    tables.push_back({
        {Word::OwningSession, [this] { return owner_->alias; }},
        choiceProperty(Word::StoreInCache, cacheMode_,
                       {{Word::SystemDefault, SystemDefault}, {Word::Always, Always}, {Word::Never, Never}}),
        flagProperty(Word::DontUseCachedVersion, reload_, closer()),
        {Word::LogFileName, [this] { return logFileName_; }, std::bind_front(&CINetConnection::setLogFileName, this)},
        {Word::BufferSize, [this] { return std::to_string(bufferSize_); }, setBufferSize},
        {Word::FileObject, fileObject},
    });
    return tables;
}

std::string CINetConnection::detailsOf(HINTERNET handle, const InternetEvent& event)
{
    if (event.status == InternetStatus::Sending)
        return withoutAuthorization(HttpQueryInfo(handle, HttpInfo::RequestHeaders).value_or(""));
    return isFtp(InternetTypeOf(handle)) ? InternetGetLastResponseInfo()
                                         : HttpQueryInfo(handle, HttpInfo::Headers).value_or("");
}

HINTERNET CINetConnection::sessionHandle()
{
    auto& session = static_cast<CINetSession&>(*owner_);
    if (!session.GetHandle())
        delegate(session, [&] { session.Open(); });
    return session.GetHandle();
}

bool CINetConnection::finishOpening(HINTERNET handle, uint32_t flags, const std::string& server)
{
    if (handle) {
        attach(handle, flags);
    } else {
        status.recordLastError(Reply::Wanted);
        if (status.systemError == ERROR_INVALID_HANDLE)
            status.errorText = textOf(Message::ConnectFailed, server);
    }
    WriteLog();
    return !status.failed();
}

bool CINetConnection::mayOwnFile() { return ownedObjects().empty() || status.set(Outcome::OwnsFileObject); }

bool CINetConnection::mayWrite(const std::string& path, Overwrite overwrite)
{
    if (overwrite == Overwrite::Yes || GetFileAttributes(path) == INVALID_FILE_ATTRIBUTES)
        return true;
    return status.set(Outcome::LocalFileExists, textOf(Message::LocalFileExists, path));
}

uint32_t CINetConnection::pieceBytes(HINTERNET handle, InternetOption option) const
{
    const uint32_t asked = bufferSize_ ? bufferSize_ : InternetQueryOption(handle, option).value_or(0);
    return std::clamp(asked ? asked : usualPiece, smallestPiece, largestPiece);
}

void CINetConnection::transferFile(const std::function<void()>& transfer)
{
    if (transfersFile_) {
        status.set(Outcome::OwnsFileObject);
        return;
    }
    {
        const Replaced transfers(transfersFile_, true);
        transfer();
    }
    if (std::exchange(closesAfterTransfer_, false))
        Close();
}

void CINetConnection::receiveFile(HINTERNET source, const std::string& path, uint64_t expectedBytes, FILETIME lastWrite)
{
    uint64_t total = 0;
    const bool replaced = ReplaceFile(path, [&](HANDLE file) {
        if (!copyToFile(source, file, expectedBytes, total))
            return false;
        if (lastWrite != FILETIME())
            SetFileTime(file, &lastWrite, &lastWrite, &lastWrite);
        return true;
    });
    if (replaced)
        notifyCopy(Notification::CopyComplete, {total});
    else
        status.recordLastError();
}

bool CINetConnection::copyToFile(HINTERNET source, HANDLE file, uint64_t expectedBytes, uint64_t& total)
{
    const uint32_t piece = pieceBytes(source, InternetOption::ReadBufferSize);
    std::vector<char> buffer(bytesOfAWrite + piece);
    const Replaced<std::function<void()>> telling(tellProgress_, [&] {
        notifyCopy(Notification::CopyProgress, {total, expectedBytes});
    });
    for (uint32_t gathered = 0, count = 0, written = 0;;) {
        // The handle is gone when a script has stopped the transfer.
        if (!InternetReadFile(source, &buffer[gathered], piece, &count) && GetLastError() != ERROR_INVALID_HANDLE)
            status.recordLastError();
        WriteLog();
        if (status.failed())
            return false;
        gathered += count;
        const bool writes = count == 0 || gathered >= bytesOfAWrite;
        if (writes && !WriteFile(file, buffer.data(), std::exchange(gathered, 0), &written))
            return status.recordLastError();
        if (count == 0)
            return true;
        total += count;
        tellProgress_();
    }
}

}

// Downloads in one call, with notices of their progress. These also come while a server is silent: they are the only
// moments in which a script can abort.

#include "platform/internet/download/urldownload.h"

#include "platform/inet.h"

#include <chrono>
#include <utility>
#include <vector>

using namespace platform;

namespace {

using Clock = std::chrono::steady_clock;

constexpr uint32_t pieceBytes = 4096, bytesOfAWrite = 64 * pieceBytes;
constexpr std::chrono::milliseconds betweenNotices(100), whileWaiting(500);

constexpr std::pair<uint32_t, DownloadResult> resultsOfErrors[] = {
    {ERROR_INVALID_PARAMETER, DownloadResult::InvalidUrl},
    {ERROR_INTERNET_INVALID_URL, DownloadResult::InvalidUrl},
    {ERROR_INTERNET_UNRECOGNIZED_SCHEME, DownloadResult::UnknownProtocol},
    {ERROR_INTERNET_NAME_NOT_RESOLVED, DownloadResult::ResourceNotFound},
    {ERROR_INTERNET_EXTENDED_ERROR, DownloadResult::ObjectNotFound},
    {ERROR_INTERNET_CANNOT_CONNECT, DownloadResult::CannotConnect},
    {ERROR_INTERNET_TIMEOUT, DownloadResult::ConnectionTimeout},
    {ERROR_INTERNET_LOGIN_FAILURE, DownloadResult::AuthenticationRequired},
    {ERROR_INTERNET_OPERATION_CANCELLED, DownloadResult::Aborted},
    {ERROR_INTERNET_SEC_CERT_DATE_INVALID, DownloadResult::SecurityProblem},
    {ERROR_INTERNET_SEC_CERT_CN_INVALID, DownloadResult::SecurityProblem},
    {ERROR_INTERNET_INVALID_CA, DownloadResult::SecurityProblem},
    {ERROR_INTERNET_SECURITY_CHANNEL_ERROR, DownloadResult::SecurityProblem},
};

constexpr std::pair<uint32_t, DownloadResult> resultsOfStatusCodes[] = {
    {401, DownloadResult::AuthenticationRequired},
    {404, DownloadResult::ObjectNotFound},
    {407, DownloadResult::AuthenticationRequired},
    {410, DownloadResult::ObjectNotFound},
};

constexpr std::pair<InternetStatus, BindStatus> toldEvents[] = {
    {InternetStatus::ResolvingName, BindStatus::FindingResource},
    {InternetStatus::NameResolved, BindStatus::Connecting},
    {InternetStatus::Sending, BindStatus::SendingRequest},
    {InternetStatus::Redirect, BindStatus::Redirecting},
};

DownloadResult resultOf(std::span<const std::pair<uint32_t, DownloadResult>> table, uint32_t number)
{
    for (const auto& [known, result] : table)
        if (known == number)
            return result;
    return DownloadResult::Failure;
}

class Download final : IBinding {
public:
    explicit Download(DownloadCallback* callback) : callback_(callback)
    {
        if (callback_)
            callback_->startBinding(*this);
    }
    ~Download()
    {
        if (callback_)
            callback_->stopBinding();
    }
    Download(const Download&) = delete;
    Download& operator=(const Download&) = delete;

    // Without a file, into the stored copy.
    DownloadResult run(const char* url, const char* file)
    {
        InternetSetStatusCallback(root_, [](HINTERNET, void* self, const InternetEvent& event) {
            static_cast<Download*>(self)->hear(event);
        });
        const uint32_t flags = file ? INTERNET_FLAG_NO_CACHE_WRITE : INTERNET_FLAG_NEED_FILE;
        const HINTERNET source = InternetOpenUrl(root_, url ? url : "", flags, this);
        if (!source)
            return failed();
        const auto code = uint32_t(HttpQueryNumber(source, HttpInfo::StatusCode).value_or(0));
        if (code >= HTTP_STATUS_FIRST_ERROR)
            return resultOf(resultsOfStatusCodes, code);
        maximum_ = HttpQueryNumber(source, HttpInfo::ContentLength).value_or(0);
        if (const std::optional<std::string> type = HttpQueryInfo(source, HttpInfo::ContentType))
            tell(BindStatus::MimeTypeAvailable, *type);
        tell(BindStatus::BeginDownload, {});

        if (!(file ? ReplaceFile(file, [&](HANDLE to) { return copy(source, to); }) : copy(source, 0)))
            return failed();
        isComplete_ = true;
        if (const std::optional<UrlCacheEntry> entry = file ? std::nullopt : GetUrlCacheEntryInfo(url))
            tell(BindStatus::CacheFileNameAvailable, storedCopy = entry->file);
        tell(BindStatus::EndDownload, {});
        return DownloadResult::Done;
    }

    std::string storedCopy;

private:
    // Closing the root ends whatever is running.
    bool Abort() override
    {
        if (isComplete_ || std::exchange(stopped_, true))
            return false;
        InternetCloseHandle(root_.release());
        return true;
    }

    void hear(const InternetEvent& event)
    {
        for (const auto& [status, told] : toldEvents)
            if (status == event.status)
                tell(told, event.text);
        if (event.status == InternetStatus::Waiting && Clock::now() - lastTold_ > whileWaiting)
            tell(lastStatus_, {});
    }

    void tell(BindStatus status, std::string_view text)
    {
        lastStatus_ = status;
        if (callback_ && !stopped_)
            callback_->progress(status, bytes_, maximum_, text);
        lastTold_ = Clock::now();
    }

    bool copy(HINTERNET source, HANDLE file)
    {
        std::vector<char> buffer(bytesOfAWrite + pieceBytes);
        uint64_t toldBytes = 0;
        for (uint32_t gathered = 0, count = 0, written = 0;
             InternetReadFile(source, &buffer[gathered], pieceBytes, &count);) {
            bytes_ += count;
            gathered += count;
            const bool isEnd = count == 0;
            if (isEnd || gathered >= bytesOfAWrite)
                if (const uint32_t all = std::exchange(gathered, 0);
                    file && !WriteFile(file, buffer.data(), all, &written))
                    return false;
            if (bytes_ != toldBytes && (isEnd || Clock::now() - lastTold_ > betweenNotices)) {
                toldBytes = bytes_;
                tell(BindStatus::Downloading, {});
            }
            if (isEnd)
                return !stopped_;
        }
        return false;
    }

    DownloadResult failed() const
    {
        return stopped_ ? DownloadResult::Aborted : resultOf(resultsOfErrors, GetLastError());
    }

    DownloadCallback* const callback_;
    uint64_t bytes_ = 0, maximum_ = 0;
    bool stopped_ = false, isComplete_ = false;
    Clock::time_point lastTold_ = Clock::now();
    BindStatus lastStatus_ = BindStatus::FindingResource;
    InternetHandle root_{InternetOpen("Vellumia", InternetAccess::Preconfigured, {}, {})};
};

}

DownloadResult URLDownloadToFileA(void*, const char* url, const char* file, uint32_t, DownloadCallback* callback)
{
    return file ? Download(callback).run(url, file) : DownloadResult::Failure;
}

DownloadResult URLDownloadToCacheFileA(void*, const char* url, char* file, uint32_t size, uint32_t,
                                       DownloadCallback* callback)
{
    Download download(callback);
    if (const DownloadResult result = download.run(url, nullptr); result != DownloadResult::Done)
        return result;
    if (download.storedCopy.size() >= size)
        return DownloadResult::SmallBuffer;
    CopyText(file, size, download.storedCopy);
    return DownloadResult::Done;
}

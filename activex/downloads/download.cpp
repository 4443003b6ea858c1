// A download's progress goes to the runtime as script text, and is run before the download goes on. Whatever
// a server has a say in is written there as a literal.

#include "activex/download.h"

#include "common/guards.h"
#include "common/records.h"
#include "common/urls.h"
#include "platform/download.h"
#include "platform/endrequest.h"
#include "platform/input.h"
#include "platform/text.h"
#include "platform/window.h"
#include "util/late.h"
#include "util/scriptliteral.h"

#include <atomic>
#include <cstring>
#include <map>

namespace {

constexpr int32_t aborted = -2, failed = -40, timedOut = -41, cannotConnect = -42;

// Looks the result up in a small table where several results may share one answer; one that isn't
// listed becomes FILE_BAD_REQUEST. So 0x800C0007 gives FILE_NOT_FOUND, and ConnectionTimeout gives
// -41.
int32_t codeOf(DownloadResult result)
{
    using enum DownloadResult;
    constexpr DownloadResult generalFailure{0x80004005}, dataNotAvailable{0x800C0007};
    constexpr std::pair<DownloadResult, int32_t> codes[] = {
        {Done, FILE_DONE},
        {Aborted, aborted},
        {ResourceNotFound, FILE_NOT_FOUND},
        {ObjectNotFound, FILE_NOT_FOUND},
        {dataNotAvailable, FILE_NOT_FOUND},
        {AuthenticationRequired, FILE_DENIED},
        {SmallBuffer, FILE_SMALL_BUFFER},
        {SecurityProblem, FILE_SECURITY},
        {InvalidUrl, FILE_NO_ADDRESS},
        {UnknownProtocol, FILE_NO_ADDRESS},
        {Failure, failed},
        {generalFailure, failed},
        {ConnectionTimeout, timedOut},
        {CannotConnect, cannotConnect},
    };
    const auto found = std::ranges::find(codes, result, &std::pair<DownloadResult, int32_t>::first);
    return found != std::end(codes) ? found->second : FILE_BAD_REQUEST;
}

const char* nameOf(BindStatus status)
{
    constexpr const char* unexpected = "unexpected status";
    // The place in this list is the status less one, so the unexpected entries must stay to keep
    // the later names in position. Status 10 takes index 9, "using cachedcopy".
    constexpr const char* names[] = {"finding resource",   "connecting",
                                     "redirecting",        "beginning download",
                                     "downloading data",   "end of download",
                                     unexpected,           unexpected,
                                     unexpected,           "using cachedcopy",
                                     "sending request",    unexpected,
                                     "mimetype available", "cache filename available"};
    // Status 0 wraps round to the greatest size_t, so the one comparison below catches it together
    // with those past the end.
    const size_t index = size_t(status) - 1;
    return index < std::size(names) ? names[index] : "unknown status";
}

// Serves one download: the binding is noted when it starts, each notice is turned into script text
// for the window, and the number in that text is the one by which AbortDownload finds this object
// again.
class Progress final : public DownloadCallback {
public:
    Progress(const DownloadRequest& request, uint32_t id) : request_(request), id_(id) {}

    // False outside the time between startBinding and stopBinding, when there is nothing to abort.
    bool abort() const { return binding_ && binding_->Abort(); }

    void startBinding(IBinding& binding) override { binding_ = &binding; }
    void stopBinding() override { binding_ = nullptr; }

    void progress(BindStatus status, uint64_t bytes, uint64_t maximum, std::string_view text) override
    {
        // The script would begin others, and the user never get out.
        if (IsBreakAsked()) {
            // Ends the transfer itself and not just this notice, which is not sent.
            abort();
            return;
        }
        constexpr uintptr_t executeText = 3;
        std::string block(sizeof(uint32_t), '\0');
        // The block starts with a four-byte number, 0 if OtherNotices is set and 1 if not; the
        // script text follows directly behind it.
        storeNumber<uint32_t>(block.data(), !(request_.flags & DownloadRequest::OtherNotices));
        // Makes a line such as: send UrlDownloadProgress <url>, <status>, <text>, 1024, 4096, 7 to
        // this page. The three texts pass through scriptLiteral, and the address loses its login
        // first. An empty target means "this page".
        block += "send UrlDownloadProgress " + scriptLiteral(withoutLogin(request_.url)) + ", "
            + scriptLiteral(nameOf(status)) + ", " + scriptLiteral(text)
            + Format(", %lu, %lu, %lu to ", uint32_t(bytes), uint32_t(maximum), id_)
            + (*request_.target ? request_.target : "this page");
        // The size counts one byte more than the string, so that the closing null is copied too.
        const COPYDATASTRUCT data = {executeText, uint32_t(block.size() + 1), block.c_str()};
        // SendMessage returns after the window has handled the message, so the block may be a
        // local.
        SendMessage(request_.window, WM_COPYDATA, 0, reinterpret_cast<LPARAM>(&data));
    }

private:
    // A copy made when the download began: the result that UrlDownloadEx stores later in the
    // caller's record doesn't show here.
    const DownloadRequest request_;
    const uint32_t id_;
    IBinding* binding_ = nullptr;
};

// By number: those that are under way, and those that were to be kept.
std::map<uint32_t, Progress> callbacks;
// Raised before use, so the first number is 1 and 0 is left to mean a download without notices.
std::atomic<uint32_t> lastId = 0;

}

// Returns once the transfer has ended: 1 if it succeeded, 0 if not, with the exact answer in
// request->result.
int UrlDownloadEx(DownloadRequest* request)
{
    const AtExit restoreCursor([before = SetCursor(LoadCursor(0, IDC_WAIT))] { SetCursor(before); });
    request->result = FILE_GENERAL;
    const uint32_t id = request->flags & DownloadRequest::Notify ? ++lastId : 0;
    // The nodes of a std::map stay where they are, so this pointer holds while other downloads add
    // or remove theirs.
    DownloadCallback* const callback = id ? &callbacks.try_emplace(id, *request, id).first->second : nullptr;
    // Runs on every way out. Without Notify the number is 0, and erase finds nothing.
    const AtExit release([&] {
        if (!(request->flags & DownloadRequest::KeepCallback))
            callbacks.erase(id);
    });
    // With a file name the data is saved there. With an empty one it goes to the cache, and the
    // path of the cached file is written into request->file, at most as long as that array.
    request->result =
        codeOf(DownloadResult(*request->file ? UrlDownloadToFileA(nullptr, request->url, request->file, 0, callback)
                                             : UrlDownloadToCacheFileA(nullptr, request->url, request->file,
                                                                       sizeof request->file, 0, callback)));
    return request->result == FILE_DONE;
}

int UrlDownload(DownloadRequest* request, ARG) { return UrlDownloadEx(request); }

int AbortDownload(uint32_t id)
{
    const auto found = callbacks.find(id);
    // Answers 0 for an unknown number, and for a kept callback whose binding has stopped.
    return found != callbacks.end() && found->second.abort();
}

int UrlDownloadAbort(uint32_t id, ARG) { return AbortDownload(id); }

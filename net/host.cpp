// Requests to the host, and its replies. A reply counts only when it comes from the
// window that was asked, and when its texts end inside it.

#include "net/inner/host.h"

#include "common/guards.h"
#include "common/records.h"
#include "net/inner/hostblocks.h"
#include "net/inner/launchlist.h"
#include "platform/download.h"
#include "platform/input.h"
#include "platform/process.h"
#include "platform/separators.h"
#include "util/paths.h"

#include <algorithm>

namespace net {
namespace {

using Bytes = std::span<const std::byte>;

// Sends requests to the host window and turns its WM_COPYDATA replies into results. ask lists a
// Request from its own stack in requests and sends a block; takeReply, called by the window
// procedure, picks the reply type, finds the Request by id and writes the outcome into it. A file
// reply may come after the send has returned, so ask then pumps messages, and further requests can
// start inside that wait. Launch information carries no id and is matched by askedForLaunch alone.
enum Answer : LRESULT { NoReply = 0, Taken = 1, NotAskedFor = 7 };

constexpr size_t launchUrlSize = 264;

struct Request {
    uint32_t id = 0;
    HWND host = 0;
    bool answered = false;
    HostStatus status = HostStatus::Good;
    uint32_t options = 0;
    std::string result{};
};

// Points into the stack frames of ask. Each call takes its own Request out when it returns, so a
// late reply finds no id and gets NotAskedFor instead of writing to a dead frame.
std::vector<Request*> requests;  // that are running, one inside the other
HWND askedForLaunch;
std::string launchUrl;

std::string longPath(const std::string& path)
{
    char found[localPathSize];
    return BRIS_GetLongFileName(path.c_str(), 1, found, sizeof found) == FILE_DONE ? found : path;
}

// Replies are taken inside GetMessage, which goes on waiting: the host's posted message wakes it, or the timer.
void waitForReply(const Request& request)
{
    constexpr uint32_t timer = 1, tick = 500, patience = 60000;
    static const uint32_t wakeUp = RegisterWindowMessage("WAKEUP_REG_MSG");
    const uint32_t start = GetTickCount();
    // The unsigned difference survives a wrap of the tick count: from 0xFFFFFF00 to 0x00000100 is
    // 512 ms. The timer ends GetMessage about every 500 ms, so a vanished host or the end of the
    // 60 seconds is noticed without other messages.
    while (!request.answered && IsWindow(request.host) && GetTickCount() - start < patience) {
        SetTimer(networkWindow, timer, tick, nullptr);  // a wait inside this one has stopped it
        MSG message;
        if (GetMessage(&message, 0, 0, 0) <= 0) {
            // GetMessage has removed WM_QUIT from the queue, but the loop in StartVlkNet3 and any
            // wait around this one need it too, so it is posted again with its exit code.
            PostQuitMessage(int(message.wParam));
            break;
        }
        if (message.message != wakeUp) {
            TranslateMessage(&message);
            DispatchMessage(&message);
        }
    }
    KillTimer(networkWindow, timer);
}

// The text of the reply; nothing when the host refuses, fails or keeps silent.
std::optional<std::string> ask(HWND host, BlockType type, const std::string& name)
{
    static uint32_t lastId;
    Request request{++lastId, host};
    requests.push_back(&request);
    const AtExit forget([&] { std::erase(requests, &request); });

    const Bytes text = std::as_bytes(std::span(name.c_str(), name.size() + 1));
    auto block = writeRecord(RequestBlock{.type = type, .id = request.id, .textBytes = uint32_t(text.size())});
    block.insert(block.end(), text.begin(), text.end());
    const COPYDATASTRUCT data = {requestTag, uint32_t(block.size()), block.data()};
    // SendMessage returns only when the host has handled the block, so block may be a local.
    // Replies can be taken during the call, which is why the request is listed before it.
    if (!host || SendMessage(host, WM_COPYDATA, networkWindow, reinterpret_cast<LPARAM>(&data)) != Taken)
        return std::nullopt;
    if (type == BlockType::FetchFile) {
        waitForReply(request);
        if (!request.answered)
            return std::nullopt;
    }
    return request.status == HostStatus::Good ? std::optional(request.result) : std::nullopt;
}

// Nothing when it doesn't end inside the bytes.
std::optional<std::string> textAt(Bytes bytes, int32_t place)
{
    if (place == noText)
        return "";
    if (place < 0 || size_t(place) >= bytes.size())
        return std::nullopt;
    // The search stops at the last byte received. The six bytes of "a.vlk" with its NUL give that
    // text from place 0; without the NUL the answer is nothing.
    const std::string_view rest(reinterpret_cast<const char*>(bytes.data()) + place, bytes.size() - size_t(place));
    const size_t end = rest.find('\0');
    return end == rest.npos ? std::nullopt : std::optional<std::string>(rest.substr(0, end));
}

void fail(Request& request, HostStatus status)
{
    request.status = status;
    request.answered = true;
}

void takeResult(Request& request, uint32_t length, Bytes behind)
{
    // A length of 0 means an empty text, and no NUL is looked for. Otherwise length must fit: 9
    // with only 6 bytes behind the block makes the request Invalid.
    const auto text = length <= behind.size() ? textAt(behind, length ? 0 : noText) : std::nullopt;
    if (text)
        request.result = *text;
    else
        fail(request, HostStatus::Invalid);
}

void take(Request& request, const FileReadyReply& reply, Bytes behind)
{
    request.answered = true;
    request.options = reply.options;
    takeResult(request, reply.textLength, behind);
}

// We offer no room for data, so whatever is to be stored lies outside it.
void take(Request& request, const DataReply& reply, Bytes)
{
    // With storesData set, a block of kind 1 fails the request even at length 0, one with kind,
    // position and length all 0 passes, and kind 3 is ignored.
    const bool isEmpty = reply.kind == 0 && reply.position == 0 && reply.length == 0;
    if (request.options & FileReadyReply::storesData && reply.kind <= DataReply::lastKind && !isEmpty)
        fail(request, HostStatus::Invalid);
}

void take(Request& request, const UrlReply& reply, Bytes behind) { takeResult(request, reply.textLength, behind); }

void take(Request&, const StatusReply&, Bytes) {}

template<class Reply> Answer takeAs(HWND sender, Bytes bytes)
{
    const Result<Reply> reply = readRecord<Reply>(bytes);
    if (!reply)
        return NoReply;
    const auto request = std::ranges::find(requests, reply->id, &Request::id);
    if (request == requests.end() || (*request)->host != sender)
        return NotAskedFor;
    if (reply->status == HostStatus::Good)
        take(**request, *reply, bytes.subspan(storedSize<Reply>()));
    else
        fail(**request, reply->status);
    return Taken;
}

Answer takeLaunchInformation(HWND sender, Bytes bytes)
{
    const Result<LaunchReply> reply = readRecord<LaunchReply>(bytes);
    if (!reply)
        return NoReply;
    // askedForLaunch is 0 while nobody asks, and a sender of 0 would equal it, hence the first
    // test.
    if (!sender || sender != askedForLaunch)
        return NotAskedFor;
    const Bytes texts = bytes.subspan(storedSize<LaunchReply>());
    const auto url = textAt(texts, reply->urlPlace), path = textAt(texts, reply->localPathPlace),
               fileName = textAt(texts, reply->fileNamePlace);
    // All checks come before the first change, so a refused reply leaves launchUrl and launchList
    // as they were. The limits count the NUL: a URL may have 263 characters.
    if (!url || !path || !fileName || url->size() >= launchUrlSize
        || std::max(path->size(), fileName->size()) >= localPathSize)
        return NoReply;
    if (!path->empty()) {
        const std::string local = longPath(*path);
        launchList.add({WithoutFileName(local) + *fileName, local, sender});
    }
    launchUrl = *url;
    return Taken;
}

}

void fetchFile(FetchFileRecord& record)
{
    const auto path = AreServersCutOff() ? std::nullopt : ask(record.host, BlockType::FetchFile, record.name);
    const bool fetched = path && path->size() < localPathSize;
    // The host may report Good without naming a copy. The result is then Ok with an empty
    // localPath, on which SplitBook::fetch tries again, and nothing is added to launchList.
    record.localPath = fetched && !path->empty() ? longPath(*path) : "";
    record.result = STATUS(fetched ? Status::Ok : Status::ReadFailed);
    if (!record.localPath.empty())
        launchList.add({record.name, record.localPath, record.host});
}

void findUrl(FileUrlRecord& record)
{
    record.url = ask(record.host, BlockType::FileUrl, record.name);
    record.result = STATUS(record.url ? Status::Ok : Status::ReadFailed);
}

bool findLaunchFolder(LaunchFolderRecord& record)
{
    const bool known = askForLaunchInformation(record.host);
    // Keeps the last separator: "books/atlas.vlk" gives "books/". Without a separator npos + 1
    // wraps to 0, and the folder is empty.
    record.folder = known ? launchUrl.substr(0, launchUrl.find_last_of("\\/:") + 1) : "";
    return known;
}

bool askForLaunchInformation(HWND host)
{
    const Replaced asked(askedForLaunch, host);
    return host && SendMessage(host, RegisterWindowMessage("GET_LAUNCH_BOOK_INFO"), networkWindow, 0) != 0;
}

LRESULT takeReply(HWND sender, const COPYDATASTRUCT& reply)
{
    if (reply.dwData != replyTag || !reply.lpData || reply.cbData < sizeof(BlockType))
        return NoReply;
    const Bytes bytes(static_cast<const std::byte*>(reply.lpData), reply.cbData);
    switch (loadNumber<BlockType>(reply.lpData)) {
    case BlockType::Data:
        return takeAs<DataReply>(sender, bytes);
    case BlockType::FileReady:
        return takeAs<FileReadyReply>(sender, bytes);
    case BlockType::Status:
        return takeAs<StatusReply>(sender, bytes);
    case BlockType::Url:
        return takeAs<UrlReply>(sender, bytes);
    case BlockType::LaunchInformation:
        return takeLaunchInformation(sender, bytes);
    default:
        return NoReply;
    }
}

}

// Messages to windows of the user's other processes: top-level ones, and those of conversations.
//
// Each process that has such windows listens on a socket in the run-time folder.
// A letter and its answer are one connection each: both ends write all they have
// and close, so nobody has to trust a length. Only messages travel whose
// parameters mean the same over there: numbers, texts and copied bytes.

#include "platform/inner/far.h"

#include "common/guards.h"
#include "common/records.h"
#include "platform/dde.h"
#include "platform/endrequest.h"
#include "platform/inner/path.h"
#include "platform/inner/process.h"
#include "platform/inner/shared.h"
#include "platform/inner/store.h"
#include "platform/inner/thread.h"
#include "platform/memory.h"
#include "platform/otherprocesses.h"
#include "platform/text.h"
#include "platform/window.h"

#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <set>
#include <thread>

namespace platform {
namespace {

enum class Cargo : uint8_t { Numbers, Text, Bytes, AnswerText, Conversation, None };

// Letters that no window gets as a message.
constexpr uint32_t isWindowThere = 0x10000, callRunningObject = 0x10001;

Cargo cargoOf(uint32_t message)
{
    constexpr uint32_t firstRegistered = 0xC000, lastRegistered = 0xFFFF;
    if (isDdeMessage(message))
        return Cargo::Conversation;
    switch (message) {
    case WM_NULL:
    case WM_CLOSE:
    case WM_FONTCHANGE:
        return Cargo::Numbers;
    case WM_WININICHANGE:
        return Cargo::Text;
    case WM_COPYDATA:
        return Cargo::Bytes;
    case WM_GETTEXT:
        return Cargo::AnswerText;
    }
    return message >= firstRegistered && message <= lastRegistered ? Cargo::Numbers : Cargo::None;
}

constexpr uint32_t ERROR_TIMEOUT = 1460;
constexpr uint64_t longestText = 65536;

// Bytes or a text may follow; for them the last number is their own.
struct Letter {
    uint32_t window = 0, message = 0;
    uint64_t first = 0;
    int64_t second = 0;
    uint8_t waits = 0;

    static constexpr void layout(auto& bytes, auto& l)
    {
        bytes.fields(l.window, l.message, l.first, l.second, l.waits);
    }
};

// The text that was asked for may follow.
struct Answer {
    int64_t result = 0;
    uint8_t delivered = 0;

    static constexpr void layout(auto& bytes, auto& a) { bytes.fields(a.result, a.delivered); }
};

using Packet = std::vector<std::byte>;

void append(Packet& letter, const void* data, size_t size)
{
    const auto* bytes = static_cast<const std::byte*>(data);
    letter.insert(letter.end(), bytes, bytes + size);
}

// Whether to try once more when a call has failed. Who has been stopped may never answer.
bool isToWaitFor(int64_t process) { return errno == EINTR || (errno == EAGAIN && !isProcessStopped(process)); }

bool writeAll(int socket, std::span<const std::byte> bytes, int64_t receiver = 0)
{
    while (!bytes.empty()) {
        const ssize_t count = send(socket, bytes.data(), bytes.size(), MSG_NOSIGNAL);
        if (count < 0 && !isToWaitFor(receiver))
            return false;
        bytes = bytes.subspan(size_t(std::max<ssize_t>(count, 0)));
    }
    return shutdown(socket, SHUT_WR) == 0;
}

std::optional<Packet> readAll(int socket, int64_t sender = 0)
{
    Packet bytes;
    std::byte part[65536];
    for (;;) {
        const ssize_t count = recv(socket, part, sizeof part, 0);
        if (count == 0)
            return bytes;
        if (count < 0 && !isToWaitFor(sender))
            return std::nullopt;
        if (count > 0)
            append(bytes, part, size_t(count));
    }
}

sockaddr_un addressOf(int64_t process)
{
    sockaddr_un address = {};
    address.sun_family = AF_UNIX;
    const std::string path = FolderPath(Folder::RunTime) + "/" + std::to_string(process) + ".socket";
    if (path.size() < sizeof address.sun_path)
        path.copy(address.sun_path, path.size());
    return address;
}

bool isSameUser(int socket)
{
    ucred peer = {};
    socklen_t size = sizeof peer;
    return getsockopt(socket, SOL_SOCKET, SO_PEERCRED, &peer, &size) == 0 && peer.uid == getuid();
}

// Only the opening of a conversation is sent.
bool canBeSent(uint32_t message)
{
    return isDdeMessage(message) ? message == WM_DDE_INITIATE || message == WM_DDE_ACK
                                 : cargoOf(message) != Cargo::None;
}

// Letters arrive on threads of their own, also while the process ends: it is never destroyed.
struct Reception {
    std::mutex mutex;
    std::set<uint32_t> refused;
    std::multiset<std::pair<HWND, uint32_t>> beingHandled;
};

Reception& reception()
{
    static Reception& only = *new Reception;
    return only;
}

auto atReception(const auto& work)
{
    const std::lock_guard lock(reception().mutex);
    return work(reception());
}

// What has arrived is given to the window as if a thread of this process sent it.
LRESULT sendHere(const Letter& letter, std::string& bytes, std::string& text)
{
    const auto send = [&](WPARAM first, LPARAM second) {
        const auto entry =
            atReception([&](Reception& r) { return r.beingHandled.emplace(letter.window, letter.message); });
        const AtExit forget([&] { atReception([&](Reception& r) { r.beingHandled.erase(entry); }); });
        return SendMessage(letter.window, letter.message, first, second);
    };
    switch (cargoOf(letter.message)) {
    case Cargo::Text:  // a NUL ends it, also when it came without
        return send(letter.first, letter.second ? LPARAM(bytes.c_str()) : 0);
    case Cargo::Bytes: {
        const COPYDATASTRUCT copy = {uintptr_t(letter.second), uint32_t(bytes.size()), bytes.data()};
        return send(letter.first, LPARAM(&copy));
    }
    case Cargo::AnswerText: {
        text.resize(std::min<uint64_t>(letter.first, longestText));
        const LRESULT length = send(text.size(), LPARAM(text.data()));
        text.resize(size_t(std::clamp<int64_t>(length, 0, int64_t(text.size()))));
        return length;
    }
    default:
        return send(letter.first, letter.second);
    }
}

Answer takeLetter(const Letter& letter, std::string bytes, std::string& text)
{
    const Cargo cargo = cargoOf(letter.message);
    if (!IsWindow(letter.window) || processOfWindowNumber(letter.window) != 0)
        return {};
    if (letter.message == isWindowThere)
        return {0, true};
    if (letter.message == callRunningObject) {
        const auto answer = answerForRunningObject(letter.window, std::move(bytes));
        text = answer.value_or("");
        return {0, answer.has_value()};
    }
    if (cargo != Cargo::Conversation && GetParent(letter.window) != 0)
        return {};
    if (atReception([&](Reception& r) { return r.refused.contains(letter.message); }))
        return {};
    if (letter.waits)
        return canBeSent(letter.message) ? Answer{sendHere(letter, bytes, text), true} : Answer();
    if (cargo == Cargo::Conversation)
        return {0, postDdeParcel(letter.window, letter.message, HWND(letter.first), {letter.second, std::move(bytes)})};
    return {0, cargo == Cargo::Numbers && PostMessage(letter.window, letter.message, letter.first, letter.second)};
}

std::string bytesBehind(const Packet& packet, size_t head)
{
    return {reinterpret_cast<const char*>(packet.data()) + head, packet.size() - head};
}

Packet deliver(const Packet& received)
{
    std::string text;
    const auto letter = readRecord<Letter>(received);
    Packet reply =
        writeRecord(letter ? takeLetter(*letter, bytesBehind(received, storedSize<Letter>()), text) : Answer());
    append(reply, text.data(), text.size());
    return reply;
}

void listen(int door)
{
    for (;;) {
        const int visitor = accept4(door, nullptr, nullptr, SOCK_CLOEXEC);
        if (visitor < 0) {
            if (errno == EINTR || errno == ECONNABORTED)
                continue;
            std::this_thread::sleep_for(std::chrono::milliseconds(10));  // too many files are open
            continue;
        }
        // A thread for each: a letter may cause another one to here before it is answered.
        std::thread([visitor] {
            if (isSameUser(visitor))
                if (const auto letter = readAll(visitor))
                    writeAll(visitor, deliver(*letter));
            close(visitor);
        }).detach();
    }
}

std::optional<Packet> converse(int64_t process, const Packet& letter)
{
    const int visitor = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
    if (visitor < 0)
        return std::nullopt;
    AtExit end([&] { close(visitor); });
    const timeval untilLook{.tv_sec = 0, .tv_usec = 200'000};
    for (const int direction : {SO_SNDTIMEO, SO_RCVTIMEO})
        setsockopt(visitor, SOL_SOCKET, direction, &untilLook, sizeof untilLook);
    const sockaddr_un address = addressOf(process);
    if (connect(visitor, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0
        || !writeAll(visitor, letter, process))
        return std::nullopt;
    return readAll(visitor, process);
}

// 0: no other process has it.
int64_t processOf(HWND window)
{
    const auto rows = sharedStore().run("SELECT process, started FROM windows WHERE window = ?", {int64_t{window}});
    if (rows.empty() || numberIn(rows[0][0]) == getpid() || !isProcessAlive(numberIn(rows[0][0]), numberIn(rows[0][1])))
        return 0;
    return numberIn(rows[0][0]);
}

// A letter on its way. Its thread outlives a sender who has waited long enough.
struct Journey {
    std::atomic<bool> over = false;
    std::optional<Packet> reply;
};

struct Reply {
    LRESULT result;
    std::string text;
};

// Nothing, with the last error set, unless the letter was delivered.
std::optional<Reply> replyIn(const std::optional<Packet>& packet)
{
    const auto answer = packet ? readRecord<Answer>(*packet) : Result<Answer>(Status::Damaged);
    if (answer && answer->delivered)
        return Reply{LRESULT(answer->result), bytesBehind(*packet, storedSize<Answer>())};
    SetLastError(ERROR_INVALID_WINDOW_HANDLE);
    return std::nullopt;
}

// They are posted, so that they wait for the end of other work. But whoever asks may be the one that is waited for.
void answerQuestions(const Queue& here)
{
    if (!here.anyPosted)
        return;
    for (MSG m; PeekMessage(&m, 0, WM_DDE_TERMINATE, WM_DDE_EXECUTE, PM_REMOVE);)
        DispatchMessage(&m);
    answerWaitingCalls();
}

std::optional<Reply> sendLetter(int64_t process, Packet letter, uint32_t timeout)
{
    // Whoever waits for an answer serves what is sent to him meanwhile.
    const std::shared_ptr<Queue> here = findQueue(queueOfThread().thread);
    const auto journey = std::make_shared<Journey>();
    std::thread([=, letter = std::move(letter)] {
        journey->reply = converse(process, letter);
        journey->over = true;
        here->arrived();
    }).detach();
    constexpr uint32_t betweenLooks = 200;
    const auto start = std::chrono::steady_clock::now();
    while (!journey->over) {
        const uint32_t seen = here->arrivals;
        runSent(*here);
        if (timeout == forEver)
            answerQuestions(*here);
        if (journey->over)
            break;
        const auto passed =
            std::chrono::duration_cast<std::chrono::milliseconds>(std::chrono::steady_clock::now() - start).count();
        // The other program may show a box, or be in a loop without an end.
        if (passed >= timeout || (passed >= betweenLooks && (IsBreakAsked() || UserWantsBreak()))) {
            SetLastError(ERROR_TIMEOUT);
            return std::nullopt;
        }
        waitForArrival(*here, seen, std::min(betweenLooks, timeout - uint32_t(passed)));
    }
    return replyIn(journey->reply);
}

bool postLetter(int64_t process, const Packet& letter)
{
    return replyIn(process ? converse(process, letter) : std::nullopt).has_value();
}

}

void listenToOthers()
{
    static std::once_flag started;
    std::call_once(started, [] {
        const sockaddr_un address = addressOf(getpid());
        const int door = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
        unlink(address.sun_path);  // of a process that had this number before
        if (door < 0 || !address.sun_path[0]
            || bind(door, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0
            || ::listen(door, SOMAXCONN) != 0) {
            if (door >= 0)
                close(door);
            return;
        }
        std::thread(listen, door).detach();
        std::atexit([] { forgetListener(getpid()); });
    });
}

void forgetListener(int64_t process) { unlink(addressOf(process).sun_path); }

std::optional<LRESULT> SendFar(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam, uint32_t timeout)
{
    if (!canBeSent(message)) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return std::nullopt;
    }
    const Cargo cargo = cargoOf(message);
    const int64_t process = cargo == Cargo::Conversation ? processOfWindowNumber(window) : processOf(window);
    if (process == 0) {
        SetLastError(ERROR_INVALID_WINDOW_HANDLE);
        return std::nullopt;
    }
    const auto* copy = cargo == Cargo::Bytes ? reinterpret_cast<const COPYDATASTRUCT*>(lParam) : nullptr;
    const char* text = cargo == Cargo::Text ? reinterpret_cast<const char*>(lParam) : nullptr;
    const bool isNumber = cargo == Cargo::Numbers || cargo == Cargo::Conversation;
    const int64_t second = copy ? int64_t(copy->dwData) : text ? 1 : isNumber ? lParam : 0;
    Packet letter = writeRecord(Letter{window, message, wParam, second, 1});
    if (copy && copy->lpData)
        append(letter, copy->lpData, copy->cbData);
    if (text)
        append(letter, text, std::string_view(text).size());

    const std::optional<Reply> reply = sendLetter(process, std::move(letter), timeout);
    if (!reply)
        return std::nullopt;
    if (cargo == Cargo::AnswerText && wParam > 0)
        return CopyText(reinterpret_cast<char*>(lParam), wParam, reply->text);
    return reply->result;
}

bool PostFar(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    if (!isDdeMessage(message))
        return postLetter(cargoOf(message) == Cargo::Numbers ? processOf(window) : 0,
                          writeRecord(Letter{window, message, wParam, lParam, 0}));
    const DdeParcel parcel = wrapDdeMessage(window, message, HWND(wParam), lParam);
    Packet letter = writeRecord(Letter{window, message, wParam, parcel.parameter, 0});
    append(letter, parcel.block.data(), parcel.block.size());
    if (!postLetter(processOfWindowNumber(window), letter))
        return false;
    if (parcel.handedOver)
        GlobalFree(parcel.handedOver);
    return true;
}

void RefuseFromOtherProcesses(uint32_t message)
{
    atReception([&](Reception& r) { r.refused.insert(message); });
}

bool IsFromOtherProcess(HWND window, uint32_t message)
{
    return atReception([&](Reception& r) { return r.beingHandled.contains({window, message}); });
}

bool IsDdePartnerAlive(HWND partner)
{
    const int64_t process = processOfWindowNumber(partner);
    return process ? postLetter(process, writeRecord(Letter{partner, isWindowThere})) : IsWindow(partner);
}

std::optional<std::string> askRunningObject(HWND window, std::string_view question)
{
    const int64_t process = processOf(window);
    Packet letter = writeRecord(Letter{window, callRunningObject});
    append(letter, question.data(), question.size());
    std::optional<Reply> reply = process ? sendLetter(process, std::move(letter), forEver) : std::nullopt;
    return reply ? std::optional(std::move(reply->text)) : std::nullopt;
}

}

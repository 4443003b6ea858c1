// Messages to top-level windows of the user's other processes.
//
// Each process that has such windows listens on a socket in the run-time folder.
// A letter and its answer are one connection each: both ends write all they have
// and close, so nobody has to trust a length. Only messages travel whose
// parameters mean the same over there: numbers, texts and copied bytes.

#include "platform/inner/far.h"

#include "common/guards.h"
#include "common/records.h"
#include "platform/inner/path.h"
#include "platform/inner/process.h"
#include "platform/inner/shared.h"
#include "platform/inner/store.h"
#include "platform/inner/thread.h"
#include "platform/window.h"

#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <thread>

namespace platform {

namespace {

enum class Cargo : uint8_t { Numbers, Text, Bytes, AnswerText, None };

Cargo cargoOf(uint32_t message)
{
    constexpr uint32_t firstRegistered = 0xC000, lastRegistered = 0xFFFF;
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

bool writeAll(int socket, std::span<const std::byte> bytes)
{
    while (!bytes.empty()) {
        const ssize_t count = send(socket, bytes.data(), bytes.size(), MSG_NOSIGNAL);
        if (count < 0 && errno != EINTR)
            return false;
        bytes = bytes.subspan(size_t(std::max<ssize_t>(count, 0)));
    }
    return shutdown(socket, SHUT_WR) == 0;
}

std::optional<Packet> readAll(int socket)
{
    Packet bytes;
    std::byte part[65536];
    for (;;) {
        const ssize_t count = recv(socket, part, sizeof part, 0);
        if (count == 0)
            return bytes;
        if (count < 0 && errno != EINTR)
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

// What has arrived is given to the window as if a thread of this process sent it.
Packet deliver(const Packet& received)
{
    Answer answer;
    std::string text;
    const auto letter = readRecord<Letter>(received);
    const Cargo cargo = letter ? cargoOf(letter->message) : Cargo::None;
    if (cargo != Cargo::None && IsWindow(letter->window) && GetParent(letter->window) == 0) {
        // A NUL ends every text, also one that came without.
        std::string bytes(reinterpret_cast<const char*>(received.data()) + storedSize<Letter>(),
                          received.size() - storedSize<Letter>());
        WPARAM first = WPARAM(letter->first);
        LPARAM second = LPARAM(letter->second);
        COPYDATASTRUCT copy = {};
        if (cargo == Cargo::Text) {
            second = letter->second ? LPARAM(bytes.c_str()) : 0;
        } else if (cargo == Cargo::Bytes) {
            copy = {uintptr_t(letter->second), uint32_t(bytes.size()), bytes.data()};
            second = LPARAM(&copy);
        } else if (cargo == Cargo::AnswerText) {
            text.resize(std::min<uint64_t>(letter->first, longestText));
            first = text.size();
            second = LPARAM(text.data());
        }
        answer.delivered = 1;
        if (letter->waits)
            answer.result = SendMessage(letter->window, letter->message, first, second);
        else
            answer.delivered = cargo == Cargo::Numbers && PostMessage(letter->window, letter->message, first, second);
        text.resize(cargo == Cargo::AnswerText ? size_t(std::clamp<int64_t>(answer.result, 0, int64_t(text.size())))
                                               : 0);
    }
    Packet reply = writeRecord(answer);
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
    const sockaddr_un address = addressOf(process);
    if (connect(visitor, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0
        || !writeAll(visitor, letter))
        return std::nullopt;
    return readAll(visitor);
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
    });
}

void forgetListener(int64_t process) { unlink(addressOf(process).sun_path); }

std::optional<LRESULT> SendFar(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam, uint32_t timeout)
{
    const Cargo cargo = cargoOf(message);
    const int64_t process = cargo == Cargo::None ? 0 : processOf(window);
    if (process == 0) {
        SetLastError(cargo == Cargo::None ? ERROR_INVALID_PARAMETER : ERROR_INVALID_WINDOW_HANDLE);
        return std::nullopt;
    }
    const auto* copy = cargo == Cargo::Bytes ? reinterpret_cast<const COPYDATASTRUCT*>(lParam) : nullptr;
    const char* text = cargo == Cargo::Text ? reinterpret_cast<const char*>(lParam) : nullptr;
    const int64_t second = copy ? int64_t(copy->dwData) : text ? 1 : cargo == Cargo::Numbers ? lParam : 0;
    Packet letter = writeRecord(Letter{window, message, wParam, second, 1});
    if (copy && copy->lpData)
        append(letter, copy->lpData, copy->cbData);
    if (text)
        append(letter, text, std::string_view(text).size());

    // Whoever waits for an answer serves what is sent to him meanwhile.
    const std::shared_ptr<Queue> here = findQueue(queueOfThread().thread);
    const auto journey = std::make_shared<Journey>();
    std::thread([=, letter = std::move(letter)] {
        journey->reply = converse(process, letter);
        journey->over = true;
        here->arrived();
    }).detach();
    const auto start = std::chrono::steady_clock::now();
    while (!journey->over) {
        const uint32_t seen = here->arrivals;
        runSent(*here);
        if (journey->over)
            break;
        uint32_t rest = forEver;
        if (timeout != forEver) {
            const auto passed =
                std::chrono::duration_cast<std::chrono::milliseconds>(std::chrono::steady_clock::now() - start).count();
            if (passed >= timeout) {
                SetLastError(ERROR_TIMEOUT);
                return std::nullopt;
            }
            rest = timeout - uint32_t(passed);
        }
        waitForArrival(*here, seen, rest);
    }

    const auto answer = journey->reply ? readRecord<Answer>(*journey->reply) : Result<Answer>(Status::Damaged);
    if (!answer || !answer->delivered) {
        SetLastError(ERROR_INVALID_WINDOW_HANDLE);
        return std::nullopt;
    }
    if (cargo == Cargo::AnswerText && wParam > 0) {
        const size_t length = std::min(journey->reply->size() - storedSize<Answer>(), size_t(wParam) - 1);
        auto* const buffer = reinterpret_cast<char*>(lParam);
        std::memcpy(buffer, journey->reply->data() + storedSize<Answer>(), length);
        buffer[length] = 0;
        return LRESULT(length);
    }
    return LRESULT(answer->result);
}

bool PostFar(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    const int64_t process = cargoOf(message) == Cargo::Numbers ? processOf(window) : 0;
    std::optional<Packet> reply;
    if (process != 0)
        reply = converse(process, writeRecord(Letter{window, message, wParam, lParam, 0}));
    const auto answer = reply ? readRecord<Answer>(*reply) : Result<Answer>(Status::Damaged);
    if (answer && answer->delivered)
        return true;
    SetLastError(ERROR_INVALID_WINDOW_HANDLE);
    return false;
}

}

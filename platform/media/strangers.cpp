// Strangers' media play in a process of their own. Some KB may hold minutes of work for one call of a decoder, or fill
// the memory there, and nothing ends that call. The process can be ended, and all of them share what it may take.

#include "platform/endrequest.h"
#include "platform/inner/clock.h"
#include "platform/inner/path.h"
#include "platform/media/inner/fileplayer.h"
#include "platform/media/serve.h"

#include <poll.h>
#include <spawn.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <map>
#include <thread>

namespace platform {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

constexpr Clock::duration longestStep = 5s;

enum class Call : uint8_t { Open, Close, Play, Pause, Seek, Position, IsOver, SetVolume, TakeFrame, UntilChange, Draw };

struct Request {
    Call call{};
    uint32_t player = 0;
    int64_t number = 0;  // a time, a volume, or the length of the path that follows
    SIZE size{};
    int64_t testTime = IsTestClock() ? int64_t(ClockTime()) : -1;
};

// One end of the line between the two processes.
class Line {
public:
    // Asked each time that nothing can be moved. False: nobody waits any longer.
    using Wait = bool (*)(pollfd line);

    Line(int socket, Wait wait) : socket_(socket), wait_(wait) {}

    template<class T> bool sendAll(std::span<const T> all) const
    {
        return move(POLLOUT, const_cast<T*>(all.data()), all.size_bytes(), [](int socket, void* bytes, size_t size) {
            return ::send(socket, bytes, size, MSG_DONTWAIT | MSG_NOSIGNAL);
        });
    }
    template<class T> bool receiveAll(std::span<T> all) const
    {
        return move(POLLIN, all.data(), all.size_bytes(),
                    [](int socket, void* bytes, size_t size) { return recv(socket, bytes, size, MSG_DONTWAIT); });
    }
    template<class T> bool send(const T& one) const { return sendAll(std::span(&one, 1)); }
    template<class T> bool receive(T& one) const { return receiveAll(std::span(&one, 1)); }

private:
    bool move(short event, void* bytes, size_t size, ssize_t (*some)(int socket, void* bytes, size_t size)) const
    {
        for (auto* next = static_cast<std::byte*>(bytes); size > 0;) {
            const ssize_t moved = some(socket_, next, size);
            if (moved > 0)
                next += moved, size -= size_t(moved);
            else if (moved == 0 || (errno != EAGAIN && errno != EINTR) || !wait_({socket_, event, 0}))
                return false;
        }
        return true;
    }

    const int socket_;
    const Wait wait_;
};

// As the user would: he has wanted an end for two seconds when anybody hears of it.
bool waitAsUser(pollfd line)
{
    constexpr int step = 100;
    constexpr Clock::duration soon = 1s;
    const Clock::time_point begin = Clock::now();
    while (poll(&line, 1, step) <= 0)
        if (const auto waited = Clock::now() - begin; waited > longestStep || (waited > soon && IsBreakAsked()))
            return false;
    return true;
}

class Process {
public:
    // Null: there can be none now.
    static std::shared_ptr<Process> get()
    {
        static std::shared_ptr<Process> last;
        if (!last || (last->id_ == 0 && Clock::now() >= last->mayFollowAt_))
            last = std::make_shared<Process>();
        return last->id_ ? last : nullptr;
    }

    Process()
    {
        int ends[2];
        if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) < 0)
            return;
        const std::string program = FolderPath(Folder::Program) + "/" + playerProgram;
        char* const arguments[] = {const_cast<char*>(program.c_str()), nullptr};
        posix_spawn_file_actions_t actions;
        posix_spawn_file_actions_init(&actions);
        posix_spawn_file_actions_adddup2(&actions, ends[1], STDIN_FILENO);
        if (posix_spawn(&id_, program.c_str(), &actions, nullptr, arguments, environ) != 0)
            id_ = 0;
        posix_spawn_file_actions_destroy(&actions);
        close(ends[1]);
        socket_ = ends[0];
    }
    ~Process() { close(socket_); }
    Process(const Process&) = delete;
    Process& operator=(const Process&) = delete;

    bool isRunning() const { return id_ != 0; }
    // What it answers. Whoever calls may go on to send or receive more. Nothing: the process has been ended.
    template<class Answer> std::optional<Answer> ask(const Request& request, std::string_view path = {})
    {
        Answer answer;
        askedAt_ = Clock::now();
        const bool isAnswered =
            id_ && line().send(request) && line().sendAll(std::span(path)) && line().receive(answer);
        return isAnswered ? std::optional(answer) : (end(), std::nullopt);
    }
    bool receive(std::span<uint32_t> pixels) { return line().receiveAll(pixels) || (end(), false); }

private:
    Line line() const { return {socket_, waitAsUser}; }

    void end()
    {
        if (id_ == 0)
            return;
        kill(id_, SIGKILL);
        waitpid(std::exchange(id_, 0), nullptr, 0);
        // What has held up the user may come again at once. It rests for twice as long as he had to wait.
        mayFollowAt_ = Clock::now() + 2 * (Clock::now() - askedAt_);
    }

    int socket_ = -1;
    pid_t id_ = 0;
    Clock::time_point askedAt_, mayFollowAt_;
};

class StrangersPlayer final : public Player {
public:
    explicit StrangersPlayer(std::string nativePath) : path_(std::move(nativePath)) { facts_ = open(); }
    ~StrangersPlayer() override { ask(Call::Close); }

    const MediaFacts& facts() const override { return facts_; }
    void play(MediaTime until) override
    {
        if (!isOpen())
            seek(position_);
        ask(Call::Play, until.count());
    }
    void pause() override { ask(Call::Pause); }
    void seek(MediaTime to) override
    {
        position_ = to;
        if (!isOpen()) {  // another one has ended the process
            open();
            setVolume(volume_);
        }
        ask(Call::Seek, to.count());
    }
    MediaTime position() override { return position_ = MediaTime(ask(Call::Position).value_or(position_.count())); }
    bool isOver() override { return ask(Call::IsOver).value_or(true); }
    void setVolume(int thousandths) override { ask(Call::SetVolume, volume_ = thousandths); }
    bool takeFrame() override
    {
        const bool isOther = ask(Call::TakeFrame).value_or(false);
        if (isOther)
            picture_.forget();
        return isOther;
    }
    MediaTime untilChange() override { return MediaTime(ask(Call::UntilChange).value_or(0)); }
    HDC picture(SIZE size) override
    {
        return picture_.show(size, [&](std::span<uint32_t> pixels) {
            return ask(Call::Draw, 0, size).value_or(false) && process_->receive(pixels);
        });
    }

private:
    bool isOpen() const { return process_ && process_->isRunning(); }
    MediaFacts open()
    {
        process_ = Process::get();
        const Request request{.call = Call::Open, .player = number_, .number = std::ssize(path_)};
        return process_ ? process_->ask<MediaFacts>(request, path_).value_or(MediaFacts()) : MediaFacts();
    }
    std::optional<int64_t> ask(Call call, int64_t number = 0, SIZE size = {})
    {
        return process_ ? process_->ask<int64_t>({.call = call, .player = number_, .number = number, .size = size})
                        : std::nullopt;
    }

    static inline uint32_t last_ = 0;

    const std::string path_;
    const uint32_t number_ = ++last_;
    std::shared_ptr<Process> process_;
    MediaFacts facts_;
    MediaTime position_{};
    int volume_ = 1000;
    FramePicture picture_{Whose::Stranger};
};

int64_t answerOf(FilePlayer& player, const Request& request)
{
    switch (request.call) {
    case Call::Play:
        return player.play(MediaTime(request.number)), 0;
    case Call::Pause:
        return player.pause(), 0;
    case Call::Seek:
        return player.seek(MediaTime(request.number)), 0;
    case Call::Position:
        return player.position().count();
    case Call::IsOver:
        return player.isOver();
    case Call::SetVolume:
        return player.setVolume(int(request.number)), 0;
    case Call::TakeFrame:
        return player.takeFrame();
    case Call::UntilChange:
        return player.untilChange().count();
    case Call::Open:
    case Call::Close:
    case Call::Draw:
        break;
    }
    return 0;
}

}

std::unique_ptr<Player> openApart(const std::string& nativePath)
{
    return std::make_unique<StrangersPlayer>(nativePath);
}

int ServePlayers()
{
    // Once the reader has ended, the last sound may still be heard, and no more.
    std::thread([] {
        pollfd line{STDIN_FILENO, 0, 0};
        while (poll(&line, 1, -1) < 0) {}
        std::this_thread::sleep_for(longestStep);
        _exit(0);
    }).detach();
    setsid();    // Ctrl+C in the reader's terminal is a question there
    chdir("/");  // else the disk with the user's book stays in use
    const rlimit none{0, 0};
    setrlimit(RLIMIT_CORE, &none);
    LimitMemory(MostMemoryFor(Whose::Stranger));

    const Line line(STDIN_FILENO, [](pollfd waiting) { return poll(&waiting, 1, -1) > 0 || errno == EINTR; });
    std::map<uint32_t, std::unique_ptr<FilePlayer>> players;
    std::vector<uint32_t> pixels;  // to take new memory for each frame would take longer than to draw it
    for (Request request; line.receive(request);) {
        FollowTestClock(request.testTime);
        std::unique_ptr<FilePlayer>& player = players[request.player];
        if (request.call == Call::Open) {
            std::string path(size_t(request.number), 0);
            if (!line.receiveAll(std::span(path)))
                break;
            player = std::make_unique<FilePlayer>(path);
            line.send(player->facts());
        } else if (request.call == Call::Close) {
            players.erase(request.player);
            line.send(int64_t{0});
        } else if (request.call == Call::Draw) {
            pixels.resize(FramePicture::pixelsOf(request.size));
            const int64_t isDrawn = player->draw(request.size, pixels);
            if (line.send(isDrawn) && isDrawn)
                line.sendAll(std::span<const uint32_t>(pixels));
        } else {
            line.send(answerOf(*player, request));
        }
    }
    return 0;
}

}

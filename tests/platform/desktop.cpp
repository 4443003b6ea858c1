// One real window on a desktop of its own, worked from outside like a user does.
// Everything else is tested without a display.

#include <doctest/doctest.h>

#include <chrono>
#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <poll.h>
#include <string>
#include <sys/wait.h>
#include <unistd.h>

namespace {

// A program and what it prints.
class Started {
public:
    explicit Started(const std::string& command)
    {
        int ends[2];
        REQUIRE(pipe(ends) == 0);
        process_ = fork();
        if (process_ == 0) {
            dup2(ends[1], 1);
            execl("/bin/sh", "sh", "-c", ("exec " + command + " 2>/dev/null").c_str(), nullptr);
            _exit(127);
        }
        close(ends[1]);
        output_ = ends[0];
    }
    ~Started()
    {
        kill(process_, SIGTERM);
        waitpid(process_, nullptr, 0);
        close(output_);
    }

    std::string line()
    {
        std::string result;
        char c = 0;
        pollfd ready{output_, POLLIN, 0};
        while (poll(&ready, 1, 10000) > 0 && read(output_, &c, 1) == 1 && c != '\n')
            result += c;
        return result;
    }

    // Reads on until the line comes; false when it doesn't within seconds.
    bool tells(const std::string& wanted)
    {
        for (std::string next = line(); !next.empty(); next = line()) {
            read_ += next + "; ";
            if (next == wanted)
                return true;
        }
        MESSAGE("waited for \"" << wanted << "\", got: " << read_);
        return false;
    }

private:
    pid_t process_ = -1;
    int output_ = -1;
    std::string read_;
};

int run(const std::string& command)
{
    return std::system((command + " >/dev/null 2>&1").c_str());
}

}

TEST_CASE("a frame on the desktop obeys its user, and its program hears of it")
{
    const std::string programs = std::filesystem::read_symlink("/proc/self/exe").parent_path();
    Started server("Xvfb -displayfd 1 -screen 0 1024x768x24");
    const std::string display = server.line();
    REQUIRE_MESSAGE(!display.empty(), "Xvfb is needed");
    const std::string there = "DISPLAY=:" + display + " ";
    Started manager("env " + there + "openbox");
    for (int tries = 0; run(there + "xprop -root _NET_SUPPORTING_WM_CHECK | grep -q '#'") != 0 && tries < 100; tries++)
        usleep(50000);

    Started frame("env -u QT_QPA_PLATFORM " + there + programs + "/desktop-window");
    CHECK(frame.tells("place 100 80"));
    CHECK(frame.tells("client 101 100"));           // inside the manager's frame
    const auto work = [&](const std::string& command) { return run(there + "xdotool " + command) == 0; };
    const std::string window = "search --name 'Frame on the desktop' ";

    CHECK(work("mousemove 200 200 click 1"));
    CHECK(frame.tells("press 99 100"));
    CHECK(work("type 'b!'"));
    CHECK(frame.tells("char 98 0"));
    CHECK(frame.tells("char 33 0"));
    CHECK(work(window + "windowsize 100 100"));
    CHECK(frame.tells("size 225 154"));             // its least size
    CHECK(work(window + "windowminimize"));
    CHECK(frame.tells("command 61472 0"));          // while the old state still holds
    CHECK(frame.tells("minimised 0 0"));
    CHECK(work(window + "windowactivate"));
    CHECK(frame.tells("command 61728 2"));
    CHECK(frame.tells("activate 1 0"));
    usleep(600000);                                 // the manager is still busy with the window
    CHECK(work("mousemove 200 90 click --repeat 2 --delay 60 1"));
    CHECK(frame.tells("command 61488 0"));
    CHECK(frame.tells("maximised 1007 749"));
    usleep(600000);                                 // else the next clicks count to the last
    CHECK(work("mousemove 200 8 click --repeat 2 --delay 60 1"));
    CHECK(frame.tells("command 61728 1"));
    CHECK(frame.tells("size 225 154"));
    CHECK(work("key alt+F4"));
    CHECK(frame.tells("command 61536 0"));
    CHECK(frame.tells("end 0 0"));
}

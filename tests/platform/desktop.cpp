// Real windows on a desktop of their own, worked from outside like a user does.
// Everything else is tested without a display.

#include <doctest/doctest.h>

#include "tests/platform/picture.h"

#include <chrono>
#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <poll.h>
#include <string>
#include <sys/wait.h>
#include <unistd.h>
#include <utility>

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
        if (process_ > 0) {
            kill(process_, SIGTERM);
            waitpid(process_, nullptr, 0);
        }
        close(output_);
    }

    // Once it has ended by itself.
    int code()
    {
        int status = 0;
        waitpid(std::exchange(process_, -1), &status, 0);
        return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
    }

    std::string line()
    {
        std::string result;
        char c = 0;
        pollfd ready{output_, POLLIN, 0};
        while (poll(&ready, 1, 60000) > 0 && read(output_, &c, 1) == 1 && c != '\n')
            result += c;
        return result;
    }

    // Reads on until the line comes; false when it doesn't within a minute.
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

int run(const std::string& command) { return std::system((command + " >/dev/null 2>&1").c_str()); }

std::string pathOf(const std::string& program)
{
    return std::filesystem::read_symlink("/proc/self/exe").parent_path() / program;
}

// With a window manager.
class Desktop {
public:
    Desktop()
        : there_("DISPLAY=:" + server_.line() + " "), manager_("env " + there_ + "openbox --config-file " + settings())
    {
        REQUIRE_MESSAGE(there_ != "DISPLAY=: ", "Xvfb is needed");
        for (int tries = 0; run(there_ + "xprop -root _NET_SUPPORTING_WM_CHECK | grep -q '#'") != 0 && tries < 100;
             tries++)
            usleep(50000);
    }

    std::string command(const std::string& program) const
    {
        return "env -u QT_QPA_PLATFORM " + there_ + pathOf(program);
    }
    bool work(const std::string& command) const { return run(there_ + "xdotool " + command) == 0; }
    // In time, however slow the machine is.
    bool comesTo(const std::string& command) const
    {
        for (int tries = 0; tries < 1000; tries++, usleep(50000))
            if (work(command))
                return true;
        return false;
    }
    bool layout(const std::string& keyboard) const { return run(there_ + "setxkbmap " + keyboard) == 0; }

    // Whether the screen is another colour than white there, within seconds. Its pixels end the server's file.
    bool isPainted(int x, int y) const
    {
        uint32_t pixel = 0;
        for (int tries = 0; tries < 100; tries++, usleep(50000)) {
            std::ifstream(folder_ + "/Xvfb_screen0")
                .seekg(((y - 768) * 1024 + x) * 4, std::ios::end)
                .read(reinterpret_cast<char*>(&pixel), sizeof pixel);
            if ((pixel & 0xFFFFFF) != 0xFFFFFF)
                return true;
        }
        return false;
    }

private:
    // Its own, with a font that is on every machine, since the title bar's height comes from that, and a key for full
    // screen.
    std::string settings() const
    {
        const std::string file = folder_ + "/openbox.xml",
                          key = R"(<keybind key="F11"><action name="ToggleFullscreen"/>)";
        REQUIRE(run("(sed -e 's/<name>sans</<name>Liberation Sans</' -e 's|<keyboard>|&" + key
                    + "</keybind>|' /etc/xdg/openbox/rc.xml >" + file + ')')
                == 0);
        return file;
    }

    const std::string folder_ = std::getenv("VELLUMIA_HOME");
    Started server_{"Xvfb -noreset -displayfd 1 -screen 0 1024x768x24 -fbdir " + folder_};
    const std::string there_;
    Started manager_;
};

}

TEST_CASE("windows, shapes and texts have the same pixels with and without a desktop")
{
    const Desktop desktop;
    const std::string folder = std::getenv("VELLUMIA_HOME"), shown = folder + "/shown.ppm",
                      hidden = folder + "/hidden.ppm";
    Started(desktop.command("show-all ") + shown).code();
    Started(pathOf("show-all ") + hidden).code();
    for (const std::string& file : {hidden, shown}) {
        CAPTURE(file);
        CHECK(looksLike(QImage(QString::fromStdString(file)).convertToFormat(QImage::Format_RGB32), "all"));
    }
}

TEST_CASE("a frame on the desktop obeys its user, and its program hears of it")
{
    const Desktop desktop;
    Started frame(desktop.command("desktop-window"));
    CHECK(frame.tells("place 100 80"));
    CHECK(frame.tells("client 101 100"));  // inside the manager's frame
    CHECK(frame.tells("time 1 0"));        // goes on: some desktops refuse a wish for the keys that seems old
    const auto work = [&](const std::string& command) { return desktop.work(command); };
    const std::string window = "search --name 'Frame on the desktop' ";

    CHECK(work("mousemove 200 200 click 1"));
    CHECK(frame.tells("press 99 100"));
    CHECK(work("type 'b!'"));
    CHECK(frame.tells("char 98 0"));
    CHECK(frame.tells("char 33 0"));
    CHECK(work("type z"));
    CHECK(frame.tells("char 122 0"));
    CHECK(work("keydown 50 keydown 62"));  // both Shift keys
    CHECK(frame.tells("broken 0 0"));
    CHECK(work("keyup 50 keyup 62"));
    CHECK(work(window + "windowsize 100 100"));
    CHECK(frame.tells("size 225 154"));                  // its least size
    CHECK(desktop.isPainted(101 + 225 + 8, 100 + 120));  // its scroll bar, though no input follows
    CHECK(work(window + "windowminimize"));
    CHECK(frame.tells("command 61472 0"));  // while the old state still holds
    CHECK(frame.tells("minimised 0 0"));
    CHECK(work(window + "windowactivate"));
    CHECK(frame.tells("command 61728 2"));
    CHECK(frame.tells("activate 1 0"));
    usleep(600000);  // the manager is still busy with the window
    CHECK(work("mousemove 200 90 click --repeat 2 --delay 60 1"));
    CHECK(frame.tells("command 61488 0"));
    CHECK(frame.tells("maximised 1007 749"));
    usleep(600000);  // else the next clicks count to the last
    CHECK(work("mousemove 200 8 click --repeat 2 --delay 60 1"));
    CHECK(frame.tells("command 61728 1"));
    CHECK(frame.tells("size 225 154"));
    CHECK(work("key F11"));
    CHECK(frame.tells("size 1007 768"));  // the whole screen, but for the scroll bar
    CHECK(work("key F11"));
    CHECK(frame.tells("size 225 154"));
    CHECK(desktop.comesTo("getwindowfocus getwindowname | grep 'Frame on the desktop'"));
    CHECK(work("key alt+F4"));
    CHECK(frame.tells("command 61536 0"));
    CHECK(frame.tells("end 0 0"));
}

TEST_CASE("without a window manager, as in a kiosk, a maximised frame fills the screen")
{
    Started server("Xvfb -noreset -displayfd 1 -screen 0 1024x768x24");
    const std::string there = "DISPLAY=:" + server.line();
    Started frame("env -u QT_QPA_PLATFORM " + there + ' ' + pathOf("desktop-window") + " maximised");
    CHECK(frame.tells("maximised 1007 768"));
}

TEST_CASE("a list that a press drops in a window that wasn't active stays, until that is moved")
{
    const Desktop desktop;
    Started frame(desktop.command("desktop-window"));
    CHECK(frame.tells("activate 1 0"));
    Started other(desktop.command("desktop-menus"));
    CHECK(other.tells("ready"));
    CHECK(desktop.work("search --name 'Menus on the desktop' windowmove 600 400 windowactivate --sync"));
    CHECK(frame.tells("activate 0 0"));
    CHECK(desktop.work("mousemove 200 200 click 3"));
    usleep(600000);  // the desktop tells of its focus late
    CHECK(desktop.work("type x"));
    CHECK(frame.tells("list 120 0"));
    CHECK(desktop.work("search --name 'Frame on the desktop' windowmove 120 130"));
    CHECK(frame.tells("move 121 150"));
    CHECK(desktop.work("type y"));
    CHECK(frame.tells("char 121 0"));
}

TEST_CASE("menus, a dialog and a drag on the desktop, by mouse and by keyboard")
{
    const Desktop desktop;
    Started frame(desktop.command("desktop-menus"));
    REQUIRE(frame.tells("ready"));
    const auto work = [&](const std::string& command) { CHECK(desktop.work(command)); };
    const auto until = [&](const std::string& command) { CHECK(desktop.comesTo(command)); };
    const auto untilHeTypesIn = [&](const std::string& title) {
        until("getwindowfocus getwindowname | grep -x " + title);
    };
    const std::string menuShows = "search --onlyvisible --name '^ $'", theFrame = "'Menus on the desktop'";
    untilHeTypesIn(theFrame);

    work("mousemove 115 110 click 1");  // "File"
    until(menuShows);
    work("mousemove 140 130 click 1");  // "Name..."
    untilHeTypesIn("Name");
    work("type 'Hello'");
    work("key ctrl+BackSpace");
    work("type 'Hi!'");
    work("key Tab space Tab Return");
    CHECK(frame.tells("name Hi! loud"));
    CHECK(frame.tells("dialog 1"));
    untilHeTypesIn(theFrame);
    work("key alt+f");
    until(menuShows);
    work("key Down Up Return");
    untilHeTypesIn("Name");
    work("key Escape");
    CHECK(frame.tells("dialog 2"));
    untilHeTypesIn(theFrame);

    // Here the key of the C has an "ä"; there all letters are Russian, and the menu "File" keeps its key.
    CHECK(desktop.layout("de neo"));
    work("key alt+adiaeresis");
    CHECK(frame.tells("change"));
    CHECK(desktop.layout("ru"));
    work("key alt+Cyrillic_a");
    until(menuShows);
    work("key ISO_Level3_Shift");  // a letter may need it
    work("key Return");
    untilHeTypesIn("Name");
    work("key Escape");
    CHECK(frame.tells("dialog 2"));
    CHECK(desktop.layout("us"));
    untilHeTypesIn(theFrame);

    work("mousemove 200 200 mousedown 1");
    work("mousemove 60 40 mouseup 1");
    CHECK(frame.tells("dropped -41 -81"));  // outside of the window
    work("mousemove 300 300 click 3");
    until(menuShows);
    work("mousemove 320 330 click 1");
    CHECK(frame.tells("chosen 22"));
    work("mousemove 300 300 click 3");
    until(menuShows);
    work("mousemove 700 600 click 1");  // beside the menu
    CHECK(frame.tells("chosen 0"));

    work("key F10 f f");  // "Fail": an internal error
    untilHeTypesIn("Vellumia");
    work("key Escape");  // no, don't go on
    untilHeTypesIn("Error");
    work("key Return");
    CHECK(frame.line() == "");
    CHECK(frame.code() == 1);
}

TEST_CASE("without a display a program says so, and fails")
{
    const std::string program = std::filesystem::read_symlink("/proc/self/exe").parent_path() / "desktop-menus";
    FILE* const output =
        popen(("env -u DISPLAY -u WAYLAND_DISPLAY -u QT_QPA_PLATFORM " + program + " 2>&1").c_str(), "r");
    char said[200] = {};
    CHECK(std::fread(said, 1, sizeof said - 1, output) > 0);
    CHECK(std::string(said)
          == "Vellumia needs a display, and cannot open one. QT_QPA_PLATFORM=offscreen lets it run without.\n");
    CHECK(pclose(output) == 1 << 8);
}

// Starts Xvfb, openbox and, where it is wanted, an HTTP server for a case, and ends them.

#include "tools/scenarios/desktop.h"

#include <fcntl.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstdlib>
#include <fstream>
#include <iostream>
#include <string>

namespace scenarios {
namespace {

// The mouse gives a window the focus, moves it by its title bar, or anywhere with Alt and the middle button, or closes
// it, and no key does anything: all else is the reader's. Below there is room for a panel.
constexpr const char* managerSettings = R"(<?xml version="1.0"?>
<openbox_config xmlns="http://openbox.org/3.4/rc">
<theme><name>Clearlooks</name><animateIconify>no</animateIconify></theme>
<margins><bottom>40</bottom></margins>
<desktops><number>1</number></desktops>
<keyboard></keyboard>
<mouse>
<context name="Client">
<mousebind button="Left" action="Press"><action name="Focus"/><action name="Raise"/></mousebind>
<mousebind button="Right" action="Press"><action name="Focus"/><action name="Raise"/></mousebind>
</context>
<context name="Frame"><mousebind button="A-Middle" action="Drag"><action name="Move"/></mousebind></context>
<context name="Titlebar"><mousebind button="Left" action="Drag"><action name="Move"/></mousebind></context>
<context name="Close"><mousebind button="Left" action="Click"><action name="Close"/></mousebind></context>
</mouse>
</openbox_config>
)";

// The first line that it writes to its descriptor 3, when it is ready.
std::string start(const std::string& command)
{
    int ends[2];
    if (pipe(ends) != 0)
        return {};
    if (fork() == 0) {
        prctl(PR_SET_PDEATHSIG, SIGTERM);  // when the runner is killed
        dup2(ends[1], 3);
        const int nowhere = open("/dev/null", O_RDWR);
        dup2(nowhere, STDOUT_FILENO);
        dup2(nowhere, STDERR_FILENO);
        execl("/bin/sh", "sh", "-c", ("exec " + command).c_str(), nullptr);
        _exit(127);
    }
    close(ends[1]);
    std::string line;
    for (char c = 0; read(ends[0], &c, 1) == 1 && c != '\n';)
        line += c;
    close(ends[0]);
    return line;
}

}

bool onDesktop()
{
    static const bool it = std::getenv("QT_QPA_PLATFORM") == std::string("xcb");
    return it;
}

int pixelsOfDesktop()
{
    static const char* const scale = std::getenv("QT_SCALE_FACTOR");
    return scale ? std::atoi(scale) : 1;
}

Desktop::Desktop(const std::filesystem::path& folder)
{
    setpgid(0, 0);  // with all that the case starts
    const std::string size =
        std::to_string(1280 * pixelsOfDesktop()) + 'x' + std::to_string(1024 * pixelsOfDesktop()) + "x24";
    setenv("DISPLAY", (":" + start("Xvfb -displayfd 3 -screen 0 " + size + " -nolisten tcp")).c_str(), 1);
    setenv("QT_QPA_PLATFORM", "xcb", 1);
    const std::string settings = folder / "openbox.xml";
    std::ofstream(settings) << managerSettings;
    start("env HOME=" + folder.string() + " openbox --sm-disable --config-file " + settings
          + " --startup 'sh -c \"echo >/proc/$PPID/fd/3\"'");
}

std::string Desktop::serve(const std::filesystem::path& folder)
{
    return start(
        "env -C " + folder.string()
        + " python3 -c 'import http.server as h, os; s = h.HTTPServer((\"127.0.0.1\", 0), h.SimpleHTTPRequestHandler); "
          "os.write(3, b\"%d\\n\" % s.server_port); s.serve_forever()'");
}

Desktop::~Desktop()
{
    // A loop that its case has left would click on the next desktop with the same number.
    signal(SIGTERM, SIG_IGN);
    kill(0, SIGTERM);
    while (wait(nullptr) > 0) {}
}

}

// What the desktop hears of our windows. Window managers work it off one by one, and the whole desktop waits behind a
// script that changes its windows in a loop. So they get no more than they can do: what is too much waits, and only the
// newest of each kind ever goes. By then all is decided, and no procedure hears of it: the program may be amid
// anything.

#include "platform/inner/native.h"

#include "platform/inner/thread.h"

#include <algorithm>

namespace platform {
namespace {

using Clock = std::chrono::steady_clock;

constexpr std::chrono::milliseconds longestWork(500);

struct Untold {
    Native* window;
    News news;
    std::chrono::milliseconds work;
    std::function<void()> tell;
};

std::vector<Untold> untold;  // the newest last
Clock::time_point workDoneAt;

}

void tellAll()
{
    while (!untold.empty()) {
        const Untold next = std::move(untold.front());
        untold.erase(untold.begin());
        // It comes anew, with all that has changed.
        if (!next.window->isVisible())
            continue;
        // So that nothing waits for longer than that, however many windows there are.
        const Clock::time_point now = Clock::now(), latest = now + 2 * longestWork;
        workDoneAt = std::min(std::max(workDoneAt, now) + next.work, latest);
        next.tell();
    }
}

void tellInTime()
{
    if (untold.empty())
        return;
    const auto rest = std::chrono::ceil<std::chrono::milliseconds>(workDoneAt - Clock::now() - longestWork);
    if (rest.count() > 0)
        queueHere->lookAgainIn(uint32_t(rest.count()));
    else
        tellAll();
}

void announce(Native& window, News news, std::function<void()> tell, std::chrono::milliseconds work)
{
    if (!desktopFrames() || !window.isVisible())
        return tell();
    std::erase_if(untold, [&](const Untold& each) { return each.window == &window && each.news == news; });
    untold.push_back({&window, news, work, std::move(tell)});
    tellInTime();
}

bool isUntold(const QWindow* window, News news)
{
    return std::ranges::any_of(untold, [&](const Untold& each) { return each.window == window && each.news == news; });
}

bool isAnyUntold() { return !untold.empty(); }

void forgetNewsOf(const Native& window)
{
    std::erase_if(untold, [&](const Untold& each) { return each.window == &window; });
}

}

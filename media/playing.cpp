// Time passes: frames come, plays end, and those who asked are told. One timer serves all media, and runs
// only while something plays or a notice waits.

#include "media/inner/engine.h"

#include "platform/endrequest.h"
#include "platform/input.h"
#include "platform/wakefulness.h"
#include "platform/window.h"

#include <cassert>
#include <deque>
#include <utility>

using namespace std::chrono_literals;

namespace media {
namespace {

struct EndedRequest {
    Request request;
    RequestState state;
};

std::deque<EndedRequest> notices;
uintptr_t timer = 0;

void tick(HWND, uint32_t, uintptr_t, uint32_t);

bool anyApplication(bool (*MediaAttention::*question)())
{
    return std::ranges::any_of(applications, [&](const auto& entry) { return (entry.second.attention.*question)(); });
}

void setTimer()
{
    // The sound server's clock is not quite ours, so it is looked at again before long.
    constexpr MediaTime longestSleep = 250ms;
    constexpr MediaTime sleepWhileBusy = 50ms;
    KeepScreenOn(
        std::ranges::any_of(openMedia, [](const auto& entry) { return entry.second.running && entry.second.screen; }));
    std::optional<MediaTime> sleep;
    if (!notices.empty())
        sleep = anyApplication(&MediaAttention::isBusy) ? sleepWhileBusy : MediaTime();
    for (auto& [handle, media] : openMedia)
        if (const auto change = isVisible(media.state) && media.player ? media.player->untilChange() : std::nullopt)
            sleep = std::clamp(*change, MediaTime(), sleep.value_or(longestSleep));
    if (sleep)
        timer = SetTimer(0, timer, uint32_t(std::chrono::ceil<std::chrono::milliseconds>(*sleep).count()), tick);
    else if (timer)
        KillTimer(0, std::exchange(timer, 0));
}

void tick(HWND, uint32_t, uintptr_t, uint32_t)
{
    for (auto& [handle, media] : openMedia)
        catchUp(media);
    if (!anyApplication(&MediaAttention::isBusy))
        deliverNotices(0);
    setTimer();
}

Media* runnerOf(const Request& request)
{
    const auto found = openMedia.find(request.media);
    const bool runs =
        found != openMedia.end() && found->second.running && found->second.running->serial == request.serial;
    return runs ? &found->second : nullptr;
}

void dispatch(const MSG& message)
{
    TranslateMessage(&message);
    DispatchMessage(&message);
}

// Waits for one. False: it was the break key, or the end of the program.
bool serveMessage(uint16_t breakKey)
{
    MSG message;
    if (GetMessage(&message, 0, 0, 0) <= 0)
        return PostQuitMessage(int(message.wParam)), false;
    if (message.message == WM_KEYDOWN && message.wParam == breakKey)
        return false;
    dispatch(message);
    return true;
}

}

void queueNotice(const Request& request, RequestState state)
{
    if (!request.notify)
        return;
    notices.push_back({request, state});
    setTimer();
}

void deliverNotices(MPMEDIA media)
{
    const auto isDue = [&](const EndedRequest& ended) { return !media || ended.request.media == media; };
    // Not those that come of these calls: a script that answers each notice with a request would never let go.
    for (auto left = std::ranges::count_if(notices, isDue); left > 0; --left) {
        const auto first = std::ranges::find_if(notices, isDue);
        if (first == notices.end())
            return;
        const auto [request, state] = *first;
        notices.erase(first);
        request.notify(request.command, state, request.media, 0, request.data);
    }
}

void startPlaying(Media& media, const Request& request)
{
    assert(!media.running);
    // A bitmap has no end: it stays until it is stopped.
    if (!media.player) {
        rest(media, bool(media.screen), Screen::WithEffect::Yes);
        return queueNotice(request, RequestState::Successful);
    }
    rest(media, true, Screen::WithEffect::Yes);
    media.state = MediaState::Playing;
    media.running = request;
    media.player->play(media.until);
    setTimer();
}

void stopPlaying(Media& media, RequestState outcome)
{
    if (!media.running)
        return;
    media.player->pause();
    media.state = MediaState::Paused;
    queueNotice(*std::exchange(media.running, {}), outcome);
}

void rest(Media& media, bool visible, Screen::WithEffect effect)
{
    media.state = visible ? MediaState::Paused : MediaState::Stopped;
    if (!media.screen)
        return;
    if (!visible)
        return media.screen->hide(effect);
    // A frame that is far from the last takes a while, and comes by the timer. An effect has only one beginning.
    constexpr std::chrono::milliseconds unnoticed = 30ms, beforeEffect = 1s;
    const bool hasEffect = effect == Screen::WithEffect::Yes && !media.screen->parameters().preEffect.empty();
    if (media.player && media.player->takeFrame(hasEffect ? beforeEffect : unnoticed))
        media.screen->redraw();
    media.screen->show(effect);
    setTimer();
}

void catchUp(Media& media)
{
    if (media.running && media.player->isOver()) {
        stopPlaying(media, RequestState::Successful);
        rest(media, media.holds, Screen::WithEffect::Yes);
    } else if (isVisible(media.state) && media.player && media.player->takeFrame(0ms)) {
        media.screen->redraw();
    }
}

void waitFor(const Request& request)
{
    // A farewell is heard to its end.
    const bool wasEnding = anyApplication(&MediaAttention::wantsToEnd);
    while (runnerOf(request)) {
        const bool goesOn = serveMessage(mpGetBreakKey(runnerOf(request)->application)) && !IsBreakAsked()
            && (wasEnding || !anyApplication(&MediaAttention::wantsToEnd));
        if (Media* const media = runnerOf(request); media && !goesOn) {
            stopPlaying(*media, RequestState::Aborted);
            rest(*media, media->holds);
        }
    }
}

}

void TesselYield(MPAPPHANDLE)
{
    // What keeps coming must not keep the script from going on.
    constexpr int mostMessages = 100;
    media::tick(0, 0, 0, 0);
    MSG message;
    for (int count = 0; count < mostMessages && PeekMessage(&message, 0, 0, 0, PM_REMOVE); ++count) {
        if (message.message == WM_QUIT)
            return PostQuitMessage(int(message.wParam));
        media::dispatch(message);
    }
}

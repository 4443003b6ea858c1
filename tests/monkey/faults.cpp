// The faults that don't end the process by themselves: errors, wrong pixels, and leaks that the sanitizer can't see.

#include "tests/monkey/monkey.h"

#include "base/display/paint.h"
#include "base/model/loaded.h"
#include "base/value/heap.h"
#include "platform/clipboard.h"
#include "platform/holdings.h"
#include "platform/input.h"
#include "platform/text.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/viewer.h"

using namespace runtime;

extern "C" size_t __sanitizer_get_current_allocated_bytes();

namespace monkey {
namespace {

// What commands rightly answer a monkey, under the title that errors of scripts have too. Dialogs may say more.
constexpr std::string_view complaints[] = {
    "Cannot make requested selection.", "Cannot run \"",
    "Not a valid file name: ",          "Search completed.",
    "Supply some text to search for.",  "There is nothing to GO BACK to.",
};
constexpr std::string_view ofSpoiltBooks[] = {"Cannot find page", "Cannot find background"};

bool isFault(const TestQuestion& box, Scene scene)
{
    const auto tells = [&](std::string_view text) { return box.text.starts_with(text); };
    const std::string lower = AsciiLower(box.text);
    if (lower.find("internal error") != lower.npos || lower.find("fatal error") != lower.npos)
        return true;
    return box.title.ends_with("Error") && !isAuthor() && scene != Scene::Dialog
        && std::ranges::none_of(complaints, tells)
        && !(exists(inHome(spoiltFile)) && std::ranges::any_of(ofSpoiltBooks, tells));
}

using Holdings = std::map<std::string, size_t>;

constexpr int eventsBetweenLooks = 50, eventsOfAStretch = 1000;
// Of each kind: caches fill, and the clipboard, the history and viewers keep what they have.
constexpr size_t allowedGrowth = 64;
// After the reader's end: copies of handlers, and a few things that are made once.
constexpr size_t allowedLeftovers = 3;
const Holdings moreLeftovers = {{"global blocks", 64}, {"blocks of heaps", 64}, {"resources", 16}, {"slots", 8}};

Holdings holdings()
{
    Holdings all = TestHoldings();
    for (const HWND window : allWindows())
        all["windows"] += 1 + allWindows(window).size();
    return all;
}

Holdings holdingsAtRest()
{
    Holdings all = holdings();
    // Most are segments, which open books cache by the thousand. A slot that leaks is still there at the reader's end.
    all.erase("slots");
    const auto& pages = environment.heap->pageTable;
    all["pages of the script heap"] = std::size(pages) - size_t(std::ranges::count(pages, 0));
    all["descriptors"] = size_t(std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {}));
    all["open books"] = loadedBooks().size();
#ifdef __SANITIZE_ADDRESS__
    all["megabytes"] = __sanitizer_get_current_allocated_bytes() >> 20;
#endif
    return all;
}

// Qt's painter makes large letters, and photos that are shown larger, a little different where it draws them in parts.
bool lookAlike(const TestPicture& a, const TestPicture& b)
{
    constexpr int unseen = 40;
    const auto areClose = [](uint32_t one, uint32_t other) {
        for (int shift = 0; shift < 24; shift += 8)
            if (std::abs(int(one >> shift & 0xFF) - int(other >> shift & 0xFF)) > unseen)
                return false;
        return true;
    };
    return std::ranges::equal(a.pixels, b.pixels, areClose);
}

}

void checkBox(const TestQuestion& box, Scene scene)
{
    const std::string text = toUtf8(box.title + ": " + box.text);
    noteMet("boxes", text);
    if (isFault(box, scene))
        fail("a box tells " + text);
}

void checkViewers()
{
    HideCaret(0);  // it blinks, in a child viewer too
    for (const VIEWER& viewer : Viewers()) {
        const HWND window = viewer.hwndClient;
        if (!IsWindow(viewer.hwndFrame))
            fail("a viewer has lost its window: " + toUtf8(viewer.title));
        if (!IsWindowVisible(window))
            continue;
        UpdateWindow(window);
        const TestPicture before = TestScreenPixels(window);
        IMDraw();
        InvalidateRect(window, nullptr, true);
        UpdateWindow(window);
        const TestPicture after = TestScreenPixels(window);
        if (!lookAlike(before, after)) {
            TestWritePicture(before, inHome("before.png"));
            TestWritePicture(after, inHome("after.png"));
            fail("a page window differs from a fresh repaint: " + toUtf8(viewer.title));
        }
    }
    ShowCaret(0);
}

// What is held goes up and down with the page on show; only a leak raises the least that a long stretch sees.
void checkGrowth(int eventsSoFar)
{
    static int nextLook = 0, stretchEnd = eventsOfAStretch;
    static Holdings first, least;  // of the first stretch, of this one
    if (eventsSoFar < nextLook)
        return;
    nextLook = eventsSoFar + eventsBetweenLooks;
    for (const auto& [kind, count] : holdingsAtRest())
        least[kind] = least.contains(kind) ? std::min(least[kind], count) : count;
    if (eventsSoFar < stretchEnd)
        return;
    stretchEnd = eventsSoFar + eventsOfAStretch;
    first.insert(least.begin(), least.end());
    for (const auto& [kind, count] : std::exchange(least, {}))
        if (count > first[kind] + allowedGrowth)
            fail(Format("a leak: there were %d %s, and now never fewer than %d", int(first[kind]), kind, int(count)));
}

void checkLeftovers()
{
    // A page with its pictures may lie there.
    if (const OpenedClipboard clipboard(0); clipboard)
        EmptyClipboard();
    for (const auto& [kind, count] : holdings())
        if (count > (moreLeftovers.contains(kind) ? moreLeftovers.at(kind) : allowedLeftovers))
            fail(Format("a leak: the reader leaves %d %s behind", int(count), kind));
}

}

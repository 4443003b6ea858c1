// What of viewers and their windows needs no book. tests/scenarios/ has the rest.

#include "base/classes/pagerequests.h"
#include "runtime/shell/notices.h"
#include "runtime/shell/pathtext.h"
#include "runtime/shell/viewerwindows.h"

#include <doctest/doctest.h>

#include <numeric>

// The list is changed as the pages would be, and then tells for each place which old index lies
// there. With from 1 and to 3 it goes from {0, 2, 3} to {0, 2, 3, 1}, so old index 2 becomes 1 and
// old index 1 becomes 3.
TEST_CASE("a viewer knows where its page lies, however the others are moved")
{
    constexpr uint16_t count = 4;
    for (uint16_t from = 0; from < count; from++) {
        for (uint16_t to = 0; to < count; to++) {
            std::vector<uint16_t> pages(count);
            std::iota(pages.begin(), pages.end(), 0);
            pages.erase(pages.begin() + from);
            for (uint16_t place = 0; place < count - 1; place++) {
                CHECK(pageIndexAfter(pages[place], PageListChange::Deleted, from) == place);
                // Insertion is the inverse of deletion: with from 1, index 1 becomes 2 again.
                CHECK(pageIndexAfter(place, PageListChange::Inserted, from) == pages[place]);
            }
            pages.insert(pages.begin() + to, from);
            for (uint16_t place = 0; place < count; place++)
                CHECK(pageIndexAfter(pages[place], PageListChange::Moved, MAKELONG(from, to)) == place);
        }
    }
}

TEST_CASE("each level enables the windows that it disabled, and no others")
{
    const WNDCLASS description{.lpfnWndProc = DefWindowProc, .lpszClassName = "Plain"};
    RegisterClass(&description);
    const auto make = [] {
        return CreateWindowEx(0, "Plain", "", WS_POPUP | WS_VISIBLE, 0, 0, 9, 9, 0, 0, 0, nullptr);
    };
    const HWND below = make(), disabledBefore = make(), goes = make(), dialog = make();
    EnableWindow(disabledBefore, false);

    EnableTaskWindows(dialog, false);
    // No window is spared this time, so the second level disables the dialog that the first one
    // left enabled.
    EnableTaskWindows(0, false);
    CHECK(!IsWindowEnabled(dialog));
    // This window was disabled by the first level and is gone when that level is undone.
    DestroyWindow(goes);
    EnableTaskWindows(0, true);
    // Undoing the inner level gives back the dialog alone; the window below waits for the outer
    // level.
    CHECK((IsWindowEnabled(dialog) && !IsWindowEnabled(below)));
    EnableTaskWindows(dialog, true);
    CHECK((IsWindowEnabled(below) && !IsWindowEnabled(disabledBefore)));
    for (const HWND window : {below, disabledBefore, dialog})
        DestroyWindow(window);
}

TEST_CASE("a path is shown in the room that there is")
{
    // The whole heron path has 24 characters. At 18 the end of a folder's name still fits, at 17
    // no part of it does. At 9 the folders go and the name is cut to six characters and three
    // dots, unless it mustn't be cut: then it may exceed the limit, as a web address does.
    const struct {
        std::string_view path;
        size_t limit;
        bool mayCutName;
        std::string_view shown;
    } cases[] = {
        {R"( "C:\a.vlk" )", 40, true, R"(C:\a.vlk)"},
        {R"(C:\books\birds\heron.vlk)", 18, true, R"(C:\...\s\heron.vlk)"},
        {R"(C:\books\birds\heron.vlk)", 17, true, R"(C:\...\heron.vlk)"},
        {R"(C:\books\a-long-name.vlk)", 9, true, "a-long..."},
        {R"(C:\books\a-long-name.vlk)", 9, false, "a-long-name.vlk"},
        {"http://example.org/books/a.vlk", 9, true, "http://example.org/books/a.vlk"},
        {R"("")", 9, true, ""},
    };
    for (const auto& c : cases) {
        CAPTURE(c.path);
        CHECK(ShortenPathText(c.path, c.limit, c.mayCutName) == c.shown);
    }
}

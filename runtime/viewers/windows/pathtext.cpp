// Paths as the user gets to see them.

#include "runtime/viewers/pathtext.h"

#include "base/store/files.h"
#include "common/guards.h"
#include "platform/desktoppath.h"
#include "platform/font.h"
#include "platform/window.h"
#include "util/ellipsis.h"

namespace runtime {
namespace {

// Whole when no part of it can go.
std::string shortened(std::string_view path, size_t limit, bool mayCutName, const util::TextMeasure& measure)
{
    // Such an address is returned whole, even when it exceeds the limit.
    if (std::string url = urlOfBookCopy(path); !url.empty())
        return url;
    return DesktopPath(util::shortenedPath(path, limit, {.keepFileName = !mayCutName, .wholeFolders = true}, measure)
                           .value_or(std::string(path)));
}

}

std::string ShortenPathText(std::string_view text, size_t limit, bool mayCutName)
{
    constexpr std::string_view around = " \"";
    // Text of nothing but blanks and quotes finds no position; the minimum then removes all of it,
    // and the next line's npos + 1 wraps to 0, which leaves an empty string.
    text.remove_prefix(std::min(text.find_first_not_of(around), text.size()));
    text = text.substr(0, text.find_last_not_of(around) + 1);
    // Here the limit counts characters, in EllipsizePathToControl pixels.
    return shortened(text, limit, mayCutName, &std::string_view::size);
}

std::string EllipsizePathToControl(HWND control, std::string_view path, bool mayCutName)
{
    constexpr int margins = 8;
    RECT client;
    GetClientRect(control, &client);
    const HDC context = GetDC(control);
    const AtExit release([&] { ReleaseDC(control, context); });
    // A fresh context has the system font, whose widths would not fit the text that the control
    // draws.
    if (const auto font = HFONT(SendMessage(control, WM_GETFONT, 0, 0)))
        SelectObject(context, font);
    const auto widthOf = [&](std::string_view text) {
        SIZE extent;
        GetTextExtentPoint(context, text.data(), int(text.size()), &extent);
        return size_t(extent.cx);
    };
    // A width of 200 leaves 192. One of 6 stays 6, as -2 would turn into a huge unsigned limit.
    const size_t limit = size_t(client.right > margins ? client.right - margins : client.right);
    return shortened(path, limit, mayCutName, widthOf);
}

}

// The eight levels in which a view draws, from the lowest up. Even ones hold
// objects of the background, odd ones those of the page.
#pragma once

#include <cstdint>

namespace base {

enum class Level : uint8_t {
    Background,  // these two are drawn into images and copied to the window
    Page,
    BackgroundDirect,  // objects with drawDirect, straight into the window
    PageDirect,
    BackgroundLowerWindows,  // objects that live in child windows, by the kind of their class
    PageLowerWindows,
    BackgroundUpperWindows,
    PageUpperWindows,
};

constexpr Level allLevels[] = {
    Level::Background,
    Level::Page,
    Level::BackgroundDirect,
    Level::PageDirect,
    Level::BackgroundLowerWindows,
    Level::PageLowerWindows,
    Level::BackgroundUpperWindows,
    Level::PageUpperWindows,
};

// Which of a view's two layers is meant.
enum class ViewLayer : int8_t {
    OfObject = -2,
    Default = -1,  // the page, or the background when it is shown alone
    Background,
    Page,
};

// Whether something is drawn into a level image or straight into the window.
enum class Plane : int8_t { OfObject = -1, Image, Direct };

constexpr Level LevelOf(ViewLayer layer, Plane plane) { return Level(int(layer) + 2 * int(plane)); }
constexpr bool isPageLevel(Level level) { return int(level) % 2 == 1; }
constexpr bool isImageLevel(Level level) { return level <= Level::Page; }
constexpr bool isWindowedLevel(Level level) { return level >= Level::BackgroundLowerWindows; }

}

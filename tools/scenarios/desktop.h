// A desktop of a case's own: an X server without a screen, and a window manager.
#pragma once

#include <filesystem>
#include <string>

namespace scenarios {

// Whether this process's reader is on one.
bool onDesktop();
// Of its screen, for each that the reader counts: QT_SCALE_FACTOR.
int pixelsOfDesktop();

class Desktop {
public:
    // Its files go into the folder. From now on this process's children are on it.
    explicit Desktop(const std::filesystem::path& folder);
    ~Desktop();
    Desktop(const Desktop&) = delete;
    Desktop& operator=(const Desktop&) = delete;

    // The port of an HTTP server of that folder.
    std::string serve(const std::filesystem::path& folder);
};

}

// Drawing that the user may end when it keeps him waiting: pictures of a few bytes can claim hours of work.
#pragma once

#include "common/types.h"
#include "platform/worklimit.h"

#include <chrono>
#include <cstdint>

namespace base {

// Around objects that are drawn or prepared for it, wherever they go. Once it has ended, what is yet to be drawn, or to
// be made for it, is left out, and whoever draws fails.
class [[nodiscard]] EndableDrawing {
public:
    EndableDrawing();
    ~EndableDrawing();
    EndableDrawing(const EndableDrawing&) = delete;
    EndableDrawing& operator=(const EndableDrawing&) = delete;

    // The innermost one.
    static bool isEnded();
    static void end();
    // It ends beyond that many: damaged data are never kept, and hundreds of objects may name the same.
    static void countUnpacked(int64_t bytes, int64_t most);

private:
    static EndableDrawing* innermost_;

    EndableDrawing* const around_;
    // What is drawn sooner is seen, also by who ends a script or types capitals.
    platform::LateWorkLimit patience_{std::chrono::seconds(1)};
    int64_t unpackedBytes_ = 0;
    bool isEnded_ = false;
};

}

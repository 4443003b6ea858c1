// A frame as a context, in the size that it shows in.
#pragma once

#include "platform/draw.h"
#include "platform/memory.h"

#include <functional>
#include <span>

namespace platform {

class FramePicture {
public:
    using Draw = std::function<bool(std::span<uint32_t> pixels)>;

    explicit FramePicture(Whose whose) : whose_(whose) {}
    ~FramePicture();
    FramePicture(const FramePicture&) = delete;
    FramePicture& operator=(const FramePicture&) = delete;

    // There is another frame to draw.
    void forget() { isDrawn_ = false; }
    // 0: there is no memory for it, or nothing to draw.
    HDC show(SIZE size, const Draw& draw);

    // Scalers write whole groups of pixels, also behind the last row.
    static constexpr size_t rowOf(SIZE size) { return (size_t(size.cx) / group + 2) * group; }
    static constexpr size_t pixelsOf(SIZE size) { return rowOf(size) * (size_t(size.cy) + 1); }

private:
    static constexpr size_t group = 32;

    bool ensureBitmap(SIZE size);

    const Whose whose_;
    HDC context_ = 0;
    HBITMAP bitmap_ = 0;
    SIZE size_;
    bool isDrawn_ = false;
};

}

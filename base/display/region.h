// A set of pixels that is given back with its owner.
#pragma once

#include "common/types.h"
#include "platform/draw.h"

namespace base {

// Owns one GDI region handle from construction to destruction and changes that region in place, so
// the handle it lends out stays the same and must not be deleted by whoever uses it.
class GdiRegion {
public:
    explicit GdiRegion(const RECT& rect = {}) : handle_(CreateRectRgnIndirect(&rect)) {}
    ~GdiRegion() { DeleteObject(handle_); }
    GdiRegion(const GdiRegion&) = delete;
    GdiRegion& operator=(const GdiRegion&) = delete;

    operator HRGN() const { return handle_; }

    RECT box() const
    {
        RECT box;
        GetRgnBox(handle_, &box);
        return box;
    }
    // GetRgnBox gives an empty region the rectangle 0, 0, 0, 0, which is what a default region
    // starts with.
    bool empty() const { return box() == RECT{}; }
    int parts() const { return CountRegionParts(handle_); }
    bool touches(const RECT& rect) const { return RectInRegion(handle_, &rect); }

    void set(const RECT& rect) { SetRectRgn(handle_, rect.left, rect.top, rect.right, rect.bottom); }
    // Copies the pixels; the other handle stays with its owner.
    void set(HRGN other) { CombineRgn(handle_, other, 0, RGN_COPY); }
    void add(HRGN other) { CombineRgn(handle_, handle_, other, RGN_OR); }
    void keepWithin(HRGN other) { CombineRgn(handle_, handle_, other, RGN_AND); }

private:
    HRGN handle_;
};

}

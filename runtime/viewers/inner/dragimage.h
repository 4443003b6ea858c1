// What follows the pointer while an object is dragged.
#pragma once

#include "base/model/resources.h"

namespace runtime {

// A cursor, or a picture that hides the pointer.
class DragImage {
public:
    // The resource may be none: then it is that shape of the runtime's. See failed().
    DragImage(const RESREF& resource, uint32_t defaultShape);
    ~DragImage();
    DragImage(const DragImage&) = delete;
    DragImage& operator=(const DragImage&) = delete;

    bool failed() const { return !cursor_ && !picture_; }
    bool isPicture() const { return picture_ != 0; }
    bool isDefault() const { return cursor_ && !ownsCursor_; }
    HCURSOR cursor() const { return cursor_; }

    // Of a picture, with its middle at that point of the screen.
    void show(POINT screen) const;
    void move(POINT screen) const;

private:
    void takeIcon(HICON icon);
    POINT cornerFor(POINT middle) const { return {middle.x - size_.cx / 2, middle.y - size_.cy / 2}; }

    HCURSOR cursor_ = 0;
    bool ownsCursor_ = false;
    HBITMAP picture_ = 0;
    HRGN shape_ = 0;  // 0: all of the picture
    SIZE size_;
};

}

// Drag images out of a book's resources. Pictures show in a small window of their own, so
// nothing under them has to be saved or repaired.

#include "runtime/viewers/inner/dragimage.h"

#include "common/result.h"
#include "platform/image.h"
#include "platform/input.h"
#include "runtime/viewers/inner/input.h"

namespace runtime {
namespace {

// Turns a resource into either a cursor or a picture, the latter with a region as its outline if
// it came from an icon. The constructor extracts the handle once; show and move then pass on only
// what it kept, with a corner worked out from the pointer.
SIZE sizeOfBitmap(HBITMAP bitmap)
{
    BITMAP description;
    GetObject(bitmap, sizeof description, &description);
    return {description.bmWidth, description.bmHeight};
}

// Where the mask is black.
HRGN shapeOfMask(HBITMAP mask, SIZE size)
{
    // Both regions start empty. The second is reused for one pixel at a time: right and bottom
    // edges are exclusive, so x 3, y 5 becomes the rectangle 3, 5, 4, 6.
    const HRGN shape = CreateRectRgn(0, 0, 0, 0), pixel = CreateRectRgn(0, 0, 0, 0);
    const HDC context = CreateCompatibleDC(0);
    SelectObject(context, mask);
    for (int y = 0; y < size.cy; y++)
        for (int x = 0; x < size.cx; x++)
            if (GetPixel(context, x, y) == 0 && SetRectRgn(pixel, x, y, x + 1, y + 1))
                CombineRgn(shape, shape, pixel, RGN_OR);
    // The context must go first: takeIcon deletes the mask next, and a bitmap still selected into
    // a context can't be deleted.
    DeleteDC(context);
    DeleteObject(pixel);
    return shape;
}

}

DragImage::DragImage(const RESREF& resource, uint32_t defaultShape)
{
    if (!resource.book || resource.type > ResourceType::Icon) {
        cursor_ = loadCursorShape(defaultShape);
        return;
    }
    const Result<HANDLE> made = ask(ResMgrExtractGDI, resource.type, resource.id, resource.book);
    if (!made || !*made)
        return;
    if (resource.type == ResourceType::Cursor) {
        cursor_ = *made;
        // Only an extracted cursor is destroyed with the image, not one loaded for a default
        // shape.
        ownsCursor_ = true;
    } else if (resource.type == ResourceType::Bitmap) {
        picture_ = *made;
        size_ = sizeOfBitmap(picture_);
    } else {
        takeIcon(*made);
    }
}

DragImage::~DragImage()
{
    if (ownsCursor_)
        DestroyCursor(cursor_);
    DeleteObject(picture_);
    DeleteObject(shape_);
}

void DragImage::show(POINT screen) const { ShowDragPicture(picture_, shape_, cornerFor(screen)); }

void DragImage::move(POINT screen) const { MoveDragPicture(cornerFor(screen)); }

void DragImage::takeIcon(HICON icon)
{
    // GetIconInfo hands out copies of both bitmaps. The colours stay as the picture until the
    // destructor, while the mask is needed only until its region is built.
    if (ICONINFO parts; GetIconInfo(icon, &parts)) {
        picture_ = parts.hbmColor;
        size_ = sizeOfBitmap(picture_);
        shape_ = shapeOfMask(parts.hbmMask, size_);
        DeleteObject(parts.hbmMask);
    }
    DestroyIcon(icon);
}

}

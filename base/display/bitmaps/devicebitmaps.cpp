// Pictures become bitmaps of the screen, with a mask where they have a chroma key.

#include "base/model/dib.h"

#include "common/guards.h"
#include "platform/image.h"
#include "platform/smoothing.h"

namespace base {
namespace {

constexpr COLORREF black = RGB(0, 0, 0), white = RGB(255, 255, 255);

// A device context of its own for a bitmap.
class Selected {
public:
    // hdc_ is declared before worked_ and so is set when worked_ needs it. A bitmap can be in only
    // one context at a time, so one Selected must be gone before the next takes the same bitmap.
    explicit Selected(HBITMAP bitmap) : hdc_(CreateCompatibleDC(0)), worked_(hdc_ && SelectObject(hdc_, bitmap)) {}
    ~Selected() { DeleteDC(hdc_); }
    Selected(const Selected&) = delete;
    Selected& operator=(const Selected&) = delete;

    // 0 when it has failed, which all drawing refuses.
    HDC hdc() const { return worked_ ? hdc_ : 0; }

private:
    HDC hdc_;
    bool worked_;
};

Status drawn(bool worked) { return worked ? Status::Ok : Status::NoDrawingMemory; }

SIZE sizeOf(HBITMAP bitmap)
{
    BITMAP description;
    GetObject(bitmap, sizeof description, &description);
    return {description.bmWidth, description.bmHeight};
}

// draw gets the context and tells whether it worked; if not, the bitmap is deleted. Otherwise the
// caller owns it.
Result<HBITMAP> makeBitmap(SIZE size, uint32_t bitCount, auto draw)
{
    // Without bits its contents are undefined, so draw has to cover all of it.
    const HBITMAP bitmap = CreateBitmap(size.cx, size.cy, 1, bitCount, nullptr);
    if (!bitmap)
        return Status::NoMemory;
    AtExit undo([&] { DeleteObject(bitmap); });
    TRY(drawn(draw(Selected(bitmap).hdc())));
    undo.cancel();
    return bitmap;
}

}

Result<HBITMAP> CreateDDBFromDIB(const DibView& dib, SIZE size)
{
    return makeBitmap(size, 32, [&](HDC hdc) {
        // Leaves lines out rather than blending them, so pixels keep the exact colours that
        // BitmapToMono compares with the key.
        SetStretchBltMode(hdc, COLORONCOLOR);
        return StretchDIBits(hdc, 0, 0, size.cx, size.cy, 0, 0, dib.size.cx, dib.size.cy, dib.bits.data(),
                             dib.info.data(), DIB_RGB_COLORS, SRCCOPY)
            != 0;
    });
}

Result<HBITMAP> BitmapToMono(HBITMAP bitmap, COLORREF background)
{
    const SIZE size = sizeOf(bitmap);
    const Selected from(bitmap);
    // Going from colour to one bit, GDI makes pixels of the source's background colour white and
    // all others black. The & drops the top byte, which isn't part of the colour value.
    SetBkColor(from.hdc(), background & white);
    return makeBitmap(size, 1, [&](HDC hdc) { return BitBlt(hdc, 0, 0, size.cx, size.cy, from.hdc(), 0, 0, SRCCOPY); });
}

Status BitmapClearMasked(HBITMAP mask, HBITMAP image)
{
    const SIZE size = sizeOf(mask);
    const Selected from(mask), to(image);
    // Going from one bit to colour, white takes the background colour and black the text colour.
    // Set the wrong way round like this, the AND blackens what the mask has white and keeps the
    // rest.
    SetBkColor(to.hdc(), black);
    SetTextColor(to.hdc(), white);
    return drawn(BitBlt(to.hdc(), 0, 0, size.cx, size.cy, from.hdc(), 0, 0, SRCAND));
}

Result<MaskedBitmap> makeMaskedBitmap(const DibView& dib, SIZE size, std::optional<COLORREF> chromaKey)
{
    MaskedBitmap made;
    AtExit undo([&] { deleteBitmaps(made); });
    TRY_SET(made.image, CreateDDBFromDIB(dib, size));
    if (chromaKey) {
        // The mask has to come first: once cleared, the image no longer has its key colour.
        TRY_SET(made.mask, BitmapToMono(made.image, *chromaKey));
        TRY(BitmapClearMasked(made.mask, made.image));
    }
    undo.cancel();
    return made;
}

void deleteBitmaps(const MaskedBitmap& picture)
{
    for (const HBITMAP bitmap : {picture.image, picture.mask})
        if (bitmap)
            DeleteObject(bitmap);
}

Status drawMaskedBitmap(HDC hdc, const RECT& to, const MaskedBitmap& picture, SIZE part, uint32_t imageOperation)
{
    // With these colours the mask goes out as it is: the AND keeps the target where the mask is
    // white and blackens it where the picture will go. The image is black outside its own pixels,
    // so an operation such as SRCPAINT then joins the two.
    const COLORREF backBefore = SetBkColor(hdc, white), textBefore = SetTextColor(hdc, black);
    // Blended with its neighbours, a pixel beside the mask would have a border.
    const int mode = picture.mask ? COLORONCOLOR : stretchModeForPhotos({to.right - to.left, to.bottom - to.top}, part);
    const int modeBefore = SetStretchBltMode(hdc, mode);
    const AtExit restore([&] {
        SetStretchBltMode(hdc, modeBefore);
        SetTextColor(hdc, textBefore);
        SetBkColor(hdc, backBefore);
    });
    const auto copy = [&](HBITMAP bitmap, uint32_t operation) {
        return drawn(StretchBlt(hdc, to.left, to.top, to.right - to.left, to.bottom - to.top, Selected(bitmap).hdc(), 0,
                                0, part.cx, part.cy, operation));
    };
    // imageOperation counts only for a picture with a mask.
    if (!picture.mask)
        return copy(picture.image, SRCCOPY);
    TRY(copy(picture.mask, SRCAND));
    return copy(picture.image, imageOperation);
}

Result<HBITMAP> makeStretchedBitmap(HBITMAP bitmap, SIZE size)
{
    return makeBitmap(size, 32, [&](HDC hdc) {
        return drawMaskedBitmap(hdc, {0, 0, size.cx, size.cy}, {bitmap}, sizeOf(bitmap)) == Status::Ok;
    });
}

}

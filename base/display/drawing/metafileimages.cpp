// Images of metafiles that do nothing but stretch a bitmap, as photos on a page do. Playing one unpacks all of its
// pixels, however little of it is to be painted; the image is copied from.
//
// Each is as large as its picture shows, and goes with its metafile.

#include "base/display/inner/metafileimages.h"

#include "base/display/inner/rects.h"
#include "base/display/metafiles.h"
#include "base/display/pictures.h"
#include "base/model/picturedata.h"
#include "base/model/pictureroom.h"
#include "common/guards.h"
#include "common/records.h"
#include "platform/metafile.h"

#include <map>

namespace base {
namespace {

struct Image {
    SIZE size;
    HBITMAP bitmap = 0;  // 0: the metafile must be played
    PictureRoom room{};
};
std::map<HMETAFILE, Image> images;

struct Playing {
    SIZE size;
    MetafilePlayback playback{};
    bool fillsAll = false, isClipped = false;
};

bool fillsAll(HDC hdc, const METARECORD& record, SIZE size)
{
    const std::span<const std::byte> parameters = parametersOf(record);
    constexpr size_t placeAt = 7;  // in words: height, width, y, x
    if (parameters.size() < 2 * (placeAt + 4) || loadNumber<uint32_t>(parameters.data()) != SRCCOPY)
        return false;
    const auto word = [&](size_t index) { return loadNumber<int16_t>(&parameters[2 * (placeAt + index)]); };
    POINT corners[] = {{word(3), word(2)}, {word(3) + word(1), word(2) + word(0)}};
    LPtoDP(hdc, corners, 2);
    const auto [left, right] = std::minmax(corners[0].x, corners[1].x);
    const auto [top, bottom] = std::minmax(corners[0].y, corners[1].y);
    return left <= 0 && top <= 0 && right >= size.cx && bottom >= size.cy;
}

int playAndLook(HDC hdc, HANDLETABLE* objects, METARECORD* record, int objectCount, LPARAM parameter)
{
    using enum MetaFunction;
    Playing& playing = *pointerIn<Playing>(parameter);
    const MetaFunction function{record->rdFunction};
    if (function == StretchPicture)
        playing.fillsAll = fillsAll(hdc, *record, playing.size);
    playing.isClipped |= function == IntersectClip || function == ExcludeClip || function == SelectClipRegion;
    return DrawPictureCallback(hdc, objects, record, objectCount, toArg(&playing.playback));
}

// Without a bitmap when there is more to it than one that fills the whole of it, or no room.
Image makeImage(const PictureRecord& picture, HMETAFILE metafile, const RECT& pixels)
{
    const SIZE size = sizeOf(pixels);
    PictureRoom room = plainBitmapSizeOfMetafile(metafile) ? takePictureRoom(bytesOfImage(size)) : nullptr;
    if (!room)
        return {size};
    const HBITMAP image = CreateBitmap(size.cx, size.cy, 1, 32, nullptr);
    AtExit undo([&] { DeleteObject(image); });
    const HDC hdc = CreateCompatibleDC(0);
    const AtExit release([&] { DeleteDC(hdc); });
    if (!image || !SelectObject(hdc, image))
        return {size};
    SetViewportOrgEx(hdc, -pixels.left, -pixels.top, nullptr);
    mapToBounds(picture, hdc);
    Playing playing{size};
    if (!EnumMetaFile(hdc, metafile, playAndLook, toArg(&playing)) || !playing.fillsAll || playing.isClipped)
        return {size};
    undo.cancel();
    return {size, image, std::move(room)};
}

}

HBITMAP imageOfMetafile(const PictureRecord& picture, HMETAFILE metafile, const RECT& pixels)
{
    if (const auto found = images.find(metafile); found != images.end() && found->second.size == sizeOf(pixels))
        return found->second.bitmap;
    forgetMetafileImage(metafile);
    return (images[metafile] = makeImage(picture, metafile, pixels)).bitmap;
}

void forgetMetafileImage(HMETAFILE metafile)
{
    if (const auto image = images.extract(metafile); image && image.mapped().bitmap)
        DeleteObject(image.mapped().bitmap);
}

void forgetMetafileImages()
{
    while (!images.empty())
        forgetMetafileImage(images.begin()->first);
}

}

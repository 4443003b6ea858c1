// The filter of icons and cursors, whose files are kept as they are. A file may have several images;
// what is told and drawn is the one nearest to 32 by 32 pixels.

#include "filter/inner/filters.h"

#include "common/guards.h"
#include "platform/image.h"

namespace filter {
namespace {

// Answers messages about icons and cursors from the bytes of their files. On import, iconFilter
// tries the file out by making an icon, then stores it unchanged. For questions, drawing and
// objects, answerAbout starts from the stored bytes at every call: imagesIn checks the directory,
// makeIcon builds an icon of the usual size, and imageIn takes it apart into bitmaps, size and hot
// spot. The filter itself keeps no handle between calls.
constexpr SIZE usualSize{32, 32};

struct FileHead {
    static constexpr uint16_t iconKind = 1, cursorKind = 2;

    Stored<uint16_t> reserved, kind, count;
};
static_assert(liesInPlace<FileHead>(6));

// One for each image, right behind the FileHead. The offset counts from the start of the file.
struct ImageEntry {
    uint8_t width, height, colorCount, reserved;
    Stored<uint16_t> hotX, hotY;
    Stored<uint32_t> size, offset;
};
static_assert(liesInPlace<ImageEntry>(16));

// The images of a file of the type, all of which lie inside it.
Result<std::vector<Bytes>> imagesIn(Bytes file, ResourceType type)
{
    const auto* const head = recordIn<FileHead>(file);
    if (!head || head->reserved != 0
        || head->kind != (type == ResourceType::Icon ? FileHead::iconKind : FileHead::cursorKind))
        return Status::BadResource;
    std::vector<Bytes> images;
    for (size_t i = 0; i < head->count; i++) {
        const auto* const entry = recordIn<ImageEntry>(file, sizeof *head + i * sizeof(ImageEntry));
        // Added in 64 bits: in 32, an offset of 0xFFFFFFF0 and a size of 0x20 would wrap to 0x10
        // and pass.
        if (!entry || uint64_t{entry->offset} + entry->size > file.size())
            return Status::BadResource;
        // A view into the file, which must outlive the list.
        images.push_back(file.subspan(entry->offset, entry->size));
    }
    return images;
}

Result<HICON> makeIcon(Bytes file, ResourceType type)
{
    // Only the verdict counts here: the entries are checked before the whole file goes to
    // CreateIconFromFile.
    TRY(imagesIn(file, type));
    if (const HICON icon = CreateIconFromFile(file, usualSize))
        return icon;
    return Status::BadResource;
}

// The bitmaps are the caller's.
struct Image {
    MaskedBitmap bitmaps;
    SIZE size;
    POINT hotSpot;
};

Result<Image> imageIn(Bytes file, ResourceType type)
{
    TRY_SET(const HICON icon, makeIcon(file, type));
    // GetIconInfo makes bitmaps of its own, so the icon can go while they live on.
    const AtExit release([&] { DestroyIcon(icon); });
    ICONINFO info;
    BITMAP bitmap;
    if (!GetIconInfo(icon, &info) || !GetObject(info.hbmColor, sizeof bitmap, &bitmap))
        return Status::NoMemory;
    return Image{
        {info.hbmColor, info.hbmMask}, {bitmap.bmWidth, bitmap.bmHeight}, {LONG(info.xHotspot), LONG(info.yHotspot)}};
}

// The most bits for a pixel that an image of that width has.
Result<ARG> depthIn(Bytes file, ResourceType type, int width)
{
    TRY_SET(const std::vector<Bytes> images, imagesIn(file, type));
    uint16_t most = 0;
    // Images of other widths don't count: with 4 and 24 bits at width 32, and 32 bits at width 16,
    // the answer for 32 is 24.
    for (const Bytes image : images)
        if (const auto* const header = recordIn<DibHeader>(image); header && header->width == width)
            most = std::max(most, header->bitCount.get());
    // None is a bitmap: it is a PNG, which has an opacity for each pixel.
    constexpr uint16_t withOpacity = 32;
    return most ? most : withOpacity;
}

Result<ARG> answerQuestion(const FILTERPARAM& call, Bytes file)
{
    TRY_SET(const Image image, imageIn(file, call.type));
    deleteBitmaps(image.bitmaps);
    // A cursor's size is told as 32 by 32 whatever its image has, but the depth is looked up by
    // the image's own width.
    const SIZE size = call.type == ResourceType::Cursor ? usualSize : image.size;
    switch (questionOf(call)) {
    case ResourceQuestion::Size:
        return MAKELONG(size.cx, size.cy);
    case ResourceQuestion::ColorDepth:
        return depthIn(file, call.type, image.size.cx);
    case ResourceQuestion::HotSpot:
        return MAKELONG(image.hotSpot.x, image.hotSpot.y);
    case ResourceQuestion::HasOwnColors:
        return 0;
    default:
        return notHandled;
    }
}

Result<ARG> answerAbout(const FILTERPARAM& call)
{
    TRY_SET(const Bytes file, resourceBody(call.resource));
    if (call.message == FilterMessage::Ask)
        return answerQuestion(call, file);
    if (isDrawing(call.message)) {
        TRY_SET(const Image image, imageIn(file, call.type));
        return render(call, image.bitmaps, image.size, SRCINVERT);
    }
    // MakeObject is what is left; the icon goes to the caller, so it isn't destroyed here.
    TRY_SET(const HICON icon, makeIcon(file, call.type));
    return icon;
}

}

Result<ARG> iconFilter(const FILTERPARAM& call)
{
    switch (call.message) {
    case FilterMessage::Import: {
        TRY_SET(const std::vector<std::byte> file, readFile(call));
        TRY_SET(const HICON icon, makeIcon(file, call.type));
        DestroyIcon(icon);
        return handOver(makeResourceData(call.type, {file}));
    }
    case FilterMessage::Export:
        return writeBody(call);
    case FilterMessage::Ask:
    case FilterMessage::MakeObject:
        return answerAbout(call);
    default:
        return isDrawing(call.message) ? answerAbout(call) : notHandled;
    }
}

}

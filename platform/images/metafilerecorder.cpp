// Recording metafiles. The context draws on white pixels, and closes as its window's
// origin and extent and one stretched picture: text is no longer text.

#include "platform/inner/metafile.h"

#include "platform/inner/dib.h"

#include <mutex>
#include <set>

namespace platform {
namespace {

constexpr int longestSide = 4096;  // pixels
constexpr SIZE firstExtent{640, 480};
constexpr uint32_t whitePixel = 0xFFFFFFFF;

// Guards the set of handles below, not the contexts behind them.
std::mutex recordersLock;
std::set<HDC> recorders;

bool isRecorder(HDC context)
{
    const std::lock_guard hold(recordersLock);
    return recorders.contains(context);
}

// Replaces the surface by a white one that fits the extent, and maps the extent onto all of it. If
// an extent is zero or no pixels can be made, it returns false and leaves the context as it was.
bool givePixels(Context& context, SIZE extent)
{
    const int64_t width = std::abs(int64_t{extent.cx}), height = std::abs(int64_t{extent.cy});
    const int64_t longest = std::max<int64_t>({width, height, longestSide});
    // Up to 4096 units, each has a pixel of its own. Beyond that both sides shrink alike: 8192 by
    // 100 units get 4096 by 50 pixels. A very thin side keeps at least one.
    const auto pixels = [&](int64_t units) { return int(std::max<int64_t>(units * longestSide / longest, 1)); };
    const std::shared_ptr<Surface> surface =
        width && height ? makePixels(pixels(width), pixels(height), false) : nullptr;
    if (!surface)
        return false;
    std::ranges::fill(surface->bits, whitePixel);
    context.surface = surface;
    context.visible = surface->rect();
    context.updateClip();
    context.mapping.mode = MM_ANISOTROPIC;
    context.mapping.windowExtent = extent;
    context.mapping.viewportExtent = {surface->width, surface->height};
    return true;
}

// The rows become 24 bits, the bottom one first.
std::vector<uint16_t> packedPicture(Surface& surface)
{
    BITMAPINFOHEADER header;
    header.biWidth = surface.width;
    header.biHeight = surface.height;
    header.biBitCount = 24;
    const Dib format = *Dib::read(Bytes(&header, sizeof header));
    // The rows of a DIB fill up to four bytes, so halving the number of bytes loses nothing.
    std::vector<uint16_t> words((sizeof header + format.imageBytes()) / 2);
    std::memcpy(words.data(), &header, sizeof header);
    auto* row = reinterpret_cast<uint8_t*>(words.data()) + sizeof header;
    NearestColour noTable({});
    for (int y = surface.height - 1; y >= 0; y--, row += format.rowBytes())
        packRow(format, noTable, surface.row(y), surface.width, row);
    return words;
}

std::vector<uint16_t> metafileOf(Surface& surface)
{
    constexpr uint16_t inMemory = 1, headerWords = 9, version = 0x300;
    // The head stays empty until all records are there, as it needs their total and the longest.
    std::vector<uint16_t> words(headerWords);
    size_t longest = 0;
    const auto add = [&](MetaFunction function, std::initializer_list<int> numbers,
                         std::span<const uint16_t> rest = {}) {
        // Lengths are in words, with the three of the record's head. The picture of a 640 by 480
        // surface makes a record of 460834 words, which is why a length is written as two halves.
        const size_t length = 3 + numbers.size() + rest.size();
        longest = std::max(longest, length);
        words.insert(words.end(), {LOWORD(length), HIWORD(length), uint16_t(function)});
        words.insert(words.end(), numbers.begin(), numbers.end());
        words.insert(words.end(), rest.begin(), rest.end());
    };
    const int width = surface.width, height = surface.height;
    add(MetaFunction::SetWindowOrigin, {0, 0});
    // The extent is the surface's size in pixels, which is smaller than the recorded one if
    // givePixels had to shrink it.
    add(MetaFunction::SetWindowExtent, {height, width});
    // These eleven numbers stand as the player reads them: the operation, the use of colours, then
    // the source and the target, each as height, width, y and x.
    add(MetaFunction::StretchPicture,
        {LOWORD(SRCCOPY), HIWORD(SRCCOPY), DIB_RGB_COLORS, height, width, 0, 0, height, width, 0, 0},
        packedPicture(surface));
    add(MetaFunction::End, {});
    const size_t all = words.size();
    std::ranges::copy(std::to_array<uint16_t>({inMemory, headerWords, version, LOWORD(all), HIWORD(all), 0,
                                               LOWORD(longest), HIWORD(longest), 0}),
                      words.begin());
    return words;
}

}

void sizeRecording(HDC handle, SIZE extent)
{
    // Other contexts are left alone. For a recorder, a new extent means a new white surface, so
    // what was drawn before it is gone.
    const std::shared_ptr<Context> context = isRecorder(handle) ? ContextOf(handle) : nullptr;
    // What is played into it has extents of its own, which must not wipe what is there.
    if (context && context->saved.empty())
        givePixels(*context, extent);
}

HDC CreateMetaFile(const char* file)
{
    // Recordings are kept in memory only, so a file name is refused.
    if (file) {
        SetLastError(ERROR_CALL_NOT_IMPLEMENTED);
        return 0;
    }
    const HDC handle = CreateCompatibleDC(0);
    const std::shared_ptr<Context> context = ContextOf(handle);
    if (!context || !givePixels(*context, firstExtent)) {
        DeleteDC(handle);
        return 0;
    }
    context->kind = Context::Kind::Device;
    context->bitmap = 0;
    // The handle is entered last, when its context is ready to be sized and closed as a recorder.
    const std::lock_guard hold(recordersLock);
    recorders.insert(handle);
    return handle;
}

HMETAFILE CloseMetaFile(HDC handle)
{
    const std::shared_ptr<Context> context = ContextOf(handle);
    // Looking up and removing are one step under the lock, so a handle can be closed only once,
    // even by two threads.
    if (const std::lock_guard hold(recordersLock); !recorders.erase(handle) || !context) {
        SetLastError(ERROR_INVALID_HANDLE);
        return 0;
    }
    // The shared pointer keeps the surface alive for metafileOf after the handle is gone.
    DeleteDC(handle);
    const std::vector<uint16_t> words = metafileOf(*context->surface);
    return SetMetaFileBitsEx(uint32_t(words.size() * 2), words.data());
}

}

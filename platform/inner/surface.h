// Surfaces and contexts: the pixels of a top-level window, a bitmap or a printed
// page, and the state that a program draws on them with.
#pragma once

#include "platform/inner/region.h"
#include "platform/memory.h"

#include <QImage>

#include <functional>
#include <memory>
#include <optional>
#include <vector>

class QPainter;

namespace platform {

struct Bitmap;
struct BrushShape;
struct PenShape;
struct FontShape;

// The image lies over the bits, so painters and own loops write the same pixels.
// Never copy it by value: the next painter would detach it from them. Pictures
// are taken with image.copy().
struct Surface {
    int width = 0, height = 0;
    bool mono = false;           // each pixel is black or white
    std::vector<uint32_t> bits;  // 0xFFrrggbb
    QImage image;
    Region dirty;              // drawn but not shown yet
    QPainter* page = nullptr;  // the sheet that gets the same calls, or null

    // The same picture as people see it, drawn by the same calls: with smooth edges, and on scaled screens in more
    // pixels. There is none as long as it would be the same, so whoever writes bits by himself drops it.
    std::shared_ptr<Surface> fine;
    int scale = 1;  // of a fine one: its pixels for each of the other, along a side

    uint32_t* row(int y) { return bits.data() + size_t(y) * size_t(width); }
    QRect rect() const { return {0, 0, width, height}; }
    // Makes the fine one, before calls that have more to show there.
    void refine();
    // What a screen gets.
    Surface& finest() { return fine ? *fine : *this; }
};

// What GetDeviceCaps and Escape answer.
struct Measures {
    int dpiX = 96, dpiY = 96, width = 0, height = 0, bits = 32, planes = 1, colours = -1;
    int rasterCaps = 0x2801, clipCaps = 2, technology = 1;
    int paperWidth = 0, paperHeight = 0, offsetX = 0, offsetY = 0;
};

// An object that a context draws with. It lives at least as long as it is
// selected somewhere, saved levels included.
template<class T> struct Selected {
    uint32_t handle = 0;
    std::shared_ptr<const T> object;
};

template<class T> Selected<T> stockObject(int which);

// Places beyond are moved here, so that sums and differences of them stay numbers.
constexpr int farthestPixel = 0x7FFFFFF;

struct Mapping {
    int mode = 1;
    POINT windowOrigin, viewportOrigin;
    SIZE windowExtent = {1, 1}, viewportExtent = {1, 1};

    POINT toDevice(POINT logical) const;
    POINT toLogical(POINT device) const;
};

// What SaveDC keeps.
struct ContextState {
    std::shared_ptr<Surface> surface;
    std::shared_ptr<Bitmap> picture;  // of a memory context
    HBITMAP bitmap = 0;
    Region visible;                // the most that the clip can be, on the surface
    Region clip;                   // visible and chosen, on the surface
    std::optional<Region> chosen;  // from the context's corner on
    POINT brushOrigin;             // on the surface
    POINT position;                // where the next line begins, logical
    Mapping mapping;
    COLORREF text = 0, back = 0xFFFFFF;
    int backMode = 2, rop2 = 13, stretch = 1, align = 0;
    int extra = 0;                   // between all characters
    int blankExtra = 0, blanks = 0;  // spread over the next blanks
    Selected<PenShape> pen;
    Selected<BrushShape> brush;
    Selected<FontShape> font;
    HPALETTE palette = 0;
};

struct Context : ContextState {
    Context() = default;
    ~Context();
    Context(const Context&) = delete;
    Context& operator=(const Context&) = delete;

    enum class Kind { Device, Memory, Screen, Information };

    Kind kind = Kind::Device;
    POINT origin;  // the context's corner on the surface
    Measures measures;
    std::vector<ContextState> saved;

    // To the surface's pixels and sizes.
    POINT device(POINT logical) const;
    int deviceWidth(int logical) const;
    int deviceHeight(int logical) const;
    QRect deviceRect(RECT logical) const;  // left to right and top to bottom

    RECT logicalRect(const QRect& onSurface) const;

    // The colour as a pixel of this surface.
    uint32_t pixel(COLORREF colour) const;
    // After any change of visible, chosen or origin.
    void updateClip();
    // After own loops have written pixels: what must be shown. A sheet gets the
    // calls, or a picture of the area when there are none.
    void drawn(const Region& area, const std::function<void(QPainter&)>& calls = {});

    // Regions and rectangles lie on the surface. Clipped.
    void fill(const Region& region, COLORREF colour);
    // Runs calls that paint in the surface's pixels: clipped, by the pen mode, on a
    // sheet too. Colours come from pixel().
    void paint(RECT touched, const std::function<void(QPainter&)>& calls);
};

#pragma GCC visibility push(default)

// Null without memory.
std::shared_ptr<Surface> MakeSurface(int width, int height, bool mono);
// For GetDC, BeginPaint and StartPage.
HDC MakeContext(std::shared_ptr<Surface> surface, POINT origin, const Region& visible, const Measures& measures);
// The whole screen: measures, and the pixels of the layer's own windows.
HDC MakeScreenContext();
// Null for a dead handle, which is the last error then.
std::shared_ptr<Context> ContextOf(HDC context);

#pragma GCC visibility pop

}

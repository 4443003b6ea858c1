// Surfaces and contexts: the pixels of a top-level window, a bitmap or a printed
// page, and the state that a program draws on them with.
#pragma once

#include "platform/inner/region.h"

#include <QImage>

#include <functional>
#include <memory>
#include <vector>

class QPainter;

namespace platform {

// The image lies over the bits, so painters and own loops write the same pixels.
// Never copy it by value: the next painter would detach it from them. Pictures
// are taken with image.copy().
struct Surface {
    int width = 0, height = 0;
    bool mono = false;              // each pixel is black or white
    std::vector<uint32_t> bits;     // 0xFFrrggbb
    QImage image;
    Region dirty;                   // drawn but not shown yet
    QPainter* page = nullptr;       // the sheet that gets the same calls, or null

    uint32_t* row(int y) { return bits.data() + size_t(y) * width; }
};

// What GetDeviceCaps and Escape answer.
struct Measures {
    int dpiX = 96, dpiY = 96, width = 0, height = 0, bits = 32, planes = 1, colours = -1;
    int rasterCaps = 0, clipCaps = 2, technology = 1;
    int paperWidth = 0, paperHeight = 0, offsetX = 0, offsetY = 0;
};

struct Context {
    std::shared_ptr<Surface> surface;
    POINT origin, brushOrigin;
    Region clip;                    // in device pixels
    Measures measures;
    COLORREF text = 0, back = 0xFFFFFF;
    int backMode = 2, rop2 = 13, align = 0, extra = 0, blanks = 0;
    HPEN pen = 0;
    HBRUSH brush = 0;
    HFONT font = 0;
    HBITMAP bitmap = 0;
    HPALETTE palette = 0;

    POINT device(POINT logical) const;
    int deviceWidth(int logical) const;
    int deviceHeight(int logical) const;
    // Clipped.
    void fill(const Region& region, COLORREF colour);
    // Runs calls that paint in device pixels: clipped, by the pen mode, on a sheet too.
    void paint(RECT touched, const std::function<void(QPainter&)>& calls);
};

#pragma GCC visibility push(default)

// Null without memory.
std::shared_ptr<Surface> MakeSurface(int width, int height, bool mono);
// For GetDC, BeginPaint and StartPage.
HDC MakeContext(std::shared_ptr<Surface> surface, POINT origin, const Region& visible, const Measures& measures);
std::shared_ptr<Context> ContextOf(HDC context);

#pragma GCC visibility pop

}

// Drawing on bitmaps and windows.

#include <doctest/doctest.h>

#include "platform/draw.h"
#include "platform/inner/surface.h"

#include "common/guards.h"

using namespace platform;

namespace {

// A context over a surface of its own.
struct Canvas {
    explicit Canvas(int width, int height, bool mono = false)
        : surface(MakeSurface(width, height, mono)), context(MakeContext(surface, {}, surface->rect(), {}))
    {
    }
    ~Canvas() { DeleteDC(context); }
    Canvas(const Canvas&) = delete;
    Canvas& operator=(const Canvas&) = delete;

    std::shared_ptr<Surface> surface;
    HDC context;
};

constexpr uint32_t black = 0xFF000000, white = 0xFFFFFFFF;

}

TEST_CASE("each raster operation follows its truth table")
{
    // Eight pixels hold every mix of pattern, source and target.
    for (const bool mono : {false, true}) {
        Canvas target(8, 1, mono), source(8, 1, mono), pattern(8, 1, mono);
        for (size_t i = 0; i < 8; i++) {
            source.surface->bits[i] = i & 2 ? white : black;
            pattern.surface->bits[i] = i & 4 ? white : black;
        }
        for (uint32_t table = 0; table < 256; table++) {
            for (size_t i = 0; i < 8; i++)
                target.surface->bits[i] = i & 1 ? white : black;
            for (int x = 0; x < 8; x += 4) {
                const HBRUSH brush = CreateSolidBrush(x ? 0xFFFFFF : 0);
                const HGDIOBJ before = SelectObject(target.context, brush);
                CHECK(BitBlt(target.context, x, 0, 4, 1, source.context, x, 0, table << 16 | 0x1234));
                SelectObject(target.context, before);
                DeleteObject(brush);
            }
            for (size_t i = 0; i < 8; i++)
                if (target.surface->bits[i] != (table >> i & 1 ? white : black))
                    FAIL_CHECK("operation " << table << ", mix " << i << ", mono " << mono);
        }
    }
}

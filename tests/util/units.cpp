#include "util/units.h"

#include "platform/draw.h"

#include <doctest/doctest.h>

namespace {

struct TestMetrics {
    TestMetrics(int32_t perInch, int32_t zoom = 100, int32_t originX = 0, int32_t printerPage = 0)
    {
        GetGDIMetrics(&before);
        const GDIMETRICS metrics = {1, originX, 0, zoom, printerPage, perInch, perInch, perInch / 2, perInch / 2};
        RestoreGDIMetrics(&metrics);
    }
    ~TestMetrics() { RestoreGDIMetrics(&before); }

    GDIMETRICS before;
};

}

TEST_CASE("page units become pixels and back with the rounding that stored layouts rely on")
{
    const struct {
        int perInch, zoom, originX, printerPage;
        int (*convert)(int);
        int from, to;
    } cases[] = {
        {96, 100, 0, 0, PXTtoCXT, 1440, 96},
        {96, 100, 0, 0, PXTtoCXT, 7, 0},
        {96, 100, 0, 0, PXTtoCXT, 8, 1},
        {96, 100, 0, 0, PXTtoCXT, -8, -1},
        {96, 100, 0, 0, PXTtoCXT, 0, 0},
        {96, 100, 0, 0, CXTtoPXT, 1, 15},
        {96, 100, 0, 0, CXTtoPXT, -1, -15},
        {96, 100, 0, 0, CXTtoPXT, 3000, 32767},
        {96, 100, 0, 0, CYTtoPYT, 3000, 45000},
        {96, 150, 0, 0, PXTtoCXT, 1440, 96},
        {96, 150, 0, 0, FmPXTtoCXT, 1440, 144},
        {96, 150, 0, 0, FmPYTtoCYT, 1440, 144},
        {96, 150, 0, 0, FmCXTtoPXT, 144, 1440},
        {96, 150, 0, 0, CYTtoTYT, 150, 75},
        {96, 150, 0, 0, TYTtoCYT, 72, 144},
        {96, 100, 100, 0, PXTtoPPXT, 1440, 196},
        {96, 100, 100, 0, PPXTtoPXT, 196, 1440},
        {96, 100, 100, 0, PPXTtoPXT, 50, -749},
        {96, 100, 100, 1, PXTtoCXT, 1440, 196},
        {96, 100, 100, 1, CXTtoPXT, 196, 1440},
        // A printer: products beyond 32 bits.
        {600, 100, 0, 0, PYTtoCYT, 31680, 13200},
        {600, 100, 0, 0, CYTtoPYT, 13200, 31680},
        {600, 400, 0, 1, PYTtoCYT, 31680, 52800},
        {600, 400, 0, 1, CYTtoPYT, 52800, 31680},
        {0, 100, 0, 0, CYTtoPYT, 10, 0},
    };
    for (const auto& c : cases) {
        CAPTURE(c.perInch);
        CAPTURE(c.zoom);
        CAPTURE(c.from);
        CAPTURE(c.to);
        const TestMetrics metrics(c.perInch, c.zoom, c.originX, c.printerPage);
        CHECK(c.convert(c.from) == c.to);
    }
}

TEST_CASE("points are scrolled before they are scaled")
{
    const TestMetrics metrics(96);
    CHECK(PageToClient(1440, 720, 10, 5, 2) == POINT{172, 86});
    CHECK(ClientToPage(172, 86, 10, 5, 2) == POINT{1440, 720});
    POINT points[] = {{0, 0}, {1440, 720}};
    PageToClientPoly(points, points, 2, 10, 5, 2);
    CHECK(points[1] == POINT{172, 86});

    const POINT wide[] = {{40000, -40000}, {-32767, 5}};
    POINT16 narrow[2];
    CopyPOINTtoPOINT16(narrow, wide, 2);
    CHECK(narrow[0] == POINT16{32767, -32768});
    CHECK(narrow[1] == POINT16{-32767, 5});
}

TEST_CASE("a device brings its resolution, none changes nothing")
{
    const TestMetrics metrics(120);
    CHECK(GetPPIXY() == (120 << 16 | 120));
    CHECK(SetConversionDC(0) == 1);
    CHECK(GetPPIXY() == (120 << 16 | 120));
    const platform::HDC screen = platform::CreateIC("DISPLAY", nullptr, nullptr, nullptr);
    CHECK(SetConversionDC(screen) == 1);
    CHECK(GetPPIXY() == (96 << 16 | 96));
    platform::DeleteDC(screen);
}

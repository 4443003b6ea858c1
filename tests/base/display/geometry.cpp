/*
 * Checks the display's geometry against plain arithmetic: angles, points beside an ellipse, arrow
 * corners, flattened curves and the places of backdrop tiles. The expected values are written out
 * or come from floating-point formulas, with a small tolerance where rounding comes in. The cases
 * don't depend on each other.
 */
#include "base/display/geometry.h"

#include "base/display/inner/backdrop.h"
#include "base/model/store.h"

#include <doctest/doctest.h>

#include <cmath>

TEST_CASE("angles run against the clock from the right, in 128ths of a degree")
{
    const struct {
        POINT16 to;
        // Coordinates grow downwards, so a point at -100 lies above, and 45 degrees come out as
        // 5760.
        int degrees;
    } cases[] = {{{100, 0}, 0}, {{100, -100}, 45}, {{0, -100}, 90}, {{-100, 0}, 180}, {{0, 100}, 270}};
    for (const auto& c : cases) {
        CAPTURE(c.degrees);
        CHECK(std::abs(LineAngle({}, c.to) - c.degrees * 128) <= 1);
    }
}

TEST_CASE("the point beside an ellipse lies on its tangent, also where that is nearly level")
{
    const POINT16 centre{15000, 15000}, radii{12000, 6000};
    for (const int degrees : {0, 30, 89, 90, 91, 150, 180, 200, 269, 270, 330}) {
        CAPTURE(degrees);
        const double angle = degrees * M_PI / 180;
        const POINT16 on{int16_t(centre.x + std::lround(radii.x * std::cos(angle))),
                         int16_t(centre.y - std::lround(radii.y * std::sin(angle)))};
        const POINT16 beside = LineEndOffsetPoint(centre, radii, on, Along::CounterClockwise);
        // The direction is the derivative of the point by its angle: at 90 degrees, the top, it
        // points straight left.
        const double wanted = std::atan2(-radii.y * std::cos(angle), -radii.x * std::sin(angle));
        // Taking the cosine of the difference avoids the jump between -180 and 180 degrees; 0.999
        // allows about 2.5 degrees.
        CHECK(std::cos(std::atan2(beside.y - on.y, beside.x - on.x) - wanted) > 0.999);
    }
}

TEST_CASE("heads lie behind the tip, tails beyond it, and the largest keeps its notch")
{
    const auto corners = [](int kind, int length) {
        const Arrowhead head = ArrowPoints({0, 0}, {length, 0}, kind);
        return std::vector(head.points().begin(), head.points().end());
    };
    CHECK(corners(LINEEND_OPEN_HEAD, 200) == std::vector<POINT>{{0, 50}, {200, 0}, {0, -50}});
    // The tip is at 200 here too, but the corners lie 200 beyond it; the last point is the notch.
    CHECK(corners(LINEEND_SOLID_TAIL, 200) == std::vector<POINT>{{400, -50}, {200, 0}, {400, 50}, {345, 0}});
    CHECK(corners(LINEEND_FILLED_HEAD, 2550).back() == POINT{705, 0});
    CHECK(corners(11, 200).empty());
}

TEST_CASE("a curve is flattened close to its bow, and an odd point at its end is joined straight")
{
    const POINT points[] = {{0, 0}, {1500, 3000}, {3000, 0}, {4000, 500}};
    const std::vector<POINT> line = flattenCurve(points);
    REQUIRE(line.size() > 10);
    CHECK(line.size() <= 34);
    CHECK(line[line.size() - 2] == points[2]);
    CHECK(line.back() == points[3]);
    for (const POINT point : std::span(line).first(line.size() - 1)) {
        // With the control point half way along, x grows evenly with t, so t can be read from x.
        // The last point is left out because it lies on the straight piece.
        const double t = point.x / 3000.0;
        CHECK(std::abs(point.y - 6000 * t * (1 - t)) < 15);
    }
}

TEST_CASE("backdrops are laid out by their style")
{
    using enum BackdropStyle;
    REQUIRE(ask(CdbInit));
    // Three by two tiles cover this page with 900 by 600, so centring them starts the grid at (800
    // - 900) / 2 = -50 and (500 - 600) / 2 = -50. The checkered styles come in pairs that take
    // opposite squares.
    const SIZE page{800, 500}, tile{300, 300};
    const struct {
        BackdropStyle style;
        std::vector<POINT> corners;
        RECT area{0, 0, 800, 500};
    } cases[] = {
        {None, {}},
        {Center, {{250, 100}}},
        {Tiled, {{0, 0}, {300, 0}, {600, 0}, {0, 300}, {300, 300}, {600, 300}}},
        {Tiled, {{300, 300}}, {310, 310, 600, 400}},
        {TileCenter, {{-50, -50}, {250, -50}}, {0, 0, 300, 100}},
        {CheckeredOne, {{0, 0}, {600, 0}, {300, 300}}},
        {CheckeredTwo, {{300, 0}, {0, 300}, {600, 300}}},
        {CheckeredThree, {{-50, -50}, {550, -50}, {250, 250}}},
        {CheckeredFour, {{550, 250}}, {300, 300, 800, 500}},
    };
    for (const auto& c : cases) {
        CAPTURE(int(c.style));
        std::vector<POINT> corners;
        for (const RECT& place : backdropTiles(c.style, page, tile, c.area))
            corners.push_back({place.left, place.top});
        CHECK(corners == c.corners);
    }
    CHECK(backdropTiles(Tiled, page, {0, 0}, {0, 0, 800, 500}).empty());
}

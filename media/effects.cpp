// Special effects. Each step draws over what the steps before have left, so no effect needs the old
// picture; and each goes by the clock, so a slow machine shows fewer steps in the same time.

#include "media/effects.h"

#include "common/guards.h"
#include "platform/draw.h"
#include "platform/process.h"
#include "platform/text.h"

#include <cmath>
#include <numbers>
#include <ranges>

namespace {

using Direction = Effect::Direction;
using enum Effect::Direction;

// Leads from what a context shows to a new picture or a plain colour. parseEffect turns words into
// an Effect; showEffect finds its drawing function in a table and calls it with a Step until the
// time is up. The Step holds the share done at the last call and now. Some functions draw all that
// is uncovered so far, others just the tiles whose moment lies between the two shares. A full
// reveal at the end adds what is still lacking.
struct Step {
    HDC to, picture;
    HBRUSH fill;  // in place of the picture
    SIZE size;
    POINT center;
    Direction direction;
    double before, done;  // of the whole effect: 0 to 1

    RECT all() const { return {0, 0, size.cx, size.cy}; }
    int doneOf(int length) const { return int(std::lround(length * done)); }
    // Whether what comes at this moment of the effect is this step's.
    bool takes(double moment) const { return moment >= before && moment < done; }

    // Stretches the part when it differs in size from the place. With a fill the part doesn't
    // matter.
    void draw(RECT place, RECT part) const
    {
        if (IsRectEmpty(&place))
            return;
        if (fill)
            FillRect(to, &place, fill);
        else
            StretchBlt(to, place.left, place.top, place.right - place.left, place.bottom - place.top, picture,
                       part.left, part.top, part.right - part.left, part.bottom - part.top, SRCCOPY);
    }
    // Copies a part to the same place in the target. It clips to the picture, so callers may pass
    // stripes and tiles that reach beyond the edge.
    void reveal(RECT part) const
    {
        const RECT whole = all();
        if (IntersectRect(&part, &part, &whole))
            draw(part, part);
    }

    // What an edge has passed that crosses the area.
    RECT swept(RECT area, Direction towards) const
    {
        const int across = doneOf(area.right - area.left), down = doneOf(area.bottom - area.top);
        if (towards == Left)
            area.left = area.right - across;
        else if (towards == Top)
            area.top = area.bottom - down;
        else if (towards == Bottom)
            area.bottom = area.top + down;
        else
            area.right = area.left + across;
        return area;
    }
    // The picture's rectangle, shrunk towards the centre.
    RECT scaled(double part) const
    {
        // At 0 the rectangle is just the centre, at 1 the whole picture. With the centre at x =
        // 100 and a width of 400, 0.5 gives 50 to 250.
        const auto between = [&](int middle, int edge) { return int(std::lround(std::lerp(middle, edge, part))); };
        return {between(center.x, 0), between(center.y, 0), between(center.x, size.cx), between(center.y, size.cy)};
    }
    // Above, left, right and below. The side pieces span just the hole's rows, so the four don't
    // overlap.
    void revealAround(RECT hole) const
    {
        reveal({0, 0, size.cx, hole.top});
        reveal({0, hole.top, hole.left, hole.bottom});
        reveal({hole.right, hole.top, size.cx, hole.bottom});
        reveal({0, hole.bottom, size.cx, size.cy});
    }
    bool isVertical() const { return direction == Top || direction == Bottom; }
};

// From 0 to below 1, always the same for a number, and without a pattern.
double scatter(uint32_t number)
{
    for (int round = 0; round < 2; ++round)
        number = (number ^ number >> 15) * 0x2C1B3C6D + 0x297A2D39;
    // The upper 16 bits give at most 65535 / 65536, which stays below 1.
    return (number >> 16) / 65536.0;
}

void wipe(const Step& step) { step.reveal(step.swept(step.all(), step.direction)); }

void dissolve(const Step& step)
{
    const int cell = std::max(4, step.size.cx / 160);
    // Counts afresh in each step, so a cell keeps its number and with it its moment.
    uint32_t number = 0;
    for (int y = 0; y < step.size.cy; y += cell)
        for (int x = 0; x < step.size.cx; x += cell)
            if (step.takes(scatter(++number)))
                step.reveal({x, y, x + cell, y + cell});
}

void zoom(const Step& step)
{
    // In closes a hole over the old picture; otherwise the whole new picture grows out of the
    // centre.
    if (step.direction == In)
        step.revealAround(step.scaled(1 - step.done));
    else
        step.draw(step.scaled(step.done), step.all());
}

void split(const Step& step)
{
    const auto [width, height] = step.size;
    // Top and Bottom look the same: both halves open from the middle line. Sideways, In sets out
    // from the outer edges, the others from the middle.
    if (step.isVertical()) {
        step.reveal(step.swept({0, 0, width, height / 2}, Top));
        step.reveal(step.swept({0, height / 2, width, height}, Bottom));
    } else {
        step.reveal(step.swept({0, 0, width / 2, height}, step.direction == In ? Right : Left));
        step.reveal(step.swept({width / 2, 0, width, height}, step.direction == In ? Left : Right));
    }
}

void iris(const Step& step)
{
    const auto [x, y] = step.center;
    // The distance to the farthest corner, so that the full circle covers the picture from any
    // centre.
    const double farthest = std::hypot(std::max(x, step.size.cx - x), std::max(y, step.size.cy - y));
    const double radius = farthest * (step.direction == In ? 1 - step.done : step.done);
    for (int row = 0; row < step.size.cy; ++row) {
        // Half the circle's width in this row: radius 50, 30 rows from the centre, gives 40. Rows
        // outside the circle get 0, not the root of a negative number.
        const int half = int(std::sqrt(std::max(radius * radius - double(row - y) * (row - y), 0.0)));
        if (step.direction == In) {
            step.reveal({0, row, x - half, row + 1});
            step.reveal({x + half, row, step.size.cx, row + 1});
        } else {
            step.reveal({x - half, row, x + half, row + 1});
        }
    }
}

// Tiles, clockwise from the top left corner inwards.
void spiral(const Step& step)
{
    constexpr int tiles = 12;
    const auto [width, height] = step.size;
    // Starts one tile left of the picture, since each tile begins with a move.
    POINT at = {-1, 0}, heading = {1, 0};
    for (int passed = 0, side = 0; passed < tiles * tiles; ++side, heading = {-heading.y, heading.x})
        for (int left = tiles - (side + 1) / 2; left > 0; --left, ++passed) {
            at = {at.x + heading.x, at.y + heading.y};
            // Out counts backwards, so the innermost tile comes first.
            if (step.takes(double(step.direction == Out ? tiles * tiles - 1 - passed : passed) / (tiles * tiles)))
                step.reveal({at.x * width / tiles, at.y * height / tiles, (at.x + 1) * width / tiles,
                             (at.y + 1) * height / tiles});
        }
}

template<class Stripe> void inStripes(const Step& step, bool upright, int thickness, Stripe stripe)
{
    for (int at = 0; at < (upright ? step.size.cx : step.size.cy); at += thickness)
        stripe(upright ? RECT{at, 0, at + thickness, step.size.cy} : RECT{0, at, step.size.cx, at + thickness});
}

// Narrow stripes, each of which sets out at a time of its own.
void rain(const Step& step)
{
    const bool sideways = step.direction == Left || step.direction == Right;
    uint32_t number = 0;
    inStripes(step, !sideways, 4, [&](RECT stripe) {
        Step drop = step;
        // A stripe with 0.5 sets out when a quarter of the effect is done and arrives at three
        // quarters. Doubling lets even the latest stripe arrive by the end.
        drop.done = std::clamp(2 * step.done - scatter(++number), 0.0, 1.0);
        drop.reveal(drop.swept(stripe, sideways || step.direction == Top ? step.direction : Bottom));
    });
}

void blinds(const Step& step)
{
    constexpr int slats = 10;
    const int length = step.isVertical() ? step.size.cy : step.size.cx;
    // Adding 1 rounds up, so ten slats suffice: 800 gives 81. It also keeps the thickness above 0,
    // without which inStripes would never end.
    inStripes(step, !step.isVertical(), length / slats + 1,
              [&](RECT slat) { step.reveal(step.swept(slat, step.direction)); });
}

// The new page comes down flat about its hinge.
void turnPage(const Step& step)
{
    Step turned = step;
    // Quick at first, then slower: at half time the page covers about 0.71 of its way.
    turned.done = std::sin(step.done * std::numbers::pi / 2);
    step.draw(turned.swept(step.all(), step.direction == Usual ? Left : step.direction), step.all());
}

// In the order of Effect::Kind.
constexpr struct {
    std::string_view name;
    void (*draw)(const Step&);
} kinds[] = {{"wipe", wipe},     {"dissolve", dissolve}, {"zoom", zoom},     {"split", split},      {"iris", iris},
             {"spiral", spiral}, {"rain", rain},         {"blinds", blinds}, {"turnpage", turnPage}};

constexpr struct {
    std::string_view name;
    Direction direction;
} directions[] = {{"left", Left}, {"right", Right}, {"top", Top}, {"bottom", Bottom}, {"in", In}, {"out", Out}};

// In the order of Effect::Speed.
constexpr struct {
    std::string_view name;
    uint32_t milliseconds;
} speeds[] = {{"slow", 1600}, {"normal", 800}, {"fast", 320}};

// Answers a pointer into the table itself, from which parseEffect works out the row number, or
// null.
template<class Row, size_t count> const Row* findWord(const Row (&table)[count], std::string_view word)
{
    const Row* const row = std::ranges::find(table, word, &Row::name);
    return row == table + count ? nullptr : row;
}

}

std::optional<Effect> parseEffect(std::string_view description)
{
    std::optional<Effect> effect;
    // A direction not yet given shows as Usual, but Normal may have been asked for, so speed needs
    // a flag.
    bool hasSpeed = false;
    const std::string words = AsciiLower(description);
    // "zoom in slow" gives Kind 3, In and 72. The kind must come first; an unknown word or a
    // second one of the same sort gives nullopt. Extra spaces are skipped, and an empty
    // description names no effect.
    for (const auto part : std::views::split(words, ' ')) {
        const std::string_view word(part.begin(), part.end());
        if (const auto* const kind = findWord(kinds, word); kind && !effect)
            effect = Effect{.kind = Effect::Kind(kind - kinds + 1)};
        else if (const auto* const way = findWord(directions, word); way && effect && effect->direction == Usual)
            effect->direction = way->direction;
        else if (const auto* const speed = findWord(speeds, word); speed && effect && !std::exchange(hasSpeed, true))
            effect->speed = Effect::Speed(speed - speeds + int(Effect::Speed::Slow));
        else if (!word.empty())
            return std::nullopt;
    }
    return effect;
}

void showEffect(const Effect& effect, HDC to, HDC picture, SIZE size)
{
    constexpr uint32_t millisecondsForAStep = 16;
    if (size.cx <= 0 || size.cy <= 0)
        return;
    const uint32_t length = speeds[size_t(effect.speed) - size_t(Effect::Speed::Slow)].milliseconds;
    const HBRUSH fill = effect.color ? CreateSolidBrush(*effect.color) : 0;
    const AtExit release([&] { DeleteObject(fill); });
    const POINT wanted = effect.center.value_or(POINT{size.cx / 2, size.cy / 2});
    // Keeps the centre within the picture, on which the distances in iris rely.
    const POINT center = {std::clamp(wanted.x, 0, size.cx), std::clamp(wanted.y, 0, size.cy)};

    // The context is the caller's, so its mode is put back at the end.
    const int modeBefore = SetStretchBltMode(to, COLORONCOLOR);
    const AtExit putBack([&] { SetStretchBltMode(to, modeBefore); });
    Step step{to, picture, fill, size, center, effect.direction, 0, 0};
    // Unsigned subtraction stays right when the tick count wraps round to 0.
    for (uint32_t start = GetTickCount(), passed = 0; passed < length; passed = GetTickCount() - start) {
        // Each step begins where the last one ended, so no tile's moment is passed over, however
        // long a step took.
        step.before = std::exchange(step.done, double(passed) / length);
        kinds[size_t(effect.kind) - 1].draw(step);
        // Sleeps to the next multiple of 16: after 37 milliseconds, for 11. It doesn't sleep
        // beyond the end.
        Sleep(std::min(millisecondsForAStep - passed % millisecondsForAStep, length - passed));
    }
    // The loop ends before a step with done = 1, so the rest appears here.
    step.reveal(step.all());
}

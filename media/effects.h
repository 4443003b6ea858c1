// Special effects: one picture takes the place of another, step by step.
#pragma once

#include "common/types.h"

#include <optional>

// The numbers are those of the words in scripts.
struct Effect {
    enum class Kind : uint8_t { Wipe = 1, Dissolve, Zoom, Split, Iris, Spiral, Rain, Blinds, TurnPage };
    // Where the new picture moves to. A kind that can't go that way goes its usual one.
    enum class Direction : uint8_t { Usual = 0, Left = 5, Right, Top, Bottom, In = 75, Out };
    enum class Speed : uint8_t { Slow = 72, Normal, Fast };

    Kind kind = Kind::Wipe;
    Direction direction = Direction::Usual;
    Speed speed = Speed::Normal;
    std::optional<POINT> center{};    // of those that go in or out; else the middle
    std::optional<COLORREF> color{};  // takes the place of the new picture
};

#pragma GCC visibility push(default)

// "wipe left slow": a kind, and at most one direction and one speed.
std::optional<Effect> parseEffect(std::string_view description);
// Returns when the time of its speed is over and all of the picture is there. No messages are served.
void showEffect(const Effect& effect, HDC to, HDC picture, SIZE size);

#pragma GCC visibility pop

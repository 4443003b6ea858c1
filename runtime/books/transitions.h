// The special effect with which the next change of a page window is to show. A script sets it,
// makes the change, and takes it back.
#pragma once

#include "common/types.h"

namespace runtime {

struct Transition {
    enum class Kind : uint8_t { None, ToPage, InPlace };
    // The three of the old commands. Any other number is what findEffect has answered.
    enum Effect : uint32_t { Wipe = 1, Dissolve = 2, Zoom = 3 };
    enum class Direction : uint16_t { OfEffect = 0, Left = 5, Right = 6, Top = 7, Bottom = 8, FromPoint = 9 };
    enum class Speed : uint16_t { OfEffect = 0, Slow = 72, Normal = 73, Fast = 74 };

    Kind kind = Kind::None;
    uint32_t effect = 0;
    Direction direction = Direction::OfEffect;
    Speed speed = Speed::OfEffect;
    bool hasPosition = false;
    POINT position = {};  // pixels of the page window
    COLORREF color = 0;   // that an effect in place ends in
};

#pragma GCC visibility push(default)

extern Transition transition;

// A description like "wipe left slow". 0: there is no such effect.
uint32_t findEffect(const char* description);

// Takes the transition that is set, if there is one: the next drawing of the window shows by it, at the latest
// when this object ends.
class [[nodiscard]] ShownByTransition {
public:
    explicit ShownByTransition(HWND pageWindow);
    ~ShownByTransition();
    ShownByTransition(const ShownByTransition&) = delete;
    ShownByTransition& operator=(const ShownByTransition&) = delete;

private:
    HWND window_ = 0;
};

#pragma GCC visibility pop

}

// From the effect that a script has asked for to the drawing of the page window that shows it.

#include "runtime/books/transitions.h"

#include "media/effects.h"
#include "platform/window.h"
#include "runtime/viewers/notices.h"

#include <bit>
#include <utility>

namespace runtime {

Transition transition;

namespace {

// What findEffect answers. With its speed it is above the numbers of the old commands.
struct PackedEffect {
    Effect::Kind kind;
    Effect::Direction direction;
    Effect::Speed speed;
    uint8_t unused = 0;
};

Effect effectOf(const Transition& wanted)
{
    const auto packed = std::bit_cast<PackedEffect>(wanted.effect);
    Effect effect{packed.kind, packed.direction, packed.speed};
    if (wanted.speed != Transition::Speed::OfEffect)
        effect.speed = Effect::Speed(wanted.speed);
    if (wanted.direction == Transition::Direction::FromPoint)
        effect.direction = Effect::Direction::Out;
    else if (wanted.direction != Transition::Direction::OfEffect)
        effect.direction = Effect::Direction(wanted.direction);
    if (wanted.hasPosition)
        effect.center = wanted.position;
    if (wanted.kind == Transition::Kind::InPlace)
        effect.color = wanted.color;
    return effect;
}

}

uint32_t findEffect(const char* description)
{
    const std::optional<Effect> effect = parseEffect(description);
    return effect ? std::bit_cast<uint32_t>(PackedEffect{effect->kind, effect->direction, effect->speed}) : 0;
}

ShownByTransition::ShownByTransition(HWND pageWindow)
{
    if (transition.kind == Transition::Kind::None)
        return;
    window_ = pageWindow;
    setNextPageEffect([effect = effectOf(std::exchange(transition, {}))](HDC window, HDC picture, SIZE size) {
        showEffect(effect, window, picture, size);
    });
}

ShownByTransition::~ShownByTransition()
{
    if (!window_)
        return;
    InvalidateRect(window_, nullptr, false);
    UpdateWindow(window_);
    // A screen that is locked shows none.
    setNextPageEffect({});
}

}

// The arithmetic of the two colour models.

#include "ext/shared/colormodels.h"

namespace ext {
namespace {

// hlsOf and rgbOf convert in opposite directions, and shareAt gives rgbOf one primary colour at a
// time. Each division rounds, so another order of multiplying and dividing can change the results.
constexpr int full = Hls::full, half = full / 2;

// Halves away from zero.
int rounded(int number, int divisor) { return MulDiv(number, 1, divisor); }

// How much of a primary colour there is at an angle from its own, between the least and the most.
int shareAt(int degrees, int least, int most)
{
    // The remainder of a negative number is negative, hence the added 360: -120 becomes 240.
    degrees = (degrees + 360) % 360;
    if (degrees < 60)
        return least + rounded((most - least) * degrees, 60);
    if (degrees < 180)
        return most;
    return degrees < 240 ? least + rounded((most - least) * (240 - degrees), 60) : least;
}

}

Hls hlsOf(COLORREF colour)
{
    constexpr int sixth = 255;  // of the circle
    const int red = GetRValue(colour), green = GetGValue(colour), blue = GetBValue(colour);
    const auto [least, most] = std::minmax({red, green, blue});
    const int sum = most + least, spread = most - least;
    const int lightness = rounded(sum * full, 510);
    // A grey keeps hue and saturation 0. Past this line spread, sum and 510 - sum are all above 0,
    // so each can be a divisor.
    if (spread == 0)
        return {.lightness = lightness};

    const auto lack = [&, most = most](int part) { return rounded((most - part) * sixth, spread); };
    // For (255, 0, 128) this is 127 - 255 = -128, which makes -30 degrees and is told as 330.
    const int hue = red == most ? lack(blue) - lack(green)
        : green == most         ? 2 * sixth + lack(red) - lack(blue)
                                : 4 * sixth + lack(green) - lack(red);
    const int degrees = rounded(hue * 60, sixth);
    return {degrees < 0 ? degrees + 360 : degrees, lightness,
            rounded(spread * full, lightness <= half ? sum : 510 - sum)};
}

COLORREF rgbOf(Hls colour)
{
    const int lightness = colour.lightness, saturation = colour.saturation;
    const int most =
        lightness <= half ? lightness * (full + saturation) : (full - lightness) * saturation + lightness * full;
    // Lightness is the mean of most and least, which here run up to full * full. Pure red, with
    // lightness 510 and saturation 1020, has 1040400 and 0, hence 255 and 0.
    const int least = 2 * full * lightness - most;
    const auto part = [&](int offset) {
        return MulDiv(shareAt(colour.degrees + offset, least, most), 255, full * full);
    };
    return RGB(part(120), part(0), part(-120));
}

}

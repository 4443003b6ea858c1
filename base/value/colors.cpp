// Colours: between red, green, blue and hue, lightness, saturation, and both as
// texts. Scripts compare such texts, so every step rounds exactly as it always
// did.

#include "base/value/inner/colors.h"

#include "base/value/numbers.h"
#include "base/value/simple.h"
#include "generated/scripterror.h"
#include "platform/text.h"

#include <cmath>

namespace base {
namespace {

// Twice the sum of the largest and the smallest channel at its highest, 2 * (255 + 255). A
// lightness taken from red, green and blue is therefore whole without rounding.
constexpr int full = 1020;  // lightness and saturation of 100 per cent
constexpr int fullCircle = 360;

// Rounds halves away from zero on both sides: 5 by 2 gives 3, and -5 by 2 gives -3. The divisor
// must be positive.
constexpr int64_t divided(int64_t number, int64_t by) { return (number + (number < 0 ? -by : by) / 2) / by; }

// A channel of a colour with that hue, between the least and the most that its
// lightness and saturation allow.
int64_t channel(int64_t least, int64_t most, int64_t hue)
{
    // One turn is enough, because ColorHLStoRGB passes the hue moved by at most 120 either way. A
    // hue of 360 stays as it is and ends at the last return, with the same result as 0.
    if (hue > fullCircle)
        hue -= fullCircle;
    if (hue < 0)
        hue += fullCircle;
    if (hue < 60)
        return least + divided((most - least) * hue, 60);
    if (hue < 180)
        return most;
    if (hue < 240)
        return least + divided((most - least) * (240 - hue), 60);
    return least;
}

// Error 8027 with the first number outside its range, or else with the text.
int refuse(ENVPACKET* packet, VALUE text, const double* wrong)
{
    // Without a wrong number, or until a value for it is made, the error is about the whole text.
    VALUE about = text;
    if (wrong)
        VALUEnewDOUBLE(packet, &about, *wrong);
    return CDBsetPLErr(packet, SeverityValue, ScriptError::NotAColor, about), 0;
}

int readParts(ENVPACKET* packet, std::span<double, 3> out, VALUE text, const double (&most)[3])
{
    // An empty value gets an error of its own, before any attempt to read numbers from it.
    if (text == emptyValue)
        return CDBsetPLErr(packet, SeverityText, ScriptError::NotANumber, ""), 0;
    if (!numbersIn(packet, textOf(packet, text), out))
        return refuse(packet, text, nullptr);
    // The negated test refuses NaN as well. Ranges are checked before rounding, so 255.4 is
    // refused as a channel although it would round to 255.
    for (size_t i = 0; i < 3; i++)
        if (!(out[i] >= 0 && out[i] <= most[i]))
            return refuse(packet, text, &out[i]);
    return 1;
}

int halfUp(double number) { return int(std::floor(number + 0.5)); }

constexpr double mostHls[] = {fullCircle, 100, 100}, mostRgb[] = {255, 255, 255};

COLORREF hlsColor(ENVPACKET* packet, const double (&parts)[3])
{
    // Turns per cent into parts of 1020: 50 becomes 510, and 33.3 becomes 339.66 and so 340.
    return ColorHLStoRGB(packet, halfUp(parts[0]), halfUp(parts[1] * full / 100), halfUp(parts[2] * full / 100));
}

// In sixteenths of a per cent.
std::string perCent(int part)
{
    NumberText buffer;
    // A part of 340 gives 533 sixteenths, or 33.3125. Rounding to sixteenths shifts a part by less
    // than a third, so hlsColor gets back to the same 340 from that number.
    return std::string(textOf(double(divided(int64_t{part} * 1600, full)) / 16, buffer));
}

// Shared by hlsText and ColorStrings, so that both give the same texts for a colour.
struct HlsTexts {
    std::string hue, lightness, saturation;

    explicit HlsTexts(COLORREF color)
    {
        int h, l, s;
        ColorRGBtoHLS(color, &h, &l, &s);
        hue = std::to_string(h);
        lightness = perCent(l);
        saturation = perCent(s);
    }
};

}

std::string hlsText(COLORREF color)
{
    const HlsTexts texts(color);
    return texts.hue + "," + texts.lightness + "," + texts.saturation;
}

std::string rgbText(COLORREF color)
{
    return std::to_string(GetRValue(color)) + "," + std::to_string(GetGValue(color)) + ","
        + std::to_string(GetBValue(color));
}

int readHls(ENVPACKET* packet, COLORREF* out, VALUE text)
{
    double parts[3];
    if (!readParts(packet, parts, text, mostHls))
        return 0;
    *out = hlsColor(packet, parts);
    return 1;
}

int readRgb(ENVPACKET* packet, COLORREF* out, VALUE text)
{
    double parts[3];
    if (!readParts(packet, parts, text, mostRgb))
        return 0;
    *out = RGB(halfUp(parts[0]), halfUp(parts[1]), halfUp(parts[2]));
    return 1;
}

std::string colorTableText(const COLORREF* colors)
{
    std::string text;
    for (size_t i = 0; i < colorTableSize; i++)
        text += (i ? "\r\n" : "") + hlsText(colors[i]);
    return text;
}

int readColorTable(ENVPACKET* packet, COLORREF* out, VALUE text)
{
    // Lines beyond the wanted number are ignored. A bad line makes the whole text the subject of
    // the error, and the colours before it have already been stored.
    std::string_view rest = textOf(packet, text);
    for (size_t i = 0; i < colorTableSize; i++) {
        // Skips a whole run of line ends, so blank lines do not count and any mix of the two
        // characters separates. The minimum covers a search that finds nothing, as remove_prefix
        // must not go past the end.
        rest.remove_prefix(std::min(rest.find_first_not_of("\r\n"), rest.size()));
        const size_t end = std::min(rest.find_first_of("\r\n"), rest.size());
        double parts[3];
        bool good = numbersIn(packet, rest.substr(0, end), parts);
        // The parts are looked at only while good holds, since they may be unset after numbersIn
        // has failed.
        for (size_t part = 0; part < 3; part++)
            good = good && parts[part] >= 0 && parts[part] <= mostHls[part];
        if (!good)
            return CDBsetPLErr(packet, SeverityValue, ScriptError::NotAColorTable, text), 0;
        out[i] = hlsColor(packet, parts);
        rest.remove_prefix(end);
    }
    return 1;
}

// Expects a hue from 0 to 360 and the other two from 0 to 1020. The channels are kept multiplied
// by 1020 * 1020 and are rounded once, at the end.
COLORREF ColorHLStoRGB(ENVPACKET*, int hue, int lightness, int saturation)
{
    constexpr int64_t scale = int64_t{full} * full;
    const int64_t l = lightness, s = saturation;
    int64_t channels[3] = {l * full, l * full, l * full};
    if (s != 0) {
        // Least and most lie equally far from the lightness. With l = 510 and s = 1020, most is
        // 1040400, which is the full scale, and least is 0.
        const int64_t most = l <= full / 2 ? l * (s + full) : (full - s) * l + s * full;
        const int64_t least = l * 2 * full - most;
        // Red, green and blue read the same curve 120 degrees apart. For hue 0 they ask for 120, 0
        // and -120 and get most, least and least, which is red.
        for (int i = 0; i < 3; i++)
            channels[i] = channel(least, most, int64_t{hue} + 120 - 120 * i);
    }
    COLORREF color = 0;
    for (int i = 0; i < 3; i++)
        color |= COLORREF(uint8_t(divided(channels[i] * 255, scale))) << 8 * i;
    return color;
}

void ColorRGBtoHLS(COLORREF color, int* hue, int* lightness, int* saturation)
{
    const int red = GetRValue(color), green = GetGValue(color), blue = GetBValue(color);
    const int most = std::max({red, green, blue}), least = std::min({red, green, blue});
    *lightness = 2 * (most + least);
    *hue = *saturation = 0;
    // Greys keep hue and saturation 0. Going on would divide by a difference of 0.
    if (most == least)
        return;
    const int difference = most - least;
    // Cannot be 0 here: only black and white would make it so, and both have returned above.
    const int sum = *lightness > full / 2 ? 510 - most - least : most + least;
    *saturation = int(divided(difference * full, sum));
    const auto distance = [&](int c) { return divided((most - c) * 255, difference); };
    // A sixth of the circle counts 255, so green starts at 510 and blue at 1020. Red 255, green 0,
    // blue 128 gives 127 - 255 = -128, which is -30 degrees and becomes 330 below. When channels
    // tie for the most, red goes before green and green before blue.
    const int64_t turned = red == most ? distance(blue) - distance(green)
        : green == most                ? 510 + distance(red) - distance(blue)
                                       : 1020 + distance(green) - distance(red);
    *hue = int(divided(turned * 60, 255));
    if (*hue < 0)
        *hue += fullCircle;
}

int ColorStrings(ENVPACKET*, COLORREF color, char* hue, char* lightness, char* saturation)
{
    // Each of the three buffers must have room for this many characters.
    constexpr size_t room = 12;
    const HlsTexts texts(color);
    CopyText(hue, room, texts.hue);
    CopyText(lightness, room, texts.lightness);
    CopyText(saturation, room, texts.saturation);
    return 1;
}

}

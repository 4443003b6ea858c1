// Colours from one model into the other, in the units of scripts.

#include "ext/win/win.h"

#include "ext/shared/colormodels.h"
#include "platform/text.h"
#include "util/scriptresults.h"

using ext::Hls;

namespace {

// In sixteenths of a per cent.
std::string percentOf(int share) { return TextOfNumber(MulDiv(share, 1600, Hls::full) / 16.0, 'g', 16); }

int shareOf(double percent) { return int(percent / 100 * Hls::full); }

bool isUpTo(double value, double highest) { return value >= 0 && value <= highest; }

}

OSSTRING32 RGBtoHLS(uint16_t red, uint16_t green, uint16_t blue)
{
    const auto part = [](int given) { return std::min(given, 255); };
    const Hls colour = ext::hlsOf(RGB(part(red), part(green), part(blue)));
    return textResult(Format("%d,%s,%s", colour.degrees, percentOf(colour.lightness), percentOf(colour.saturation)));
}

OSSTRING32 HLStoRGB(double hue, double lightness, double saturation)
{
    constexpr int outOfRange = -99;
    if (!isUpTo(hue, 360) || !isUpTo(lightness, 100) || !isUpTo(saturation, 100))
        return codeResult(outOfRange);
    const COLORREF colour = ext::rgbOf({int(hue), shareOf(lightness), shareOf(saturation)});
    return textResult(Format("%d,%d,%d", GetRValue(colour), GetGValue(colour), GetBValue(colour)));
}

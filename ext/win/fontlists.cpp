// The font families of a device with their sizes: "Arial,8,10,12".

#include "ext/win/win.h"

#include "common/guards.h"
#include "ext/shared/printer.h"
#include "platform/font.h"
#include "util/scriptresults.h"

#include <set>

namespace {

constexpr int listFailed = -1;
constexpr size_t mostSizes = 500;

struct FontList {
    HDC device = 0;
    std::string text = {};
    std::set<int> sizes = {};  // of the family in hand
    bool isFirstFont = true;
};

// The call-backs are exported, so nothing that comes as their parameter can be trusted.
FontList* building = nullptr;

bool addFamily(FontList& list, const char* family)
{
    list.sizes.clear();
    list.isFirstFont = true;
    if (list.device)
        EnumFontFamilies(list.device, family, IterateName, 0);
    list.text.append(list.text.empty() ? "" : "\r\n").append(family);
    for (const int size : list.sizes)
        list.text += ',' + std::to_string(size);
    return list.sizes.size() <= mostSizes;
}

// Deletes the context.
OSSTRING32 listFonts(HDC device, const char* family)
{
    const AtExit release([&] { DeleteDC(device); });
    if (building)
        return codeResult(listFailed);
    FontList list{device};
    const Replaced current(building, &list);
    if (!orEmpty(family).empty())
        addFamily(list, family);
    else if (device)
        EnumFontFamilies(device, nullptr, IterateAll, 0);
    return list.sizes.size() > mostSizes ? codeResult(listFailed) : textResult(list.text);
}

}

OSSTRING32 DisplayFonts(const char* family) { return listFonts(CreateCompatibleDC(0), family); }

OSSTRING32 PrinterFonts(const char* family) { return listFonts(ext::defaultPrinterContext(), family); }

int IterateName(const ENUMLOGFONT*, const TEXTMETRIC* metrics, uint32_t type, LPARAM)
{
    if (!building)
        return 0;
    const bool isFirst = std::exchange(building->isFirstFont, false);
    if (type & RASTER_FONTTYPE) {
        const int perInch = GetDeviceCaps(building->device, LOGPIXELSY);
        building->sizes.insert(MulDiv(metrics->tmHeight - metrics->tmInternalLeading, 72, perInch));
    } else if (isFirst) {
        for (int points = 8; points <= 72; points += 2)
            building->sizes.insert(points);
    }
    return building->sizes.size() <= mostSizes;
}

int IterateAll(const ENUMLOGFONT* font, const TEXTMETRIC*, uint32_t, LPARAM)
{
    return building && addFamily(*building, font->elfLogFont.lfFaceName);
}

// The pass that prints a view: all levels straight onto the paper. What the view
// still owes its window is left as it is.

#include "base/display/paint.h"

#include "base/display/inner/drawing.h"
#include "base/display/inner/rects.h"
#include "base/model/context.h"
#include "common/guards.h"
#include "util/units.h"

#include <strings.h>

namespace base {
namespace {

// Callers change it through the reference that modeOfPrinting hands out, and put it back
// themselves.
uint16_t printMode = 0;

bool supports(HDC printer, int escape) { return Escape(printer, QUERYESCSUPPORT, sizeof escape, &escape, nullptr) > 0; }

bool speaksPostScript(HDC printer)
{
    char technology[128] = "";
    return supports(printer, GETTECHNOLOGY) && Escape(printer, GETTECHNOLOGY, 0, nullptr, technology) > 0
        && strcasecmp(technology, "PostScript") == 0;
}

bool hidesItsCapabilities(HDC printer)
{
    // Only a printer that claims the escape and then fails to answer it counts; one that doesn't
    // claim it is not flagged.
    constexpr int extendedCapabilities = 4099, penModes = 1;
    uint32_t modes = 0;
    return supports(printer, extendedCapabilities)
        && Escape(printer, extendedCapabilities, sizeof penModes, &penModes, &modes) <= 0;
}

void measureScreenAgain()
{
    const HDC screen = CreateIC("DISPLAY", nullptr, nullptr, nullptr);
    InitMetrics(screen, 0, 0, 100, 0);
    DeleteDC(screen);
}

Result<void> print(CDBINSTANCE& instance, HDC printer)
{
    View& view = *instance.view;
    TRY_SET(const ShownLayers layers, prepareLayers(instance));
    // With null no view is excepted: this view's own window may not wait for the marks either.
    undeferOtherViews(nullptr, *view.lists);

    // This must come before toPixels, which is to give pixels of the printer. The guard follows at
    // once, so that a failure midway also brings back the screen's measures.
    SetConversionDC(printer);
    const AtExit measure(measureScreenAgain);
    DAMAGE paper;
    paper.whole = true;
    paper.pending.set(toPixels(rectOfSize(view.lists->sizeTwips)));
    paper.accumulated.set(paper.pending);
    // The view points to this local damage only until the return, so that its window's own stays
    // untouched.
    const Replaced<DAMAGE*> onPaper(view.paperDamage, &paper);

    BorrowedDevice device(printer);
    for (const Level level : allLevels) {
        // The backdrop goes under the lowest level alone. The first failure, a cancelling too,
        // leaves the remaining levels undrawn.
        TRY(DrawLevelObjects({.view = &instance, .ctx = device.ctx(), .level = level, .column = level}, layers,
                             level == Level::Background ? layers.background.op() : nullptr));
    }
    return Status::Ok;
}

}

void IMPrintDrawLevels(PAINTREC* record, const RECT*, uint32_t)
{
    const SavedContext saved;
    auto& request = *static_cast<PaintRequest*>(record->data);
    STATUS status;
    answer(&status, [&]() -> Result<void> {
        TRY_SET(CDBINSTANCE* const view, enterViewContext(request.view));
        return print(*view, record->hdc);
    });
    // A call-back returns nothing, so the outcome travels back to ViewNotifyPaint in the request.
    request.outcome = statusOf(status);
}

uint16_t& modeOfPrinting() { return printMode; }

uint16_t PrinterProbe(uint16_t mode, HDC printer)
{
    constexpr int clipsToRegions = 2;
    // The bits are added to those given: 0x0001 for a PostScript printer that clips to regions
    // becomes 0x1011, if its capabilities answer.
    mode |= GetDeviceCaps(printer, CLIPCAPS) == clipsToRegions ? PRINT_CLIPS_REGIONS : PRINT_CLIPS_RECTS;
    if (speaksPostScript(printer))
        mode |= PRINT_POSTSCRIPT;
    if (hidesItsCapabilities(printer))
        mode |= PRINT_CAPS_FAIL;
    return mode;
}

}

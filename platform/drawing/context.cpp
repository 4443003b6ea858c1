// Contexts as programs see them: making, saving, measures, modes and mapping.

#include "platform/inner/draw.h"

#include "platform/inner/handle.h"
#include "platform/inner/image.h"
#include "platform/inner/made.h"
#include "platform/inner/metafile.h"
#include "platform/inner/tree.h"
#include "platform/test.h"

#include <atomic>
#include <cstring>

namespace platform {
namespace {

// Program calls reach a context through its handle, and a handle that finds none yields the
// failure value of the function. Drawing attributes are swapped or read through member pointers
// into ContextState, the part that SaveDC stacks and RestoreDC brings back. Mapping calls work on
// the context's Mapping, whose extents depend on the mode, so the mode should be set before them.
// Device measures are fixed answers from the context, except that displayBits can make a display
// pretend another colour depth.
std::atomic<int> displayBits = 0;  // a test's; 0: the real ones

// Returns the old value, as the setters below promise their callers; failed is what a dead handle
// gives.
template<class T> T exchange(HDC handle, T ContextState::*member, T value, T failed = T())
{
    const std::shared_ptr<Context> context = ContextOf(handle);
    return context ? std::exchange((*context).*member, value) : failed;
}

template<class T> T read(HDC handle, T ContextState::*member, T failed = T())
{
    const std::shared_ptr<Context> context = ContextOf(handle);
    return context ? (*context).*member : failed;
}

// The old value is reported through before, which may be null, so the result itself can tell
// whether the context was found.
template<class T> bool exchangeMapping(HDC handle, T Mapping::*member, T value, T* before)
{
    const std::shared_ptr<Context> context = ContextOf(handle);
    if (!context)
        return false;
    const T old = std::exchange(context->mapping.*member, value);
    if (before)
        *before = old;
    return true;
}

template<class T> bool readMapping(HDC handle, T Mapping::*member, T* result)
{
    const std::shared_ptr<Context> context = ContextOf(handle);
    if (!context)
        return false;
    *result = context->mapping.*member;
    return true;
}

// The old extent is reported even when nothing is changed. Fixed modes count as success, while a
// zero side fails in the two free modes, as it would leave no scale to divide by.
bool setExtent(HDC handle, SIZE Mapping::*member, SIZE value, SIZE* before)
{
    const std::shared_ptr<Context> context = ContextOf(handle);
    if (!context)
        return false;
    Mapping& m = context->mapping;
    if (before)
        *before = m.*member;
    // Fixed modes keep their own.
    if (m.mode != MM_ISOTROPIC && m.mode != MM_ANISOTROPIC)
        return true;
    if (value.cx == 0 || value.cy == 0)
        return false;
    m.*member = value;
    // This runs for a new window extent too. It starts from the viewport as last shrunk, so the
    // order of calls matters: a side that gave way does not grow back by itself.
    if (m.mode == MM_ISOTROPIC) {
        // One unit is as long across as down: the viewport's longer side gives way.
        const int64_t across = std::abs(int64_t(m.viewportExtent.cx) * m.windowExtent.cy);
        const int64_t down = std::abs(int64_t(m.viewportExtent.cy) * m.windowExtent.cx);
        // The side keeps its sign, and with it the direction of its axis, and is at least one
        // pixel long, so the extent never becomes zero.
        const auto fit = [](LONG side, LONG other, LONG unit, LONG otherUnit) {
            const int length = std::max(1, std::abs(MulDiv(other, unit, otherUnit)));
            return side < 0 ? -length : length;
        };
        if (across > down)
            m.viewportExtent.cx = fit(m.viewportExtent.cx, m.viewportExtent.cy, m.windowExtent.cx, m.windowExtent.cy);
        else if (down > across)
            m.viewportExtent.cy = fit(m.viewportExtent.cy, m.viewportExtent.cx, m.windowExtent.cy, m.windowExtent.cx);
    }
    return true;
}

bool isDisplay(const char* driver) { return driver && strcasecmp(driver, "DISPLAY") == 0; }

}

// The driver name is compared without regard to case; a null or other name leads to the printer.
HDC CreateDC(const char* driver, const char* device, const char* port, const void* settings)
{
    return isDisplay(driver) ? MakeScreenContext() : PrinterContext(device, port, settings, true);
}

HDC CreateIC(const char* driver, const char* device, const char* port, const void* settings)
{
    if (!isDisplay(driver))
        return PrinterContext(device, port, settings, false);
    // A screen context like that of CreateDC, then marked as being for information.
    const HDC handle = MakeScreenContext();
    if (const std::shared_ptr<Context> context = ContextOf(handle))
        context->kind = Context::Kind::Information;
    return handle;
}

HDC CreateCompatibleDC(HDC like)
{
    // A null handle means the screen's measures, but a dead one is a failure and not taken for
    // null.
    const std::shared_ptr<Context> model = like ? ContextOf(like) : nullptr;
    if (like && !model)
        return 0;
    std::shared_ptr<Surface> surface = MakeSurface(1, 1, true);
    if (!surface)
        return 0;
    surface->bits[0] = 0xFF000000;
    // Taken before the call below, because the surface is moved away there and arguments have no
    // fixed order of evaluation.
    const Region whole = surface->rect();
    const HDC handle = MakeContext(std::move(surface), {}, whole, model ? model->measures : screenMeasures());
    if (const std::shared_ptr<Context> context = ContextOf(handle)) {
        // Until a bitmap is selected, the context draws on its own single pixel and names
        // emptyBitmap as its bitmap.
        context->kind = Context::Kind::Memory;
        context->bitmap = emptyBitmap;
    }
    return handle;
}

// CloseAny takes handles of other kinds as well, so the lookup first makes sure that this is a
// context.
bool DeleteDC(HDC context) { return ContextOf(context) && CloseAny(context); }

int SaveDC(HDC handle)
{
    const std::shared_ptr<Context> context = ContextOf(handle);
    if (!context)
        return 0;
    // Only the ContextState part is stored, without the stack itself. Levels count from 1, so the
    // new size is the level to restore.
    context->saved.push_back(*context);
    return int(context->saved.size());
}

bool RestoreDC(HDC handle, int level)
{
    const std::shared_ptr<Context> context = ContextOf(handle);
    if (!context)
        return false;
    const int count = int(context->saved.size());
    // With three saved states, level -1 and level 3 both give index 2, and level 1 gives index 0.
    // Level 0 gives -1 and is refused.
    const int index = level < 0 ? count + level : level - 1;
    if (index < 0 || index >= count)
        return false;
    // Its bitmap may be in another context by now; then the present one stays.
    const ContextState& state = context->saved[size_t(index)];
    const HBITMAP wanted = state.bitmap;
    // Selecting comes before the state is overwritten, so that SelectObject sees the bitmap that
    // is really in the context.
    if (wanted != context->bitmap)
        SelectObject(handle, wanted);
    const HBITMAP got = context->bitmap;
    // Copies, because the assignment below replaces these members; they are needed again if the
    // wanted bitmap could not be had.
    std::shared_ptr<Surface> surface = context->surface;
    std::shared_ptr<Bitmap> picture = context->picture;
    const Region visible = context->visible;
    static_cast<ContextState&>(*context) = state;
    // Bitmap, surface, picture and visible area belong together, so all four go back to the
    // present ones. The restored clip was made for another visible area and has to be worked out
    // anew.
    if (got != wanted) {
        context->bitmap = got;
        context->surface = std::move(surface);
        context->picture = std::move(picture);
        context->visible = visible;
        context->updateClip();
    }
    // Drops the restored level and those saved after it. It comes last, as state refers into this
    // vector.
    context->saved.resize(size_t(index));
    return true;
}

int GetDeviceCaps(HDC handle, int index)
{
    const std::shared_ptr<Context> context = ContextOf(handle);
    if (!context)
        return 0;
    const Measures& m = context->measures;
    // Read once, so that the depth and the palette answers agree within a call. Printers and other
    // technologies keep their real values.
    const int faked = m.technology == 1 ? displayBits.load() : 0;
    // A pretended depth of 8 gives 256 palette entries and RC_PALETTE; 16 changes BITSPIXEL alone.
    const bool palette = faked > 0 && faked <= 8;
    switch (index) {
    case TECHNOLOGY:
        return m.technology;
    case HORZSIZE:
        // Millimetres, with 25.4 to the inch kept in whole numbers: 960 pixels at 96 dpi give 960
        // * 254 / 960 = 254.
        return MulDiv(m.width, 254, m.dpiX * 10);
    case VERTSIZE:
        return MulDiv(m.height, 254, m.dpiY * 10);
    case HORZRES:
        return m.width;
    case VERTRES:
        return m.height;
    case BITSPIXEL:
        return faked ? faked : m.bits;
    case PLANES:
        return m.planes;
    case NUMCOLORS:
        return palette ? 20 : m.colours;
    case CLIPCAPS:
        return m.clipCaps;
    case RASTERCAPS:
        return m.rasterCaps | (palette ? RC_PALETTE : 0);
    case ASPECTX:
    case ASPECTY:
        return 36;
    case ASPECTXY:
        // The diagonal of a 36 by 36 pixel, rounded.
        return 51;
    case LOGPIXELSX:
        return m.dpiX;
    case LOGPIXELSY:
        return m.dpiY;
    case SIZEPALETTE:
        return palette ? 1 << faked : 0;
    case NUMRESERVED:
        return palette ? 20 : 0;
    case COLORRES:
        return palette ? 18 : 0;
    case PHYSICALWIDTH:
        return m.paperWidth;
    case PHYSICALHEIGHT:
        return m.paperHeight;
    case PHYSICALOFFSETX:
        return m.offsetX;
    case PHYSICALOFFSETY:
        return m.offsetY;
    }
    return 0;
}

void TestDisplay(int bits) { displayBits = bits; }

int SetROP2(HDC context, int mode)
{
    // A mode out of range returns 0, like a dead handle, and leaves the old mode in place.
    return mode < R2_BLACK || mode > R2_WHITE ? 0 : exchange(context, &ContextState::rop2, mode);
}

int SetBkMode(HDC context, int mode) { return exchange(context, &ContextState::backMode, mode); }

// The bits above say how to look a colour up; here all colours are real.
COLORREF SetBkColor(HDC context, COLORREF colour)
{
    return exchange(context, &ContextState::back, colour & 0xFFFFFF, 0xFFFFFFFFu);
}

// Masking keeps the top byte clear, so a colour set here can't be mistaken for the failure value
// 0xFFFFFFFF.
COLORREF SetTextColor(HDC context, COLORREF colour)
{
    return exchange(context, &ContextState::text, colour & 0xFFFFFF, 0xFFFFFFFFu);
}

COLORREF GetTextColor(HDC context) { return read(context, &ContextState::text, 0xFFFFFFFFu); }

int SetStretchBltMode(HDC context, int mode) { return exchange(context, &ContextState::stretch, mode); }

int GetStretchBltMode(HDC context) { return read(context, &ContextState::stretch); }

// Changes the extents and the mode but not the origins. An unknown mode returns before anything is
// written.
int SetMapMode(HDC handle, int mode)
{
    const std::shared_ptr<Context> context = ContextOf(handle);
    if (!context)
        return 0;
    Mapping& m = context->mapping;
    const Measures& screen = context->measures;
    const int before = m.mode;
    switch (mode) {
    case MM_TEXT:
        m.windowExtent = m.viewportExtent = {1, 1};
        break;
    case MM_TWIPS:  // upwards
        // 1440 units make an inch: at 96 dpi, 15 units are one pixel. The negative height makes y
        // grow upwards.
        m.windowExtent = {1440, 1440};
        m.viewportExtent = {screen.dpiX, -screen.dpiY};
        break;
    case MM_ISOTROPIC:  // tenths of a millimetre, to begin with
        m.windowExtent = {254, 254};
        m.viewportExtent = {screen.dpiX, -screen.dpiY};
        break;
    // Keeps the extents of the mode before, until the program sets its own.
    case MM_ANISOTROPIC:
        break;
    default:
        return 0;
    }
    m.mode = mode;
    return before;
}

int GetMapMode(HDC handle)
{
    const std::shared_ptr<Context> context = ContextOf(handle);
    return context ? context->mapping.mode : 0;
}

bool SetWindowOrgEx(HDC context, int x, int y, POINT* before)
{
    return exchangeMapping(context, &Mapping::windowOrigin, POINT{x, y}, before);
}

bool SetViewportOrgEx(HDC context, int x, int y, POINT* before)
{
    return exchangeMapping(context, &Mapping::viewportOrigin, POINT{x, y}, before);
}

bool SetWindowExtEx(HDC context, int width, int height, SIZE* before)
{
    if (!setExtent(context, &Mapping::windowExtent, {width, height}, before))
        return false;
    // Gets the size as asked for, even in a fixed mode, where setExtent succeeds without storing
    // it.
    sizeRecording(context, {width, height});
    return true;
}

bool SetViewportExtEx(HDC context, int width, int height, SIZE* before)
{
    return setExtent(context, &Mapping::viewportExtent, {width, height}, before);
}

bool GetWindowOrgEx(HDC context, POINT* origin) { return readMapping(context, &Mapping::windowOrigin, origin); }

bool GetViewportOrgEx(HDC context, POINT* origin) { return readMapping(context, &Mapping::viewportOrigin, origin); }

bool GetWindowExtEx(HDC context, SIZE* extent) { return readMapping(context, &Mapping::windowExtent, extent); }

bool GetViewportExtEx(HDC context, SIZE* extent) { return readMapping(context, &Mapping::viewportExtent, extent); }

// Converts in place. A dead handle leaves the points untouched, and a count of 0 still tells
// whether the context exists.
bool LPtoDP(HDC handle, POINT* points, int count)
{
    const std::shared_ptr<Context> context = ContextOf(handle);
    for (int i = 0; context && i < count; i++)
        points[i] = context->mapping.toDevice(points[i]);
    return context != nullptr;
}

bool DPtoLP(HDC handle, POINT* points, int count)
{
    const std::shared_ptr<Context> context = ContextOf(handle);
    for (int i = 0; context && i < count; i++)
        points[i] = context->mapping.toLogical(points[i]);
    return context != nullptr;
}

}

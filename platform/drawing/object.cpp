// Pens, brushes, stock objects, and selecting objects into contexts.
//
// Between calls: an object's table holds it once, and each context or saved level
// that it is selected in once more. So an object in use is one held more often.

#include "platform/inner/draw.h"

#include "platform/inner/font.h"
#include "platform/inner/handle.h"
#include "platform/inner/image.h"
#include "platform/window.h"

#include <array>
#include <cstring>
#include <map>
#include <mutex>

namespace platform {
namespace {

// Keeps pens and brushes as unchanging shared shapes behind numeric handles and puts handles into
// drawing contexts. Creation tidies a description and adds the shape to a table; penOf and brushOf
// lead from a handle back to the shape, answering stock numbers and system colours without a
// table. SelectObject, GetObject and DeleteObject branch on what GetObjectType says, so that
// function has to know a kind first. Selecting stores handle and shared pointer together, and
// deletion reads the pointer's count, or a bitmap's selectedIn, to refuse objects in use. inkOf
// turns a brush into pixels with the context's current colours.
Table<const PenShape, Kind::Pen>& pens() { return Table<const PenShape, Kind::Pen>::lasting(); }

Table<const BrushShape, Kind::Brush>& brushes() { return Table<const BrushShape, Kind::Brush>::lasting(); }

// Stock objects have numbers below all tables.
constexpr uint32_t firstStock = 0x100;
constexpr uint32_t stockHandle(int which) { return firstStock + uint32_t(which); }
// GetObjectType tells stock objects by their range of numbers, so the empty bitmap's number has to
// stay outside it.
static_assert(emptyBitmap > stockHandle(DEFAULT_GUI_FONT));

std::shared_ptr<const BrushShape> solid(COLORREF colour)
{
    return std::make_shared<const BrushShape>(BrushShape{{BS_SOLID, colour & 0xFFFFFF, 0}, nullptr});
}

// The order follows the stock numbers, WHITE_BRUSH 0 to NULL_BRUSH 5, so the number is the index
// and has to lie in that range.
const std::shared_ptr<const BrushShape>& stockBrush(size_t which)
{
    static const std::array<std::shared_ptr<const BrushShape>, 6> made = {
        solid(0xFFFFFF), solid(0xC0C0C0), solid(0x808080),
        solid(0x404040), solid(0),        std::make_shared<const BrushShape>(BrushShape{{BS_NULL, 0, 0}, nullptr})};
    return made[which];
}

// The pens' stock numbers start at WHITE_PEN, 6, so BLACK_PEN, 7, leads to the second entry.
const std::shared_ptr<const PenShape>& stockPen(size_t which)
{
    static const std::array<std::shared_ptr<const PenShape>, 3> made = {
        std::make_shared<const PenShape>(PenShape{{PS_SOLID, {}, 0xFFFFFF}}),
        std::make_shared<const PenShape>(PenShape{{PS_SOLID, {}, 0}}),
        std::make_shared<const PenShape>(PenShape{{PS_NULL, {}, 0}})};
    return made[which - WHITE_PEN];
}

// Rows of 8 pixels, the highest bit first: 0 where the line runs.
constexpr uint8_t hatches[6][8] = {
    {0xFF, 0xFF, 0xFF, 0xFF, 0x00, 0xFF, 0xFF, 0xFF},  // across
    {0xF7, 0xF7, 0xF7, 0xF7, 0xF7, 0xF7, 0xF7, 0xF7},  // down
    {0x7F, 0xBF, 0xDF, 0xEF, 0xF7, 0xFB, 0xFD, 0xFE},  // falling
    {0xFE, 0xFD, 0xFB, 0xF7, 0xEF, 0xDF, 0xBF, 0x7F},  // rising
    {0xF7, 0xF7, 0xF7, 0xF7, 0x00, 0xF7, 0xF7, 0xF7},  // across and down
    {0x7E, 0xBD, 0xDB, 0xE7, 0xE7, 0xDB, 0xBD, 0x7E},  // both slants
};

// Brushes keep a copy of their pattern, since programs delete the bitmap at once.
// The number of that bitmap in a brush's description still leads to the copy.
std::shared_ptr<const Surface> patternOf(HBITMAP handle)
{
    static std::mutex lock;
    // Weak, so that a copy lives only as long as a brush or another holder needs it; each call
    // first sweeps out the entries whose copy is gone.
    static std::map<HBITMAP, std::weak_ptr<const Surface>> copies;
    std::lock_guard hold(lock);
    std::erase_if(copies, [](const auto& copy) { return copy.second.expired(); });
    const std::shared_ptr<Bitmap> bitmap = BitmapOf(handle);
    // The bitmap is deleted already: a description read back from an older brush still finds the
    // copy here, as long as that is held somewhere.
    if (!bitmap) {
        const auto found = copies.find(handle);
        return found == copies.end() ? nullptr : found->second.lock();
    }
    const Surface& from = *bitmap->surface;
    const std::shared_ptr<Surface> copy = MakeSurface(from.width, from.height, from.mono);
    if (copy)
        std::copy(from.bits.begin(), from.bits.end(), copy->bits.begin());
    // A newer copy takes the entry, while brushes made earlier keep the pixels they hold. A null
    // copy counts as expired and goes at the next call.
    copies[handle] = copy;
    return copy;
}

template<class T> int describe(const T& description, int size, void* buffer)
{
    if (!buffer)
        return int(sizeof(T));
    // A buffer that is too small gets the first bytes only, and a negative size none. For a
    // two-byte description, size 1 writes 1 byte and size 100 writes 2.
    const int written = std::clamp(size, 0, int(sizeof(T)));
    std::memcpy(buffer, &description, size_t(written));
    return written;
}

// Selects another; the one before, 0 when there is no such object.
template<class T> uint32_t select(Selected<T>& place, uint32_t handle, std::shared_ptr<const T> object)
{
    if (!object)
        return 0;
    // This drops the count on the object before and adds one for the new, which is what inUse goes
    // by.
    place.object = std::move(object);
    return std::exchange(place.handle, handle);
}

HBITMAP selectBitmap(Context& context, HDC handle, HBITMAP bitmap)
{
    if (context.kind != Context::Kind::Memory)
        return 0;
    // Without this, a bitmap already in this context would be refused below, as its selectedIn is
    // set.
    if (bitmap == context.bitmap)
        return bitmap;
    std::shared_ptr<Bitmap> picture;
    std::shared_ptr<Surface> surface;
    // Each context gets a surface of its own for the empty bitmap and no picture, so any number of
    // contexts can have it selected at once.
    if (bitmap == emptyBitmap) {
        surface = MakeSurface(1, 1, true);
    } else {
        picture = BitmapOf(bitmap);
        if (!picture || picture->selectedIn)
            return 0;
        surface = picture->surface;
    }
    // Everything that can fail comes before this point, so a refused bitmap leaves the context as
    // it was.
    if (!surface)
        return 0;
    if (context.picture)
        context.picture->selectedIn = 0;
    if (picture)
        picture->selectedIn = handle;
    context.picture = std::move(picture);
    // Read the size before the surface is moved away in the next step. The clip is worked out
    // last, when the visible area and the chosen clip have changed.
    context.visible = surface->rect();
    context.surface = std::move(surface);
    context.chosen.reset();
    context.updateClip();
    return std::exchange(context.bitmap, bitmap);
}

// The limit of two allows the caller one pointer, the temporary it passes. A pen selected in one
// context then counts 3 and is in use; a caller that kept a second copy would make a free one look
// so too.
template<class T> bool inUse(const std::shared_ptr<T>& object)
{
    return object && object.use_count() > 2;  // the table's and ours
}

}

template<> Selected<PenShape> stockObject(int which) { return {stockHandle(which), stockPen(size_t(which))}; }

template<> Selected<BrushShape> stockObject(int which) { return {stockHandle(which), stockBrush(size_t(which))}; }

std::shared_ptr<const PenShape> penOf(HPEN pen)
{
    // 0x107, for instance, is stock number 7, the black pen. A handle outside these three is
    // looked up in the table.
    return pen >= stockHandle(WHITE_PEN) && pen <= stockHandle(NULL_PEN) ? stockPen(pen - firstStock) : pens().get(pen);
}

std::shared_ptr<const BrushShape> brushOf(HBRUSH brush)
{
    // Windows lets a program pass a system colour's index plus one as a brush: 6 means
    // COLOR_WINDOW, 5. The shape is made anew from the present colour, but a context keeps the one
    // it got when selecting.
    if (brush > 0 && brush <= COLOR_INFOBK + 1)
        return solid(GetSysColor(int(brush) - 1));
    return brush >= firstStock && brush <= stockHandle(NULL_BRUSH) ? stockBrush(brush - firstStock)
                                                                   : brushes().get(brush);
}

namespace {

std::optional<Ink> plainInkOf(const Context& context, const BrushShape& brush)
{
    const LOGBRUSH& b = brush.description;
    Ink ink;
    switch (b.lbStyle) {
    case BS_SOLID:
        ink.colour = context.pixel(b.lbColor);
        return ink;
    case BS_HATCHED: {
        ink.width = ink.height = 8;
        // In transparent mode the cells between the lines are 0. Painted pixels have their top
        // byte set, black being 0xFF000000, so RowPainter can take 0 as "leave this pixel".
        ink.gaps = context.backMode == TRANSPARENT;
        const uint32_t line = context.pixel(b.lbColor), ground = ink.gaps ? 0 : context.pixel(context.back);
        // CreateBrushIndirect has refused hatches past the last row of the table. A row of 0xF7
        // gives four cells of ground, one of line and three of ground.
        for (const uint8_t row : hatches[b.lbHatch])
            for (int bit = 7; bit >= 0; bit--)
                ink.cells.push_back(row >> bit & 1 ? ground : line);
        return ink;
    }
    case BS_PATTERN: {
        ink.width = brush.pattern->width;
        ink.height = brush.pattern->height;
        ink.cells = brush.pattern->bits;
        // A pattern of one bit has no colours of its own: black cells take the text colour and the
        // others the background colour, as they are when painting.
        if (brush.pattern->mono) {
            const uint32_t zero = context.pixel(context.text), one = context.pixel(context.back);
            for (uint32_t& cell : ink.cells)
                cell = cell == 0xFF000000 ? zero : one;
        } else if (context.surface->mono) {
            // Cells have red in bits 16 to 23, a COLORREF in its lowest byte, so each is put
            // together anew before it becomes black or white.
            for (uint32_t& cell : ink.cells)
                cell = context.pixel(RGB(int(cell >> 16), int(cell >> 8), int(cell)));
        }
        return ink;
    }
    }
    return std::nullopt;
}

}

std::optional<Ink> inkOf(const Context& context, const BrushShape& brush)
{
    // On paper a pattern of the screen's size would read as a flat tint.
    constexpr int screenPattern = 8, onPaper = 3;
    std::optional<Ink> ink = plainInkOf(context, brush);
    // An 8 by 8 hatch becomes 24 by 24 on a page. Larger patterns are left alone, and so is a null
    // brush, which has no ink.
    if (ink && context.surface->page && !ink->isSolid() && std::max(ink->width, ink->height) <= screenPattern)
        return enlarged(*ink, onPaper);
    return ink;
}

HPEN CreatePen(int style, int width, COLORREF colour)
{
    const LOGPEN description{uint32_t(style), {width, 0}, colour};
    return CreatePenIndirect(&description);
}

HPEN CreatePenIndirect(const LOGPEN* description)
{
    PenShape pen{*description};
    pen.description.lopnColor &= 0xFFFFFF;
    // Width -3 draws like 3. An unknown style becomes solid instead of failing, also a negative
    // one, which is a huge number once unsigned.
    pen.description.lopnWidth.x = std::abs(pen.description.lopnWidth.x);
    if (pen.description.lopnStyle > PS_INSIDEFRAME)
        pen.description.lopnStyle = PS_SOLID;
    return pens().add(std::make_shared<const PenShape>(pen));
}

HBRUSH CreateSolidBrush(COLORREF colour) { return brushes().add(solid(colour)); }

HBRUSH CreateHatchBrush(int hatch, COLORREF colour)
{
    // A negative hatch turns into a huge unsigned number and so fails the range check in
    // CreateBrushIndirect.
    const LOGBRUSH description{BS_HATCHED, colour, uintptr_t(hatch)};
    return CreateBrushIndirect(&description);
}

HBRUSH CreatePatternBrush(HBITMAP pattern)
{
    const LOGBRUSH description{BS_PATTERN, 0, pattern};
    return CreateBrushIndirect(&description);
}

HBRUSH CreateBrushIndirect(const LOGBRUSH* description)
{
    BrushShape brush{*description, nullptr};
    brush.description.lbColor &= 0xFFFFFF;
    if (description->lbStyle == BS_PATTERN) {
        // Null when the bitmap is gone and no brush's copy is left, or when no surface could be
        // made. Refusing here lets plainInkOf use the pattern without a check.
        brush.pattern = patternOf(HBITMAP(description->lbHatch));
        if (!brush.pattern)
            return 0;
    } else if (description->lbStyle > BS_HATCHED
               || (description->lbStyle == BS_HATCHED && description->lbHatch > HS_DIAGCROSS)) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return 0;
    }
    return brushes().add(std::make_shared<const BrushShape>(std::move(brush)));
}

bool SetBrushOrgEx(HDC handle, int x, int y, POINT* before)
{
    const std::shared_ptr<Context> context = ContextOf(handle);
    if (!context)
        return false;
    if (before)
        *before = {context->brushOrigin.x - context->origin.x, context->brushOrigin.y - context->origin.y};
    // Kept in the surface's coordinates, while programs count from the context's origin: with
    // origin (10, 20), a call with (3, 4) stores (13, 24), and the next call reports (3, 4) again.
    context->brushOrigin = {x + context->origin.x, y + context->origin.y};
    return true;
}

HGDIOBJ GetStockObject(int which)
{
    if (which == DEFAULT_PALETTE)
        return defaultPalette;
    // Number 9 is a gap between the pens, which end at 8, and the fonts, which start at 10.
    return which >= 0 && which <= DEFAULT_GUI_FONT && which != 9 ? stockHandle(which) : 0;
}

uint32_t GetObjectType(HGDIOBJ object)
{
    if (object == defaultPalette)
        return OBJ_PAL;
    if (object == emptyBitmap)
        return OBJ_BITMAP;
    if (object >= firstStock && object <= stockHandle(DEFAULT_GUI_FONT)) {
        const int which = int(object - firstStock);
        return which <= NULL_BRUSH ? OBJ_BRUSH : which <= NULL_PEN ? OBJ_PEN : which >= OEM_FIXED_FONT ? OBJ_FONT : 0;
    }
    if (object > 0 && object <= COLOR_INFOBK + 1)
        return OBJ_BRUSH;
    switch (KindOf(object)) {
    case Kind::Pen:
        return OBJ_PEN;
    case Kind::Brush:
        return OBJ_BRUSH;
    case Kind::Context:
        return OBJ_DC;
    case Kind::Palette:
        return OBJ_PAL;
    case Kind::Font:
        return OBJ_FONT;
    case Kind::Bitmap:
        return OBJ_BITMAP;
    case Kind::Region:
        return OBJ_REGION;
    case Kind::Metafile:
        return OBJ_METAFILE;
    default:
        return 0;
    }
}

HGDIOBJ SelectObject(HDC handle, HGDIOBJ object)
{
    const std::shared_ptr<Context> context = ContextOf(handle);
    if (!context)
        return 0;
    switch (GetObjectType(object)) {
    case OBJ_PEN:
        return select(context->pen, object, penOf(object));
    case OBJ_BRUSH:
        return select(context->brush, object, brushOf(object));
    case OBJ_FONT:
        return select(context->font, object, fontOf(object));
    case OBJ_BITMAP:
        return selectBitmap(*context, handle, object);
    // Regions give back SelectClipRgn's result, not the handle selected before, so a program
    // cannot restore the old clip with it.
    case OBJ_REGION:
        return uint32_t(SelectClipRgn(handle, object));
    }
    SetLastError(ERROR_INVALID_HANDLE);
    return 0;
}

HGDIOBJ GetCurrentObject(HDC handle, uint32_t type)
{
    const std::shared_ptr<Context> context = ContextOf(handle);
    if (!context)
        return 0;
    switch (type) {
    case OBJ_PEN:
        return context->pen.handle;
    case OBJ_BRUSH:
        return context->brush.handle;
    case OBJ_FONT:
        return context->font.handle;
    case OBJ_BITMAP:
        return context->bitmap;
    case OBJ_PAL:
        return context->palette ? context->palette : defaultPalette;
    }
    return 0;
}

int GetObject(HGDIOBJ object, int size, void* buffer)
{
    switch (GetObjectType(object)) {
    case OBJ_PEN:
        return describe(penOf(object)->description, size, buffer);
    case OBJ_BRUSH:
        return describe(brushOf(object)->description, size, buffer);
    case OBJ_FONT:
        return describe(fontOf(object)->description, size, buffer);
    case OBJ_BITMAP: {
        const std::shared_ptr<Bitmap> bitmap = BitmapOf(object);
        // This describes the empty bitmap, for which there is no Bitmap: 1 by 1 pixel, 2 bytes a
        // row, one plane of one bit.
        BITMAP description{0, 1, 1, 2, 1, 1, nullptr};
        if (bitmap) {
            const Surface& s = *bitmap->surface;
            description.bmWidth = s.width;
            description.bmHeight = s.height;
            description.bmBitsPixel = s.mono ? 1 : 32;
            // Rows of one bit fill whole 16-bit words: 16 pixels take 2 bytes, 17 take 4. The
            // other bitmaps use 4 bytes a pixel.
            description.bmWidthBytes = s.mono ? (s.width + 15) / 16 * 2 : s.width * 4;
        }
        return describe(description, size, buffer);
    }
    case OBJ_PAL:
        return describe(uint16_t(PaletteSize(object)), size, buffer);
    }
    SetLastError(ERROR_INVALID_HANDLE);
    return 0;
}

bool DeleteObject(HGDIOBJ object)
{
    const uint32_t type = GetObjectType(object);
    // Testing the type as well sends small numbers that name nothing, such as 0 or 0x109, on to
    // the error below.
    if (type && object < 0x01000000)
        return true;  // stock objects stay
    switch (type) {
    case OBJ_PEN:
        if (inUse(pens().get(object)))
            return false;
        break;
    case OBJ_BRUSH:
        if (inUse(brushes().get(object)))
            return false;
        break;
    case OBJ_FONT:
        if (inUse(fontOf(object)))
            return false;
        break;
    case OBJ_BITMAP:
        // Bitmaps go by the context noted when selecting them, not by a count of pointers.
        if (BitmapOf(object)->selectedIn)
            return false;
        break;
    case 0:
    case OBJ_DC:
        SetLastError(ERROR_INVALID_HANDLE);
        return false;
    }
    return CloseAny(object);
}

}

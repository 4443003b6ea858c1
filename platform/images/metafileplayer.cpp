// Playing one record of a metafile. Nothing is read beyond it: a record that is too
// short for its function, or for what it counts, is passed over like an unknown one.

#include "platform/inner/metafileplay.h"

#include "platform/font.h"
#include "platform/inner/handle.h"
#include "platform/smoothing.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace platform {

using namespace metafile;

namespace {

// Packed rows may claim any size with a few bytes.
constexpr int64_t mostUnpackedPixels = 16 << 20;

// Objects

// One that can't be made takes its place all the same, or all later ones would have the wrong number.
void keep(const Play& p, HGDIOBJ made)
{
    // The lowest empty slot is taken, since records name their objects by slot number.
    const auto place = std::ranges::find(p.objects, HGDIOBJ{0});
    // If every slot is taken, the new object has no number by which a record could name it, so it
    // is deleted at once.
    if (place != p.objects.end())
        *place = made ? made : GetStockObject(DEFAULT_PALETTE);
    else if (made)
        DeleteObject(made);
}

void keepPlace(const Play& p) { keep(p, 0); }

void selectObject(const Play& p)
{
    const uint32_t type = GetObjectType(p.object(0));
    if (type == OBJ_REGION)
        selectClip(p);
    else if (type != 0 && type != OBJ_PAL)
        SelectObject(p.to, p.object(0));
}

// Metafiles delete what is still selected, and go on drawing with it.
void deleteObject(const Play& p)
{
    if (!p.object(0))
        return;
    // The slot is emptied before the object goes, so that keep can fill it again with a later
    // object.
    if (const HGDIOBJ object = std::exchange(p.objects[p.word(0)], 0); !DeleteObject(object))
        CloseAny(object);
}

void createPen(const Play& p)
{
    constexpr int styleBits = 0xF;
    // Only the low four bits are the style: 0x0107 gives 7, which is beyond the last style and
    // becomes PS_INSIDEFRAME. Word 2, the height of the pen's width, is not used.
    keep(p, CreatePen(std::min(p[0] & styleBits, int(PS_INSIDEFRAME)), std::abs(p[1]), p.colour(3)));
}

void createBrush(const Play& p)
{
    // For the styles beyond BS_HATCHED, the last field of a LOGBRUSH is a handle or a pointer,
    // which a number out of a record must never become. Such a brush is made solid, in the
    // record's colour.
    const bool isKnown = p.word(0) <= BS_HATCHED;
    const LOGBRUSH brush{isKnown ? p.word(0) : BS_SOLID, p.colour(1), p.word(3)};
    keep(p, CreateBrushIndirect(&brush));
}

void createFont(const Play& p)
{
    constexpr size_t faceAt = 9;
    const auto byte = [&](size_t index) { return p.from(5).at<uint8_t>(index); };
    // The table asks for nine words, so the subtraction can't go below zero. A record of 12 words
    // has 6 bytes of name; one of 40 has 62, of which 31 are taken.
    const size_t room = std::min((p.count() - faceAt) * 2, sizeof LOGFONT::lfFaceName - 1);
    // The copy ends with a zero even where the record's name has none.
    const std::string face(p.text(faceAt), room);
    keep(p,
         CreateFont(p[0], p[1], p[2], p[3], p[4], byte(0), byte(1), byte(2), byte(3), byte(4), byte(5), byte(6),
                    byte(7), face.c_str()));
}

// Pictures

std::optional<Dib> wholePicture(const Bytes& packed)
{
    // The callers hand on bare pointers to the rows, so header and rows must both lie within the
    // record before a picture is returned. For packed rows that says nothing about the unpacked
    // size, which has a limit of its own: 4096 by 4096 pixels just pass.
    std::optional<Dib> dib = Dib::read(packed);
    if (!dib || !packed.has(dib->headerBytes + dib->imageBytes())
        || (dib->isPacked() && int64_t{dib->width} * dib->height > mostUnpackedPixels))
        return {};
    return dib;
}

// The old bitmaps have the rows of a device. Black and white and true colour mean the same on all;
// the numbers of colours in others mean nothing without that device.
std::shared_ptr<Surface> oldBitmap(const Play& p, size_t bitmapAt, size_t headWords)
{
    if (p.count() < bitmapAt + headWords)
        return nullptr;
    // The head has the width in word 1, the height in word 2, and the planes and bits per pixel as
    // the two bytes of word 4.
    const int width = p[bitmapAt + 1], height = p[bitmapAt + 2];
    const size_t planes = LOBYTE(p.word(bitmapAt + 4)), bits = HIBYTE(p.word(bitmapAt + 4));
    if (width <= 0 || height <= 0 || planes != 1 || (bits != 1 && bits != 24 && bits != 32))
        return nullptr;
    // Rows fill up to whole words: 17 pixels of 1 bit take 4 bytes, and 3 pixels of 24 bits take
    // 10 instead of 9.
    const size_t rowBytes = (size_t(width) * bits + 15) / 16 * 2;
    const Bytes rows = p.from(bitmapAt + headWords);
    // Pixels are made only once the record is known to hold all rows, so a short record can't ask
    // for much memory. Without them the loop is passed over and null is returned.
    const auto pixels = rows.has(rowBytes * size_t(height)) ? makePixels(width, height, bits == 1) : nullptr;
    for (int y = 0; pixels && y < height; y++) {
        const uint8_t* row = rows.data() + size_t(y) * rowBytes;
        if (bits != 24)
            readDeviceRow(pixels->row(y), width, row, bits == 1);
        for (int x = 0; bits == 24 && x < width; x++, row += 3)
            pixels->row(y)[x] = qRgb(row[2], row[1], row[0]);
    }
    return pixels;
}

// Null pixels, or more of them than the metafile has left to spend, still go through keep as 0, so
// that the slot is taken.
void keepPatternBrush(const Play& p, const std::shared_ptr<Surface>& pixels)
{
    const int64_t count = pixels ? int64_t{pixels->width} * pixels->height : 0;
    const HBITMAP bitmap = pixels && count <= p.stage.pixelsLeft ? addBitmap(pixels) : 0;
    p.stage.pixelsLeft -= bitmap ? count : 0;
    keep(p, bitmap ? CreatePatternBrush(bitmap) : 0);
    // The slot holds the brush alone; the bitmap's handle was needed only to make it.
    if (bitmap)
        DeleteObject(bitmap);
}

void createDibBrush(const Play& p)
{
    const Bytes packed = p.from(2);
    const std::optional<Dib> dib = wholePicture(packed);
    keepPatternBrush(p, dib ? unpackRows(*dib, packed.from(dib->headerBytes), dib->height) : nullptr);
}

void createPatternBrush(const Play& p)
{
    // The rows start at word 16, though oldBitmap reads nothing of the head beyond word 4. It also
    // checks the length, so the table can ask for no words at all.
    constexpr size_t headWords = 16;
    keepPatternBrush(p, oldBitmap(p, 0, headWords));
}

struct Area {
    int x, y, width, height;
};

// Height, width, y, x.
Area areaAt(const Play& p, size_t index) { return {p[index + 3], p[index + 2], p[index + 1], p[index]}; }

// How the y of a source part is meant: from the picture's top edge, or from the row that comes
// first in memory, which is the bottom one unless the picture is stored top down.
enum class CountedFrom { Top, FirstRow };

void stretchPicture(const Play& p, size_t pictureAt, Area to, Area part, CountedFrom counted, uint32_t operation)
{
    const Bytes packed = p.from(pictureAt);
    const std::optional<Dib> dib = wholePicture(packed);
    if (!dib)
        return;
    // StretchDIBits counts from the first row in memory. In a bottom-up picture 100 high, a part
    // 20 high that starts 10 below the top starts at row 100 - 10 - 20 = 70.
    if (counted == CountedFrom::Top && !dib->topDown)
        part.y = dib->height - part.y - part.height;
    // Merging the pixels that shrinking drops suits only black and white.
    const SIZE room{p.context.deviceWidth(to.width), p.context.deviceHeight(to.height)};
    const int mode = dib->bits == 1 ? p.context.stretch : stretchModeForPhotos(room, {part.width, part.height});
    // The mode is put back afterwards, as later records rely on the one that a SetStretchMode
    // record chose.
    const int before = SetStretchBltMode(p.to, mode);
    StretchDIBits(p.to, to.x, to.y, to.width, to.height, part.x, part.y, part.width, part.height,
                  packed.data() + dib->headerBytes, packed.data(), DIB_RGB_COLORS, operation);
    SetStretchBltMode(p.to, before);
}

void stretchOldBitmap(const Play& p, size_t bitmapAt, Area to, Area part)
{
    constexpr size_t headWords = 5;
    if (const std::shared_ptr<Surface> pixels = oldBitmap(p, bitmapAt, headWords))
        StretchBlt(p.to, to.x, to.y, to.width, to.height, SourceContext(pixels), part.x, part.y, part.width,
                   part.height, p.wide(0));
}

// The operation, the source's corner and maybe its size, the target, the source. Where the
// operation needs no source, there is one unused word in front of the target instead.
enum class Source { Dib, OldBitmap };
template<Source source, bool stretches> void transfer(const Play& p)
{
    constexpr size_t targetAt = stretches ? 6 : 4, sourceAt = targetAt + 4;
    // A single word is too short for any picture, so the length alone tells that there is none: 9
    // words for a copy, 11 for a stretch. The unused word moves the target on by one.
    if (p.count() == sourceAt + 1) {
        const Area to = areaAt(p, targetAt + 1);
        PatBlt(p.to, to.x, to.y, to.width, to.height, p.wide(0));
        return;
    }
    // A plain copy has only the source's corner, in words 2 and 3, and takes its size from the
    // target.
    const Area to = areaAt(p, targetAt), part = stretches ? areaAt(p, 2) : Area{p[3], p[2], to.width, to.height};
    if (source == Source::Dib)
        stretchPicture(p, sourceAt, to, part, CountedFrom::Top, p.wide(0));
    else
        stretchOldBitmap(p, sourceAt, to, part);
}

void bitsToDevice(const Play& p)
{
    // The target's size serves for the source too. Words 0 to 2 are not read.
    const Area to = areaAt(p, 5);
    stretchPicture(p, 9, to, {p[4], p[3], to.width, to.height}, CountedFrom::FirstRow, SRCCOPY);
}

// Shapes

void drawPolyline(const Play& p)
{
    const std::vector<POINT> points = p.points(1, p.word(0));
    Polyline(p.to, points.data(), int(points.size()));
}

// The fill rule comes from the stage, where setFillRule keeps it; the context isn't told of it.
void drawOnePolygon(const Play& p) { drawPolygon(p.context, p.points(1, p.word(0)), p.stage.own.fillRule); }

// All are filled as one, so that they make holes into each other: the way from one to the next
// is gone there and back, and encloses nothing.
void drawPolygons(const Play& p)
{
    // The counts of all outlines come first, then all points. With two outlines of 3 and 4 points,
    // the counts are words 1 and 2, and the points start at words 3 and 9.
    size_t at = 1 + size_t{p.word(0)};
    if (at > p.count())
        return;
    std::vector<std::vector<POINT>> outlines;
    std::vector<POINT> joined;
    for (size_t i = 1; i <= p.word(0); at += 2 * size_t{p.word(i)}, i++) {
        std::vector<POINT> outline = p.points(at, p.word(i));
        // One point or none makes no outline. The loop's head still moves past its points, so the
        // next outline is read from the right place.
        if (outline.size() < 2)
            continue;
        // Polyline doesn't close what it draws, so the first point is repeated at the end.
        outline.push_back(outline.front());
        joined.insert(joined.end(), outline.begin(), outline.end());
        // Each outline returns to the first point of all, from where the way to the next one
        // starts. That makes both ways the same line.
        joined.push_back(joined.front());
        outlines.push_back(std::move(outline));
    }
    // The ways between the outlines must not show, so the filling is done without a pen. RestoreDC
    // brings the pen back, and the edges are then drawn one outline at a time.
    const int level = SaveDC(p.to);
    SelectObject(p.to, GetStockObject(NULL_PEN));
    drawPolygon(p.context, joined, p.stage.own.fillRule);
    RestoreDC(p.to, level);
    for (const std::vector<POINT>& outline : outlines)
        if (!p.stage.mustEnd())
            Polyline(p.to, outline.data(), int(outline.size()));
}

void drawChord(const Play& p)
{
    constexpr int pieces = 64;
    const double x = (p[7] + p[5]) / 2.0, y = (p[6] + p[4]) / 2.0;
    const double across = std::abs(p[5] - p[7]) / 2.0, down = std::abs(p[4] - p[6]) / 2.0;
    // Angles are those of the circle that was stretched into the ellipse. With 20 across and 10
    // down, a point 20 to the right and 10 above the centre is at 45 degrees, not at 27. As y
    // grows downwards, it is subtracted from the centre's.
    const auto angleTo = [&](size_t at) { return std::atan2((y - p[at]) * across, (p[at + 1] - x) * down); };
    // The arc runs anticlockwise from start to end. From 90 degrees to 0 the difference is -90, so
    // a full turn is added and it sweeps 270; equal angles give the whole ellipse.
    const double start = angleTo(2), end = angleTo(0), sweep = end - start + (end > start ? 0 : 2 * std::numbers::pi);
    std::vector<POINT> points;
    for (int i = 0; i <= pieces; i++) {
        const double angle = start + sweep * i / pieces;
        points.push_back(
            {LONG(std::lround(x + across * std::cos(angle))), LONG(std::lround(y - down * std::sin(angle)))});
    }
    // Polygon joins the last point to the first, and that line is the chord.
    Polygon(p.to, points.data(), int(points.size()));
}

// Text

void drawText(const Play& p)
{
    // The text fills whole words: 5 bytes take words 1 to 3, so y is word 4 and x is word 5.
    const size_t placeAt = 1 + (size_t{p.word(0)} + 1) / 2;
    if (placeAt + 2 <= p.count())
        TextOut(p.to, p[placeAt + 1], p[placeAt], p.text(1), p.word(0));
}

void drawTextWithOptions(const Play& p)
{
    const uint32_t length = p.word(2), options = p.word(3) & (ETO_OPAQUE | ETO_CLIPPED);
    // The rectangle is there only if one of the two options is set, and moves the text from word 4
    // to word 8.
    const size_t textAt = options ? 8 : 4, advancesAt = textAt + (length + 1) / 2;
    // This covers the rectangle's words as well, for the table asks for only four.
    if (advancesAt > p.count())
        return;
    const RECT rect = options ? RECT{p[4], p[5], p[6], p[7]} : RECT{};
    std::vector<int> advances;
    // The advances are taken all together or not at all. With a rectangle and 5 bytes of text they
    // start at word 11, so the record needs 16 words to have them.
    for (size_t i = 0; advancesAt + length <= p.count() && i < length; i++)
        advances.push_back(p[advancesAt + i]);
    ExtTextOut(p.to, p[1], p[0], options, options ? &rect : nullptr, p.text(textAt), length,
               advances.empty() ? nullptr : advances.data());
}

// The state of the context

void saveState(const Play& p)
{
    // The context has each rectangle of the clip twice.
    const int64_t bytes = int64_t{sizeof(ContextState)}
        + (p.stage.own.clip ? 3 * int64_t{sizeof(QRect)} * p.stage.own.clip->rectCount() : 0);
    // The memory of a saved state is paid for from the same budget as pixels, at four bytes each,
    // so that endless saving comes to an end. The price is noted in the state itself, and so
    // restoreState knows what to give back.
    p.stage.own.pixels = bytes / int64_t{sizeof(uint32_t)};
    if (p.stage.own.pixels > p.stage.pixelsLeft || !SaveDC(p.to))
        return;
    p.stage.pixelsLeft -= p.stage.own.pixels;
    p.stage.saved.push_back(p.stage.own);
}

// Levels are counted among those that the metafile has saved.
void restoreState(const Play& p)
{
    // A negative number counts back from the newest: with 3 saved, -1 is level 3 and -3 is level
    // 1. Zero stays 0 and is refused below.
    const int count = int(p.stage.saved.size()), level = p[0] < 0 ? count + 1 + p[0] : p[0];
    // The context may have had saved levels before the metafile began. Those lie below saveLevel,
    // and no record can reach them.
    if (level < 1 || level > count || !RestoreDC(p.to, p.stage.saveLevel + level))
        return;
    p.stage.own = p.stage.saved[size_t(level - 1)];
    // The level goes, and all above it with it, each giving back its price. Going back to level 2
    // of 3 leaves one.
    for (; int(p.stage.saved.size()) >= level; p.stage.saved.pop_back())
        p.stage.pixelsLeft += p.stage.saved.back().pixels;
}

void setFillRule(const Play& p)
{
    constexpr int winding = 2;
    p.stage.own.fillRule = p[0] == winding ? FillRule::Winding : FillRule::OddEven;
}

template<auto get, auto set> void offsetOrigin(const Play& p)
{
    POINT origin;
    get(p.to, &origin);
    // The sum is made in 64 bits and then held within the limit, so that no number of offsets can
    // make the origin overflow.
    const auto moved = [](int64_t place) { return int(std::clamp<int64_t>(place, -farthestPixel, farthestPixel)); };
    set(p.to, moved(int64_t{origin.x} + p[1]), moved(int64_t{origin.y} + p[0]), nullptr);
}

template<auto get, auto set> void scaleExtent(const Play& p)
{
    SIZE extent;
    get(p.to, &extent);
    // The divisors are words 0 and 2. If either is zero, neither extent changes. An extent of 100
    // with 3 in word 3 and 2 in word 2 becomes 150.
    if (p[0] != 0 && p[2] != 0)
        set(p.to, MulDiv(extent.cx, p[3], p[2]), MulDiv(extent.cy, p[1], p[0]), nullptr);
}

// For a function of the context and that many numbers.
template<auto function, size_t... index> void callBackwards(const Play& p, std::index_sequence<index...>)
{
    // Records hold the arguments last one first: for Rectangle, the left side is word 3 and the
    // bottom is word 0.
    function(p.to, p[sizeof...(index) - 1 - index]...);
}

template<auto set> void setPair(const Play& p) { set(p.to, p[1], p[0], nullptr); }
template<auto set> void setColour(const Play& p) { set(p.to, p.colour(0)); }

struct Player {
    MetaFunction function;
    size_t words;  // that it needs at least
    void (*play)(const Play&);
};

// The number of words is both the least that the record must have and the number of arguments that
// the function gets.
template<auto call, size_t words> constexpr Player plain(MetaFunction function)
{
    return {function, words, [](const Play& p) { callBackwards<call>(p, std::make_index_sequence<words>()); }};
}

using F = MetaFunction;

// Each function may read as many words as its row asks for without a check. Those whose length
// depends on the record check the rest themselves. The ones that only take a slot ask for none, so
// that even a short record takes it.
constexpr Player players[] = {
    {F::SaveState, 0, saveState},
    {F::RestoreState, 1, restoreState},
    plain<SetMapMode, 1>(F::SetMapMode),
    {F::SetWindowOrigin, 2, setPair<SetWindowOrgEx>},
    {F::SetWindowExtent, 2, setPair<SetWindowExtEx>},
    {F::SetViewportOrigin, 2, setPair<SetViewportOrgEx>},
    {F::SetViewportExtent, 2, setPair<SetViewportExtEx>},
    {F::OffsetWindowOrigin, 2, offsetOrigin<GetWindowOrgEx, SetWindowOrgEx>},
    {F::OffsetViewportOrigin, 2, offsetOrigin<GetViewportOrgEx, SetViewportOrgEx>},
    {F::ScaleWindowExtent, 4, scaleExtent<GetWindowExtEx, SetWindowExtEx>},
    {F::ScaleViewportExtent, 4, scaleExtent<GetViewportExtEx, SetViewportExtEx>},
    {F::IntersectClip, 4, intersectClip},
    {F::ExcludeClip, 4, excludeClip},
    {F::OffsetClip, 2, offsetClip},
    {F::SelectClipRegion, 0, selectClip},

    {F::SetBackColor, 2, setColour<SetBkColor>},
    {F::SetTextColor, 2, setColour<SetTextColor>},
    plain<SetBkMode, 1>(F::SetBackMode),
    plain<SetROP2, 1>(F::SetPenMode),
    {F::SetFillMode, 1, setFillRule},
    plain<SetStretchBltMode, 1>(F::SetStretchMode),
    plain<SetTextCharacterExtra, 1>(F::SetCharacterExtra),
    plain<SetTextJustification, 2>(F::SetJustification),
    {F::SetTextAlign, 1, [](const Play& p) { SetTextAlign(p.to, p.word(0)); }},

    {F::CreatePen, 5, createPen},
    {F::CreateBrush, 4, createBrush},
    {F::CreateFont, 9, createFont},
    {F::CreateDibBrush, 2, createDibBrush},
    {F::CreatePatternBrush, 0, createPatternBrush},
    {F::CreateRegion, 0, [](const Play& p) { keep(p, makeRegion(p)); }},
    {F::CreatePalette, 0, keepPlace},
    {F::CreateOldBrush, 0, keepPlace},
    {F::CreateOldBitmap, 0, keepPlace},
    {F::CreateOldBitmapIndirect, 0, keepPlace},
    {F::SelectObject, 1, selectObject},
    {F::DeleteObject, 1, deleteObject},

    {F::MoveTo, 2, setPair<MoveToEx>},
    plain<LineTo, 2>(F::LineTo),
    plain<Rectangle, 4>(F::Rectangle),
    plain<RoundRect, 6>(F::RoundRect),
    plain<Ellipse, 4>(F::Ellipse),
    plain<Arc, 8>(F::Arc),
    plain<Pie, 8>(F::Pie),
    {F::Chord, 8, drawChord},
    {F::Polyline, 1, drawPolyline},
    {F::Polygon, 1, drawOnePolygon},
    {F::PolyPolygon, 1, drawPolygons},
    {F::SetPixel, 4, [](const Play& p) { SetPixel(p.to, p[3], p[2], p.colour(0)); }},
    {F::PatternFill, 6, [](const Play& p) { PatBlt(p.to, p[5], p[4], p[3], p[2], p.wide(0)); }},
    {F::FillRegion, 2, fillRegion},
    {F::PaintRegion, 1, metafile::paintRegion},
    {F::FrameRegion, 4, frameRegion},
    {F::InvertRegion, 1, invertRegion},
    {F::FloodFill, 4, floodToBorder},
    {F::ExtFloodFill, 5, floodByMode},
    {F::TextOut, 1, drawText},
    {F::ExtTextOut, 4, drawTextWithOptions},

    {F::CopyBitmap, 8, transfer<Source::OldBitmap, false>},
    {F::StretchBitmap, 10, transfer<Source::OldBitmap, true>},
    {F::CopyBits, 8, transfer<Source::Dib, false>},
    {F::StretchBits, 10, transfer<Source::Dib, true>},
    {F::BitsToDevice, 9, bitsToDevice},
    {F::StretchPicture, 11,
     [](const Play& p) { stretchPicture(p, 11, areaAt(p, 7), areaAt(p, 3), CountedFrom::FirstRow, p.wide(0)); }},
};

}

bool PlayMetaFileRecord(HDC context, HANDLETABLE* objects, METARECORD* record, uint32_t objectCount)
{
    const std::shared_ptr<Context> target = ContextOf(context);
    // The size is counted in words and includes the three of the record's own head: two for the
    // size and one for the function.
    if (!target || record->rdSize < 3)
        return false;
    // A record that is played into another context than its metafile has nothing to come back to.
    MetafileStage alone{context, int(target->saved.size()), target->chosen};
    // The stage carries the clip, the saved levels and the budget from one record to the next. It
    // is used only if it belongs to this same context.
    MetafileStage* const stage = currentMetafileStage();
    const Play play{context,
                    *target,
                    stage && stage->context == context ? *stage : alone,
                    {reinterpret_cast<HGDIOBJ*>(objects), objectCount},
                    parametersOf(*record)};
    const auto player = std::ranges::find(players, MetaFunction(record->rdFunction), &Player::function);
    if (player != std::end(players) && play.count() >= player->words)
        player->play(play);
    // Unknown and short records count as played too; false is left for a missing context or a size
    // that can't be right.
    return true;
}

}

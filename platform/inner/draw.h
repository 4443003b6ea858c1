// Pens, brushes and raster operations, shared by the files that draw.
#pragma once

#include "platform/draw.h"
#include "platform/inner/surface.h"

namespace platform {

struct PenShape {
    LOGPEN description;

    bool isThin() const { return description.lopnWidth.x <= 1; }
};

struct BrushShape {
    LOGBRUSH description;
    // Pattern brushes and hatches: a monochrome one takes the colours of the
    // context that it draws in.
    std::shared_ptr<const Surface> pattern;
};

// What a brush or a pen puts on each pixel: one colour, or cells that repeat from
// the context's brush origin on.
struct Ink {
    uint32_t colour = 0xFF000000;
    int width = 0, height = 0;    // of the cells; 0: one colour
    std::vector<uint32_t> cells;  // 0 where a hatch lets the ground through
    bool gaps = false;

    bool isSolid() const { return width == 0; }
};

// Nothing for the null brush and dead handles.
std::optional<Ink> inkOf(const Context& context, const BrushShape& brush);
// A system colour + 1, a stock object or one of the program's own.
std::shared_ptr<const BrushShape> brushOf(HBRUSH brush);
std::shared_ptr<const PenShape> penOf(HPEN pen);

template<> Selected<PenShape> stockObject(int which);
template<> Selected<BrushShape> stockObject(int which);

Ink enlarged(const Ink& ink, int scale);

// One of the 256 combinations of pattern, source and target, worked without
// branches: the truth table in its exclusive-or form.
class RasterOperation {
public:
    explicit RasterOperation(uint8_t table);
    // Pen modes are tables over pen and target alone.
    static RasterOperation ofPenMode(int rop2)
    {
        const int table = rop2 - 1;
        return RasterOperation(uint8_t((table & 3) * 5 | (table >> 2) * 0x50));
    }

    bool usesPattern() const { return ((table_ >> 4 ^ table_) & 0x0F) != 0; }
    bool usesSource() const { return ((table_ >> 2 ^ table_) & 0x33) != 0; }
    bool copiesPattern() const { return table_ == 0xF0; }
    bool copiesSource() const { return table_ == 0xCC; }
    // White changes nothing that it is combined with by AND, for instance.
    bool isVoid(const Ink& ink) const;

    // Pattern and source may be null when they aren't used.
    void run(uint32_t* target, const uint32_t* pattern, const uint32_t* source, int count) const;

private:
    uint8_t table_;
    uint32_t terms_[8];
};

// The cells of an ink, repeated over the width of a rectangle.
class InkRows {
public:
    InkRows(const Ink& ink, POINT brushOrigin, const QRect& rect);
    const uint32_t* row(int y) const;

private:
    std::vector<uint32_t> pixels_;
    int width_, height_, phase_;
};

// Whether a sheet has just that colour there. Then it can get the calls, however the colour came there.
bool sheetShows(const Context& context, uint32_t colour, const Region& area);
// Applies an operation without source to a region of the surface.
void paintRegion(Context& context, const Region& region, const Ink& ink, const RasterOperation& operation);
// The same for pixels on one picture of the surface, as often as each is there. Answers the box round those within
// the clip; the context is not told that they were drawn.
QRect paintPixels(const Context& context, Surface& picture, const class Pixels& pixels, const Ink& ink,
                  const RasterOperation& operation);
// What is put where a shape covers pixels.
struct Layer {
    const class Coverage& coverage;
    const Ink& ink;
};
// From the lowest on. They either blend with what is there, or have steps.
void paintCovered(const Context& context, Surface& picture, const Region& area, const std::vector<Layer>& layers,
                  const RasterOperation& operation, bool blends);
// Runs calls that paint in a program's pixels, on one picture of a surface.
void paintPicture(Surface& picture, const Region& area, int rop2, const std::function<void(QPainter&)>& calls);
// The same pixels, moved by way. Both may be one surface.
void copyPixels(Surface& to, const Region& area, Surface& from, QPoint way);
// A row with each pixel so many times.
void repeatPixels(uint32_t* to, const uint32_t* from, int count, int times);

}

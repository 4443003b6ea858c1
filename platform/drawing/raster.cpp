// The loops that combine whole pixels: every raster operation by one routine.

// The compiler makes vector code of these loops at this level only, whatever the
// rest of the layer is built with.
#if defined(__GNUC__) && !defined(__clang__)
#pragma GCC optimize("O3")
#endif

#include "platform/inner/draw.h"

#include <QPainter>

#include <cstring>

namespace platform {

namespace {

template<bool usesPattern, bool usesSource>
[[gnu::always_inline]] inline void combine(uint32_t* __restrict target, const uint32_t* __restrict pattern,
                                           const uint32_t* __restrict source, int count, const uint32_t (&terms)[8])
{
    const uint32_t t0 = terms[0], t1 = terms[1], t2 = terms[2], t3 = terms[3];
    const uint32_t t4 = terms[4], t5 = terms[5], t6 = terms[6], t7 = terms[7];
    for (int i = 0; i < count; i++) {
        const uint32_t d = target[i];
        uint32_t result = t0 ^ (t1 & d);
        if constexpr (usesSource)
            result ^= source[i] & (t2 ^ (t3 & d));
        if constexpr (usesPattern)
            result ^= pattern[i] & (t4 ^ (t5 & d));
        if constexpr (usesPattern && usesSource)
            result ^= pattern[i] & source[i] & (t6 ^ (t7 & d));
        target[i] = result | 0xFF000000;
    }
}

// Newer processors work on twice as many pixels at a time. (The sanitizers cannot
// start a program that asks which processor it has.)
#if defined(__GNUC__) && !defined(__clang__) && defined(__x86_64__) && !defined(__SANITIZE_ADDRESS__)
[[gnu::target_clones("avx2", "default")]]
#endif
void combineAny(uint32_t* target, const uint32_t* pattern, const uint32_t* source, int count, const uint32_t (&terms)[8])
{
    if (pattern && source)
        combine<true, true>(target, pattern, source, count, terms);
    else if (pattern)
        combine<true, false>(target, pattern, source, count, terms);
    else if (source)
        combine<false, true>(target, pattern, source, count, terms);
    else
        combine<false, false>(target, pattern, source, count, terms);
}

}

RasterOperation::RasterOperation(uint8_t table) : table_(table)
{
    int bits[8];
    for (int i = 0; i < 8; i++)
        bits[i] = table >> i & 1;
    for (int step = 1; step < 8; step <<= 1)
        for (int i = 0; i < 8; i++)
            if (i & step)
                bits[i] ^= bits[i ^ step];
    for (int i = 0; i < 8; i++)
        terms_[i] = bits[i] ? ~0u : 0;
}

void RasterOperation::run(uint32_t* target, const uint32_t* pattern, const uint32_t* source, int count) const
{
    if (copiesSource() && source)
        std::memcpy(target, source, size_t(count) * 4);
    else if (copiesPattern() && pattern)
        std::memcpy(target, pattern, size_t(count) * 4);
    else
        combineAny(target, usesPattern() ? pattern : nullptr, usesSource() ? source : nullptr, count, terms_);
}

InkRows::InkRows(const Ink& ink, POINT brushOrigin, const QRect& rect)
    : width_(rect.width()), height_(ink.isSolid() ? 1 : ink.height)
{
    const auto within = [](int value, int size) { return (value % size + size) % size; };
    if (ink.isSolid()) {
        phase_ = 0;
        pixels_.assign(size_t(width_), ink.colour);
        return;
    }
    phase_ = within(rect.top() - brushOrigin.y, height_) - rect.top();
    const int first = within(rect.left() - brushOrigin.x, ink.width);
    const int rows = std::min(height_, rect.height());
    pixels_.resize(size_t(width_) * size_t(height_));
    for (int y = rect.top(); y < rect.top() + rows; y++) {
        const uint32_t* const cells = &ink.cells[size_t((y + phase_) % height_) * size_t(ink.width)];
        uint32_t* const to = &pixels_[size_t((y + phase_) % height_) * size_t(width_)];
        for (int x = 0, from = first; x < width_; x++) {
            to[x] = cells[from];
            from = from + 1 == ink.width ? 0 : from + 1;
        }
    }
}

const uint32_t* InkRows::row(int y) const { return &pixels_[size_t((y + phase_) % height_) * size_t(width_)]; }

void paintRegion(Context& context, const Region& region, const Ink& ink, const RasterOperation& operation)
{
    const Region area = region & context.clip;
    if (area.isEmpty())
        return;
    Surface& surface = *context.surface;
    if (ink.isSolid() && operation.copiesPattern()) {
        for (const QRect& r : area)
            for (int y = r.top(); y <= r.bottom(); y++)
                std::fill_n(surface.row(y) + r.left(), r.width(), ink.colour);
        context.drawn(area, [&](QPainter& sheet) {
            for (const QRect& r : area)
                sheet.fillRect(r, QColor::fromRgb(ink.colour));
        });
        return;
    }
    std::optional<InkRows> rows;
    if (ink.isSolid())
        rows.emplace(ink, context.brushOrigin, area.boundingRect());
    std::vector<uint32_t> before;
    for (const QRect& r : area) {
        if (!ink.isSolid())
            rows.emplace(ink, context.brushOrigin, r);
        for (int y = r.top(); y <= r.bottom(); y++) {
            uint32_t* const target = surface.row(y) + r.left();
            const uint32_t* const pattern = rows->row(y);
            if (ink.gaps)
                before.assign(target, target + r.width());
            operation.run(target, pattern, nullptr, r.width());
            if (ink.gaps)
                for (int x = 0; x < r.width(); x++)
                    target[x] = pattern[x] ? target[x] : before[size_t(x)];
        }
    }
    context.drawn(area);
}

}

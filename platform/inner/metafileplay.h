// A record of a metafile while it is played.
#pragma once

#include "platform/inner/dib.h"
#include "platform/inner/metafile.h"

namespace platform::metafile {

struct Play {
    HDC to;
    Context& context;
    MetafileStage& stage;
    std::span<HGDIOBJ> objects;
    std::span<const std::byte> bytes;  // of the parameters

    size_t count() const { return bytes.size() / 2; }
    uint16_t word(size_t index) const { return Bytes(bytes.data(), bytes.size()).at<uint16_t>(index * 2); }
    int operator[](size_t index) const { return int16_t(word(index)); }
    uint32_t wide(size_t index) const { return MAKELONG(word(index), word(index + 1)); }
    // Without a palette to look into, only the three channels count.
    COLORREF colour(size_t index) const { return wide(index) & 0xFFFFFF; }
    Bytes from(size_t index) const { return {bytes.data() + index * 2, bytes.size() - index * 2}; }
    const char* text(size_t index) const { return reinterpret_cast<const char*>(bytes.data()) + index * 2; }
    // What the word names in the table, or 0.
    HGDIOBJ object(size_t index) const { return word(index) < objects.size() ? objects[word(index)] : 0; }

    // Empty when they aren't all there.
    std::vector<POINT> points(size_t index, size_t wanted) const
    {
        std::vector<POINT> all;
        for (size_t at = index; index + wanted * 2 <= count() && all.size() < wanted; at += 2)
            all.push_back({(*this)[at], (*this)[at + 1]});
        return all;
    }
};

// Records about areas (metafileareas.cpp).

HRGN makeRegion(const Play& p);
void fillRegion(const Play& p);
void paintRegion(const Play& p);
void frameRegion(const Play& p);
void invertRegion(const Play& p);
void floodToBorder(const Play& p);
void floodByMode(const Play& p);

// What is no region ends the metafile's own clip.
void selectClip(const Play& p);
void intersectClip(const Play& p);
void excludeClip(const Play& p);
void offsetClip(const Play& p);

}

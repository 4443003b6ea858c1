// A graphic file becomes a metafile of one record, which stretches its pixels.

#include "filter/graphic/graphicfilter.h"

#include "base/model/dib.h"
#include "common/globalblock.h"
#include "platform/image.h"

namespace {

// Reads a picture file into a block, gets a bitmap from it and plays that bitmap into a metafile
// in memory. ImportGR holds the block while record works on its bytes. The metafile goes to the
// caller, and only together with Done.
constexpr uint32_t pixelsPerInch = 96;

FilterResult record(std::span<const std::byte> packed, FilterPicture& picture)
{
    const Result<DibView> dib = readDib(packed);
    if (!dib)
        return dib.status() == Status::EmptyPicture ? FilterResult::NoPicture : FilterResult::Unreadable;
    const auto [width, height] = dib->size;
    // Coordinates in such a metafile are signed 16-bit numbers.
    if (std::max(width, height) > INT16_MAX)
        return FilterResult::Unreadable;
    const HDC recorder = CreateMetaFile(nullptr);
    SetWindowOrgEx(recorder, 0, 0, nullptr);
    // One unit is one pixel, which the frame given back below relies on.
    SetWindowExtEx(recorder, width, height, nullptr);
    const bool drawn = StretchDIBits(recorder, 0, 0, width, height, 0, 0, width, height, dib->bits.data(),
                                     dib->info.data(), DIB_RGB_COLORS, SRCCOPY);
    // Closed even when the drawing failed, since this ends the recorder and gives the handle to
    // delete.
    const HMETAFILE metafile = CloseMetaFile(recorder);
    if (!drawn || !metafile) {
        DeleteMetaFile(metafile);
        return FilterResult::Unreadable;
    }
    picture = {metafile, {0, 0, width, height}, pixelsPerInch};
    return FilterResult::Done;
}

}

uint32_t GetFilterInfo(uint32_t, const char*, HGLOBAL* preferences, uint32_t* kinds)
{
    *preferences = *kinds = 0;
    return importFilterVersion;
}

FilterResult ImportGR(HDC, const FilterFile* file, FilterPicture* picture, HGLOBAL)
{
    const GlobalBlock packed{ReadPictureFile(file->path)};
    return packed ? record(packed.bytes(), *picture) : FilterResult::Unreadable;
}

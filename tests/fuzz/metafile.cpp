// Any bytes may be a metafile, placeable or not: they are refused, or looked through and played.

#include "platform/metafile.h"
#include "base/display/metafiles.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    std::span bytes = std::as_bytes(std::span(data, size));
    // Behind a placeable header only the metafile inside is passed on; without one, all the bytes
    // are tried as they stand.
    if (const std::optional<PlaceableMetafile> placeable = ReadPlaceableMetafile(bytes))
        bytes = placeable->metafile;
    const HMETAFILE metafile = SetMetaFileBitsEx(uint32_t(bytes.size()), bytes.data());
    if (!metafile)
        return 0;
    MetaGetPaletteInfo(metafile, WhichPalette::Last);
    plainBitmapSizeOfMetafile(metafile);

    constexpr int side = 48;
    const HDC hdc = CreateCompatibleDC(0);
    const HBITMAP bitmap = CreateBitmap(side, side, 1, 32, nullptr);
    SelectObject(hdc, bitmap);
    // The mode comes first, because in the default one the extents would be ignored. With 48
    // pixels for 200 by 100 units, a unit is 0.24 pixels wide and 0.48 high.
    SetMapMode(hdc, MM_ANISOTROPIC);
    SetViewportExtEx(hdc, side, side, nullptr);
    SetWindowExtEx(hdc, 200, 100, nullptr);
    PlayMetaFile(hdc, metafile);
    // The bitmap is still selected here, so the context has to go before it.
    DeleteDC(hdc);
    DeleteObject(bitmap);
    DeleteMetaFile(metafile);
    return 0;
}

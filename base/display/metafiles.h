// Metafiles as pictures: how large they are, what they hold, and bitmaps of them.
#pragma once

#include "common/result.h"
#include "common/types.h"
#include "platform/clipboard.h"

#include <optional>
#include <vector>

namespace base {

enum class WhichPalette { First, Last };

#pragma GCC visibility push(default)

// In page units, and in hundredths of a millimetre. A picture without extents is 128 pixels wide and high.
SIZE MetaPictExtentToPage(int mapMode, SIZE extent);
SIZE hiMetricSizeOfPicture(int mapMode, SIZE extent);

// Played onto white, as large as the rectangle of the page. The second answers header and bits.
Result<HBITMAP> MetafileToBitmap(const METAFILEPICT& picture, const RECT& rect);
Result<std::vector<std::byte>> MetafileToDIB(const METAFILEPICT& picture, const RECT& rect);

// The colours of a palette or a stretched bitmap in it.
std::vector<COLORREF> MetaGetPaletteInfo(HMETAFILE metafile, WhichPalette which);
bool MetaHasBitmaps(HMETAFILE metafile);
// The pixels of the one bitmap that it stretches, when it draws nothing else.
std::optional<SIZE> plainBitmapSizeOfMetafile(HMETAFILE metafile);

#pragma GCC visibility pop

}

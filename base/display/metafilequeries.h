// The call-backs for EnumMetaFile behind the questions of metafiles.h.
#pragma once

#include "base/display/metafiles.h"
#include "platform/metafile.h"

namespace base {

struct PaletteQuery {
    WhichPalette which;
    std::vector<COLORREF> colors;
};

#pragma GCC visibility push(default)

int MetaEnumCallback1(HDC, HANDLETABLE*, METARECORD* record, int, LPARAM paletteQuery);
// Sets a bool, and stops, at the first record with a bitmap.
int MetaEnumCallback2(HDC, HANDLETABLE*, METARECORD* record, int, LPARAM found);
// Fills a std::optional<SIZE>. It stops when the metafile is more than one stretched bitmap.
int GetBitmapInfoEnumMetaProc(HDC, HANDLETABLE*, METARECORD* record, int, LPARAM size);

#pragma GCC visibility pop

}

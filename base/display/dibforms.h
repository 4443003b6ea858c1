// Packed pictures in the one form that a book's objects keep: a header of 40 bytes, with
// masks or a colour table behind it.
#pragma once

#include "base/model/dib.h"

namespace base {

#pragma GCC visibility push(default)

// Header and bits as they follow each other, or a whole bitmap file.
Result<DibView> readDibOrFile(std::span<const std::byte> bytes);
// Its header in that form, whichever it came in, with the size of the bits filled in.
std::vector<std::byte> plainDibInfo(const DibView& dib);
// A monochrome bitmap keeps its one bit; any other gets 24.
Result<std::vector<std::byte>> packedDibOf(HBITMAP bitmap);

#pragma GCC visibility pop

}

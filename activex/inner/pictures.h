// Bitmaps, palettes and icons of the data of resources, for the pictures that scripts give to controls.
// The data are a header of 8 bytes and a whole bitmap or icon file. Each answers 0 for what is damaged.
#pragma once

#include "common/types.h"

#include <optional>
#include <span>
#include <string>

namespace activex {

enum class IconSize { Normal, Small };
// The image that suits the screen best.
std::optional<uint16_t> ChooseIconImage(std::span<const std::byte> icon, IconSize size);

HICON MakeIconFromBlob(std::span<const std::byte> icon);
// The same of the file alone.
HICON makeIconOfFile(std::span<const std::byte> file);
HBITMAP MakeBitmapFromBlob(std::span<const std::byte> bitmap);
// 0 also for a picture without a colour table.
HPALETTE MakePaletteFromBlob(std::span<const std::byte> bitmap);
HBITMAP loadBitmapFile(const std::string& file);

}

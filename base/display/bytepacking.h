// The two ways in which books keep pictures shorter: runs of equal bytes for the data of
// pictures, and copies of earlier bytes for stored images.
//
// Both are blocks of codes, each behind the number of its codes, and none crosses a multiple of
// 64 KB. The unpackers answer Damaged unless the bytes give exactly the size that is expected.
#pragma once

#include "common/result.h"

#include <cstddef>
#include <functional>
#include <span>
#include <vector>

namespace base {

#pragma GCC visibility push(default)

std::vector<std::byte> PackRunBytes(std::span<const std::byte> data);
Result<std::vector<std::byte>> UnpackRunBytes(std::span<const std::byte> packed, size_t size);

// After each code it tells how many bytes are done; false ends it with Cancelled.
Result<std::vector<std::byte>> ImageLzPack(std::span<const std::byte> data,
                                           const std::function<bool(size_t done)>& goesOn = {});
Result<std::vector<std::byte>> ImageLzUnpack(std::span<const std::byte> packed, size_t size);

#pragma GCC visibility pop

}

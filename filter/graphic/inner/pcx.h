// PCX files: 1, 4, 8 or 24 bits for each pixel, in planes, packed in runs.
#pragma once

#include <span>
#include <vector>

namespace graphic {

// Header, colours and rows. Empty for any other file, and for one that is cut short.
std::vector<std::byte> dibOfPcx(std::span<const std::byte> file);

}

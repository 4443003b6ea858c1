// Whether a stranger's font can be drawn with.
#pragma once

#include <cstddef>
#include <span>

namespace platform {

// False also for a sound font if those before it have taken too long, a while ago or just now.
bool drawsQuickly(std::span<const std::byte> fontFile);

}

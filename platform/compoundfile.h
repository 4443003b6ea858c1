// A storage as the bytes of a compound file. These two lie in the library vlplatformcompound.
#pragma once

#include "platform/storage.h"

namespace platform {

#pragma GCC visibility push(default)

// The storage is a copy. Damaged bytes are refused.
HRESULT StgOpenOnMemory(std::span<const std::byte> bytes, IStorage** storage);
HRESULT StgBytes(IStorage* storage, std::vector<std::byte>* bytes);

#pragma GCC visibility pop

}

// Any bytes may be packed ones, behind two that give the size: they are refused or unpacked. And
// whatever is packed comes back as it was.

#include "base/display/bytepacking.h"

#include <algorithm>
#include <cstdlib>

using namespace base;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    if (size < 2)
        return 0;
    const size_t claimed = data[0] | size_t{data[1]} << 8;
    const std::span bytes = std::as_bytes(std::span(data + 2, size - 2));
    for (const auto& unpacked : {UnpackRunBytes(bytes, claimed), ImageLzUnpack(bytes, claimed)})
        if (unpacked && unpacked->size() != claimed)
            std::abort();
    for (const auto& back :
         {UnpackRunBytes(PackRunBytes(bytes), bytes.size()), ImageLzUnpack(*ImageLzPack(bytes), bytes.size())})
        if (!back || !std::ranges::equal(*back, bytes))
            std::abort();
    return 0;
}

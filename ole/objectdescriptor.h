// The format in which a program says what kind of object its data are.
#pragma once

#include "common/globalblock.h"
#include "platform/transfer.h"

#include <cstring>
#include <optional>

inline uint16_t objectDescriptorFormat() { return uint16_t(RegisterClipboardFormat("Object Descriptor")); }

// It follows the descriptor's size.
inline std::optional<GUID> describedClass(IDataObject& data)
{
    const FORMATETC format = plainFormat(objectDescriptorFormat());
    STGMEDIUM medium;
    if (FAILED(data.GetData(&format, &medium)))
        return std::nullopt;
    std::optional<GUID> id;
    if (const LockedGlobal block(medium.hGlobal); block.bytes().size() >= sizeof(uint32_t) + sizeof(GUID))
        std::memcpy(static_cast<void*>(&id.emplace()), &block.bytes()[sizeof(uint32_t)], sizeof(GUID));
    ReleaseStgMedium(&medium);
    return id;
}

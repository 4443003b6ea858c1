// Which table a handle belongs to.

#include "platform/inner/handle.h"

#include <array>

namespace platform {

namespace {

AnyTable*& tableOf(Kind kind)
{
    static std::array<AnyTable*, 256> tables{};
    return tables[size_t(kind)];
}

}

AnyTable::AnyTable(Kind kind) { tableOf(kind) = this; }

Kind KindOf(uint32_t handle)
{
    const auto kind = Kind(handle >> 24);
    const AnyTable* table = tableOf(kind);
    return table && table->alive(handle) ? kind : Kind::None;
}

bool CloseAny(uint32_t handle)
{
    AnyTable* table = tableOf(Kind(handle >> 24));
    if (table && table->close(handle))
        return true;
    SetLastError(ERROR_INVALID_HANDLE);
    return false;
}

}

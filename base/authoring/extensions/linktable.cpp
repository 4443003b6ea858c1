// The table through which extensions call the store.

#include "base/model/extension.h"

#include "base/display/fontcache.h"
#include "base/display/resourceproperties.h"
#include "base/display/resourcerequests.h"
#include "base/graphics/clipdata.h"
#include "base/model/builtins.h"
#include "base/model/compaction.h"
#include "base/model/context.h"
#include "base/model/layer.h"
#include "base/model/loaded.h"
#include "base/model/transfer.h"
#include "base/store/automation.h"
#include "base/store/objectvalues.h"
#include "base/tables/notice.h"
#include "base/value/convert.h"
#include "base/value/stack.h"
#include "util/config.h"
#include "util/extensionentries.h"
#include "util/late.h"
#include "util/units.h"

#include <algorithm>
#include <ranges>

namespace base {
namespace {

// Builds the array of function pointers that extensions index to reach the store, and has the
// compiler check that callers and array agree. One list, linkslots.def, is read under three
// meanings of SLOT: once for the numbers, once for the type of each function and once for the
// pointers. GetVlxLinkPtr hands out the finished array.
template<int (*convert)(int)> int withLowWord(ARG length) { return int16_t(convert(int16_t(length))); }

constexpr int slotNumbers[] = {
#define SLOT(number, name, function) number,
#include "base/model/linkslots.def"
#undef SLOT
};
// A slot's number serves as its index, and the array is filled in the order of the list. So the
// numbers must run 0, 1, 2 and on without gap or repeat; otherwise a call would land in another
// function.
static_assert(std::size(slotNumbers) == linkSlotCount
              && std::ranges::equal(slotNumbers, std::views::iota(0, int(linkSlotCount))));

// The entries of the utilities call the slots without seeing them, so what they assume is checked here.
template<int slot> struct SlotType;
#define SLOT(number, name, function) \
    template<> struct SlotType<number> : std::type_identity<decltype(+function)> {};
#include "base/model/linkslots.def"
#undef SLOT
// The signature comes last and is variadic because the commas between its parameter types would
// otherwise split it into several macro arguments.
#define LINK(ordinal, name, slot, ...) \
    static_assert(std::is_same_v<SlotType<slot>::type, std::add_pointer_t<__VA_ARGS__>>);
#define LINK_PLUS LINK
#include "util/extensionentries.def"
#undef LINK
#undef LINK_PLUS
static_assert(clientNotice::GetMapping == Notice::GetMapping && clientNotice::GetEnvPacket == Notice::GetEnvPacket
              && clientNotice::GetInstanceWindow == Notice::GetInstanceWindow
              && clientNotice::DeactivateOleSite == Notice::DeactivateOleSite
              && clientNotice::GetOleInPlaceRecord == Notice::GetOleInPlaceRecord
              && clientNotice::GetBookVersion == Notice::GetBookVersion);

// The entry after the last slot is not a function but a pointer with all bits set.
void* const VlxLinkTable[] = {
#define SLOT(number, name, function) reinterpret_cast<void*>(+function),
#include "base/model/linkslots.def"
#undef SLOT
    reinterpret_cast<void*>(UINTPTR_MAX),
};

}

void* const* GetVlxLinkPtr() { return VlxLinkTable; }

ARG LinkReturnZero() { return 0; }

}

// Which table a handle belongs to, and how full the tables are.

#include "platform/inner/handle.h"

#include "platform/holdings.h"
#include "platform/inner/memory.h"

#include <array>

namespace platform {
namespace {

// The array lies inside the function, so it is there before the first table enters itself, even
// when that happens in the constructor of a global in another file. A kind without a table stays
// null; 256 places cover all values of a handle's top byte.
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
    // A fitting top byte isn't enough: the table has to know the handle as alive.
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

std::map<std::string, size_t> TestHoldings()
{
    constexpr std::pair<Kind, const char*> kinds[] = {
        // clang-format off
        {Kind::Block, "global blocks"}, {Kind::Heap, "blocks of heaps"}, {Kind::File, "files"},
        {Kind::Search, "searches"},     {Kind::Context, "contexts"},     {Kind::Pen, "pens"},
        {Kind::Brush, "brushes"},       {Kind::Font, "fonts"},           {Kind::Bitmap, "bitmaps"},
        {Kind::Region, "regions"},      {Kind::Palette, "palettes"},     {Kind::Icon, "icons"},
        {Kind::Metafile, "metafiles"},  {Kind::Menu, "menus"},           {Kind::Accelerators, "tables of keys"},
        {Kind::Key, "registry keys"},   {Kind::Printer, "printers"},     {Kind::Resource, "resources"},
        {Kind::Mutex, "mutexes"},       {Kind::Thread, "threads"},
        // clang-format on
    };
    constexpr size_t slotCount = 65536;
    // Slot 0 is never handed out, hence the 1: with 65,530 slots free, 65,536 - 1 - 65,530 = 5 are
    // in use.
    std::map<std::string, size_t> holdings{{"slots", slotCount - 1 - freeSlotBytes() / slotBytes}};
    for (const auto& [kind, name] : kinds)
        holdings[name] = tableOf(kind) ? tableOf(kind)->count() : 0;
    return holdings;
}

}

// Lists for scripts, made of numbers and texts that are at hand.
#pragma once

#include "base/value/simple.h"
#include "base/value/stack.h"

#include <variant>

namespace base {

using ListItem = std::variant<int, const char*, VALUE>;

// The first item is element 0.
inline Result<VALUE> makeList(ENVPACKET* packet, std::span<const ListItem> items)
{
    VALUE list;
    if (!VALUEnewSTACK(packet, &list, 0))
        return Status::NoMemory;
    // Pushing goes from the last item to the first, because each push lands in front: for 7, 8, 9
    // the pushes are 9, 8, 7, and 7 ends as element 0.
    for (auto item = items.rbegin(); item != items.rend(); ++item) {
        VALUE value;
        int made = 1;
        if (const int* const number = std::get_if<int>(&*item))
            made = VALUEnewFromLong(packet, &value, *number);
        else if (const char* const* const text = std::get_if<const char*>(&*item))
            made = newString(packet, &value, *text);
        else
            value = std::get<VALUE>(*item);
        if (!made || !STACKpushOne(packet, list, value)) {
            // Freeing the list also gives up the items that were pushed before the failure, so the
            // caller gets either a whole list or nothing.
            VALUEfree(packet, list);
            return Status::Failed;
        }
    }
    return list;
}

}

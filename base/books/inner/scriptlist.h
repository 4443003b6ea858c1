// Lists for scripts, made of numbers and texts that are at hand.
#pragma once

#include "base/value/simple.h"
#include "base/value/stack.h"

#include <variant>

namespace classes {

using ListItem = std::variant<int, const char*, VALUE>;

// The first item is element 0. emptyValue after a failure.
inline VALUE makeList(STATUS* status, ENVPACKET* packet, std::span<const ListItem> items)
{
    VALUE list;
    *status = STATUS(Status::NoMemory);
    if (!VALUEnewSTACK(packet, &list, 0))
        return emptyValue;
    *status = STATUS(Status::Failed);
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
            VALUEfree(packet, list);
            return emptyValue;
        }
    }
    *status = 0;
    return list;
}

}

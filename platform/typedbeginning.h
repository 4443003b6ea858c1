// The letters that are typed into a list.
#pragma once

#include "platform/letters.h"
#include "platform/process.h"

#include <algorithm>
#include <string>

namespace platform {

// Those that follow each other within a second are the beginning of an item. One letter again and again goes from item to
// item that begins with it.
class TypedBeginning {
public:
    // The item that is meant now, from 0; below 0: none. textOf answers the text of one.
    int find(char letter, int count, int current, const auto& textOf)
    {
        constexpr uint32_t longestPause = 1000;
        const uint32_t now = GetTickCount();
        if (now - typedAt_ > longestPause)
            letters_.clear();
        typedAt_ = now;
        // A blank alone chooses the current one, where the list has a use for that.
        if (letters_.empty() && letter == ' ')
            return -1;

        const auto search = [&](std::string_view beginning, int first) {
            for (int i = 0; i < count; i++)
                if (const int item = (first + i) % count;
                    IsSameText(std::string_view(textOf(item)).substr(0, beginning.size()), beginning))
                    return item;
            return -1;
        };
        const bool isFirst = letters_.empty();
        int found = isFirst ? -1 : search(letters_ + letter, std::max(current, 0));
        if (found >= 0) {
            letters_ += letter;
            return found;
        }
        const std::string_view alone(&letter, 1);
        if (!isFirst && !IsSameText(letters_, alone))
            return -1;  // a slip of the fingers, which is passed over
        found = search(alone, std::max(current, -1) + 1);
        letters_ = isFirst && found >= 0 ? alone : "";
        return found;
    }

private:
    std::string letters_;
    uint32_t typedAt_ = 0;
};

}

// A file of scrambled records: the head, then for each record a length of 16 bits and so many bytes, then four
// bytes 0. The first length of 0 ends the records.
#pragma once

#include "common/records.h"
#include "ext/cbt/cbt.h"
#include "platform/text.h"

namespace cbt {

// What tells the right keyed password from others.
struct CheckWords {
    uint32_t first = 2166136261;
    uint16_t second = 0;

    static CheckWords of(std::string_view keyedPassword, ScrambleMode mode)
    {
        const bool keepsCase = mode == ScrambleMode::ReducedWithCase;
        CheckWords words;
        for (const char c : keyedPassword) {
            words.first = (words.first ^ uint8_t(keepsCase ? c : CharUpper(c))) * 16777619;
            words.second = uint16_t(words.second * 31 + uint8_t(keepsCase ? c : CharLower(c)));
        }
        return words;
    }

    friend bool operator==(const CheckWords&, const CheckWords&) = default;
};

struct RecordFileHead {
    ScrambleMode mode{};
    uint32_t size = 32;
    CheckWords check = {};
    uint16_t tag = 0x1A07;

    static constexpr void layout(auto& bytes, auto& head)
    {
        bytes.fields(head.mode, head.size, head.check.first, head.check.second);
        bytes.unused(16);
        bytes.fields(head.tag);
    }

    bool accepts(std::string_view keyedPassword) const { return check == CheckWords::of(keyedPassword, mode); }
};
static_assert(storedSize<RecordFileHead>() == 32);

using RecordLength = uint16_t;
constexpr std::string_view endMark("\0\0\0\0", 4);

}

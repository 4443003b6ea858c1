// What scripts call the border styles of controls, and what their records hold for them.
// The bodies lie in base/text/.
#pragma once

#include "base/model/arguments.h"

#include <span>

namespace base {

struct StylePair {
    uint16_t key;    // the value of borderStyle
    uint16_t value;  // in the record
};
using StyleMap = std::span<const StylePair>;

constexpr uint16_t noStyle = 0xFFFF;

// To a ButtonFace.
inline constexpr StylePair buttonStyles[] = {{1, 1}, {12, 7}, {10, 5}, {11, 6},  {0, 2},   {3, 4},
                                             {9, 3}, {13, 8}, {14, 9}, {23, 10}, {24, 11}, {25, 12}};
inline constexpr StylePair fieldStyles[] = {{1, 1}, {0, 0}, {2, 2}, {3, 3}, {4, 4}, {5, 5}};
inline constexpr StylePair comboBoxStyles[] = {{0, 0}, {4, 4}, {5, 5}};

#pragma GCC visibility push(default)

// noStyle when there is none.
uint16_t StyleMapLookup(StyleMap map, uint16_t key);
// 1, which is "none", when there is none.
uint16_t StyleMapReverseLookup(StyleMap map, uint16_t value);
// Their number. The array may be null.
int StyleMapKeys(StyleMap map, uint16_t* keys);
// The answer to BorderStyleChoices, whose arguments are that array and a place for the present key.
ARG answerStyleChoices(StyleMap map, uint16_t value, ARG keys, ARG present);

#pragma GCC visibility pop

}

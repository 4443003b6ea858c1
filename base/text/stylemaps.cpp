// Look-ups in the tables of border styles.

#include "base/model/stylemaps.h"

namespace base {

// Searches a table of pairs from either side and lists its keys; where several pairs match, the
// first counts.
uint16_t StyleMapLookup(StyleMap map, uint16_t key)
{
    const auto found = std::ranges::find(map, key, &StylePair::key);
    return found == map.end() ? noStyle : found->value;
}

uint16_t StyleMapReverseLookup(StyleMap map, uint16_t value)
{
    const auto found = std::ranges::find(map, value, &StylePair::value);
    // An unknown value gives key 1, not noStyle.
    return found == map.end() ? 1 : found->key;
}

int StyleMapKeys(StyleMap map, uint16_t* keys)
{
    // Without a buffer only the number is returned; a buffer needs room for every key.
    if (keys)
        std::ranges::transform(map, keys, &StylePair::key);
    return int(map.size());
}

ARG answerStyleChoices(StyleMap map, uint16_t value, ARG keys, ARG present)
{
    if (present)
        *pointerIn<uint16_t>(present) = StyleMapReverseLookup(map, value);
    return StyleMapKeys(map, pointerIn<uint16_t>(keys));
}

}

// Descriptions of properties: those that classes make from templates, and what any
// of them tells a script.

#include "base/model/properties.h"

#include "base/books/inner/scriptlist.h"
#include "base/store/keywords.h"
#include "base/value/typecodes.h"
#include "common/characters.h"

#include <string>
#include <vector>

namespace base {
namespace {

// Both ends belong to the range. EnumValuesToStack answers nothing for properties numbered within
// it.
constexpr uint16_t firstStandardNumber = 0x4000, lastStandardNumber = 0x4FFF;

bool hasChoices(const PropTemplate& property)
{
    return property.type == PropertyType::Logical || property.type == PropertyType::Enumerated;
}

// Outlives the library that the template came from. It points into itself, and never moves.
struct OwnDescription : StdPropDesc {
    // The template is copied whole first, then each pointer into it is replaced by one to a copy
    // held here. A missing name becomes an empty one, so no text is null.
    explicit OwnDescription(const PropTemplate& from) : StdPropDesc{from}, ownName(from.name ? from.name : "")
    {
        name = ownName.c_str();
        hash = uint16_t(nameHash(ownName));
        // Doubling a single bit and subtracting 1 gives that bit and all below it: 0x40 gives
        // 0x7F. Higher bits of the template are dropped, and so is the range flag, which is why
        // RangeToStack answers empty for such a description.
        flags = uint16_t((from.flags & (2 * PROP_OPTION_C - 1) & ~PROP_HAS_RANGE) | PROP_FROM_TEMPLATE);
        if (hasChoices(from)) {
            // Needed for more than speed: a short string keeps its characters inside itself, so if
            // the vector moved its strings, the pointers taken below would dangle.
            choiceNames.reserve(from.choices.size());
            for (const StdPropEnum& choice : from.choices)
                ownChoices.push_back({choice.value, choiceNames.emplace_back(choice.name ? choice.name : "").c_str()});
        } else {
            low = high = 0;
        }
        // Set after the loop, when ownChoices no longer grows.
        choices = ownChoices;
    }
    // A copy would go on pointing at the names and choices of the one it was made from.
    OwnDescription(const OwnDescription&) = delete;

    std::string ownName;
    std::vector<std::string> choiceNames;
    std::vector<StdPropEnum> ownChoices;
};

}

Result<VALUE> StdPropDesc::InfoToStack(ENVPACKET* packet) const
{
    const auto flag = [&](PropertyFlags bit) {
        VALUE value;
        VALUEnewKEYWORD(packet, &value, TypeCode::Logical, (flags & bit) != 0);
        return value;
    };
    // The items are told apart by position alone. The zeros hold places, so none may be dropped or
    // moved.
    const ListItem items[] = {
        info,
        flag(PROP_READABLE),
        flag(PROP_SETTABLE),
        flag(PROP_INTERNAL),
        flag(PROP_LISTED),
        flag(PROP_OPTION_A),
        0,
        int(type),
        0,
        0,
        int(number),
        flag(PROP_OPTION_B),
        flag(PROP_OPTION_C),
    };
    return makeList(packet, items);
}

Result<VALUE> StdPropDesc::EnumPairsToStack(ENVPACKET* packet) const
{
    if (!hasChoices(*this))
        return emptyValue;
    // The bounds come first, then value and name of each choice. Bounds 1 and 2 with choices
    // "left" and "right" give 1, 2, 1, left, 2, right.
    std::vector<ListItem> items = {low, high};
    for (const StdPropEnum& choice : choices)
        items.insert(items.end(), {choice.value, choice.name});
    return makeList(packet, items);
}

Result<VALUE> StdPropDesc::EnumNamesToStack(ENVPACKET* packet) const
{
    if (!hasChoices(*this))
        return emptyValue;
    std::vector<ListItem> items;
    for (const StdPropEnum& choice : choices)
        items.emplace_back(choice.name);
    return makeList(packet, items);
}

Result<VALUE> StdPropDesc::EnumValuesToStack(ENVPACKET* packet) const
{
    if (!hasChoices(*this) || (uint16_t(number) >= firstStandardNumber && uint16_t(number) <= lastStandardNumber))
        return emptyValue;
    std::vector<ListItem> items;
    for (const StdPropEnum& choice : choices)
        items.emplace_back(choice.value);
    return makeList(packet, items);
}

Result<VALUE> StdPropDesc::RangeToStack(ENVPACKET* packet) const
{
    // Equal bounds count as no range. Types without choices answer empty here even if their flags
    // claim a range.
    if (!hasChoices(*this) || low == high || !(flags & PROP_HAS_RANGE))
        return emptyValue;
    const ListItem items[] = {low, high};
    return makeList(packet, items);
}

Result<std::shared_ptr<const StdPropDesc>> makePropDesc(const PropertyListEntry& entry)
{
    using Shared = std::shared_ptr<const StdPropDesc>;
    // A standard description isn't owned: the pointer is built on an empty one, so it counts no
    // uses and deletes nothing.
    if (!entry.own)
        return Shared(Shared(), StdPropByNumber(entry.standard));
    // Refused before anything is copied, so that no description carries a type outside the known
    // ones.
    if (entry.own->type < PropertyType::Logical || entry.own->type > PropertyType::Last)
        return Status::WrongKind;
    try {
        return Shared(std::make_shared<OwnDescription>(*entry.own));
    } catch (const std::bad_alloc&) {
        return Status::NoMemory;
    }
}

}

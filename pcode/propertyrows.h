// What compiler, store and runtime know of the properties of objects: properties.def as a table. Only the store asks
// which classes have a property, and as what they describe it (base/books/shared/standardproperties.cpp).
#pragma once

#include "common/types.h"
#include "pcode/property.h"
#include "pcode/types.h"

#include <algorithm>
#include <string_view>
#include <vector>

namespace pcode {

// What scripts may do with a property.
enum class Access : uint8_t {
    None,  // they have no word for it
    ReadOnly,
    Refused,  // they may set it as far as the compiler knows; no object lets them
    ReadWrite,
    Chosen,  // the compiler chooses the routine by what is asked
};

constexpr bool mayBeSet(Access access) { return access == Access::ReadWrite || access == Access::Refused; }

enum PropertyFact : uint16_t {
    Undone = 1,      // a number, which undo gives back to an object
    InRecord = 2,    // stands in the object's record: no window, font, device or file has a say, nor the book that asks
    OnlyValue = 4,   // a set leaves names, order and owners of objects as they are, but for the hotwords of a text
    Unseen = 8,      // nothing is repainted after a set
    Keyword = 0x10,  // the word means something else too, so the scanner doesn't take it for the property by itself
    Unlisted = 0x20,   // what classes tell of it says so; they list it all the same
    Described = 0x40,  // by classes
};

struct PropertyRow {
    std::array<char, 24> name = {};
    int16_t type = type::Void;  // of the value in scripts
    Access access = Access::None;
    uint16_t facts = 0;

    constexpr bool has(PropertyFact fact) const { return facts & fact; }
};

constexpr unsigned firstProperty = 0x4000;

inline constexpr auto propertyRows = [] {
    using namespace type;
    using enum Access;
    // Those of edited texts and of controls lie far behind the others, and have no row.
    constexpr auto place = [](unsigned number) { return number < 0x5000 ? number - firstProperty : 0; };
    constexpr size_t count = roomFor({
#define PROPERTY(name, number, ...) place(number),
#define WORDPROPERTY PROPERTY
#define INNERPROPERTY PROPERTY
#include "pcode/properties.def"
    });
    std::array<PropertyRow, count> all;
    const auto add = [&](unsigned number, std::string_view name, int type, Access access, int facts) {
        if (number - firstProperty >= count)
            return;
        PropertyRow& row = all[number - firstProperty];
        if (row.name[0])
            throw "properties.def: this number is there twice";
        row = {.type = int16_t(type), .access = access, .facts = uint16_t(facts)};
        std::ranges::copy(name, row.name.begin());
        // CDMediaPath, but caption.
        if (name[1] >= 'a')
            row.name[0] = char(name[0] + 'a' - 'A');
    };
#define PROPERTY(name, number, type, access, facts, ...) add(number, #name, type, access, (facts) | Described);
#define WORDPROPERTY(name, number, type, access) add(number, #name, type, access, 0);
#define INNERPROPERTY(name, number, ...) add(number, #name, Void, None, 0 __VA_OPT__(| __VA_ARGS__));
#include "pcode/properties.def"
    return all;
}();

inline std::vector<Property> propertiesWith(PropertyFact fact)
{
    std::vector<Property> all;
    for (size_t i = 0; i < propertyRows.size(); i++)
        if (propertyRows[i].has(fact))
            all.push_back(Property(firstProperty + i));
    return all;
}

inline constexpr PropertyRow noPropertyRow;

constexpr const PropertyRow& rowOf(Property property)
{
    const unsigned place = unsigned(property) - firstProperty;
    return place < propertyRows.size() ? propertyRows[place] : noPropertyRow;
}

}

// What classes tell about their properties: names, types, choices. The standard
// properties are described once for all classes (pcode/properties.def); a class
// that differs, or has properties of its own, lists a template instead.
//
// Descriptions only describe: a class's handlers decide what can be read or set.
// The bodies lie in base/books/shared/.
#pragma once

#include "common/result.h"
#include "common/types.h"

#include <memory>
#include <span>
#include <vector>

namespace base {

struct ENVPACKET;

// Extensions may use any number from Logical to Last.
enum class PropertyType : uint16_t {
    Any = 0,
    Logical = 1,
    Text = 2,
    Number = 3,
    List = 4,
    Rectangle = 5,
    Pair = 6,
    Handle = 7,
    Mixed = 8,
    Enumerated = 9,
    RgbColor = 10,
    Color = 11,
    Resource = 12,
    Indents = 13,
    TextFragments = 15,
    Script = 18,
    Last = 22,
};

// All but PROP_FROM_TEMPLATE and PROP_HAS_RANGE are only passed on to whoever asks.
enum PropertyFlags : uint16_t {
    PROP_READABLE = 1,
    PROP_SETTABLE = 2,
    PROP_LISTED = 4,
    PROP_INTERNAL = 8,
    PROP_OPTION_A = 0x10,
    PROP_FROM_TEMPLATE = 0x20,
    PROP_HAS_RANGE = 0x40,
    PROP_OPTION_B = 0x80,
    PROP_OPTION_C = 0x100,

    PROP_READ_ONLY = PROP_READABLE | PROP_LISTED,
    PROP_READ_WRITE = PROP_READ_ONLY | PROP_SETTABLE,
};

// One choice of a logical or enumerated property.
struct StdPropEnum {
    int16_t value = 0;
    const char* name = nullptr;
};

inline constexpr StdPropEnum falseOrTrue[] = {{0, "false"}, {1, "true"}};

struct PropTemplate {
    const char* name = nullptr;
    Property number{};
    PropertyType type = PropertyType::Any;
    uint16_t flags = PROP_READ_WRITE;
    std::span<const StdPropEnum> choices = {};
    int16_t low = 0, high = 0;  // the numbers that a script may give in place of a choice's name
    uint16_t info = 1;
    uint16_t extra = 0;
};

// An entry of a class's property list:
//     constexpr PropertyListEntry list[] = {Property::Caption, ownBorderStyle, Property::Name};
struct PropertyListEntry {
    constexpr PropertyListEntry(Property number) : standard(number) {}
    constexpr PropertyListEntry(const PropTemplate& description) : own(&description) {}

    Property standard{};
    const PropTemplate* own = nullptr;
};

#pragma GCC visibility push(default)

// Each operation makes a new list; emptyValue when the property has nothing of the kind.
struct StdPropDesc : PropTemplate {
    uint16_t hash = 0;  // SymHash of the name

    // Info word, five flags, 0, type, 0, 0, number, two flags.
    Result<VALUE> InfoToStack(ENVPACKET* packet) const;
    // Low, high, then the value and the name of each choice.
    Result<VALUE> EnumPairsToStack(ENVPACKET* packet) const;
    Result<VALUE> EnumNamesToStack(ENVPACKET* packet) const;
    // Not for the numbers of standard properties.
    Result<VALUE> EnumValuesToStack(ENVPACKET* packet) const;
    Result<VALUE> RangeToStack(ENVPACKET* packet) const;
};

// What a class row keeps for an entry of its list: the standard description (null for
// a number without one), or a copy of the template that owns its texts. WrongKind
// for a template of no known type.
Result<std::shared_ptr<const StdPropDesc>> makePropDesc(const PropertyListEntry& entry);

// Null for a number without a description; beyond the table that is an internal error.
const StdPropDesc* StdPropByNumber(Property number);
// How far the property's number lies behind the first standard one, or noStandardProperty.
uint16_t LookupStdPropByName(const char* name);

#pragma GCC visibility pop

// What a built-in class has, but for the templates that it lists itself.
std::vector<PropertyListEntry> standardPropertiesOf(ObjectClass objectClass);

constexpr uint16_t noStandardProperty = 0xFFFF;

}

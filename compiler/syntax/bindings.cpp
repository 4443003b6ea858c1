// Bindings by number, made from the tables of pcode/.
//
// Only extension properties change while the program runs: each compilation
// binds those that it meets before it asks for them.

#include "compiler/inner/bindings.h"

#include "pcode/accessors.h"
#include "pcode/propertyrows.h"
#include "pcode/systemproperties.h"

#include <array>

namespace compiler {
namespace {

// Holds three tables that tell by which routines, and as which type, the value of a property is
// read and set. Two are built at compile time from the rows of pcode/. The third starts empty, and
// MakeExtensionPropertyEntry has to fill a slot before FindPropertyEnviron can answer for its
// number. A lookup subtracts the first number of the table and answers null for a slot that is
// outside or empty; otherwise the answer points into the table itself. Entries get a getter unless
// their access is Chosen, and a setter only if mayBeSet agrees.
constexpr PropertyEnviron bind(PropertyEnviron entry, Access access, Routine getter, Routine setter)
{
    if (access != Access::Chosen)
        entry.get = &getCfun(getter);
    if (mayBeSet(access))
        entry.set = &getCfun(setter);
    return entry;
}

constexpr auto propertiesOfObjects = [] {
    std::array<PropertyEnviron, propertyRows.size()> all;
    for (unsigned i = 0; i < all.size(); i++) {
        const PropertyRow& row = propertyRows[i];
        // A row without access still takes up its slot, because a property's number is
        // firstProperty plus the index of its row. The slot has no name, and by that the lookup
        // knows it as empty.
        if (row.access != Access::None)
            all[i] = bind({.name = row.name.data(),
                           .valueType = row.type,
                           .number = uint16_t(firstProperty + i),
                           .ofObject = true,
                           .keyword = row.has(Keyword)},
                          row.access, accessorsOf(row.type).get, accessorsOf(row.type).set);
    }
    return all;
}();

constexpr auto propertiesOfSystem = [] {
    using namespace type;
    // The id is index and number at once. Ids that no row uses leave a slot without a name, and an
    // id beyond the table can't compile, as the array is filled in a constant expression.
    std::array<PropertyEnviron, systemPropertyCount> all;
#define SYSTEMPROPERTY(id, word, type, may, ...) \
    all[id] = bind({.name = #word, .valueType = type, .number = id}, Access::may, accessorsOf(type).getSystem, \
                   accessorsOf(type).setSystem);
#include "pcode/systemproperties.def"
    return all;
}();

// Entries here get no name, so ofObject tells whether a slot is filled. A new entry for the same
// number overwrites the old one, also for whoever still holds a pointer to it.
std::array<PropertyEnviron, extensionPropertyCount> extensionProperties;

// How values of an extension's property travel, by the type code that the
// extension gives it.
struct ExtensionType {
    Routine get, set;
    int16_t valueType;
};

// Codes may share routines and differ in the type alone: 7, 10 and 11 all use PropGetDword and
// PropSetDword, but give Dword, RgbColor and Color. An unknown code gives valueType 0, by which
// MakeExtensionPropertyEntry rejects it.
constexpr ExtensionType extensionType(unsigned code)
{
    using enum Routine;
    switch (code) {
    case 1:
        return {PropGetBool, PropSetBool, -type::Bool};
    case 2:
    case 18:
        return {PropGetString, PropSetString, -type::String};
    case 3:
        return {PropGetWord, PropSetWord, -type::Word};
    case 4:
    case 13:
        return {PropGetStack, PropSetStack, type::Stack};
    case 5:
        return {PropGetRect, PropSetRect, type::Rect};
    case 6:
        return {PropGetPoint, PropSetPoint, -type::Point};
    case 7:
        return {PropGetDword, PropSetDword, -type::Dword};
    case 8:
        return {PropGetValue, PropSetValue, type::Value};
    case 9:
        return {PropGetNumberText, PropSetNumberText, type::Value};
    case 10:
        return {PropGetDword, PropSetDword, -type::RgbColor};
    case 11:
        return {PropGetDword, PropSetDword, -type::Color};
    case 12:
        return {PropGetResource, PropSetResource, type::Value};
    case 14:
        return {PropGetInt, PropSetInt, -type::Int};
    case 15:
        return {PropGetLong, PropSetLong, -type::Long};
    case 16:
        return {PropGetReal, PropSetReal, type::Value};
    case 17:
        return {PropGetValueSlot, PropSetValueSlot, type::Value};
    case 19:
    case 20:
    case 21:
        return {PropGetRaw, PropSetRaw, type::Value};
    case 22:
        return {PropGetColor, PropSetColor, type::Value};
    default:
        return {};
    }
}

// The entry of a number in a table that begins with another one.
template<class Table> auto find(const Table& table, unsigned first, unsigned number, auto filled)
{
    const unsigned slot = number - first;  // huge for a number below the first
    // The bound is tested first, so nothing outside the table is read. The member that filled
    // points to is null or false in an empty slot.
    return slot < table.size() && table[slot].*filled ? &table[slot] : nullptr;
}

}

const PropertyEnviron* FindPropertyEnviron(unsigned property)
{
    // This only chooses the table; find checks whether the number has an entry there.
    if (property >= firstExtensionProperty)
        return find(extensionProperties, firstExtensionProperty, property, &PropertyEnviron::ofObject);
    return find(propertiesOfObjects, firstProperty, property, &PropertyEnviron::name);
}

const PropertyEnviron* FindSysPropertyEnviron(unsigned number)
{
    return find(propertiesOfSystem, 0, number, &PropertyEnviron::name);
}

bool MakeExtensionPropertyEntry(unsigned property, unsigned typeCode)
{
    const ExtensionType type = extensionType(typeCode);
    // Both tests come before the write, so an answer of false leaves the table as it was. The
    // subtraction is unsigned: a number below firstExtensionProperty wraps to a huge one and fails
    // as well.
    if (property - firstExtensionProperty >= extensionProperties.size() || !type.valueType)
        return false;
    extensionProperties[property - firstExtensionProperty] = {.get = &getCfun(type.get),
                                                              .set = &getCfun(type.set),
                                                              .valueType = type.valueType,
                                                              .number = uint16_t(property),
                                                              .ofObject = true};
    return true;
}

}

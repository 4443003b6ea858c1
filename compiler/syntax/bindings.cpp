// Bindings by number, made from tokens.def, functions.def and properties.def.
//
// Only extension properties change while the program runs: each compilation
// binds those that it meets before it asks for them.

#include "compiler/inner/bindings.h"

#include "base/store/numbers.h"
#include "compiler/inner/trace.h"
#include "pcode/accessors.h"

#include <array>

namespace compiler {

namespace {

enum class Access { ReadWrite, ReadOnly, Chosen };

enum class Owner { Object, ObjectKeyword, System };

constexpr PropertyEnviron property(Owner owner, unsigned number, const char* name, int valueType, Access access)
{
    const Accessors by = accessorsOf(valueType);
    PropertyEnviron entry{.name = name,
                          .valueType = int16_t(valueType),
                          .number = uint16_t(number),
                          .ofObject = owner != Owner::System,
                          .keyword = owner == Owner::ObjectKeyword};
    if (access != Access::Chosen)
        entry.get = &getCfun(owner == Owner::System ? by.getSystem : by.get);
    if (access == Access::ReadWrite)
        entry.set = &getCfun(owner == Owner::System ? by.setSystem : by.set);
    return entry;
}

constexpr unsigned firstProperty = 0x4000;

struct Properties {
    std::array<PropertyEnviron, 680> ofObjects;
    std::array<PropertyEnviron, 180> ofSystem;
};

constexpr Properties properties = [] {
    using namespace type;
    Properties all;
#define PROPERTY(number, name, type, access) \
    all.ofObjects[int(Property::number) - firstProperty] = \
        property(Owner::Object, int(Property::number), name, type, Access::access);
#define KEYWORDPROPERTY(number, name, type, access) \
    all.ofObjects[int(Property::number) - firstProperty] = \
        property(Owner::ObjectKeyword, int(Property::number), name, type, Access::access);
#define SYSTEMPROPERTY(number, name, type, access) \
    all.ofSystem[number] = property(Owner::System, number, #name, type, Access::access);
#include "pcode/properties.def"
#include "pcode/systemproperties.def"
    return all;
}();

std::array<PropertyEnviron, extensionPropertyCount> extensionProperties;

// In the place of a routine: the number has no binding, or one whose code
// chooses the routine.
constexpr Routine None{0xFFFF}, Chosen{0xFFFE};

constexpr CallEnviron call(Routine routine, int flags)
{
    return {routine == Chosen ? nullptr : &getCfun(routine), uint16_t(flags), true};
}

constexpr unsigned firstToken = 257;

constexpr std::array<CallEnviron, 431> tokens = [] {
    using enum Routine;
    std::array<CallEnviron, 431> all;
    const auto bind = [&](unsigned token, Routine routine, int flags) {
        if (routine != None)
            all[token - firstToken] = call(routine, flags);
    };
#define COMMAND(token, routine, flags, ...) bind(token, routine, flags);
#define OPERATOR(token, routine, flags, sign) bind(token, routine, flags);
#define CONSTANTWORD(token, word, otherwise, number)
#define FORM(token, routine, flags) bind(token, routine, flags);
#include "compiler/tokens.def"
    return all;
}();

constexpr std::array<CallEnviron, 383> functions = [] {
    using enum Routine;
    std::array<CallEnviron, 383> all;
#define FUNCTION(number, routine, flags, ...) all[number] = call(routine, flags);
#include "compiler/functions.def"
    return all;
}();

// How values of an extension's property travel, by the type code that the
// extension gives it.
struct ExtensionType {
    Routine get, set;
    int16_t valueType;
};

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
        return {None, None, type::Void};
    }
}

// The entry of a number in a table that begins with another one.
template<class Table> auto find(const Table& table, unsigned first, unsigned number, auto filled)
{
    const unsigned slot = number - first;  // huge for a number below the first
    return slot < table.size() && table[slot].*filled ? &table[slot] : nullptr;
}

}

const PropertyEnviron* FindPropertyEnviron(unsigned property)
{
    if (property >= firstExtensionProperty)
        return find(extensionProperties, firstExtensionProperty, property, &PropertyEnviron::ofObject);
    return find(properties.ofObjects, firstProperty, property, &PropertyEnviron::name);
}

const PropertyEnviron* FindSysPropertyEnviron(unsigned number)
{
    return find(properties.ofSystem, 0, number, &PropertyEnviron::name);
}

const CallEnviron* FindTokenEnviron(unsigned token)
{
    const CallEnviron* const found = find(tokens, firstToken, token, &CallEnviron::bound);
    if (!found)
        compAnnotate(TRACE_BINDINGS, "Missing token %d", int(token));
    return found;
}

const CallEnviron* FindFunctionEnviron(unsigned function) { return find(functions, 0, function, &CallEnviron::bound); }

bool MakeExtensionPropertyEntry(unsigned property, unsigned typeCode)
{
    const ExtensionType type = extensionType(typeCode);
    if (property - firstExtensionProperty >= extensionProperties.size() || type.get == None)
        return false;
    extensionProperties[property - firstExtensionProperty] = {.get = &getCfun(type.get),
                                                              .set = &getCfun(type.set),
                                                              .valueType = type.valueType,
                                                              .number = uint16_t(property),
                                                              .ofObject = true};
    return true;
}

}

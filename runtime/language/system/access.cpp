// The routines through which compiled scripts read and set the properties of the system, a pair for each type.

#include "runtime/language/inner/systemproperty.h"

#include "pcode/routinecalls.h"
#include "runtime/machine/systemvalues.h"

namespace runtime {
namespace {

// Takes a property of the system by its number, checks that the request fits it, and passes the
// call on to the row that reads or sets it. findAccess finds the row among those of six topics,
// while families and reaches are worked out at compile time from the list in systemproperties.def.
// The typed routines only convert values and name their family; the checks are made in get and
// set. A read that fails a check gives 0, while a failed write may raise a script error, depending
// on the family.
const SystemAccess* findAccess(uint16_t number)
{
    // Built on the first call and then kept. It holds pointers into the topics' own rows, so those
    // must last as long as the program.
    static const auto byNumber = [] {
        std::array<const SystemAccess*, systemPropertyCount> all{};
        for (const auto topic : {stateProperties(), surroundingProperties(), localeProperties(), defaultProperties(),
                                 startupProperties(), printerProperties()})
            for (const SystemAccess& access : topic) {
                // Without this, the later of two rows for one property would silently replace the
                // earlier one.
                assert(!all[size_t(access.property)]);
                all[size_t(access.property)] = &access;
            }
// Turns each entry of the list into a check that some topic has a row for it. Where assert is
// compiled out, a gap stays null and get and set have to cope with it.
#define SYSTEMPROPERTY(number, name, ...) assert(all[number] && #name " has no row in runtime/language/system/");
#include "pcode/systemproperties.def"
        return all;
    }();
    return number < byNumber.size() ? byNumber[number] : nullptr;
}

// Only damaged code asks for a property by a routine of another type, and must not get a number taken for an address.
enum class Family { Logical, Word, Dword, Point, Text, Value };

constexpr auto families = [] {
    using namespace pcode;
    using namespace pcode::type;
    // The order matters. Positive types and Double are values before any size is looked at, and
    // Bool, String and Point are picked out by type. Of the rest, 4 bytes make a Dword and any
    // other size a Word.
    const auto familyOf = [](int type) {
        return type > 0 || type == -Double ? Family::Value
            : type == -Bool                ? Family::Logical
            : type == -String              ? Family::Text
            : type == -pcode::type::Point  ? Family::Point
            : valueType(type).bytes == 4   ? Family::Dword
                                           : Family::Word;
    };
    std::array<Family, systemPropertyCount> all{};
#define SYSTEMPROPERTY(number, name, type, ...) all[number] = familyOf(type);
#include "pcode/systemproperties.def"
    return all;
}();

struct SystemReach {
    pcode::Reach reading, setting;
};

constexpr auto reaches = [] {
    using enum pcode::Reach;
    std::array<SystemReach, systemPropertyCount> all{};
#define SYSTEMPROPERTY(number, name, type, access, reading, setting) all[number] = {reading, setting};
#include "pcode/systemproperties.def"
    return all;
}();

// Inside needs no permission; any other reach is decided by mayReach at the time of the call.
bool mayGo(pcode::Reach reach) { return reach == pcode::Reach::Inside || pcode::mayReach(reach); }

ARG get(Family family, uint16_t number)
{
    const SystemAccess* const access = findAccess(number);
    // findAccess gives null for a number past the table and the test stops there, so families and
    // reaches are indexed only within their bounds.
    if (!access || !access->get || families[number] != family || !mayGo(reaches[number].reading))
        return 0;
    // The row passes its own property along, so that one function can serve several rows.
    return access->get(access->property);
}

void set(Family family, uint16_t number, ARG value)
{
    const SystemAccess* const access = findAccess(number);
    if (access && access->set && families[number] == family) {
        // A setting that is out of reach is dropped without an error; the errors below are for a
        // missing setter or another family.
        if (mayGo(reaches[number].setting))
            access->set(access->property, value);
    } else if (family == Family::Word) {
        // A Word without a fitting setter gets this error and Logical, Dword and Point get
        // Internal, while Text and Value are ignored silently.
        raiseError(SeverityNumber, ScriptError::OnlyForAuthors);
    } else if (family != Family::Text && family != Family::Value) {
        raiseError(SeverityNumber, ScriptError::Internal);
    }
}

bool GetSysPropLogical(uint16_t number) { return get(Family::Logical, number); }
uint16_t GetSysPropWord(uint16_t number) { return uint16_t(get(Family::Word, number)); }
uint32_t GetSysPropDword(uint16_t number) { return uint32_t(get(Family::Dword, number)); }
POINT GetSysPropPoint(uint16_t number) { return pointIn(get(Family::Point, number)); }
// Here the 0 of a refused read becomes the empty value, so scripts don't get a bare 0 as a VALUE.
VALUE GetSysPropString(uint16_t number) { return valueOr(get(Family::Text, number)); }
VALUE GetSysPropValue(uint16_t number) { return valueOr(get(Family::Value, number)); }

void SetSysPropLogical(uint16_t number, bool value) { set(Family::Logical, number, value); }
void SetSysPropWord(uint16_t number, uint16_t value) { set(Family::Word, number, value); }
void SetSysPropDword(uint16_t number, uint32_t value) { set(Family::Dword, number, value); }
void SetSysPropPoint(uint16_t number, POINT value) { set(Family::Point, number, packed(value)); }
void SetSysPropString(uint16_t number, const char* text) { set(Family::Text, number, toArg(text)); }
void SetSysPropValue(uint16_t number, VALUE value) { set(Family::Value, number, value.word); }

// A reader has no command window.
VALUE commandWindowText() { return emptyValue; }
VALUE brisInternalTest(const char*) { return logicalValue(1); }

}

// Answers only for properties of the Value family; for any other the result is the empty value.
VALUE systemValue(SystemProperty property) { return GetSysPropValue(uint16_t(property)); }

// The List and Rect names lead to the Value functions, so their properties must belong to the
// Value family to pass the check.
BUILTIN(GetSysPropLogical, GetSysPropLogical)
BUILTIN(GetSysPropWord, GetSysPropWord)
BUILTIN(GetSysPropDword, GetSysPropDword)
BUILTIN(GetSysPropPoint, GetSysPropPoint)
BUILTIN(GetSysPropString, GetSysPropString)
BUILTIN(GetSysPropList, GetSysPropValue)
BUILTIN(GetSysPropRect, GetSysPropValue)
BUILTIN(GetSysPropValue, GetSysPropValue)
BUILTIN(SetSysPropLogical, SetSysPropLogical)
BUILTIN(SetSysPropWord, SetSysPropWord)
BUILTIN(SetSysPropDword, SetSysPropDword)
BUILTIN(SetSysPropPoint, SetSysPropPoint)
BUILTIN(SetSysPropString, SetSysPropString)
BUILTIN(SetSysPropList, SetSysPropValue)
BUILTIN(SetSysPropRect, SetSysPropValue)
BUILTIN(SetSysPropValue, SetSysPropValue)
BUILTIN(CommandWindowGet, commandWindowText)
BUILTIN_WITHOUT_ACTION(CommandWindowSet)
BUILTIN(BrisInternalTest, brisInternalTest)

}

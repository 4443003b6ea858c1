// The built-in routines of the script language, as compiler and machine see
// them: routines.def made into a table. Functions of the runtime enter
// themselves with BUILTIN in routinecalls.h.
#pragma once

#include "pcode/reach.h"
#include "pcode/types.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <span>

namespace pcode {

enum class Routine : uint16_t {
#define ROUTINE(id, name, ...) name = id,
#define FUNCTION ROUTINE
#include "pcode/routines.def"
};

enum RoutineFlag : uint16_t {
    CFUN_USES_IT = 0x0001,            // the calling handler needs its It slot
    CFUN_USES_TARGET = 0x000C,        // ... and its own copies of self and target
    CFUN_EXECUTES_TEXT = 0x0010,      // runs a text inside the calling handler
    CFUN_EVALUATES_TEXT = 0x0020,     // ... and leaves its value
    CFUN_TAKES_LIST = 0x0040,         // a script gives any number of arguments, and the routine gets them as one list
    CFUN_RESULT_BY_ADDRESS = 0x0080,  // the first word is the address of room for the result
    CFUN_CONTINUES_IN_TEXT = 0x0100,  // the result is the address of code to run next
    CFUN_BY_NAME = 0x0200,            // a function that scripts call by the name of its row
    CFUN_OPTIONAL_TAIL = 0x0400,      // arguments after the second may be missing
    CFUN_RESERVE_RESULT = 0x0800,     // room for the result, whose address the routine doesn't get
    CFUN_TAKES_INPUT =
        0x1000,  // hears or takes the user's keys and clicks: does nothing while these aren't for the script
};

// Arguments that the compiler supplies itself, in the place of a type.
enum SuppliedArgument : int16_t {
    ARG_IT = 1000,                // value of It
    ARG_TEXT_RECORD_SLOT = 1001,  // frame offset of the variables record
    ARG_VARIABLE_TABLE = 1002,    // address of the handler's variable table, or 0
    ARG_THREE_GIVEN = 1003,       // whether the script gave three arguments
    ARG_SPECIAL_8 = 1004,         // the runtime's environment
    ARG_CONTINUATION = 1005,      // where the handler goes on after the text
    ARG_IT_SLOT = 1006,           // frame offset of It
    ARG_REMAINING_COUNT = 1008,   // how many arguments follow (on the stack: lie below)
    ARG_CHUNK = 1009,             // 16 bytes: a range of a text and what holds it
};

struct Cfun {
    const char* name = nullptr;  // null: no routine has this id
    uint16_t id = 0;
    uint8_t kind = 0;  // opcode of the call, 30 to 35
    Reach reach = Reach::Inside;
    uint16_t flags = 0;
    int16_t result = 0;
    uint8_t declared = 0;
    std::array<int16_t, 8> types{};  // as the routine receives them

    constexpr bool is(Routine one) const { return id == uint16_t(one); }
    constexpr std::span<const int16_t> received() const { return {types.data(), declared}; }
    constexpr bool calleePops() const { return kind >= 33; }
    constexpr bool allowsOmittedArgs() const { return flags & CFUN_OPTIONAL_TAIL; }

    // Arguments that a script gives, and the type of the n-th (from 0, in the
    // order of the script; 0 when there is none).
    constexpr unsigned getArgCount() const;
    constexpr int getArgType(unsigned n) const;

    // Bytes on the stack that the call removes; 0 when their number varies.
    constexpr unsigned argumentBytes() const;
};

constexpr bool isSupplied(int type) { return type >= ARG_IT; }

constexpr unsigned argumentBytes(int type) { return type == ARG_CHUNK ? 16 : isSupplied(type) ? 4 : stackBytes(type); }

constexpr unsigned Cfun::getArgCount() const
{
    unsigned count = 0;
    for (int type : received())
        count += !isSupplied(type);
    return count;
}

constexpr int Cfun::getArgType(unsigned n) const
{
    for (unsigned i = 0; i < declared; ++i) {
        const int type = types[calleePops() ? declared - 1 - i : i];
        if (!isSupplied(type) && n-- == 0)
            return type;
    }
    // Any value, then as many texts as the script likes.
    if (is(Routine::ExpandString))
        return n == 0 ? type::Value : type::String;
    return type::Void;
}

constexpr unsigned Cfun::argumentBytes() const
{
    if (!calleePops())
        return 0;
    unsigned bytes = flags & CFUN_RESULT_BY_ADDRESS ? 4 : 0;
    for (int type : received())
        bytes += pcode::argumentBytes(type);
    return bytes;
}

inline constexpr auto routines = [] {
    using namespace type;
    using enum Reach;
    constexpr size_t count = roomFor({
#define ROUTINE(id, ...) id,
#define FUNCTION ROUTINE
#include "pcode/routines.def"
    });
    std::array<Cfun, count> all;
    const auto add = [&](Cfun row, std::initializer_list<int> types) {
        for (int type : types)
            row.types[row.declared++] = int16_t(type);
        all[row.id] = row;
    };
#define ROUTINE(id, name, kind, reach, flags, result, ...) add({#name, id, kind, reach, flags, result}, {__VA_ARGS__});
#define FUNCTION(id, name, kind, reach, flags, ...) ROUTINE(id, name, kind, reach, (flags) | CFUN_BY_NAME, __VA_ARGS__)
#include "pcode/routines.def"
    return all;
}();

// The descriptor of a routine, or none.
constexpr const Cfun* getCfun(unsigned id)
{
    return id < routines.size() && routines[id].name ? &routines[id] : nullptr;
}

constexpr const Cfun& getCfun(Routine routine) { return routines[size_t(routine)]; }

}

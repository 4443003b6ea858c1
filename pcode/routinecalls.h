// How a function of the runtime becomes a built-in routine. The file that holds
// it enters it with one line:
//
//     VALUE copyObject(VALUE destination, VALUE object);
//     BUILTIN(CopyObject, copyObject)
//
// Its parameters are those of the row CopyObject in routines.def; a function
// with other ones doesn't compile. They have these C++ types:
//
//     -String                  const char* or std::string_view, null when the script gave none
//     other native types       the number of that size (Bool: bool, Double: double,
//                              Number: the 16-byte record, Point: POINT)
//     script values, ARG_IT    VALUE
//     ARG_CHUNK                any record of 16 bytes
//     other supplied ones      uint32_t (ARG_THREE_GIVEN: bool)
//
// The result follows the same rules; a const char* must point into the address region.
// Routines with a varying number of arguments (opcodes 30 to 32) may take one
// parameter more, const uint32_t*: the words that follow those in the row.
#pragma once

#include "common/types.h"
#include "pcode/routines.h"
#include "platform/memory.h"

#include <cstring>
#include <tuple>
#include <type_traits>
#include <utility>

namespace pcode {

struct RoutineCall {
    const uint32_t* stack = nullptr;  // top of the stack, where the arguments begin
    double floating = 0;              // result of a routine that answers a Double
};

// Answers the word to push, whatever it is when the call pushes none.
using RoutineFunction = uint32_t (*)(RoutineCall&);

// Null: no routine has the number. The runtime has the functions, and doesn't link when one of them is missing.
extern std::array<RoutineFunction, routines.size()> routineFunctions;

// Whether the running script may go that far. If not, the script error says so. The runtime has it, and the next one.
bool mayReach(Reach reach);
// Whether the user's keys and clicks are for the running script now.
bool isInputForScript();

namespace calls {

template<int Type, class T> constexpr bool fits()
{
    constexpr bool record = std::is_trivially_copyable_v<T> && std::is_class_v<T> && sizeof(T) == 16;
    if constexpr (Type == ARG_CHUNK || Type == -type::Number)
        return record;
    else if constexpr (Type == ARG_IT || (Type > 0 && !isSupplied(Type)))
        return std::is_same_v<T, VALUE>;
    else if constexpr (Type == ARG_THREE_GIVEN || Type == -type::Bool)
        return std::is_same_v<T, bool>;
    else if constexpr (isSupplied(Type) || Type == -type::Pointer)
        return std::is_same_v<T, uint32_t>;
    else if constexpr (Type == -type::String)
        return std::is_same_v<T, const char*> || std::is_same_v<T, std::string_view>;
    else if constexpr (Type == -type::Point)
        return std::is_same_v<T, POINT>;
    else if constexpr (Type == -type::Double)
        return std::is_same_v<T, double>;
    else
        return std::is_integral_v<T> && sizeof(T) == valueType(Type).bytes;
}

template<class T> T load(const uint32_t* word)
{
    if constexpr (std::is_same_v<T, std::string_view>) {
        // Compiled code may come from anywhere: an address is checked before use.
        return TextAt(*word, slotBytes).value_or(std::string_view());
    } else if constexpr (std::is_same_v<T, const char*>) {
        return load<std::string_view>(word).data();
    } else if constexpr (std::is_same_v<T, POINT>) {
        return {int16_t(*word), int16_t(*word >> 16)};
    } else if constexpr (std::is_same_v<T, bool>) {
        return uint16_t(*word) != 0;
    } else {
        T value;
        std::memcpy(static_cast<void*>(&value), word, sizeof value);
        return value;
    }
}

template<class T> uint32_t word(const T& result)
{
    if constexpr (std::is_same_v<T, VALUE>)
        return result.word;
    else if constexpr (std::is_same_v<T, const char*>)
        return AddrOf(result);
    else if constexpr (std::is_same_v<T, POINT>)
        return MAKELONG(uintptr_t(result.x), uintptr_t(result.y));
    else
        return uint32_t(std::make_unsigned_t<std::conditional_t<std::is_same_v<T, bool>, uint8_t, T>>(result));
}

template<Routine name, class R, class... P> struct Caller {
    static constexpr const Cfun& row = getCfun(name);
    static constexpr bool byAddress = row.flags & CFUN_RESULT_BY_ADDRESS;
    static constexpr size_t given = row.declared;

    static_assert(sizeof...(P) == given || (!row.calleePops() && sizeof...(P) == given + 1),
                  "routines.def lists another number of arguments");

    template<size_t i> static constexpr size_t offset()
    {
        size_t bytes = byAddress ? 4 : 0;
        for (size_t before = 0; before < i; ++before)
            bytes += argumentBytes(row.types[before]);
        return bytes / 4;
    }

    template<size_t i> static auto argument(const RoutineCall& call)
    {
        using T = std::tuple_element_t<i, std::tuple<P...>>;
        if constexpr (i == given) {
            static_assert(std::is_same_v<T, const uint32_t*>, "further arguments are words on the stack");
            return call.stack + offset<i>();
        } else {
            static_assert(fits<row.types[i], T>(), "routines.def gives this argument another type");
            return load<T>(call.stack + offset<i>());
        }
    }

    template<R (*function)(P...)> static uint32_t call(RoutineCall& call)
    {
        return [&]<size_t... i>(std::index_sequence<i...>) -> uint32_t {
            if constexpr (std::is_void_v<R>) {
                static_assert(row.result == type::Void, "routines.def gives it a result");
                function(argument<i>(call)...);
                return 0;
            } else if constexpr (row.result == type::Void) {
                static_assert(row.kind == 35 && std::is_same_v<R, uint32_t>, "routines.def gives it no result");
                return function(argument<i>(call)...);
            } else {
                static_assert(fits<row.result, R>(), "routines.def gives it another result");
                const R result = function(argument<i>(call)...);
                if constexpr (byAddress) {
                    // Nearly always the room that the script has left below the arguments.
                    if (call.stack[0] - AddrOf(call.stack) <= 64 || InRegion(call.stack[0], sizeof result))
                        std::memcpy(PtrOf(call.stack[0]), &result, sizeof result);
                    return 0;
                } else if constexpr (std::is_same_v<R, double>) {
                    call.floating = result;
                    return 0;
                } else {
                    return word(result);
                }
            }
        }(std::index_sequence_for<P...>{});
    }
};

template<Routine name, class R, class... P> Caller<name, R, P...> callerOf(R (*)(P...));

// "No value", or 0.
constexpr uint32_t answerWithoutAction(const Cfun& row) { return row.result > 0 ? 0x04000001 : 0; }

template<Routine name, auto function> uint32_t run(RoutineCall& call)
{
    constexpr const Cfun& row = getCfun(name);
    if (row.flags & CFUN_TAKES_INPUT && !isInputForScript())
        return answerWithoutAction(row);
    if (row.reach != Reach::Inside && !mayReach(row.reach))
        return 0;
    return decltype(callerOf<name>(function))::template call<function>(call);
}

}

}

#define BUILTIN(name, function) \
    extern "C" uint32_t builtin##name(pcode::RoutineCall& call) \
    { \
        return pcode::calls::run<pcode::Routine::name, &function>(call); \
    }

// For words that scripts may still use and that do nothing.
#define BUILTIN_WITHOUT_ACTION(name) \
    extern "C" uint32_t builtin##name(pcode::RoutineCall&) \
    { \
        return pcode::calls::answerWithoutAction(pcode::getCfun(pcode::Routine::name)); \
    }

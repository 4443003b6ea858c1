// For a library's missing.cpp: functions that are declared and called, and have
// no body. Whoever calls one gets a failure in the form that he looks for.
#pragma once

#include "common/result.h"

#include <algorithm>
#include <cstdio>

namespace missing {

template<size_t size> struct Name {
    constexpr Name(const char (&name)[size]) { std::copy_n(name, size, text); }
    char text[size];
};

// A library adds its own for the first arguments that can take a failure.
inline void fail(STATUS* status)
{
    if (status)
        *status = STATUS(Status::NotSupported);
}
template<class First> void failFirst(First& first, auto&...)
{
    if constexpr (requires { fail(first); } && std::is_pointer_v<First>)
        fail(first);
}
inline void failFirst() {}

template<Name name, class Function> struct Body;
template<Name name, class R, class... Parameters> struct Body<name, R(Parameters...)> {
    using Type = R(Parameters...);  // without the default arguments, which may not be given twice

    static R call(Parameters... arguments)
    {
        static bool told = false;
        if (!std::exchange(told, true))
            std::fprintf(stderr, "Vellumia: %s is not available.\n", name.text);
        failFirst(arguments...);
        if constexpr (std::is_void_v<R>)
            return;
        else if constexpr (std::is_same_v<R, Status> || requires(R result) { statusOf(result), result.status(); })
            return Status::NotSupported;
        else if constexpr (std::is_default_constructible_v<R>)
            return R{};
        else
            std::abort();
    }
};

}

// The loader asks the first function for the body of the second, whose type is that of its declaration.
#define MISSING(function) \
    extern "C" { \
    [[gnu::used, gnu::no_sanitize("address", "undefined")]] static decltype(&function) bodyOf_##function() \
    { \
        return &::missing::Body<#function, decltype(function)>::call; \
    } \
    } \
    ::missing::Body<#function, decltype(function)>::Type function __attribute__((ifunc("bodyOf_" #function)));

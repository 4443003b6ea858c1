// A value, or the reason why there is none, and the step from there to the
// status byte that exported functions fill.
#pragma once

#include "common/status.h"

#include <cassert>
#include <new>
#include <optional>
#include <type_traits>
#include <utility>

template<class T> class [[nodiscard]] Result {
public:
    Result(T value) : value_(std::move(value)) {}
    Result(Status reason) : reason_(reason) { assert(reason != Status::Ok); }

    explicit operator bool() const { return value_.has_value(); }
    T& operator*() { return *value_; }
    const T& operator*() const { return *value_; }
    T* operator->() { return &*value_; }
    const T* operator->() const { return &*value_; }
    T valueOr(T other) const { return value_ ? *value_ : std::move(other); }
    Status status() const { return reason_; }

private:
    std::optional<T> value_;
    Status reason_ = Status::Ok;
};

// Done, or the reason why not.
template<> class [[nodiscard]] Result<void> {
public:
    Result(Status reason = Status::Ok) : reason_(reason) {}

    explicit operator bool() const { return reason_ == Status::Ok; }
    Status status() const { return reason_; }

private:
    Status reason_;
};

constexpr Status statusOf(Status status) { return status; }
constexpr Status statusOf(STATUS byte) { return Status(byte); }
template<class T> Status statusOf(const Result<T>& result) { return result.status(); }

// Leaves the function with the reason when a Result, a Status or a status byte tells of a failure.
#define TRY(...) \
    do { \
        if (const Status reason_ = statusOf(__VA_ARGS__); reason_ != Status::Ok) \
            return reason_; \
    } while (false)

// The same, and takes the value: TRY_SET(Segment* segment, load(number));
#define TRY_SET(variable, ...) TRY_SET_AS(TRY_NAME(__COUNTER__), variable, __VA_ARGS__)
#define TRY_SET_AS(result, variable, ...) \
    auto result = __VA_ARGS__; \
    if (!result) \
        return result.status(); \
    variable = std::move(*result)
#define TRY_NAME(number) TRY_JOIN(tried, number)
#define TRY_JOIN(a, b) a##b

// Calls an exported function, whose first argument is the status byte, and answers a Result:
//     TRY_SET(OP record, ask(ObjLock, file, handle));
template<class R, class... Parameters, class... Arguments>
Result<R> ask(R (*function)(STATUS*, Parameters...), Arguments&&... arguments)
{
    STATUS status = 0;
    if constexpr (std::is_void_v<R>) {
        function(&status, std::forward<Arguments>(arguments)...);
        return Status(status);
    } else {
        R value = function(&status, std::forward<Arguments>(arguments)...);
        if (status != 0)
            return Status(status);
        return value;
    }
}

// Runs the work of an exported function, which answers a Result: the reason
// goes into *status, the value (or nothing: 0, null) to the caller. Script
// errors pass through.
template<class Work> auto answer(STATUS* status, Work&& work)
{
    using Answer = decltype(work());
    *status = 0;
    if constexpr (std::is_same_v<Answer, Result<void>>) {
        try {
            *status = STATUS(work().status());
        } catch (const std::bad_alloc&) {
            *status = STATUS(Status::NoMemory);
        }
    } else {
        std::decay_t<decltype(*work())> value{};
        try {
            if (auto result = work())
                value = std::move(*result);
            else
                *status = STATUS(result.status());
        } catch (const std::bad_alloc&) {
            *status = STATUS(Status::NoMemory);
        }
        return value;
    }
}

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

// The value of a Result that a test relies on.
#pragma once

#include "common/result.h"

#include <doctest/doctest.h>

template<class T> T must(Result<T> result)
{
    REQUIRE(result.status() == Status::Ok);
    if constexpr (!std::is_void_v<T>)
        return std::move(*result);
}

// The value of a Result, or the end of a benchmark that can't go on.
#pragma once

#include "common/result.h"

#include <cstdio>
#include <cstdlib>

template<class T> T must(Result<T> result)
{
    if (!result) {
        std::fprintf(stderr, "failed with status %d\n", int(result.status()));
        std::exit(1);
    }
    if constexpr (!std::is_void_v<T>)
        return std::move(*result);
}

// What a handler gives back. Unlike a Result it can be a value and a status at once:
// a buffer that is too small comes with the size that it should have.
#pragma once

#include "base/model/arguments.h"
#include "common/stored.h"

namespace base {

struct Answer {
    Answer(Status reason = Status::Ok) : status(reason) {}
    Answer(const Result<void>& result) : status(result.status()) {}
    template<class T> Answer(const Result<T>& result) : value(result ? toArg(*result) : 0), status(result.status()) {}
    template<class T> Answer(const Stored<T>& field) : value(toArg(field.get())) {}
    template<class T>
        requires std::is_scalar_v<T> || std::is_same_v<T, VALUE>
    Answer(T anything, Status reason = Status::Ok) : value(toArg(anything)), status(reason)
    {
    }

    ARG value = 0;
    Status status = Status::Ok;
};

// As ask(), but the value is kept whatever the status is.
template<class R, class... Parameters, class... Arguments>
Answer relay(R (*function)(STATUS*, Parameters...), Arguments&&... arguments)
{
    STATUS status = 0;
    if constexpr (std::is_void_v<R>) {
        function(&status, std::forward<Arguments>(arguments)...);
        return Status(status);
    } else {
        const R value = function(&status, std::forward<Arguments>(arguments)...);
        return {value, Status(status)};
    }
}

// As answer(), for work that gives an Answer.
ARG deliver(STATUS* status, auto work)
{
    try {
        const Answer given = work();
        *status = STATUS(given.status);
        return given.value;
    } catch (const std::bad_alloc&) {
        *status = STATUS(Status::NoMemory);
        return 0;
    }
}

}

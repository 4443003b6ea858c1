/*
 * Defines the functions listed in spelling.def. Each returns a weighted sum: arguments 5 and 7
 * give 1*5 + 2*7 = 19.
 */
#include "tests/plugins/spelling/engine.h"

namespace {

// Each argument counts by its place.
template<class... Arguments> ARG weigh(Arguments... arguments)
{
    ARG sum = 0, place = 0;
    ((sum += ++place * arguments), ...);
    return sum;
}

}

#define SPELL(name, result, missing, parameters, arguments) \
    result SSCE_##name parameters { return result(weigh arguments); }
#include "util/spelling.def"
#undef SPELL

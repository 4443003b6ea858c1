// Call-backs by which the store fills lists for scripts. They answer 1: go on.
#pragma once

#include "common/types.h"

namespace base {
struct BookEnumeration;
struct RESREF;
}

namespace runtime {

#pragma GCC visibility push(default)

// The list is a std::vector<RESREF>.
int ResourceListEnum(const RESREF* resource, void* list, VALUE book);
int EnumWinsForBook(BookEnumeration* found, uint32_t viewerId);

#pragma GCC visibility pop

}

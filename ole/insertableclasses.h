// What an author can insert as an object.
#pragma once

#include "common/types.h"
#include "platform/com.h"

#include <string>
#include <vector>

struct InsertableClass {
    std::string name;  // for the user
    GUID id;
};

#pragma GCC visibility push(default)

// The controls and servers of the registry whose files are there, by name; each class once.
std::vector<InsertableClass> listInsertableClasses();

#pragma GCC visibility pop

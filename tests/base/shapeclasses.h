// Every shape that classes.def has, so that a new one is tried wherever these are.
#pragma once

#include "base/tables/classkinds.h"

#include <vector>

inline const std::vector<ObjectClass> shapeClasses = [] {
    std::vector<ObjectClass> all;
    for (size_t number = 0; number < builtInClasses.size(); number++)
        if (builtInClasses[number].kind == ClassKind::Shape || builtInClasses[number].kind == ClassKind::Line)
            all.push_back(ObjectClass(number));
    return all;
}();

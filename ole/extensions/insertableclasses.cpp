// The registry has a class under each of its names: with a version, and without.

#include "ole/insertableclasses.h"

#include "ole/inner/extensions.h"
#include "platform/text.h"

#include <algorithm>
#include <bit>

std::vector<InsertableClass> listInsertableClasses()
{
    std::vector<InsertableClass> all;
    for (const ole::Extension& extension : ole::registeredExtensions())
        if (const auto id = std::bit_cast<GUID>(extension.source.clsid);
            std::ranges::find(all, id, &InsertableClass::id) == all.end())
            all.push_back({extension.name, id});
    std::ranges::stable_sort(all,
                             [](const auto& one, const auto& other) { return lstrcmpi(one.name, other.name) < 0; });
    return all;
}

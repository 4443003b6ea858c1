// The types of values by name. The names are texts of the library, read when it is loaded.

#include "ext/reg/inner/keys.h"

#include "platform/module.h"
#include "platform/settings.h"
#include "platform/text.h"

namespace {

// Text 1 names the first. Two names stand for REG_DWORD, and the first of them is told.
constexpr uint32_t typeNumbers[] = {0, 1, 2, 3, 4, 4, 5, 6, 7, 8, 9, 10};
std::vector<std::string> typeNames;

}

int RegistryEntry(HMODULE module, uint32_t reason)
{
    if (reason != DLL_PROCESS_ATTACH)
        return 1;
    typeNames.clear();
    for (uint32_t id = 1; id <= std::size(typeNumbers); id++)
        if (typeNames.emplace_back(LoadString(module, id)).empty())
            return 0;
    return 1;
}

std::optional<uint32_t> reg::typeNamed(const char* name)
{
    if (!name)
        return REG_SZ;
    for (size_t row = 0; row < typeNames.size(); row++)
        if (AsciiCompare(typeNames[row], name) == 0)
            return typeNumbers[row];
    return std::nullopt;
}

std::string reg::nameOfType(uint32_t type)
{
    const auto row = size_t(std::ranges::find(typeNumbers, type) - typeNumbers);
    return row < typeNames.size() ? typeNames[row] : "";
}

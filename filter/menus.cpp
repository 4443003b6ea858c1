// The filter of menu bars. A file holds a definition as a resource does behind its header; the stock
// ones come from the language library. Whoever builds a bar checks its entries.

#include "filter/inner/filters.h"

#include "platform/module.h"
#include "util/language.h"

namespace filter {
namespace {

constexpr int menuBarResource = 700;

struct Definition {
    static constexpr uint16_t templateFormat = 0, entryFormat = 1;
    static constexpr size_t templateHeadBytes = 20, entryBytes = 10;

    Stored<uint16_t> format;
    uint8_t unused[4];
    Stored<uint16_t> entryCount;
};
static_assert(liesInPlace<Definition>(8));

// That of older books. Offsets count from the header of the resource.
struct TemplateDefinition : Definition {
    uint8_t alsoUnused[2];
    Stored<uint16_t> templateOffset;
};

bool isDefinition(Bytes file)
{
    const auto* const head = recordIn<Definition>(file);
    if (!head || file.size() + sizeof(RESDATAHEADER) > UINT16_MAX)
        return false;
    if (head->format == Definition::entryFormat)
        return file.size() >= sizeof *head + head->entryCount * Definition::entryBytes;
    const auto* const old = recordIn<TemplateDefinition>(file);
    return head->format == Definition::templateFormat && old
        && old->templateOffset >= sizeof(RESDATAHEADER) + Definition::templateHeadBytes
        && old->templateOffset <= sizeof(RESDATAHEADER) + file.size();
}

Result<ARG> dataOf(Bytes definition)
{
    if (!isDefinition(definition))
        return Status::BadResource;
    return handOver(makeResourceData(ResourceType::Menu, {definition}, RESDATAHEADER::extendedVersion));
}

Bytes stockDefinition(int number)
{
    const HMODULE library = GetRuntimeLocalizedDLL();
    const HRSRC found = library ? FindResource(library, number, menuBarResource) : 0;
    if (!found)
        return {};
    return {static_cast<const std::byte*>(LockResource(LoadResource(library, found))), SizeofResource(library, found)};
}

}

Result<ARG> menuFilter(const FILTERPARAM& call)
{
    switch (call.message) {
    case FilterMessage::FromStock:
        return dataOf(stockDefinition(int(call.data)));
    case FilterMessage::Import: {
        TRY_SET(const std::vector<std::byte> file, readFile(call));
        return dataOf(file);
    }
    case FilterMessage::Export:
        return writeBody(call);
    default:
        return notHandled;
    }
}

}

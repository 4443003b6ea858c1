// The filters: bound when a type is first asked for, and told when the last instance has gone.

#include "base/display/inner/resources.h"

#include "platform/module.h"
#include "platform/separators.h"

namespace base {
namespace {

// Keeps one filter for each resource type and carries the calls to it. A lookup that finds its
// slot empty loads the library and binds all the filters that it lists. callFilter then runs the
// filter's procedure and turns the error left in the call into a status. The slots point into the
// library's own list, which must outlive them.
std::array<const RESTYPEINFO*, resourceTypeCount> filters;

// By its whole path: a book's folder could bring a library of the same name.
HMODULE loadFilterLibrary()
{
    // Stays 0 after a failed load, so the next call tries again.
    static HMODULE library = 0;
    if (!library) {
        const std::string folder = WithoutFileName(GetModuleFileName(GetModuleHandle("VLBASE.DLL")));
        library = LoadLibrary((folder + "VLFILTER.DLL").c_str());
    }
    return library;
}

void tell(const RESTYPEINFO& filter, FilterMessage message)
{
    FILTERPARAM call{.type = filter.type, .message = message};
    filter.procedure(&call);
}

void bindFilters()
{
    const HMODULE library = loadFilterLibrary();
    const auto listFilters =
        library ? reinterpret_cast<const FILTERLIST* (*)()>(GetProcAddress(library, "VLRegisterFilter")) : nullptr;
    if (!listFilters)
        return;
    // Binding runs again whenever a type without a filter is asked for. The exchange keeps filters
    // that are already bound from being told to register twice.
    for (const RESTYPEINFO& filter : *listFilters())
        if (size_t(filter.type) < filters.size() && std::exchange(filters[size_t(filter.type)], &filter) != &filter)
            tell(filter, FilterMessage::Register);
}

}

Result<ARG> callFilter(FILTERPARAM& call)
{
    const Result<const RESTYPEINFO*> filter = ResMgrGetTypeInfo(call.type);
    // A missing filter takes the same way through the status table as an error of the filter
    // itself. The error also stays in the call, where passOn reads it.
    call.error = filter ? FilterError::None : FilterError::NoFilter;
    const ARG result = filter ? (*filter)->procedure(&call) : 0;
    const auto error = size_t(call.error);
    // An error number beyond the table becomes Failed.
    TRY(error < std::size(filterStatuses) ? filterStatuses[error] : Status::Failed);
    return result;
}

Result<GlobalBlock> blockFromFilter(FILTERPARAM call)
{
    TRY_SET(const ARG block, callFilter(call));
    // A filter may answer 0 without naming an error; a block is required here.
    if (!block)
        return Status::BadResource;
    return GlobalBlock(HGLOBAL(block));
}

Result<HANDLE> makeObject(ResourceType type, Bytes data)
{
    FILTERPARAM call{.type = type, .message = FilterMessage::MakeObject, .resource = data};
    TRY_SET(const ARG object, callFilter(call));
    return HANDLE(object);
}

Result<const RESTYPEINFO*> ResMgrGetTypeInfo(ResourceType type)
{
    if (size_t(type) >= filters.size())
        return Status::NoFilter;
    if (!filters[size_t(type)])
        bindFilters();
    // Still empty when the library didn't load or lists no filter for the type.
    if (!filters[size_t(type)])
        return Status::NoFilter;
    return filters[size_t(type)];
}

int ResMgrQueryInfo(STATUS* status, ResourceType type, ResourceTypeQuery* out)
{
    *status = 0;
    *out = {};
    if (const Result<const RESTYPEINFO*> filter = ResMgrGetTypeInfo(type)) {
        *out = {true, **filter};
        // Changes the caller's copy only; the filter's own entry keeps its count.
        if (type != ResourceType::Font && type != ResourceType::Clip)
            out->info.subKindCount = 1;
    }
    return 1;
}

void ResMgrShutdownTypes()
{
    // Each slot is emptied before its filter is told, so a second call tells no filter twice.
    for (const RESTYPEINFO*& slot : filters)
        if (const RESTYPEINFO* const filter = std::exchange(slot, nullptr))
            tell(*filter, FilterMessage::Exit);
}

}

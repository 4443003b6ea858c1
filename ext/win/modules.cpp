// The libraries that the process has loaded.

#include "ext/win/win.h"

#include "platform/module.h"
#include "platform/separators.h"
#include "util/scriptresults.h"

namespace {

constexpr int notLoaded = -1;

}

OSSTRING32 GetModulePath(const char* name)
{
    const HMODULE module = orEmpty(name).empty() ? 0 : GetModuleHandle(name);
    return module ? textResult(GetModuleFileName(module)) : codeResult(notLoaded);
}

OSSTRING32 GetModuleList()
{
    std::string names;
    for (const std::string& path : ModuleNames())
        names.append(names.empty() ? "" : ",").append(path, FindLastSeparator(path) + 1);
    return names.empty() ? codeResult(notLoaded) : textResult(names);
}

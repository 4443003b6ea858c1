// Modules of the running program.

#include "platform/module.h"

#include "platform/inner/made.h"

namespace platform {

namespace {

std::vector<const ModuleInfo*>& modules()
{
    static std::vector<const ModuleInfo*> list;
    return list;
}

}

void RegisterModule(const ModuleInfo& module)
{
    modules().push_back(&module);
}

void AttachModules()
{
    for (const ModuleInfo* module : modules())
        if (module->entry)
            module->entry(0, 1);
}

void DetachModules()
{
    for (auto module = modules().rbegin(); module != modules().rend(); ++module)
        if ((*module)->entry)
            (*module)->entry(0, 0);
}

}

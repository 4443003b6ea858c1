// Binds the entries of the host.

#include "activex/inner/host.h"

#include "platform/choose.h"
#include "platform/module.h"

namespace activex {

HostLink hostLink;

bool HostLink::load(const char* library)
{
    if (!library || !*library)
        return false;
    if (useCount_ == 0) {
        module_ = LoadLibrary(library);
        if (!module_ || !bindAll()) {
            unload();
            return false;
        }
    }
    ++useCount_;
    return true;
}

void HostLink::release()
{
    if (useCount_ > 0 && --useCount_ == 0)
        unload();
}

bool HostLink::bindAll()
{
    constexpr const char* names[entryCount] = {
#define HOST(name) #name,
#include "activex/inner/host.def"
#undef HOST
    };
    for (int i = 0; i < entryCount; ++i) {
        entries_[i] = GetProcAddress(module_, names[i]);
        if (!entries_[i]) {
            MessageBox(0, names[i], "Could not load function", MB_OK);
            return false;
        }
    }
    return true;
}

void HostLink::unload()
{
    std::ranges::fill(entries_, nullptr);
    if (module_)
        FreeLibrary(std::exchange(module_, 0));
}

}

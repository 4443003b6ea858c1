// The link to the host: the library through which this one reaches the store and scripts. It is bound by
// name, whole or not at all. `host::VLGetData(...)` calls its entry, which util/extensionentries.h describes;
// while nothing is bound a call does nothing and answers 0. The last argument is nearly always an instance.
#pragma once

#include "util/extensionentries.h"

namespace activex {

class HostLink {
public:
    enum Entry {
#define HOST(name) name,
#include "activex/inner/host.def"
#undef HOST
        entryCount
    };

    // Counted. A library that lacks an entry is refused with a box that names it.
    bool load(const char* library);
    void release();

    uint16_t useCount() const { return useCount_; }
    void* entry(Entry which) const { return entries_[which]; }

private:
    bool bindAll();
    void unload();

    void* entries_[entryCount] = {};
    uint16_t useCount_ = 0;
    HMODULE module_ = 0;
};

extern HostLink hostLink;

template<HostLink::Entry which, class Function> struct HostCall;
template<HostLink::Entry which, class R, class... P> struct HostCall<which, R (*)(P...)> {
    static R call(P... arguments)
    {
        const auto function = reinterpret_cast<R (*)(P...)>(hostLink.entry(which));
        return function ? function(arguments...) : R();
    }
};

namespace host {
#define HOST(name) inline constexpr auto& name = HostCall<HostLink::name, decltype(&::name)>::call;
#include "activex/inner/host.def"
#undef HOST
}

}

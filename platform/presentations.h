// The pictures that an embedded object keeps of itself, one for each aspect. Nobody keeps them for
// an object that doesn't.
#pragma once

#include "platform/dataobject.h"

namespace platform {

#pragma GCC visibility push(default)

struct IOleCache : IUnknown {
    using Base = IUnknown;
    static constexpr IID iid = StandardGuid(0x11E);

    // Without a picture the object makes one when it is next updated. A picture is a METAFILEPICT, and is copied.
    virtual HRESULT Cache(uint32_t aspect) = 0;
    virtual HRESULT SetData(uint32_t aspect, HGLOBAL picture) = 0;
    virtual HRESULT Uncache(uint32_t aspect) = 0;
};

#pragma GCC visibility pop

}

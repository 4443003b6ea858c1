// Media clips, as far as properties of scripts reach them. Values are those of scripts, and new.
#pragma once

#include "common/result.h"
#include "common/types.h"
#include "pcode/systemproperties.h"

namespace base {
struct RESREF;
}

namespace runtime {

// The properties whose names begin with "mm".
Result<VALUE> getClipProperty(const RESREF* clip, Property property);
Result<void> setClipProperty(const RESREF* clip, Property property, VALUE value);
// The clip that the engine knows by this handle. False: none.
bool clipOfEngineHandle(ARG handle, RESREF* clip);
uint32_t mediaEngineHandle();

Result<VALUE> getMediaProperty(SystemProperty property);
Result<void> setMediaProperty(SystemProperty property, VALUE value);

}

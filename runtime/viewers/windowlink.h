// Links a viewer's window to its instance of the store, for controls that are active in
// place.
#pragma once

#include "base/model/client.h"
#include "common/result.h"
#include "util/inplacerecord.h"

namespace runtime {

#pragma GCC visibility push(default)

// Makes the record and registers it with the instance.
Result<ZAOLEINPLACE*> makeWindowLink(CDBID instance, ZAOLEINPLACE::NotifyProc notify);
// Null when the instance has none.
ZAOLEINPLACE* windowLinkOf(CDBID instance);
void setWindowLinkBorder(ZAOLEINPLACE& link, const RECT& widths);
void releaseWindowLink(CDBID instance);

#pragma GCC visibility pop

}

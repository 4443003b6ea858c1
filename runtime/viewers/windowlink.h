// Links a viewer's window to its instance of the store, for controls that are active in
// place.
#pragma once

#include "base/model/client.h"
#include "common/result.h"
#include "util/inplacerecord.h"

#pragma GCC visibility push(default)

// Makes the record and registers it with the instance.
Result<ZAOLEINPLACE*> MakeWindowLink(CDBID instance, ZAOLEINPLACE::NotifyProc notify);
// Null when the instance has none.
ZAOLEINPLACE* WindowLinkOf(CDBID instance);
void SetWindowLinkBorder(ZAOLEINPLACE& link, const RECT& widths);
void ReleaseWindowLink(CDBID instance);

#pragma GCC visibility pop

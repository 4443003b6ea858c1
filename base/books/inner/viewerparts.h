// What the messages and the properties of the Viewer class share.
#pragma once

#include "base/model/viewer.h"

namespace base {

bool isViewerBorder(ARG style);
// Decided from the style, and kept, when an old viewer is first asked.
CaptionBar decideCaptionBar(ViewerRecord& viewer);

}

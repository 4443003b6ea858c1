// Clips: the resources that the media engine plays.
#pragma once

#include "base/model/resources.h"

#include <optional>
#include <string>

namespace runtime {

#pragma GCC visibility push(default)

bool isClipOpen(const RESREF& clip);
// Whether it is a clip that neither scripts nor users get to see.
bool isHiddenClip(const RESREF& resource);
// Serves the media that play, and the messages that wait.
void yieldToMedia();

#pragma GCC visibility pop

}

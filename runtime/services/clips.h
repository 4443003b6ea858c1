// Clips: the resources that the media engine plays.
#pragma once

#include "base/display/resources.h"

#include <optional>
#include <string>

#pragma GCC visibility push(default)

bool IsClipOpen(const RESREF& clip);
// Serves the media that play, and the messages that wait.
void YieldToMedia();

#pragma GCC visibility pop

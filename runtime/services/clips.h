// Clips: the resources that the media engine plays.
#pragma once

#include "base/display/resources.h"

#include <optional>
#include <string>

#pragma GCC visibility push(default)

bool IsClipOpen(const RESREF& clip);
// One that has just been imported.
void RegisterNewClip(STATUS* status, const RESREF& clip);
// What the resource manager takes in place of the file's name. Nothing: it can't be exported.
std::optional<std::string> PrepareClipExport(const RESREF& clip, std::string_view file);
// Serves the media that play, and the messages that wait.
void YieldToMedia();

#pragma GCC visibility pop

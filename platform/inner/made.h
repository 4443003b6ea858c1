// What areas of the layer make for each other on demand.
#pragma once

#include "platform/types.h"

#include <functional>
#include <map>

namespace platform {

#pragma GCC visibility push(default)

// Values of the user's profile that are made when asked for; with a key, only for that one.
void OfferProfile(const char* section, std::function<std::map<std::string, std::string>()> values,
                  const char* onlyKey = nullptr);

// Called by PlatformRun and CreateThread.
void AttachModules();
void DetachModules();
void ThreadNotice(bool starts);

// Called by CreateDC and CreateIC.
HDC PrinterContext(const char* name, const char* port, const void* settings, bool output);

#pragma GCC visibility pop

}

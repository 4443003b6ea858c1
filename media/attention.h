// What the engine asks of an application while it serves messages.
#pragma once

#include "media/media.h"

struct MediaAttention {
    // It can't take notifications now. Those that come from the message loop are kept until it can.
    bool (*isBusy)() = [] { return false; };
    // When this becomes true, the waiting for a play ends as by the break key.
    bool (*wantsToEnd)() = [] { return false; };
};

#pragma GCC visibility push(default)

int mpSetAttention(MPAPPHANDLE application, MediaAttention attention);

#pragma GCC visibility pop

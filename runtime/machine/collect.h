// The collection of the script heap, for those who keep script values.
//
// Safe are values on the machine's stack, arguments of messages, and what was made in
// an open section of the heap (HeapSection): a built-in routine runs in one. Whoever
// keeps values elsewhere tells them:
//
//     const Roots titles([](const KeepValue& keep) { keep(windowTitle); });
#pragma once

#include "common/types.h"

#include <functional>

namespace runtime {

using KeepValue = std::function<void(VALUE)>;

struct Roots {
    explicit Roots(void (*tell)(const KeepValue& keep));
};

// For results of scripts that no other script waits for: until CollectRuntimeGarbage.
void keepUntilIdle(VALUE value);

// Frees what the running handlers made and don't reach any more.
void CollectRunningFrame();

extern bool collectionIsOff;

// Bytes by which the global frame grows before handlers that run for long collect that
// too. Tests set 0.
extern uint32_t globalRoom;

}

// The machine's memory and what surrounds a run.

#include "runtime/shared/environment.h"

#include "platform/text.h"
#include "runtime/machine/inner/calls.h"
#include "runtime/machine/variables.h"

namespace runtime {

Environment environment;

namespace {

// Code that has been checked moves the stack by less than this between two
// looks at its bounds, so it never leaves the margins on both sides.
constexpr uint32_t marginBytes = 1 << 20;

uint16_t stackSlot = 0;

// Somebody has followed a value that leads nowhere, as only damaged code makes.
void endDamagedRun()
{
    if (!environment.record)
        return;
    raiseError(SeverityNumber, ScriptError::Internal);
    stopRun();
}

}

bool startMachine()
{
    if (stackSlot)
        return true;
    stackSlot = SlotAlloc(machineStackBytes + 2 * marginBytes);
    if (!stackSlot || !makeOwnCode()) {
        stopMachine();
        return false;
    }
    onMissingObject(endDamagedRun);
    singleBytes = true;
    for (unsigned byte = 0x80; byte < 0x100; byte++)
        singleBytes = singleBytes && !IsDBCSLeadByte(uint8_t(byte));
    environment.stackLimit = (uint32_t{stackSlot} << 16) + marginBytes;
    environment.stackTop = environment.stackLimit + machineStackBytes;
    environment.framePointer = environment.stackTop;
    environment.stack = static_cast<uint32_t*>(PtrOf(environment.stackTop));
    return true;
}

void stopMachine()
{
    freeNamedValue(&environment.systemVariables);
    forgetCodes();
    forgetSharedSlots(0);
    onMissingObject(nullptr);
    if (stackSlot)
        SlotFree(stackSlot);
    stackSlot = 0;
    environment.stackTop = environment.stackLimit = environment.framePointer = 0;
    environment.stack = nullptr;
}

}

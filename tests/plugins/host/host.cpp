/*
 * Passes each message of a control to one spy. The spy is kept by pointer, so it must outlive the
 * messages.
 */
#include "tests/plugins/host/host.h"

namespace {
const ControlMessageSpy* listener = nullptr;
}

void SpyOnMessages(const ControlMessageSpy* spy) { listener = spy; }

int tellSpy(STATUS* status, OP, uint16_t, uint16_t message, uint16_t count, VARIANT* arguments, ARG)
{
    (*listener)(message, count, arguments);
    *status = 0;
    return 1;
}

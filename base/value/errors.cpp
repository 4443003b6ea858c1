// Recording script errors with their messages.

#include "base/value/errors.h"

#include "base/value/value.h"
#include "common/guards.h"

namespace {

constexpr uint16_t nestedTooDeeply = 8118;

bool recording = true;
bool busy = false;              // turning the argument into text may fail itself

}

ErrorsOff::ErrorsOff() : before_(recording)
{
    recording = false;
}

ErrorsOff::~ErrorsOff()
{
    recording = before_;
}

int CDBsetPLErr(ENVPACKET* packet, uint16_t severity, uint16_t code, ErrorArgument argument)
{
    if (packet->quiet)
        return packet->quiet;
    if (!recording || busy)
        return 0;
    const Replaced once(busy, true);
    packet->severity = code == 255 ? uint16_t{SeverityAbort} : severity;
    packet->code = code;
    packet->argument = argument.kind == ErrorArgument::Kind::Text ? ErrorArgument() : argument;
    packet->text = emptyValue;
    if (code == nestedTooDeeply)
        packet->nestingError = 1;
    return 1;
}

int CDBresetPLErr(ENVPACKET* packet)
{
    packet->severity = packet->code = 0;
    packet->argument = {};
    return VALUEfree(packet, std::exchange(packet->text, emptyValue));
}

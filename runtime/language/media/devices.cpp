// Timers, and the functions that send command texts to devices. The library of notifications does the work.

#include "base/value/convert.h"
#include "common/guards.h"
#include "pcode/routinecalls.h"
#include "runtime/language/inner/timers.h"
#include "runtime/language/subject.h"
#include "runtime/machine/errors.h"
#include "util/late.h"
#include "util/messages.h"

#include <set>

namespace runtime {
namespace {

// Unless sysMediaSuspend is on, the script only finds it in sysError.
void MediaExtError(uint16_t number)
{
    // A number that isMediaError rejects is raised even while mediaSuspend is off.
    if (environment.mediaSuspend || !isMediaError(number)) {
        raiseError(SeverityNumber, ErrorCode(number));
        return;
    }
    const std::string message = messageText(number);
    // The text has to outlive the handler that runs now, so it is stored while no frame is set.
    const Replaced outlivingHandlers(environment.frame, decltype(environment.frame){0});
    replaceKept(environment.sysError, textValue(message.empty() ? "?" : message));
    environment.sysErrorNumber = number;
}

VALUE MediaExtResult(OSSTRING32 result)
{
    // Takes over result and frees it on each way out. The guard runs after the return value is
    // built, so the text is still there when textValue reads it.
    const AtExit release([&] { OSSTRING32_Free(result); });
    if (const uint16_t error = OSSTRING32_GetError(result))
        return MediaExtError(error), emptyValue;
    const char* const text = OSSTRING32_GetString(result);
    return textValue(text ? text : "");
}

template<OSSTRING32 (*send)(const char*, const char*)> VALUE sendCommand(const char* second, const char* command)
{
    // The call brings the command last, the library wants it first. Null becomes an empty string.
    return MediaExtResult(send(command ? command : "", second ? second : ""));
}

// That scripts have started. Some may have ended by themselves.
std::set<int32_t> timers;

VALUE timerCapability() { return MediaExtResult(vlkTimerCapability()); }

VALUE timerStart(const char* object, uint16_t repeat, uint16_t milliseconds, const char* script)
{
    const VALUE text =
        MediaExtResult(vlkTimerStartNew(script ? script : "", milliseconds, repeat, object ? object : ""));
    // The library answers with text: "7" becomes the integer 7, which is remembered and returned.
    // After an error, or a text that is no number, nothing is remembered.
    const auto number = text == emptyValue ? std::nullopt : datumOf(KindInteger, text);
    if (!number)
        return emptyValue;
    timers.insert(number->number);
    return integerValue(number->number);
}

VALUE timerStop(uint16_t timer) { return MediaExtResult(vlkTimerStop(timer)); }

}

void stopTimersOfScripts()
{
    // The set is emptied before the first stop, so a second call finds nothing to do. The answers
    // are freed unread, so a timer that has already ended causes no error in a script.
    for (const int32_t timer : std::exchange(timers, {}))
        OSSTRING32_Free(vlkTimerStop(uint32_t(timer)));
}

BUILTIN(CallMCI, sendCommand<vlkMCINew>)
BUILTIN(ImageCommand, sendCommand<vlkGraphicNew>)
BUILTIN(MixerCommand, sendCommand<vlkMMMixer>)
BUILTIN(TimerCapability, timerCapability)
BUILTIN(TimerStart, timerStart)
BUILTIN(TimerStop, timerStop)

}

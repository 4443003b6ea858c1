// Asking the user, and making him wait. While a script pauses no message is read.

#include "base/model/answer.h"
#include "pcode/routinecalls.h"
#include "platform/input.h"
#include "platform/process.h"
#include "platform/text.h"
#include "runtime/dialogs/prompts.h"
#include "runtime/language/inner/random.h"
#include "runtime/machine/errors.h"
#include "runtime/machine/routines.h"
#include "runtime/shared/endingscripts.h"
#include "runtime/shared/needs.h"
#include "util/break.h"

#include <algorithm>

namespace runtime {
namespace {

VALUE answerOf(const Result<std::string>& prompt, VALUE whenCancelled)
{
    VALUE text;
    if (prompt.status() == Status::Cancelled) {
        endIfQuestionWasStopped();
        reportOutcome(Outcome::Cancel);
        return whenCancelled;
    }
    // Both Shift keys may have been down for capitals in the answer. Whoever still holds them is heard at the next look.
    forgetBreak();
    if (!prompt)
        raiseError(SeverityNumber, prompt.status());
    if (!prompt || !newString(&environment, &text, *prompt))
        return emptyValue;
    reportOutcome(Outcome::Answered);
    return text;
}

VALUE askFor(const AskArguments& question) { return answerOf(AskPrompt(question), emptyValue); }

VALUE askText(const char* preset, const char* prompt) { return askFor({.prompt = prompt, .answer = preset}); }

VALUE askPassword(const char* prompt) { return askFor({.prompt = prompt, .isPassword = true}); }

VALUE request(const char* third, const char* second, const char* first, const char* prompt)
{
    constexpr uint16_t oneButton = 721, forDoubleBytes = 66;
    const int moreButtons = !first || !second ? 0 : !third ? 1 : 2;
    const bool isWide = std::ranges::any_of(std::array{prompt, first, second, third}, hasDoubleBytes);
    const auto dialog = uint16_t(oneButton + moreButtons + (isWide ? forDoubleBytes : 0));
    return answerOf(RequestPrompt(dialog, RequestArguments{prompt, {first, second, third}}), valueOf(Outcome::Cancel));
}

void beep(uint16_t times)
{
    while (times--)
        MessageBeep(0);
}

// In short rests: a script that the user wants to end is mostly met in a pause.
template<int64_t milliseconds> void pause(int32_t count)
{
    constexpr int64_t rest = 100;
    for (int64_t left = std::clamp<int64_t>(count * milliseconds, 0, INFINITE - 1); left > 0; left -= rest) {
        Sleep(uint32_t(std::min(rest, left)));
        endIfUserWants();
        hearLogout();
    }
}

void seed(uint16_t number)
{
    // The first ones follow the seed too closely.
    constexpr int thrownAway = 10;
    randomState = number;
    for (int n = 0; n < thrownAway; n++)
        nextRandom();
}

void breakToSystem() { AbortToCurrentRecord(); }

}

BUILTIN(Ask, askText)
BUILTIN(AskPassword, askPassword)
BUILTIN(Request, request)
BUILTIN(Beep, beep)
BUILTIN(Pause, pause<1000>)
BUILTIN(PauseTicks, pause<10>)
BUILTIN(Seed, seed)
BUILTIN(BreakToSystem, breakToSystem)

}

// Boxes and pages come up by themselves, too. What the user does just then was meant for what showed before, so he is
// heard there after a short rest.

#include "platform/inner/attention.h"

#include "platform/inner/dialog.h"
#include "platform/inner/thread.h"
#include "platform/input.h"

#include <chrono>

namespace platform {
namespace {

using Clock = std::chrono::steady_clock;
using Moment = Clock::time_point;
constexpr std::chrono::milliseconds shortRest(500);
// Who types slowly has his eyes on the keys.
constexpr std::chrono::milliseconds restFromText(1500);

bool (*isExpected)() = [] { return true; };
bool isInputLeft = false;

// What he did last.
struct {
    Moment when;
    enum { Other, Letter, Answer } kind = Other;
} last;

// What has come up last, and he hasn't asked for.
struct {
    Moment when;
    std::chrono::milliseconds rest{};  // for keys
} arrival;

// A letter that he types asks for nothing, and the next ones are no answer.
bool isTyping() { return last.kind == last.Letter && Clock::now() - last.when < restFromText; }

bool isAtOnce() { return Clock::now() - last.when < shortRest; }

// When he did it: the program may have been too busy to hear of it.
Moment momentOf(uint64_t timestamp)
{
    static std::optional<Moment::duration> shortestWay;  // from the desktop's clock to ours
    const Moment::duration way = Clock::now().time_since_epoch() - std::chrono::milliseconds(timestamp);
    if (timestamp == 0)
        return Clock::now();
    // That clock begins again now and then.
    if (!shortestWay || way < *shortestWay || way - *shortestWay > std::chrono::minutes(1))
        shortestWay = way;
    return Clock::now() - (way - *shortestWay);
}

}

bool IsTypingText() { return isTyping() && queueOfThread().caret.window; }
void SetExpectation(bool (*isAnswer)()) { isExpected = isAnswer; }
void LeaveInputToUser() { isInputLeft = true; }
bool mayHoldMouse() { return !isInputLeft; }
bool mayAskForKeys() { return !isInputLeft || last.when == Moment(); }

bool hasAsked()
{
    return (last.kind == last.Answer && isAtOnce()) || (isExpected() && (originOfDialogs().empty() || isAtOnce()));
}

void letUserLook()
{
    ForgetInput();
    if (isTyping() || !hasAsked())
        arrival = {Clock::now(), isTyping() ? restFromText : shortRest};
}

void noteAnswer()
{
    last = {Clock::now(), last.Answer};
    arrival = {};
}

bool hearsClick(uint64_t timestamp)
{
    const Moment when = momentOf(timestamp);
    if (when - arrival.when < shortRest)
        return false;
    last = {when, last.Other};
    return true;
}

bool hearsKey(bool isLetter, uint64_t timestamp, bool insists)
{
    const Moment when = momentOf(timestamp);
    if (when - arrival.when < arrival.rest) {
        if (!insists)
            arrival.when = std::max(arrival.when, when);  // he types on
        arrival.rest = isLetter ? arrival.rest : shortRest;
        return false;
    }
    last = {when, isLetter ? last.Letter : last.Other};
    return true;
}

}

// Whether a script may go beyond books and what they show: the one place where routines and commands are refused in
// secure mode, and to books that came from a URL.

#include "runtime/interp/reach.h"

#include "base/value/handlercache.h"
#include "pcode/routinecalls.h"
#include "platform/text.h"
#include "runtime/interp/frames.h"
#include "runtime/interp/inner/calls.h"

using pcode::Reach;

namespace interp {

namespace {

struct Rule {
    Reach reach;
    ScriptError inSecureMode = ScriptError::None;  // None: open
    bool isOpenFromAfar = true;
};

constexpr Rule rules[] = {
    {Reach::Inside},
    {Reach::Computes, ScriptError::PointerInSecureMode},
    {Reach::Asks, ScriptError::NotInSecureMode},
    {Reach::BringsIn, ScriptError::None, false},
    {Reach::Outside, ScriptError::NotInSecureMode, false},
    {Reach::Library, ScriptError::PointerInSecureMode, false},
};
static_assert([] {
    for (size_t n = 0; n < std::size(rules); n++)
        if (size_t(rules[n].reach) != n)
            return false;
    return true;
}());

bool areBooksFromAfarTrusted = false;
const OnBehalf* innermost = nullptr;

bool isFromAfar(const Code* code)
{
    const Code* const whole = code && code->joined ? code->joined : code;
    return !areBooksFromAfarTrusted && whole && (whole->isFromAfar || IsCodeFromAfar(whole->address));
}

bool mayGo(Reach reach, bool (*isFromAfar)())
{
    const Rule& rule = rules[size_t(reach)];
    ScriptError refusal = environment.secureMode ? rule.inSecureMode : ScriptError::None;
    if (refusal == ScriptError::None && !rule.isOpenFromAfar && isFromAfar())
        refusal = ScriptError::NotForRemoteBook;
    if (refusal != ScriptError::None)
        raiseError(SeverityNumber, refusal);
    return refusal == ScriptError::None;
}

// The user's own message, as of a menu: all that scripts have done is to forward it. With arguments it would be theirs.
bool isHandedOn()
{
    const MSGPACKET& message = environment.message;
    ScriptFrame frame;
    for (uint16_t level = environment.frame; level > 0; level--)
        if (!ScriptFrameInfo(level, &frame) || AsciiCompare(frame.name, message.name) != 0)
            return false;
    return message.argCount == 0;
}

}

bool isScriptFromAfar()
{
    if (innermost && innermost->call_ == topCall)
        return innermost->whose_ == OnBehalf::OfBookFromAfar && !areBooksFromAfarTrusted;
    return isFromAfar(runningCode);
}

bool isAskedByScript()
{
    const Code* const asking = runningCode == &ownCode ? topCall->code : runningCode;
    return asking && asking != &ownCode;
}

void trustBooksFromAfar() { areBooksFromAfarTrusted = true; }

bool refusedInSecureMode()
{
    if (environment.secureMode)
        raiseError(SeverityNumber, ScriptError::NotInSecureMode);
    return environment.secureMode;
}

// The machine's own code runs; who has called it is on top.
bool mayReachByMessage(Reach reach)
{
    return mayGo(reach, [] { return isFromAfar(topCall->code) && !isHandedOn(); });
}

OnBehalf::OnBehalf(Whose whose) : outer_(innermost), call_(topCall), whose_(whose) { innermost = this; }
OnBehalf::~OnBehalf() { innermost = outer_; }

}

bool pcode::mayReach(Reach reach) { return interp::mayGo(reach, interp::isScriptFromAfar); }

// What the system does about keys and the mouse when no script has a say.

#include "runtime/machine/commands.h"

#include "base/store/keywords.h"
#include "generated/scriptmessage.h"
#include "pcode/property.h"
#include "platform/input.h"
#include "runtime/shared/needs.h"
#include "runtime/shared/storecalls.h"
#include "runtime/shared/viewer.h"
#include "runtime/viewers/keyboard.h"

namespace runtime {
namespace {

// The arguments are the key and whether Shift and Ctrl are down.
template<ScriptMessage message> uint32_t passKeyToFocus(const CommandCall& call)
{
    std::array given = {emptyValue, logicalValue(false), logicalValue(false)};
    if (call.arguments.size() <= given.size())
        std::ranges::copy(call.arguments, given.begin());
    FocusKeyDefault(message, given[0], given[1], given[2], currentViewer());
    if (!environment.severity)
        return 1;
    ResetScriptError();
    return 0;
}

uint32_t beep(const CommandCall&)
{
    MessageBeep(0);
    return 1;
}

template<Property property> uint32_t answerFromTarget(const CommandCall&)
{
    return logicalValue(quietlyGet(environment.target, property).value_or(0) != 0).word;
}

uint32_t doNothing(const CommandCall&) { return 1; }

}

COMMAND(KeyChar, passKeyToFocus<ScriptMessage::KeyChar>)
COMMAND(KeyDown, passKeyToFocus<ScriptMessage::KeyDown>)
COMMAND(AllowDrag, answerFromTarget<Property::DefaultAllowDrag>)
COMMAND(AllowDrop, answerFromTarget<Property::DefaultAllowDrop>)
COMMAND(ReaderRightClick, doNothing)
COMMAND(KeyMnemonic, beep)
COMMAND(AuthorRightClick, doNothing)

}

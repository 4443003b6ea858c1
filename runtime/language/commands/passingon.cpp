// Messages that the dispatcher makes up for what no script has answered and somebody else can: a window message
// goes on to its window, a method or an indexed property to the extension that knows its name. The result of each
// is the value of the message.

#include "runtime/machine/commands.h"

#include "base/store/automation.h"
#include "base/tables/storemessage.h"
#include "platform/window.h"
#include "runtime/language/subject.h"
#include "runtime/programs/translation.h"
#include "runtime/shared/storecalls.h"

#include <utility>

namespace runtime {
namespace {

bool hasArguments(const CommandCall& call, int expected)
{
    const int received = int(call.arguments.size());
    if (received != expected)
        raiseError(ScriptError::WrongArgumentCount, {expected, received});
    return received == expected;
}

// The first so many, each by its lower 32 bits: scripts hold them with a sign or without.
template<size_t count> std::optional<std::array<uint32_t, count>> numbersOf(const CommandCall& call)
{
    std::array<uint32_t, count> numbers;
    for (size_t n = 0; n < count; n++) {
        const auto number = datumOf(KindDouble, call.argument(n));
        if (!number)
            return {};
        numbers[n] = uint32_t(int64_t(std::clamp<double>(number->real, INT32_MIN, UINT32_MAX)));
    }
    return numbers;
}

VALUE passToWindow(uint32_t window, uint32_t message, uint32_t wParam, uint32_t lParam)
{
    if (!IsWindow(HWND(window)))
        return raiseError(SeverityNumber, ScriptError::NotAWindowHandle, window), noValue;
    return longValue(int32_t(PassOnWindowMessage(HWND(window), message, wParam, lParam)));
}

// The last number comes in two halves, and a sixth argument follows them.
uint32_t translatedMessage(const CommandCall& call)
{
    const auto numbers = hasArguments(call, 6) ? numbersOf<5>(call) : std::nullopt;
    if (!numbers)
        return noValue.word;
    const auto [window, message, wParam, low, high] = *numbers;
    return passToWindow(window, message, wParam, high << 16 | uint16_t(low)).word;
}

uint32_t translatedMessage32(const CommandCall& call)
{
    const auto numbers = hasArguments(call, 4) ? numbersOf<4>(call) : std::nullopt;
    return (numbers ? std::apply(passToWindow, *numbers) : noValue).word;
}

VALUE askTarget(StoreMessage request, const std::string& name, const CommandCall& call)
{
    const Subject target(environment.target);
    ExtendedObject* const automation = request == StoreMessage::CallMethod && kindOf(target.given) == KindExtended
        ? extendedObject(environment.heap, target.given)
        : nullptr;
    if (name.empty() || (!target.isInStore() && !automation))
        return raiseError(SeverityNumber, ScriptError::BadObjectReference), noValue;
    if (automation)
        return callAutomationMethod(&environment, automation, name.c_str(), call.arguments);
    // Extensions want the last one on top.
    const VALUE arguments = listValue(std::vector(call.arguments.rbegin(), call.arguments.rend()));
    if (environment.severity)
        return noValue;
    return valueOr(storeSend(target.reference, request, name.c_str(), arguments), noValue);
}

uint32_t ExtensionObjectInvoke(const CommandCall& call)
{
    const std::string name = std::exchange(environment.methodName, "");
    return askTarget(StoreMessage::CallMethod, name, call).word;
}

template<StoreMessage request> uint32_t indexedProperty(const CommandCall& call)
{
    const char* const name = environment.message.name;
    return askTarget(request, name ? name : "", call).word;
}

}

COMMAND(TranslatedMessage, translatedMessage)
COMMAND(CallMethod, ExtensionObjectInvoke)
COMMAND(SetIndexedProperty, indexedProperty<StoreMessage::SetIndexedProperty>)
COMMAND(GetIndexedProperty, indexedProperty<StoreMessage::GetIndexedProperty>)
COMMAND(TranslatedMessage32, translatedMessage32)

}

// What built-in routines share: lists as arguments, answers of extension
// libraries, and commands that only authors have.

#include "runtime/machine/routines.h"

#include "base/value/convert.h"
#include "base/value/simple.h"
#include "base/value/stack.h"
#include "common/guards.h"
#include "pcode/routinecalls.h"
#include "runtime/machine/inner/linked.h"
#include "runtime/shared/needs.h"

namespace runtime {
namespace {

void refuseCommand(VALUE) { raiseError(SeverityNumber, ScriptError::OnlyForAuthors); }

// Unlike a command, a function has to leave a value behind, even when it is refused.
VALUE refuseFunction(const char*)
{
    raiseError(SeverityNumber, ScriptError::OnlyForAuthors);
    return emptyValue;
}

BUILTIN(EditScript, refuseCommand)
BUILTIN(EditResource, refuseCommand)
BUILTIN(NewResource, refuseFunction)

// What extension libraries answer, in blocks of the process heap.
struct ExtensionResult {
    uint32_t reserved;
    // This text and errorText are separate heap blocks, which takeText frees one by one.
    Addr32 text;
    Addr32 errorText;
    uint16_t error;
};
// The libraries fill this record, so its layout must not change: 14 bytes of fields and 2 of
// padding.
static_assert(sizeof(ExtensionResult) == 16);

void reportExtensionError(int32_t number, std::string_view text)
{
    VALUE error;
    // Without a text the number itself becomes the error value. If the value can't be made, no
    // system error is set.
    if (text.empty() ? ValuenewINTEGER(&environment, &error, number) : newString(&environment, &error, text))
        setSystemError(error, uint16_t(number));
}

std::string takeText(Addr32 text)
{
    const std::string copy(TextAt(text, SIZE_MAX).value_or(""));
    // The text must be copied before its block goes; an address of 0 has nothing to free.
    if (text)
        HeapFree(GetProcessHeap(), 0, PtrOf(text));
    return copy;
}

}

VALUE ExtResultRecordToVALUE(uint32_t answer)
{
    constexpr uint32_t firstAddress = 0x10000;
    // Such a small answer is an error number and no address. Its lower 16 bits are read with a
    // sign, so 0xFFFE is reported as -2.
    if (answer < firstAddress) {
        reportExtensionError(int16_t(answer), {});
        return emptyValue;
    }
    // Asked before anything is read, since the answer may not be a block of this heap.
    if (!HeapValidate(GetProcessHeap(), 0, PtrOf(answer))) {
        raiseError(SeverityNumber, ScriptError::Internal);
        return emptyValue;
    }
    // Copied because the record is freed first, while its two addresses are still needed.
    const auto result = *static_cast<const ExtensionResult*>(PtrOf(answer));
    HeapFree(GetProcessHeap(), 0, PtrOf(answer));
    const std::string text = takeText(result.text), errorText = takeText(result.errorText);
    // An error doesn't suppress the text, which is still answered.
    if (result.error)
        reportExtensionError(result.error, errorText);
    VALUE value;
    return newString(&environment, &value, text) ? value : emptyValue;
}

// A value that can't be converted gives an empty string, just as an empty text does.
std::string textOfValue(VALUE value)
{
    VALUE text;
    return VALUEtoSTRING(&environment, &text, value) ? std::string(textOf(&environment, text)) : "";
}

// False has three causes the caller can't tell apart: the value can't become a list, an item can't
// be fetched, or the callback stopped. An empty list is true without a call.
bool ForEachListItem(VALUE list, const std::function<bool(VALUE)>& callback)
{
    Environment& env = environment;
    if (list == emptyValue)
        return true;
    if (kindOf(list) != KindStack && !VALUEas(&env, KindStack, &list, list))
        return false;
    // The size is asked for again in each round, not kept from before the callbacks.
    for (uint32_t i = 0; i < STACKgetSize(&env, list); i++) {
        VALUE item;
        if (!STACKelement(&env, &item, list, i) || !callback(item))
            return false;
    }
    return true;
}

}

// Lists, and the small arithmetic of compiled code.

#include "base/value/stack.h"
#include "pcode/routinecalls.h"
#include "runtime/shared/environment.h"

namespace runtime {
namespace {

VALUE pushItem(VALUE item, VALUE list)
{
    if (list == emptyValue && !VALUEnewSTACK(&environment, &list, 0))
        return emptyValue;
    STACKpush(&environment, list, item);
    return list;
}

VALUE popItem(VALUE list)
{
    if (list == emptyValue || STACKgetSize(&environment, list) == 0) {
        raiseError(SeverityNumber, ScriptError::EmptyStack);
        return noValue;
    }
    VALUE item;
    return STACKpop(&environment, list, &item) ? item : noValue;
}

// The values lie below the count, the last one on top.
VALUE listFromValues(uint16_t spread, const uint32_t* more)
{
    const uint16_t count = uint16_t(*more++);
    VALUE list;
    if (!VALUEnewSTACK(&environment, &list, 0))
        return emptyValue;
    // Index 0 is the item pushed last, and the first item of the text.
    for (uint16_t i = 0; i < count; i++) {
        const VALUE item{more[i]};
        if (!(spread ? STACKpush(&environment, list, item) : STACKpushOne(&environment, list, item)))
            return emptyValue;
    }
    return list;
}

int32_t decrement(int32_t number) { return int32_t(uint32_t(number) - 1); }
uint16_t subtractWords(uint16_t a, uint16_t b) { return uint16_t(a - b); }
uint16_t incrementWord(uint16_t number) { return uint16_t(number + 1); }

}

BUILTIN(PushItem, pushItem)
BUILTIN(PopItem, popItem)
BUILTIN(ListFromValues, listFromValues)
BUILTIN(Decrement32, decrement)
BUILTIN(SubtractWords, subtractWords)
BUILTIN(IncrementWord, incrementWord)

// Words of controls that are no longer made. Scripts may still use them.
BUILTIN_WITHOUT_ACTION(Reserved185)
BUILTIN_WITHOUT_ACTION(VbxAddItem)
BUILTIN_WITHOUT_ACTION(VbxDrag)
BUILTIN_WITHOUT_ACTION(VbxMove)
BUILTIN_WITHOUT_ACTION(VbxRemoveItem)
BUILTIN_WITHOUT_ACTION(VbxRefresh)
BUILTIN_WITHOUT_ACTION(VbxClear)
BUILTIN_WITHOUT_ACTION(VbxLinkSend)
BUILTIN_WITHOUT_ACTION(VbxZOrder)
BUILTIN_WITHOUT_ACTION(VbxLinkExecute)
BUILTIN_WITHOUT_ACTION(VbxLinkPoke)
BUILTIN_WITHOUT_ACTION(VbxLinkRequest)
BUILTIN_WITHOUT_ACTION(VbxSetFocus)
BUILTIN_WITHOUT_ACTION(VbxGetPropertyArray)
BUILTIN_WITHOUT_ACTION(VbxSetPropertyArray)
BUILTIN_WITHOUT_ACTION(VbxGetCustomPropertyString)
BUILTIN_WITHOUT_ACTION(VbxSetParameterValue)

}

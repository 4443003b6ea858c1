// Built-in routines that every script needs and that belong to no other part:
// lists, small arithmetic, references to objects.

#include "base/model/store.h"
#include "base/store/objectvalues.h"
#include "base/tables/objectclass.h"
#include "base/value/stack.h"
#include "pcode/routinecalls.h"
#include "runtime/machine/known.h"

using namespace pcode;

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

// Layers and objects by their id or name, in the book or layer that has them.
template<class By>
VALUE made(int (*maker)(ENVPACKET*, VALUE*, VALUE, ObjectClass, By, ARG), By how, const Naming& naming)
{
    return findNamed(naming, [&] {
        VALUE reference = noValue;
        maker(&environment, &reference, naming.container, naming.objectClass, how,
              naming.by == Naming::Name ? ARG(naming.name.data()) : ARG(naming.number));
        return reference;
    });
}

Naming byName(VALUE container, ObjectClass objectClass, uint32_t address)
{
    return {container, objectClass, Naming::Name, 0, TextAt(address, slotBytes).value_or(std::string_view())};
}

VALUE backgroundById(uint32_t id, VALUE book)
{
    return made(VALUEnewLAYER, PageBy::BackgroundId, {book, ObjectClass::Background, Naming::Id, id});
}
VALUE backgroundByName(uint32_t name, VALUE book)
{
    return made(VALUEnewLAYER, PageBy::BackgroundName, byName(book, ObjectClass::Background, name));
}
VALUE graphicById(uint16_t kind, uint32_t id, VALUE layer)
{
    return made(VALUEnewGRAPHIC, ObjectBy::Id, {layer, ObjectClass(kind), Naming::Id, id});
}
VALUE graphicByName(uint16_t kind, uint32_t name, VALUE layer)
{
    return made(VALUEnewGRAPHIC, ObjectBy::Name, byName(layer, ObjectClass(kind), name));
}

BUILTIN(PushItem, pushItem)
BUILTIN(PopItem, popItem)
BUILTIN(ListFromValues, listFromValues)
BUILTIN(Decrement32, decrement)
BUILTIN(SubtractWords, subtractWords)
BUILTIN(IncrementWord, incrementWord)
BUILTIN(BackgroundById, backgroundById)
BUILTIN(BackgroundByName, backgroundByName)
BUILTIN(GraphicById, graphicById)
BUILTIN(GraphicByName, graphicByName)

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

}

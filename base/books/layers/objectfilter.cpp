// The objects of a layer or group that a script has asked for by their classes, at any depth.

#include "base/books/inner/layers.h"

#include "base/model/loaded.h"
#include "base/model/scripthandlers.h"
#include "base/value/stack.h"
#include "common/guards.h"

namespace base {
namespace {

// Set while an enumeration runs. One started meanwhile answers 0 and pushes nothing, where a
// finished one answers 1.
bool isRunning = false;

bool isWanted(const ObjectFilter& filter, ObjectClass objectClass)
{
    // A class beyond the end of the filter's table counts as not wanted.
    return size_t(objectClass) < filter.classes.size() && filter.classes[size_t(objectClass)];
}

Status take(OP object, ENVPACKET* packet, const ObjectFilter& filter)
{
    if (!isWanted(filter, classOf(object)))
        return Status::Ok;
    // An object without a script is passed over as Ok; only a failed check or a failed push stops
    // the enumeration.
    TRY_SET(const int passes, filter.onlyWithScript ? ask(CdbObjHasScript, object) : 1);
    VALUE value;
    const bool isDone =
        !passes || (CdbObjectToVALUE(packet, &value, object) && STACKpushOne(packet, filter.stack, value));
    return isDone ? Status::Ok : Status::NoMemory;
}

}

Result<int> CdbEnumLayerObjects(OP container, ENVPACKET* packet, ObjectFilter* filter)
{
    if (isRunning)
        return 0;
    const Replaced running(isRunning, true);
    const bool wantsHotwords = isWanted(*filter, ObjectClass::Hotword);
    Status taken = Status::Ok;
    // Returning true ends the walk early. The walk's own result doesn't say why, so the reason is
    // kept in taken and checked afterwards.
    TRY(forEachObject(container, {.skipHotwords = !wantsHotwords},
                      [&](OP object) { return (taken = take(object, packet, *filter)) != Status::Ok; }));
    TRY(taken);
    // Hotwords in a page's record texts come from a separate list. Each still has to pass the
    // filter under its own class.
    if (wantsHotwords && classOf(container) == ObjectClass::Page)
        for (const OP object : scriptedObjectsOf(container))
            if (classOf(object) == ObjectClass::RecordHotword)
                TRY(take(object, packet, *filter));
    return 1;
}

}

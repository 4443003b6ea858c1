// The scripts and user properties of books, layers and viewers, whose records have the same members for them. Other
// properties go on to the root.
#pragma once

#include "base/books/sharedscript.h"
#include "base/model/answer.h"
#include "base/model/loaded.h"
#include "base/model/root.h"
#include "base/model/scripthandlers.h"
#include "base/model/scripts.h"
#include "base/model/userproperties.h"
#include "pcode/property.h"

namespace base {

// Works for a record of whatever class, as long as it has the members script, scriptForm,
// sharedScript and userProperties.
template<class Record> Answer getOfScripts(Record& record, Property property, ARG first, ARG second)
{
    switch (property) {
    case Property::Script:
        return CdbGetObjScript(&record, ScriptPlace::of(record.script, record.scriptForm),
                               pointerIn<SCRIPTDATA>(first));
    case Property::SharedScript:
        return getSharedScript(&record, record.sharedScript, pointerIn<RESREF>(first));
    case Property::HandlerNames:
        return CdbGetObjHandlerList(&record, pointerIn<ENVPACKET>(first), pointerIn<const HandlerSelection>(second));
    // One function answers all four, so the property itself is handed on to tell it which is
    // asked.
    case Property::UserProperties:
    case Property::UserProperty:
    case Property::UserPropertyTwin:
    case Property::UserPropertySize:
        return answerUserPropertyGet(&record, record.userProperties, property, first);
    default:
        return relay(RootGetProp, &record, property, first, second);
    }
}

template<class Record> Answer setOfScripts(Record& record, Property property, ARG first, ARG second)
{
    switch (property) {
    case Property::Script: {
        // Setting may move the script to another place or another form. The handle means something
        // only together with its form, so both are written back, and only once the call has
        // succeeded.
        TRY_SET(const ScriptPlace place,
                CdbSetObjScript(&record, ScriptPlace::of(record.script, record.scriptForm),
                                pointerIn<const SCRIPTDATA>(first)));
        record.script = place.handle;
        // The field keeps two bits of the storage kind.
        record.scriptForm = uint8_t(place.storage) & 3;
        touch(&record);
        return 1;
    }
    case Property::SharedScript:
        // The arguments lie the other way round than in the getter: the reference comes second, a
        // number first.
        return setSharedScript(&record, record.sharedScript, pointerIn<const RESREF>(second), int(first));
    case Property::UserProperty:
    case Property::UserPropertyTwin:
        // The request is dereferenced here, so it must not be null.
        return changeUserProperty(&record, record.userProperties, *pointerIn<const USERPROPREQ>(first));
    default:
        return relay(RootSetProp, &record, property, first, second);
    }
}

}

// A hotword in a transfer stream: its class, its record without what that points at, then name,
// script, user properties and rare data.

#include "base/text/inner/runstream.h"

#include "base/classes/layer.h"
#include "base/graphics/objectstreams.h"
#include "base/graphics/transfer.h"
#include "base/store/classes.h"
#include "base/text/inner/blocks.h"
#include "base/value/widgetlists.h"
#include "common/guards.h"

namespace text {

namespace {

HotwordRecord withoutParts(HotwordRecord hotword)
{
    XferBlankParts(hotword);
    return hotword;
}

// It has none of its parts yet, and is listed in its layer and its owner.
Result<HotwordRecord*> makeHotword(const HotwordRecord& model, HotwordIds ids)
{
    const OP holder = wwHolder();
    uint32_t id = model.id;
    if (ids == HotwordIds::New || LOWORD(IdTableLookup(LayerIdTable(holder), id)) != 0) {
        TRY_SET(id, sendMessage(holder, StoreMessage::NewObjectId));
    }
    const ObjectClass kind =
        classOf(&wwField()) == ObjectClass::RecordField ? ObjectClass::RecordHotword : ObjectClass::Hotword;
    TRY_SET(const uint16_t offset, ask(ObjNewNear, holder, uint16_t(kind), sizeof(HotwordRecord)));
    HotwordRecord& hotword = *hotwordAt(holder, offset) = withoutParts(model);
    hotword.id = id;
    hotword.owner = nearOffsetOf(&wwField());
    hotword.rareData = noNearHandle;
    hotword.pressed = false;

    AtExit undo([&] { wwDestroyHotword(&hotword); });
    TRY(sendMessage(&hotword, StoreMessage::Initialise));
    TRY(ask(IdTableInsert, offset, id, holder, nullptr, 0));
    TRY(wwUpdateHotwordList(&hotword, true));
    undo.cancel();
    return &hotword;
}

}

Status writeHotword(XFERSTREAM* stream, HotwordRecord& hotword)
{
    const HotwordRecord bare = withoutParts(hotword);
    if (!XferWriteWord(stream, uint16_t(ObjectClass::Hotword)) || !XferWriteBlock(stream, &bare, sizeof bare))
        return Status::NoMemory;
    return XferWriteParts(stream, &hotword);
}

Result<uint16_t> readHotword(XFERSTREAM* stream, HotwordIds ids)
{
    HotwordRecord model;
    TRY(ask(XferReadWord, stream));  // its class follows from the text that it enters
    TRY_SET(const uint32_t size, ask(XferReadLong, stream));
    if (size != sizeof model || !XferRead(stream, &model, sizeof model))
        return Status::EndOfStream;

    TRY_SET(HotwordRecord* const hotword, makeHotword(model, ids));
    AtExit undo([&] { wwDestroyHotword(hotword); });
    TRY(XferReadParts(stream, hotword, model));
    // It had no script when it entered the ID table.
    TRY(ask(CdbAddToWidgetLists, hotword));
    undo.cancel();
    return nearOffsetOf(hotword);
}

}

// A hotword in a transfer stream: its class, its record without what that points at, then name,
// script, user properties and rare data.

#include "base/text/inner/runstream.h"

#include "base/books/widgetlists.h"
#include "base/model/classes.h"
#include "base/model/layer.h"
#include "base/model/objectstreams.h"
#include "base/model/transfer.h"
#include "base/tables/storemessage.h"
#include "base/text/inner/blocks.h"
#include "base/text/inner/hotwords.h"
#include "common/guards.h"

namespace base {
namespace {

HotwordRecord withoutParts(HotwordRecord hotword)
{
    blankStreamedParts(hotword);
    return hotword;
}

// It has none of its parts yet, and nobody lists it.
Result<HotwordRecord*> newHotword(const StoredText& text, const HotwordRecord& model)
{
    const ObjectClass kind =
        classOf(&text.field()) == ObjectClass::RecordField ? ObjectClass::RecordHotword : ObjectClass::Hotword;
    TRY_SET(const uint16_t offset, ask(ObjNewNear, text.holder(), uint16_t(kind), sizeof(HotwordRecord)));
    HotwordRecord& hotword = *hotwordAt(text.holder(), offset) = withoutParts(model);
    hotword.owner = nearOffsetOf(&text.field());
    hotword.rareData = noNearHandle;
    hotword.pressed = false;
    return &hotword;
}

// In its layer and its owner.
Status list(const StoredText& text, HotwordRecord& hotword, HotwordIds ids)
{
    const OP holder = text.holder();
    if (ids == HotwordIds::New || LOWORD(IdTableLookup(idTableOfLayer(holder), hotword.id)) != 0) {
        TRY_SET(hotword.id, sendMessage(holder, StoreMessage::NewObjectId));
    }
    TRY(ask(IdTableInsert, nearOffsetOf(&hotword), hotword.id, holder, nullptr, 0));
    return wwUpdateHotwordList(&hotword, true);
}

HotwordRecord* findHotword(const StoredText& text, std::span<const TextRun> runs, uint32_t id)
{
    for (const TextRun& run : runs)
        if (HotwordRecord* const hotword = hotwordAt(text.holder(), run.hotword); hotword && hotword->id == id)
            return hotword;
    return nullptr;
}

}

Status writeHotword(XFERSTREAM* stream, HotwordRecord& hotword)
{
    const HotwordRecord bare = withoutParts(hotword);
    if (!XferWriteWord(stream, uint16_t(ObjectClass::Hotword)) || !XferWriteBlock(stream, &bare, sizeof bare))
        return Status::NoMemory;
    return writeStreamedParts(stream, &hotword);
}

Result<uint16_t> readHotword(const StoredText& text, XFERSTREAM* stream, HotwordIds ids, std::span<const TextRun> spare)
{
    HotwordRecord model;
    TRY(XferReadWord(stream));  // its class follows from the text that it enters
    TRY_SET(const uint32_t size, XferReadLong(stream));
    if (size != sizeof model || !XferRead(stream, &model, sizeof model))
        return Status::EndOfStream;

    const HotwordRecord* const present = ids == HotwordIds::Kept ? findHotword(text, spare, model.id) : nullptr;
    TRY_SET(HotwordRecord* const hotword, newHotword(text, model));
    AtExit undo([&] {
        (void)CdbRemoveFromWidgetLists(hotword);
        freeHotword(hotword);
    });
    // Counts it for its class, as its end does.
    TRY(sendMessage(hotword, StoreMessage::Initialise));
    // Then this one is only made to get past its parts.
    if (present)
        hotword->id = noObjectId;
    else
        TRY(list(text, *hotword, ids));
    stream->objectIds[model.id] = present ? present->id : hotword->id;
    TRY(readStreamedParts(stream, hotword, model));
    if (present)
        return nearOffsetOf(present);
    // It had no script when it entered the ID table.
    TRY(CdbAddToWidgetLists(hotword));
    undo.cancel();
    return nearOffsetOf(hotword);
}

void settleHotwords(const StoredText& text, const XFERSTREAM& stream)
{
    const std::vector<HotwordRecord*> hotwords = listHotwords(text);
    settleStreamedReferences(stream, {hotwords.begin(), hotwords.end()});
}

}

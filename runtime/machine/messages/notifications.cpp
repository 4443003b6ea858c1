// A message that objects of the page want to hear of. Those that wanted to before are told one by one,
// then it goes to its handler, then to the others. An error in any of them ends all of it.

#include "base/model/store.h"
#include "base/tables/objectclass.h"
#include "common/guards.h"
#include "runtime/machine/dispatch.h"
#include "runtime/machine/protected.h"
#include "runtime/shared/needs.h"

namespace runtime {
namespace {

constexpr uint16_t toSharedScript = 0x8000;

SendOutcome send(VALUE object, uint16_t category, const NotificationRecord& record, std::span<const VALUE> arguments)
{
    uint8_t outcome = Unanswered;
    const Replaced report(environment.reportTo, &outcome);
    SCRIPTCALLREC call;
    ScriptSendProtectedEx(object, record.target, arguments.data(), uint16_t(arguments.size()), category,
                          record.message.c_str(), ScriptCallRecInit(&call));
    return SendOutcome(outcome);
}

void tellNext(NotificationRecord& record, std::span<const VALUE> arguments)
{
    const uint16_t category = record.next < record.firstAfter ? MessageNotifyBefore : MessageNotifyAfter;
    const NotificationRecord::Listener listener = record.listeners[record.next++];
    const VALUE layer = listener.layerClass == ObjectClass::Page ? record.page : record.background;
    // One that was told before it may have deleted it.
    const auto object = askReference(CdbCreateGraphicRef, layer, listener.objectClass, ObjectBy::Id, listener.id);
    if (object && send(**object, category, record, arguments) != AnsweredBySharedScript && !environment.severity)
        send(**object, category | toSharedScript, record, arguments);
}

}

int NotifyStep(const VALUE* arguments, uint16_t argumentBytes, NotificationRecord* record)
{
    const std::span values(arguments, argumentBytes / sizeof(VALUE));
    if (!record->done && record->next == record->firstAfter) {
        record->done = true;
        send(record->owner, MessageHandle, *record, values);
    } else {
        tellNext(*record, values);
    }
    const bool failed = environment.severity;
    if (!failed && (!record->done || record->next < record->listeners.size()))
        return 1;
    if (failed)
        ResetScriptError();
    releaseEventRecords(environment.record);
    return 0;
}

}

// Tells a tool of every message that scripts and the system send.

#include "runtime/machine/monitor.h"

#include "base/model/handlercache.h"
#include "base/model/store.h"
#include "base/store/objectvalues.h"
#include "base/tables/objectclass.h"
#include "base/value/value.h"
#include "common/guards.h"
#include "generated/scriptmessage.h"
#include "platform/window.h"
#include "runtime/shared/needs.h"
#include "util/names.h"

#include <array>
#include <string>

namespace runtime {
namespace {

// Reports messages to the window of a tool. MessageMonitorControl sets the window, its message
// number and three bit masks; TraceMessageToMonitor checks each message against them, fills a
// record with names and sends it. SendMessage returns only when the tool is done, so the record
// and its strings can live on the stack. The variables here are all the state there is.
HWND window = 0;
uint32_t message = 0;  // 0: off
uint8_t kinds = 0, objects = 0, categories = 0;

struct Category {
    uint16_t number;
    const char* name;
};
constexpr Category categoryNames[] = {
    {MessageHandle, "Send"},
    {MessageGet, "Get"},
    {MessageSet, "Set"},
    {MessageNotifyBefore, "NotifyBefore"},
    {MessageNotifyAfter, "NotifyAfter"},
};

// The names of an object, for as long as the tool looks at them.
class Names {
public:
    Names(VALUE object, const char* (&out)[2])
    {
        constexpr NameForm forms[] = {NameUnique, NameForUser};
        // The entries of the record keep their initial value, as they do for a name that cannot be
        // had.
        if (object == noValue || object == emptyValue)
            return;
        for (size_t i = 0; i < 2; i++) {
            VALUE text;
            const ErrorsOff off;
            if (!OBJECTname(&environment, &text, object, forms[i]))
                continue;
            texts_[i] = textOf(&environment, text);
            VALUEfree(&environment, text);
            // The record points into this object, which must therefore live until the tool has
            // answered and cannot be copied.
            out[i] = texts_[i].c_str();
        }
    }
    Names(const Names&) = delete;
    Names& operator=(const Names&) = delete;

private:
    std::array<std::string, 2> texts_;
};

bool isWanted(const MSGPACKET& packet, ScriptMessage symbol, size_t category)
{
    using enum ScriptMessage;
    const uint8_t kind = symbol == Idle || symbol == FirstIdle ? MonitorIdle
        : symbol != None                                       ? MonitorSystem
                                                               : MonitorOther;
    // Viewers are graphics too, but are reported even without MonitorObjects.
    const bool isObject =
        kindOf(packet.target) == KindCdbGraphic && classOfReference(packet.target) != ObjectClass::Viewer;
    // The category is an index into categoryNames, not its number: bit 0 is Send, bit 3
    // NotifyBefore.
    return kinds & kind && categories >> category & 1 && (objects & MonitorObjects || !isObject);
}

}

bool isMonitored() { return message != 0; }

void TraceMessageToMonitor(const MSGPACKET& packet, bool found)
{
    // A message with an event is passed over, since NotifyStep sends it on to handler and
    // listeners one by one.
    if (!message || packet.event)
        return;
    const uint32_t known =
        packet.symbol != ScriptMessage::None ? uint32_t(packet.symbol) : SymLookupNumber(SYM_MESSAGES, packet.name);
    const ScriptMessage symbol = known == SYM_MISSING ? ScriptMessage::None : ScriptMessage(known);
    size_t category = 0;
    while (category < std::size(categoryNames) && categoryNames[category].number != packet.category)
        category++;
    if (category == std::size(categoryNames) || !isWanted(packet, symbol, category))
        return;
    // The tool has gone without signing off, so monitoring ends here.
    if (!IsWindow(window)) {
        window = 0;
        message = 0;
        return;
    }
    MonitorRecord record;
    record.argCount = packet.argCount;
    record.symbol = symbol;
    record.name = packet.name;
    record.category = categoryNames[category].name;
    const Names target(packet.target, record.target), owner(found ? packet.handlerOwner : noValue, record.owner),
        running(environment.self, record.self), start(packet.searchFrom, record.searchFrom);
    // What the tool sends itself is not reported, and must not change the message that
    // is on its way.
    const Replaced current(environment.message, MSGPACKET(environment.message));
    const Replaced self(environment.self, VALUE(environment.self));
    const Replaced receiver(environment.target, VALUE(environment.target));
    const uint32_t number = message;
    // While this is 0, a message caused by the tool returns at the top. The number had to be saved
    // first.
    const Replaced off(message, uint32_t{0});
    SendMessage(window, number, 0, reinterpret_cast<LPARAM>(&record));
}

uint32_t MessageMonitorControl(uint32_t operation, uint32_t value)
{
    uint8_t* const settings[] = {&kinds, &objects, &categories};
    if (operation == 0) {
        // Both come in one value: 0x04001234 means window 0x1234 and message 0x400.
        window = HWND(value & 0xFFFF);
        message = value >> 16;
        // Handlers remembered from before are out of date now that monitoring has changed.
        handlerGeneration++;
        return 1;
    }
    if (operation == 1)
        return uint32_t(window);
    if (operation > 7)
        return 0;
    // Operations 2 and 3 belong to kinds, 4 and 5 to objects, 6 and 7 to categories. Even ones
    // read and odd ones write: 5 gives 5 / 2 - 1 = 1, objects, and stores the low byte.
    uint8_t& setting = *settings[operation / 2 - 1];
    if (operation % 2)
        setting = uint8_t(value);
    return setting;
}

}

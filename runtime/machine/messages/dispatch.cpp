// Who answers a message: a handler of the object or of those above it, a system
// book, a function of a linked library, or the system itself.
//
// Nothing runs here. The packet gets the address of the code that answers, and
// the machine goes on there.

#include "runtime/machine/dispatch.h"

#include "base/model/scripthandlers.h"
#include "base/store/automation.h"
#include "base/store/objectvalues.h"
#include "base/tables/objectclass.h"
#include "base/tables/storemessage.h"
#include "common/guards.h"
#include "common/records.h"
#include "generated/scriptmessage.h"
#include "platform/text.h"
#include "runtime/machine/compiling.h"
#include "runtime/machine/inner/code.h"
#include "runtime/machine/inner/linked.h"
#include "runtime/machine/inner/requests.h"
#include "runtime/machine/monitor.h"
#include "runtime/machine/properties.h"
#include "runtime/machine/protected.h"
#include "runtime/shared/needs.h"
#include "runtime/shared/storecalls.h"
#include "runtime/shared/viewer.h"
#include "util/names.h"

#include <algorithm>
#include <unordered_map>

namespace runtime {
namespace {

bool isNotification(uint16_t category) { return category == MessageNotifyBefore || category == MessageNotifyAfter; }

// The values that a message came with stay: whoever sends it has put them there.
MSGPACKET& address(MSGPACKET* packet, MessageSearch mode, uint16_t category, const char* name, uint16_t hash,
                   MessageObjects objects)
{
    // The packet is built apart and then copied over the old one, so that the symbol, code and
    // owner of an earlier message do not linger. Flags such as symbol or keepSharedFirst must
    // therefore be set after this call, not before it.
    MSGPACKET fresh;
    fresh.mode = mode;
    fresh.name = name;
    fresh.category = category;
    fresh.nameHash = hash;
    // The category is part of the hash by plain addition, so the hashes of the two notifications
    // follow from that of the handler without reading the name again. The sums wrap at 16 bits,
    // like the hash itself.
    if (category == MessageHandle) {
        fresh.hashBefore = uint16_t(hash + MessageNotifyBefore);
        fresh.hashAfter = uint16_t(hash + MessageNotifyAfter);
    }
    fresh.argCount = packet->argCount;
    fresh.args = packet->args;
    fresh.searchFrom = objects.searchFrom;
    fresh.target = objects.target;
    return *packet = fresh;
}

// The same name has another hash in another category, so flag bits must be gone from the category
// before it comes here.
uint16_t hashOf(const char* name, uint16_t category) { return uint16_t(CompilerHashName(name, category)); }

// False: the system knows no message of this number.
bool addressNumbered(MSGPACKET* packet, uint16_t category, ScriptMessage symbol, MessageObjects objects)
{
    // Kept, for a packet is read long after the message was sent.
    static std::unordered_map<ScriptMessage, std::string> names;
    auto name = names.find(symbol);
    char buffer[76];
    if (name == names.end()) {
        // A number counts only if the system has both code and a name for it. Failures are not
        // kept in the map, so such a number is looked up again each time.
        if (!BuiltinMsgSnippet(symbol) || !SymLookupName(SYM_MESSAGES, uint16_t(symbol), buffer, sizeof buffer)) {
            raiseError(SeverityNumber, ScriptError::CannotExecuteCommand);
            return false;
        }
        name = names.emplace(symbol, buffer).first;
    }
    // The packet keeps only this pointer. It stays good because entries are not removed and a
    // growing unordered_map does not move its elements.
    const char* const text = name->second.c_str();
    address(packet, SearchUpward, category, text, hashOf(text, category), objects).symbol = symbol;
    return true;
}

bool refuseUnnamed()
{
    raiseError(SeverityValue, ScriptError::NoHandler, emptyValue);
    return false;
}

bool refuseUnanswered(const MSGPACKET& packet)
{
    // The result is false in every case, so that callers can return the refusal directly.
    raiseError(SeverityText, ScriptError::NoHandler, packet.name);
    return false;
}

// Nobody has to hear how a download goes on.
bool answerDownload(MSGPACKET& packet)
{
    if (AsciiCompare(packet.name, "UrlDownloadProgress") != 0)
        return false;
    // The stub gives the machine something to run, so the message counts as answered and no
    // NoHandler error is raised.
    packet.code = propertyStub();
    packet.codeValid = true;
    environment.runMode = AnsweredBySystem;
    return true;
}

// A window message that was sent to scripts has a default of its own: without a handler it gets there by itself, and a
// handler reaches it by forwarding, whatever name the message has there.
ScriptMessage translatedMessage()
{
    const SCRIPTCALLREC* const record = environment.record;
    // Only a handler directly above the call record reaches this default. With a record of level
    // 3, frame 4 still gets it and frame 5 does not.
    if (!record || environment.frame > record->level + 1)
        return ScriptMessage::None;
    return record->translating16 ? ScriptMessage::TranslatedMessage
        : record->translating32  ? ScriptMessage::TranslatedMessage32
                                 : ScriptMessage::None;
}

// Chooses what the system does by itself.
bool answerBySystem(MSGPACKET& packet)
{
    Environment& env = environment;
    if (packet.symbol == ScriptMessage::None) {
        const uint32_t found = SymLookupNumber(SYM_MESSAGES, packet.name);
        const bool isKnown = found != SYM_MISSING;
        // With an event an unknown name is no error: MsgDispatch still answers with the notify
        // stub, and the listeners are told.
        if (!isKnown && packet.event)
            return false;
        // A name that the system does not know may still stand for a window message under
        // translation, so that is tried before giving up.
        packet.symbol = isKnown ? ScriptMessage(found) : translatedMessage();
        if (packet.symbol == ScriptMessage::None)
            return packet.category == MessageHandle && (answerDownload(packet) || refuseUnanswered(packet));
    }
    if (packet.symbol == ScriptMessage::TranslatedMessage) {
        env.translating16 = 0;
    } else if (packet.symbol == ScriptMessage::TranslatedMessage32) {
        env.translating32 = 0;
        env.translationRecord = nullptr;
    }
    packet.code = BuiltinMsgSnippet(packet.symbol);
    packet.codeValid = true;
    env.runMode = AnsweredBySystem;
    return true;
}

// Asks an object whether it knows a name. It may run scripts to find out, which
// must not change the message that is on its way.
bool knowsName(VALUE object, StoreMessage question, const MSGPACKET& packet)
{
    // A KindExtended object is not asked about the name itself. If it has methods at all, it is
    // taken to know this one.
    if (uint16_t abilities; kindOf(object) == KindExtended && question == StoreMessage::HasMethod)
        return VALUEextendedSpecialAbilities(&environment, object, &abilities) && abilities & hasMethods;
    if (kindOf(object) < KindCdbBook || kindOf(object) > KindCdbGraphic)
        return false;
    Environment& env = environment;
    // The packet may be environment.message itself, as it is for access(). A script that runs
    // during the question would overwrite it, so message, self and target are lent as copies and
    // restored on return.
    const Replaced message(env.message, MSGPACKET(packet));
    const Replaced self(env.self, VALUE(env.self));
    const Replaced target(env.target, VALUE(env.target));
    STATUS status = 0;
    const ARG answer = CdbSendVALUEex(&status, env.instance, object, question, reinterpret_cast<ARG>(packet.name), 0);
    // A question that fails counts as a no.
    return status == 0 && answer;
}

bool answerByObject(MSGPACKET& packet)
{
    // A get asks for a method first, so a name that is both a method and an indexed property is
    // called as a method. A set asks only for the indexed property.
    const bool gets = packet.category == MessageGet;
    if (gets && knowsName(packet.target, StoreMessage::HasMethod, packet)) {
        packet.symbol = ScriptMessage::CallMethod;
        // The symbol now says CallMethod and no longer which method, so the name travels
        // separately.
        environment.methodName = packet.name;
    } else if (knowsName(packet.target, StoreMessage::HasIndexedProperty, packet)) {
        packet.symbol = gets ? ScriptMessage::GetIndexedProperty : ScriptMessage::SetIndexedProperty;
    } else {
        return false;
    }
    return answerBySystem(packet);
}

bool answerFunction(MSGPACKET& packet)
{
    // A linked function goes before a system message of the same name.
    if (const Addr32 code = FindLinkedFunction(packet.name)) {
        packet.code = code;
        packet.codeValid = true;
        environment.runMode = AnsweredByLibrary;
        return true;
    }
    if (packet.symbol == ScriptMessage::None)
        packet.symbol = ScriptMessage(SymLookupNumber(SYM_MESSAGES, packet.name));
    // Only these system messages may answer a get. For other names the result is false without an
    // error, and access() then goes on to the properties of the object.
    constexpr ScriptMessage functions[] = {ScriptMessage::AllowDrag, ScriptMessage::AllowDrop,
                                           ScriptMessage::TranslatedMessage, ScriptMessage::ToolbarHelpText,
                                           ScriptMessage::TranslatedMessage32};
    return std::ranges::count(functions, packet.symbol) && answerBySystem(packet);
}

// Only what is in the store can have handlers.
bool canAnswer(VALUE object)
{
    // emptyValue passes because it stands for a search above the books, which begins in the system
    // books. KindExtended passes although findHandler does not search for such a target;
    // answerByObject can still ask it.
    return (kindOf(object) >= KindCdbBook && kindOf(object) <= KindCdbGraphic) || kindOf(object) == KindExtended
        || object == emptyValue;
}

bool findHandler(MSGPACKET& packet)
{
    // Without a place to search from, the message goes straight to the defaults in findAnswer.
    if (packet.searchFrom == noValue || kindOf(packet.target) == KindExtended)
        return false;
    // The search goes on from object to object; the message stays where it began.
    const Replaced start(packet.searchFrom, VALUE(packet.searchFrom));
    return MsgLookupHandler(packet);
}

bool findAnswer(MSGPACKET& packet)
{
    environment.runMode = Unanswered;
    if (packet.searchFrom != noValue && !canAnswer(packet.searchFrom)) {
        raiseError(SeverityValue, ScriptError::NotAnObject, packet.searchFrom);
        return false;
    }
    const bool found = findHandler(packet);
    // The monitor hears of the message before a default is chosen, so found means a script handler
    // only.
    TraceMessageToMonitor(packet, found);
    if (found) {
        environment.runMode = packet.handlerKind == HandlerInSharedScript ? AnsweredBySharedScript : AnsweredByScript;
        // The report is given once. Taking the pointer away keeps messages sent by the handler
        // from writing into the variable of this sender.
        if (packet.mode == SearchReported && environment.reportTo)
            *std::exchange(environment.reportTo, nullptr) = environment.runMode;
        return true;
    }
    // The search failed with an error, which is not the same as finding nobody, so no default may
    // cover it up.
    if (environment.severity)
        return false;
    // An unsuccessful search can leave traces in the packet; the defaults start without code or
    // owner.
    packet.code = 0;
    packet.codeValid = false;
    packet.handlerOwner = noValue;
    switch (packet.category) {
    case MessageHandle:
        return answerBySystem(packet);
    case MessageGet:
        return answerByObject(packet) || answerFunction(packet);
    case MessageSet:
        return answerByObject(packet);
    // Notifications have no default: without a handler they end in NoHandler.
    default:
        return refuseUnanswered(packet);
    }
}

// Where the objects lie that want to hear of the message.
void locate(NotificationRecord& event, VALUE object)
{
    STATUS status = 0;
    // One reference is held during the climb. The parent is fetched before the child is let go,
    // and the last one is either handed to the event or released.
    VALUE at = CdbRefVALUE(object);
    while (kindOf(at) == KindCdbGraphic) {
        const VALUE above = CdbParentVALUE(&status, at);
        CdbDerefVALUE(at);
        at = status ? noValue : above;
    }
    // For a graphic in a group on a page the climb passes the group and stops at the page; the
    // layer behind it becomes the background. If the climb ends at a background, event.page is
    // left alone.
    if (kindOf(at) == KindCdbLayer && classOfReference(at) == ObjectClass::Page) {
        event.page = at;
        const VALUE behind = CdbParentVALUE(&status, at);
        event.background = status ? noValue : behind;
    } else if (kindOf(at) == KindCdbLayer && classOfReference(at) == ObjectClass::Background) {
        event.background = at;
    } else {
        CdbDerefVALUE(at);
    }
}

// The message goes to all who want to hear of it, and to its handler between them.
void notifyFirst(MSGPACKET& packet, bool found)
{
    // A missing handler or a failed search must not keep the listeners from being told.
    if (environment.severity)
        ResetScriptError();
    NotificationRecord& event = *packet.event;
    // NotifyStep sends to the handler only while done is false, so without a handler that step is
    // skipped.
    event.done = !found;
    // The event is used after the packet has gone on to other messages, so it takes references of
    // its own.
    event.owner = CdbRefVALUE(packet.handlerOwner);
    event.target = CdbRefVALUE(packet.target);
    locate(event, packet.searchFrom);
    // This replaces the code of a handler that was found. NotifyStep reaches that handler later by
    // sending to event.owner.
    packet.code = notifyStub();
    packet.codeValid = true;
}

bool MsgDispatch(MSGPACKET& packet)
{
    const bool toResource = kindOf(packet.searchFrom) == KindResource;
    // A resource that is not the target itself has no book to search here. The search goes on from
    // lastForwarder, and noting it as lastOrphan makes MsgLookupHandler skip the system books up
    // to and including it.
    if (toResource && packet.searchFrom != packet.target)
        packet.searchFrom = environment.lastOrphan = lastForwarder;
    else if (toResource)
        // A message that is sent to a resource is answered in the book that holds it.
        packet.searchFrom = bookOfResource(resourceOfValue(&environment, packet.searchFrom));
    else if (!isNotification(packet.category))
        packet.keepSharedFirst = false;
    // Apart from resources only a notification can ask for this, as keepSharedFirst has just been
    // cleared for the other categories.
    packet.sharedScriptFirst = toResource || packet.keepSharedFirst;
    packet.searchFrom = storeReference(packet.searchFrom);
    // An object that has removed itself cannot be searched, so its parent takes over.
    if (hasRemovedItself(packet.searchFrom))
        packet.searchFrom = storeReference(parentOfObject(packet.searchFrom));
    packet.target = storeReference(packet.target);

    const bool found = findAnswer(packet);
    if (!packet.event)
        return found;
    // With an event the result is true in any case, because the stub is there to run.
    notifyFirst(packet, found);
    return true;
}

// Something must follow the prefix: "extChanged" passes, "ext" alone does not.
bool IsExtPropertyName(std::string_view name) { return name.size() > 3 && AsciiCompare(name.substr(0, 3), "ext") == 0; }

// An event of an extension may be forwarded like a message of the system, though nobody above has a handler.
bool SelectExtPropertyStub(MSGPACKET& packet)
{
    // NoHandler is what the dispatch before this leaves behind and may be forgiven; any other
    // error stands.
    const bool hasFailed = environment.severity && environment.code != ScriptError::NoHandler;
    if (hasFailed || !IsExtPropertyName(packet.name) || !isRequestUnderWay(packet.target, packet.name))
        return false;
    ResetScriptError();
    packet.code = propertyStub();
    packet.codeValid = true;
    return true;
}

}

ScriptMessage systemMessageOf(const MSGPACKET& packet)
{
    // The packet is left as it is, whereas answerBySystem writes the symbol that it finds into it.
    if (packet.symbol != ScriptMessage::None || packet.category != MessageHandle)
        return packet.symbol;
    const uint32_t found = SymLookupNumber(SYM_MESSAGES, packet.name);
    return found == SYM_MISSING ? ScriptMessage::None : ScriptMessage(found);
}

bool MsgLookupHandler(MSGPACKET& packet)
{
    std::span<const VALUE> books = environment.systemBooks;
    const bool isAboveBooks = packet.searchFrom == emptyValue;
    if (isAboveBooks || packet.searchFrom == environment.lastOrphan) {
        // Taken once, so that the next search is not shortened too. With the system books A, B, C
        // and the orphan B, only C is left. An orphan that is not among them leaves the list
        // whole.
        const auto from = std::ranges::find(books, std::exchange(environment.lastOrphan, emptyValue));
        if (from != books.end()) {
            books = {from + 1, books.end()};
            if (isAboveBooks && books.empty())
                return false;
        }
    }
    packet.searchCount = uint16_t(books.size());
    // Borrowed from environment.systemBooks, not copied.
    packet.searchList = books.data();

    Reference recompiled;
    bool wasOwnScript = false;
    // Each pass searches again after an obstacle was cleared: a script compiled anew, or room
    // made. Room is made only once per call, so a second shortage ends as an error.
    for (bool madeRoom = false;;) {
        STATUS status = 0;
        if (CdbScriptSearch(&status, environment.instance, &packet))
            return true;
        if (status == Status::ScriptTooOld) {
            // In a damaged book the new code may not arrive where the old one is looked for.
            const Reference before = std::exchange(recompiled, Reference(CdbRefVALUE(packet.handlerOwner)));
            // One object may turn up twice, once with ownScript set and once without. Only the
            // same pair twice in a row is given up.
            if (std::exchange(wasOwnScript, packet.ownScript) == bool(packet.ownScript) && *before == *recompiled) {
                // No handler will be returned, so the reference to its owner is released and
                // cleared from the packet.
                CdbDerefVALUE(std::exchange(packet.handlerOwner, noValue));
                return raiseError(SeverityNumber, Status::Damaged), false;
            }
            if (!RecompileObjectScript(packet))
                return false;
        } else if (isShortOfRoom(Status(status)) && !std::exchange(madeRoom, true)) {
            ZaCdbClearBookRefs();
        } else {
            // NoHandler is the ordinary end of a search. Any other status is raised, and
            // findAnswer sees it in environment.severity.
            if (status != 0 && status != Status::NoHandler)
                raiseError(SeverityNumber, Status(status));
            return false;
        }
    }
}

int SendMsgByNameStr(uint16_t category, MSGPACKET* packet, const char* name, MessageObjects objects)
{
    if (!name)
        return refuseUnnamed();
    return MsgDispatch(address(packet, SearchUpward, category, name, hashOf(name, category), objects));
}

int SendMsgByNameReported(const char* name, uint16_t category, MSGPACKET* packet, MessageObjects objects)
{
    constexpr uint16_t toSharedScripts = 0x8000;
    if (!name)
        return refuseUnnamed();
    // The top bit is a wish and not part of the category: 0x8003 means category 3, shared scripts
    // first. It is removed before hashing, or the hash would fit no handler.
    const bool shared = category & toSharedScripts;
    category &= uint16_t(~toSharedScripts);
    address(packet, SearchReported, category, name, hashOf(name, category), objects);
    packet->keepSharedFirst = shared;
    const bool found = MsgDispatch(*packet);
    // MsgDispatch also sets sharedScriptFirst for resources. After the call it again says just
    // what the sender asked for.
    packet->keepSharedFirst = false;
    packet->sharedScriptFirst = shared;
    return found;
}

int SendMsgByPcodeName(int allowDefault, const uint8_t* name, uint16_t category, MSGPACKET* packet,
                       MessageObjects objects)
{
    // A compiled name starts with its hash in two bytes, followed by the text. The packet points
    // into the compiled code, which has to outlast it.
    address(packet, SearchUpward, category, reinterpret_cast<const char*>(name + 2), loadNumber<uint16_t>(name),
            objects);
    // With the symbol set beforehand, answerBySystem does not look the name up, so a forwarded
    // window message reaches its default under any name.
    if (allowDefault)
        packet->symbol = translatedMessage();
    return MsgDispatch(*packet) || (allowDefault && SelectExtPropertyStub(*packet));
}

int SendMsgBySymbol(uint16_t category, ScriptMessage symbol, MSGPACKET* packet, MessageObjects objects)
{
    return addressNumbered(packet, category, symbol, objects) && MsgDispatch(*packet);
}

int ForwardMsgBySymbol(uint16_t category, ScriptMessage symbol, MSGPACKET* packet, MessageObjects objects)
{
    // No handler is searched, and neither monitor nor listeners are involved.
    return addressNumbered(packet, category, symbol, objects) && answerBySystem(*packet);
}

}

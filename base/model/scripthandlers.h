// What the scripts of objects hold, and which handler answers a message. These
// functions find an object's own and its shared script by themselves.
//
// Who takes a status sets it to 0 first; the result counts only while it is still 0.
// A compiled block that is damaged ends in Damaged, and none of it ever runs.
// The bodies lie in base/books/scripts/.
#pragma once

#include "base/value/message.h"
#include "common/result.h"

#include <span>

namespace base {

// Both arguments of EnumHandlers and ScanHandlers are passed on as they come: the address of
// a HandlerVisitor, and 0.
struct HandlerVisitor {
    struct Handler {
        OP object;
        uint32_t objectId;
        const char* name;  // good for the length of the call
        uint8_t category;  // MessageCategory
        uint16_t nameHash;
    };

    // Not 0: no more.
    int (*visit)(void* context, const Handler& handler) = nullptr;
    void* context = nullptr;
};

// Which handlers Property::HandlerNames lists. Its arguments: the packet, the address of this.
struct HandlerSelection {
    struct Prefix {
        uint16_t category;
        const char* text;  // goes in front of their names
    };

    static constexpr uint16_t handleBit = 0x8000;  // for category 0; the others are bits themselves

    uint16_t categories = 0;
    std::span<const Prefix> prefixes = {};
};

// What became of the notify handlers of a shared script.
enum class HandlerSignature { None = 0, Made = 1, Same = 2, Different = 3 };

#pragma GCC visibility push(default)

// Looks for the handler that answers a message, in the scripts of searchFrom and
// of the objects above it, then in the system books. 1: the packet tells where.
// Nothing found is status 0 or 3. The owner is not a counted reference, except
// with ScriptTooOld, which tells whose script to compile again.
int CdbScriptSearch(STATUS* status, uint16_t instance, MSGPACKET* packet);
// Only in this compiled block.
Result<int> findScriptHandler(MSGPACKET* packet, std::span<const std::byte> block);

// New lists of names.
Result<VALUE> CdbGetObjHandlerList(OP object, ENVPACKET* packet, const HandlerSelection* selection);
VALUE CdbGetScriptHandlerList(ENVPACKET* packet, std::span<const std::byte> block, const HandlerSelection* selection);

// All handlers of the object's own script. 1: the visitor has stopped the walk.
Result<int> CdbEnumObjHandlers(OP object, const HandlerVisitor* visitor);
// The notify handlers of an object on a layer: its own, then those of its shared script.
Result<int> CdbScanObjHandlers(OP object, const HandlerVisitor* visitor);
// Its own or a shared one.
int CdbObjHasScript(STATUS* status, OP object);

// The block holds the data of a shared script. With build, *list becomes a global block that
// names its notify handlers, for the caller to free. Without, they are compared with that list.
Result<HandlerSignature> CdbScriptHandlerSignature(HGLOBAL sharedScript, HGLOBAL* list, int build);

#pragma GCC visibility pop

}

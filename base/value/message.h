// A message on its way to the script that answers it. The runtime fills the
// packet, the store searches the scripts, the machine runs what was found.
//
// Two objects travel with a message. `target` is the one that it was sent to;
// scripts read it as "target". `searchFrom` is where the search for a handler
// begins: the same object for a new message, the one above for a forwarded one.
#pragma once

#include "base/value/errors.h"

#include <string>
#include <vector>

namespace base {

// What a handler answers to. Numbers of the compiler, stored in scripts.
enum MessageCategory : uint16_t {
    MessageHandle = 0,
    MessageGet = 1,  // a function, or the value of a property
    MessageSet = 2,  // a new value for a property
    MessageNotifyBefore = 4,
    MessageNotifyAfter = 8,
};

enum MessageSearch : uint16_t {
    SearchWithoutCache = 0,
    SearchUpward = 1,     // up to the book, then the system books
    SearchReported = 2,   // only the object itself; the sender hears what was found
    SearchKnownCode = 3,  // whose handler is packet.code?
};

// Where a handler was found.
enum HandlerKind : uint16_t {
    HandlerInSystemBook = 1,
    HandlerInHierarchy = 2,
    HandlerInSharedScript = 6,
};

// Objects of a page and its background that want to hear of a message before or
// after it is handled. Made with new by the store's search, told one after the
// other by the runtime, which deletes it.
struct NotificationRecord {
    struct Listener {
        uint32_t id = 0;
        ObjectClass objectClass = {};
        ObjectClass layerClass = {};  // Page or Background
    };

    std::string message;
    std::vector<Listener> listeners;
    size_t firstAfter = 0;  // those before it hear of the message first
    size_t next = 0;

    // Of the message itself. References are counted.
    bool done = false;      // it was sent, or nobody handles it
    VALUE owner = noValue;  // whose script handles it
    VALUE target = noValue;
    VALUE page = noValue;
    VALUE background = noValue;
    NotificationRecord* link = nullptr;
};

struct MSGPACKET {
    uint16_t mode = SearchWithoutCache;
    const char* name = nullptr;
    uint16_t category = MessageHandle;
    uint16_t nameHash = 0;    // CompilerHashName(name, category)
    uint16_t hashBefore = 0;  // the same name as NotifyBefore and NotifyAfter,
    uint16_t hashAfter = 0;   // for messages of category 0
    ScriptMessage symbol{};   // None: not looked up
    uint16_t argCount = 0;
    const VALUE* args = nullptr;
    VALUE searchFrom = noValue;  // emptyValue: only the system books
    VALUE target = noValue;

    uint16_t searchCount = 0;  // system books
    const VALUE* searchList = nullptr;

    // What was found.
    VALUE handlerOwner = noValue;  // object whose script has the handler
    Addr32 code = 0;               // its first instruction
    bool codeValid = false;
    uint16_t handlerKind = 0;
    uint16_t handlerIndex = 0;  // in its script
    uint16_t sourceOffset = 0;  // of the handler in the text of the script
    uint16_t sourceLength = 0;
    uint16_t oldVersion = 0;  // of a script that must be compiled again
    VALUE result = emptyValue;

    // The level at which it was found.
    ObjectClass levelClass = {};
    OH levelRecord = 0;
    ObjectClass layerClass = {};  // of an object on a layer: Page or Background
    uint32_t layerId = 0;
    VALUE levelViewer = noValue;

    NotificationRecord* event = nullptr;
    uint32_t cacheWord = 0;          // the cached search had found objects to notify
    bool sharedScriptFirst = false;  // the message was sent to a resource
    bool keepSharedFirst = false;    // ... and its notifications go there too
    bool ownScript = false;          // an old script is the object's own, not a shared one
};

}

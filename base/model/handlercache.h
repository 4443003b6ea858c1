// What was found out about handlers is kept. So whoever changes a script, or what lies above
// an object, says so here.
//
// Handlers don't run where they lie in the book, but as copies that never move or change and
// stay while they run. A script may be replaced, and its segment rebuilt or let go, at any time.
// The bodies lie in base/books/scripts/.
#pragma once

#include "base/value/message.h"

#include <string>

namespace base {

struct RESREF;

#pragma GCC visibility push(default)

// Counted up whenever a message may be answered differently than before: scripts,
// the objects above them, system books, linked libraries, the message monitor.
// Until then the machine sends a property's message straight to the handler that
// answered it last.
extern uint32_t handlerGeneration;

// The URL of the folder from which the names in a script count. "": from that of the page on show. The texts stay.
const std::string& folderOfCode(Addr32 code);
const std::string& folderOfBook(VALUE book);

// Forgets all answers, and gives back the references that they hold.
void HCachePurge();

// The record has got another script, or none.
void HCacheScriptChanged(OP owner);
// The shared script has changed, or is about to.
void HCacheSharedScriptPurge(const RESREF* script);
void HCacheBookReverted(uint16_t bookNumber);

// Memory is short: the cache and the heaps of scripts give back what they can, and
// pages and backgrounds go.
void HCacheOutOfGlobal();

// Global memory that tries all of the above before it fails.
HGLOBAL CdbGlobalAlloc(uint32_t flags, uint32_t size);
HGLOBAL CdbGlobalReAlloc(HGLOBAL block, uint32_t size, uint32_t flags);

// Breakpoints. A handler is named by where it begins in the text of its script, a break by its
// offset in the handler's code. The handler runs as a copy that has the instruction for a break there.
// The packet tells whether the owner's shared script is meant.

enum class BreakpointMode : uint16_t { RemoveAll = 0, Apply = 1, Lift = 2 };

uint32_t CDBgetHandlerBreakCount(VALUE owner, uint16_t handler, ENVPACKET* packet);
void CDBgetHandlerBreaks(VALUE owner, uint16_t handler, uint16_t* offsets, ENVPACKET* packet);
// In place of those that it has. 0: no such handler, no memory, or 100 handlers have breakpoints.
int CDBsetHandlerBreaks(VALUE owner, uint16_t handler, uint32_t count, const uint16_t* offsets, ENVPACKET* packet);
void CDBclearObjectBreaks(VALUE owner);
// Answers whether breaks are applied afterwards.
int CDBbreakpointState(BreakpointMode mode);
// The instruction that the break stands for; that for a break when there is no such handler.
uint8_t CDBgetBreakOpcode(VALUE owner, uint16_t handler, uint16_t offset, ENVPACKET* packet);

#pragma GCC visibility pop

}

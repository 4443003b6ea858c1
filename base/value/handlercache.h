// What was found out about handlers is kept, and handlers run where they lie in the book. So
// whoever moves, changes or frees compiled code, or changes what lies above an object, says so
// here first. A handler that runs just then goes on in a copy.
#pragma once

#include "base/value/message.h"

#include <span>

struct RESREF;

#pragma GCC visibility push(default)

// Counted up whenever a message may be answered differently than before: scripts,
// the objects above them, system books, linked libraries, the message monitor.
// Until then the machine sends a property's message straight to the handler that
// answered it last.
extern uint32_t handlerGeneration;

// Forgets all answers, and gives back the references that they hold.
void HCachePurge();

// The compiled block of this object is about to move or go.
void HCacheScriptMoved(std::span<const std::byte> block, VALUE owner);
// The object has got another script.
void HCacheScriptChanged(VALUE owner);
// The segment that holds this address is about to be rebuilt or to leave memory.
void HCacheScriptSegChanged(const void* inSegment);
// Whether no handler in it runs or is about to.
int HCacheScriptSegIsFree(const void* inSegment);
void HCacheBookReverted(uint16_t bookNumber);

// A shared script is about to change.
void HCacheSharedScriptPurge(const RESREF* script);
// 1 when objects are known to have answered from it, which `users` gets, without counts, or when one
// of its handlers runs.
constexpr size_t mostSharedScriptUsers = 100;
int HCacheSharedScriptInUse(std::span<const std::byte> block, const RESREF* script, uint16_t* count, VALUE* users);

// Memory is short: the cache and the heaps of scripts give back what they can. The second lets
// go of pages and backgrounds too.
void HCacheOutOfMemory();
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

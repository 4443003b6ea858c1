// What the files of references/ share.
#pragma once

#include "base/model/store.h"
#include "base/store/objectvalues.h"

#include <string>

namespace base {

// The words of references that belong to the language.
enum class ReferenceWord { Id = 5300, Of = 5301, Page = 5302, Background = 5303, This = 5305, Book = 5311 };
const std::string& wordOf(ReferenceWord word);

// Beside those of NameForm: the book's path is left out.
constexpr uint16_t nameWithoutPath = 0x100;

// The reference that a slot holds, without a count; other values as they are.
VALUE referenceIn(ENVPACKET* packet, VALUE value);

// As resourceOfValue, whoever asks.
RESREF resourceIn(ENVPACKET* packet, VALUE resource);

// 1, or 0 and a script error.
int slotFor(ENVPACKET* packet, VALUE* out, const Reference& reference);
int newResource(ENVPACKET* packet, VALUE* out, uint16_t frame, const RESREF& resource);
// None, and a script error.
Reference openBook(ENVPACKET* packet, CDBID instance, const char* path);

// "" for a number that has none.
std::string symbolName(int table, uint16_t number);

}

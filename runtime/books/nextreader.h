// Readers that this one starts, for books that have their home elsewhere (home.h) or are in other letters.
#pragma once

#include "common/types.h"
#include "platform/nextprogram.h"

#include <string>
#include <vector>

namespace runtime {

#pragma GCC visibility push(default)

// Somebody goes to a book or page of another home: it opens beside. Whoever has led there is done, as if the user had
// cancelled. False always.
bool openBeside(VALUE bookOrPage);

// The user opens a book that needs a reader of its own: that takes the place of this one, which ends if he lets it, and
// only if the book can be opened.
bool openInItsPlace(const std::string& book);
// The last thing that a reader does. An error of ShellExecute; 0: done, or there is no next one.
uint32_t startReaderInItsPlace(const std::vector<std::string>& switches, uint32_t show);

// Tests that live in the reader's process do without another one.
enum class NextReader : uint8_t { Beside, InItsPlace };
extern uint32_t (*startReader)(NextReader where, const std::vector<std::string>& arguments, uint32_t show,
                               const HandedBook& book);

#pragma GCC visibility pop

}

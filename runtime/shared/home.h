// What kind of reader this is, and where its books are from. The start decides:
//
//     a guest's        started with a URL or with "-SYS:S": none of its scripts is trusted, ever. Its books come from
//                      one home, the server of the first one or that one's folder with all below it. From a folder no
//                      server is reached.
//     the user's own   any other: its scripts may do what he may. There a book from a URL is data. Its texts and
//                      pictures can be read, and none of its scripts runs, unless platform.ini names its server, or
//                      the reader was started with "-SYS:NS".
//
// What lies elsewhere opens as if a reader were started with it (nextreader.h).
#pragma once

#include "common/types.h"

#include <string>

namespace runtime {

#pragma GCC visibility push(default)

enum class Trust : uint8_t { AsUsual, Nobody, Everybody };

// By the book that the command line names and its switches, before anything is opened.
// Answers whether it is a guest's, which environment.isGuests tells all others.
bool chooseKindOfReader(const std::string& book, Trust said);
// A reader that is started with the book is a guest's.
bool isGuestsBook(const std::string& book);
// With "-SYS:NS".
bool isEverybodyTrusted();
// As platform.ini says.
bool isServerTrusted(const std::string& server);

// The reader has started with this book, at the user's wish. Before any script of it runs.
void noteFirstBook(VALUE book);
// Whether its home is a folder of this machine: there are files for its scripts.
bool isHomeFolder();
// Whether what belongs to the book may be shown here, and its scripts run.
bool isAtHome(VALUE object);
// For questions of a guest's scripts: its server, or the file of its book.
std::string nameOfHome();

#pragma GCC visibility pop

}

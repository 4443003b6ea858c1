// Whose a script from afar is: it knows and changes only what belongs to its own server. Its code tells which that is,
// never `self`, for that is whoever was sent a message last.
#pragma once

#include "common/types.h"

#include <string>

namespace runtime {

#pragma GCC visibility push(default)

// For whose pages the script works: those of its own server, or as a system book for that of the main window.
std::string serverOfScript();
// The URL of the folder in which its book lies. "": it has none, or is a library that a page has brought.
std::string folderOfScript();
// Whether this book belongs to them. The script may also have had the system do what it does now.
bool isOfItsServer(VALUE object);
// Whether the running script may know and change what belongs to this book, and send it messages. It may name others,
// and go there.
bool mayScriptAsk(VALUE object);

// Whether the book's scripts work for a page from a URL in the main window.
bool isForPageOnMain(VALUE object);
// Of a book from a URL, while the main window shows one of the user's own or of another server.
bool isOfOtherServer(VALUE object);
bool isOwnBookOnShow();
// Any that isn't of the same server, also one of the user's own.
bool isOtherBookOnShow(VALUE book);

// What the reader was started with, as scripts of this server hear it ("": the user's own). A book or an address of
// others is none of their business, nor is a login.
std::string commandLineFor(const std::string& server);

// For titles. Of a book from a URL that isn't trusted; else "".
std::string serverForTitle(VALUE object);
// Whose script that the user doesn't trust has led to what happens now: a server, or in secure mode a book's file. "":
// none.
std::string originOfScript();

#pragma GCC visibility pop

}

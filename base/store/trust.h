// What books may do when somebody may have made them to do harm. The client that runs scripts answers; without one, as
// in a tool that only makes books, everything is allowed.
#pragma once

#include "common/result.h"
#include "common/types.h"

#include <cstdint>
#include <string>

namespace base {

struct BookEntry;

#pragma GCC visibility push(default)

struct BookTrust {
    // Books bring libraries, whose code runs, and their stored code runs as it is. In a guest's reader they don't.
    bool (*allowsLibraries)() = [] { return true; };
    // A script runs, and not what the user himself has chosen.
    bool (*isScriptRunning)() = [] { return false; };
    // The URL of the folder from which the names of the running script count. "": it has none.
    std::string (*folderOfScript)() = [] { return std::string(); };
    // Scripts may know and change what belongs to this book.
    bool (*mayScriptAsk)(VALUE book) = [](VALUE) { return true; };
    // Whoever names this book of this machine now may have it opened: a script, what a book holds, or the user.
    bool (*mayBeNamed)(const std::string& path) = [](const std::string&) { return true; };
    // The same of a picture, sound or film.
    bool (*mayBeRead)(const std::string& path) = [](const std::string&) { return true; };
    // Books from URLs are like all others here: in a guest's reader none is trusted, or the user trusts them all.
    bool (*trustsBooksFromAfar)() = [] { return true; };
    // Those of this server count as the user's own.
    bool (*isServerTrusted)(const std::string& server) = [](const std::string&) { return false; };
    // It may be saved in its place now. Others can write into one that is opened while it may not, until it is saved.
    bool (*mayBeSaved)(const std::string& path) = [](const std::string&) { return true; };
    // What the user hasn't saved may be kept beside his books.
    bool (*mayKeepUnsaved)() = [] { return false; };
    // He types, picks or ticks something in a book, for the first time since it was opened or saved.
    void (*userBeginsWork)() = [] {};
    // The code of an object's script, made of its compressed text. 0: the text is damaged, or has a mistake.
    Result<HGLOBAL> (*compile)(VALUE object, const void* text) = [](VALUE, const void*) { return Result<HGLOBAL>(0); };
};
extern BookTrust bookTrust;

// Whether the book is data: it was opened from a URL in the user's own reader, which runs none of its scripts.
bool isStranger(const BookEntry& book);
// Whether the book may do all that its reader may.
bool isTrusted(const BookEntry* book);

// What is copied may be pasted into a book that trusts its scripts. So objects and pages of a book that isn't trusted are
// copied without theirs, and texts as words and pictures alone. Asked about the current one.
bool mayCopyScripts();

// Whether pages and objects that are copied from one book into the other come without their scripts: these would have
// more rights there.
bool mustLeaveScripts(const BookEntry& from, const BookEntry& to);

#pragma GCC visibility pop

}

// What the files about loaded books and layers share.
#pragma once

#include "base/model/instance.h"
#include "base/model/loaded.h"

namespace base {

struct BookDefaults;

// Books (base/books/files/entries.cpp)

// One count of a book's entry.
struct ReleaseBook {
    void operator()(BookEntry* book) const { BookReleaseRef(book); }
};
using HeldBook = std::unique_ptr<BookEntry, ReleaseBook>;

HeldBook holdBook(BookEntry* book);
// All of them, for a walk during which any may close.
std::vector<HeldBook> holdAllBooks();
BookEntry* findBook(uint16_t number);
// One count of its number.
void releaseNamed(BookEntry& book);
// Whoever knows the one by its number knows the other from now on, and counts there.
Result<void> passNumber(BookEntry& from, BookEntry& to);
// The path is a full one.
BookEntry* findBookByPath(const std::string& path);

// Where a book is read from.
struct Location {
    std::string path;
    std::string url = {};      // of a remote book, of which the path names a copy
    std::string address = {};  // to which its server has led whoever asked for that URL
    bool isRemote = false;     // also without a URL, when somebody names the copy itself
};
// Finds the book that a client names among those that are loaded, or fetches it (location.cpp).
Result<Location> locateBook(const char* name);
// Whether a book of this machine may be opened there for whoever names it now.
bool mayBookLieAt(const std::string& path);
Result<Location> fetchBook(const std::string& url);
// The book is read from there from now on.
void setLocation(BookEntry& book, const Location& location);

// The entry of a book that is loaded already, or a new one. Its file is open.
Result<HeldBook> loadBook(const CDBINSTANCE& asker, const char* name);
Result<HeldBook> makeBook(const CDBINSTANCE& asker, const BookDefaults* defaults);
// Whoever has locked it. What isn't saved is lost.
void closeBook(BookEntry& book);
bool isChanged(const BookEntry& book);
// The book and its layers are now as their file has them.
void takeStamps(BookEntry& book);

// A user keeps it open. Without one it stays so too, until somebody closes it.
void addUser(BookEntry& book);
void removeUser(BookEntry& book);
// For a book without users, dropping its changes. Calls that are at work in it end first.
void closeWhenIdle(BookEntry& book);
void attachBook(THREADREC& thread, BookEntry& book, Attached how);

// Layers (base/books/layers/entries.cpp)

// The entry of a layer that isn't needed yet: whoever needs it loads it.
Result<HeldLayer> nameLayer(BookEntry& book, OH handle);
// Loaded and counted.
Result<HeldLayer> openPage(BookEntry& book, OH handle, uint16_t index, ForDisplay display);
// Among those that aren't dead.
LAYERENTRY* findLayer(const BookEntry& book, OH handle);
LAYERENTRY* findLayerById(const BookEntry& book, ObjectClass layerClass, uint32_t id);
// Backgrounds first. Null: of all books.
std::vector<HeldLayer> holdLayers(const BookEntry* book);
// Both do it to the pages of a background too.
void unloadLayer(LAYERENTRY& layer);
void killLayer(LAYERENTRY& layer);
uint32_t nextObjectId(OP layer);
void releaseNamed(LAYERENTRY& layer);
// The same, and the other way round.
void passNumber(LAYERENTRY& from, LAYERENTRY& to);

// In the current book (lists.cpp). Without a page to start from in the key, `shown` is that page.
Result<HeldLayer> findPage(BookEntry& book, PageBy by, ARG key, LAYERENTRY* shown, ForDisplay display);

// Drops focus, selection and undo log of all threads that show the layer, or with null any of the book. They
// name objects that are about to go (views.cpp).
void leaveObjects(const BookEntry& book, const LAYERENTRY* layer);

}

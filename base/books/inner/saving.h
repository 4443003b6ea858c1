// What the files that save books share with those that close them.
#pragma once

#include "base/model/loaded.h"
#include "base/model/stored.h"
#include "base/model/storedclip.h"
#include "base/store/files.h"

#include <map>

namespace base {

// Open and current; no layer is.
Result<BookEntry*> enterBook(WhichBook which);
// In place. After a failure the book is open and still changed.
Result<void> saveBook(BookEntry& book, HWND progress, SaveOptions options);

struct NamesBefore {
    std::map<std::string, std::string> books;  // by the names that it has for them now
    std::vector<StoredClip> clips;             // whose files it names otherwise now
};
// It names others as it must once its file is `place`.
NamesBefore nameBooksFrom(BookEntry& book, const std::string& place);
void takeBackNames(BookEntry& book, const NamesBefore& before);
// While a copy is written. The open book is as before then, and counts as changed only if it did.
class NamesOfCopy {
public:
    NamesOfCopy(BookEntry& book, const std::string& path) : book_(book)
    {
        const KeepUnchanged unchanged(book.file);
        before_ = nameBooksFrom(book, path);
    }
    ~NamesOfCopy()
    {
        const KeepUnchanged unchanged(book_.file);
        takeBackNames(book_, before_);
    }
    NamesOfCopy(const NamesOfCopy&) = delete;
    NamesOfCopy& operator=(const NamesOfCopy&) = delete;

private:
    BookEntry& book_;
    NamesBefore before_;
};

// It is saved, or closes.
void dropUnsavedCopy(ObjFile file);

}

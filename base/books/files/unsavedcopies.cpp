// What the user has written and not saved lives in this process alone, and a page from a URL can hold or crash it. So while one
// is open, copies of his changed books lie beside them: "diary (not saved).vlk". They go with the page, or when he has saved the
// book or given its changes up. Only a program that was ended from outside leaves them.

#include "base/books/inner/copies.h"
#include "base/books/inner/saving.h"
#include "base/model/book.h"
#include "base/objfile/format.h"
#include "base/store/trust.h"
#include "platform/file.h"
#include "platform/input.h"
#include "platform/snapshot.h"

#include <algorithm>
#include <map>

namespace base {
namespace {

constexpr uint32_t millisecondsBetween = 10'000;

// They outlive the end of the process, which may be one from outside.
auto& copies = *new std::map<ObjFile, std::unique_ptr<Snapshot>>;
uintptr_t timer;

bool isAnyStrangerOpen()
{
    return std::ranges::any_of(
        loadedBooks(), [](const BookEntry* book) { return isStranger(*book) && (book->opening || book->locks != 0); });
}

bool wouldBeMissed(const BookEntry& book)
{
    if (!book.record || book.opening || book.closing)
        return false;
    const uint16_t state = ObjGetFileState(book.file).valueOr(0);
    return state & OBJ_DIRTY && !(state & OBJ_READ_ONLY) && !book.isRemote && !book.isSystemBook && !book.changesDropped
        && bookOf(book.record).saveOnClose != SaveOnClose::No;
}

std::string freeNameFor(const std::string& book)
{
    const size_t dot = extensionDot(book);
    const std::string start = book.empty() ? GetFullPathName("Untitled") : book.substr(0, dot);
    std::string name = start + " (not saved).vlk";
    for (int number = 2; GetFileAttributes(name) != INVALID_FILE_ATTRIBUTES; number++)
        name = start + " (not saved " + std::to_string(number) + ").vlk";
    return name;
}

void keep(const BookEntry& book)
{
    ObjFileRecord& file = *fileOfNumber[book.file];
    std::unique_ptr<Snapshot>& copy = copies[book.file];
    if (copy && copy->isBeingTaken())
        return;
    if (!copy || copy->number() == 0)
        copy = std::make_unique<Snapshot>(freeNameFor(book.path));
    if (copy->number() != file.lastChange)
        copy->take(file.lastChange, file.book ? file.book->file : 0, [&](HANDLE target) {
            hooks = {};  // no class, and so no script, hears of it
            return bool(writePlainCopy(file, target, {.path = {}, .type = currentBookType, .icon = {}}));
        });
}

}

void keepUnsavedBooks()
{
    const bool isNeeded = bookTrust.mayKeepUnsaved() && isAnyStrangerOpen();
    for (const BookEntry* const book : loadedBooks())
        if (isNeeded && wouldBeMissed(*book))
            keep(*book);
        else
            copies.erase(book->file);
    if (!isNeeded)
        KillTimer(0, std::exchange(timer, 0));
    else if (timer == 0)
        timer = SetTimer(0, 0, millisecondsBetween, [](HWND, uint32_t, uintptr_t, uint32_t) { keepUnsavedBooks(); });
}

void dropUnsavedCopy(ObjFile file) { copies.erase(file); }

}

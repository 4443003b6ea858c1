// What the user has written and not saved lives in this process alone, and a session that ends doesn't wait for his
// answers. So while the program is asked to end, copies of his changed books lie beside them: "diary (not saved).vlk".
// They go with the request, or when he has saved the book or given its changes up. Only a program that was ended from
// outside leaves them.
//
// He may also give changes up without knowing, as he types when the question comes. So they are in his trash then.

#include "base/books/inner/copies.h"
#include "base/books/inner/saving.h"
#include "base/model/book.h"
#include "base/model/classes.h"
#include "base/objfile/format.h"
#include "base/store/books.h"
#include "base/store/files.h"
#include "base/store/trust.h"
#include "pcode/property.h"
#include "platform/download.h"
#include "platform/file.h"
#include "platform/input.h"
#include "platform/process.h"
#include "platform/separators.h"
#include "platform/settings.h"
#include "platform/snapshot.h"
#include "platform/text.h"

#include <algorithm>
#include <map>

namespace base {
namespace {

constexpr uint32_t millisecondsBetween = 10'000;
constexpr uint64_t mostBytesPerMillisecond = 1000;
constexpr size_t longestStart = 70;  // letters of a name of 255 bytes, in any code page, with what stands behind them

struct UnsavedCopy {
    std::string path;
    std::unique_ptr<Snapshot> file;
    std::unique_ptr<Snapshot> before = {};  // elsewhere, until there is a newer one
    uint32_t begun = 0;                     // in ticks
    uint64_t rest = 0;                      // for how long the next one waits
};

// They outlive the end of the process, which may be one from outside.
auto& copies = *new std::map<ObjFile, UnsavedCopy>;
uintptr_t timer;
int requests;  // to end, that are being answered

bool wouldBeMissed(const BookEntry& book)
{
    return isChanged(book) && !book.isRemote && !book.isSystemBook && !book.opening && !book.closing
        && !book.changesDropped && book.saveAnswer != SaveAnswer::Discard && book.saveAnswer != SaveAnswer::Unchanged
        && bookOf(book.record).saveOnClose != SaveOnClose::No;
}

uint64_t sizeOf(const ObjFileStream* stream)
{
    return stream ? uint64_t(std::max<int64_t>(GetFileSize(stream->file), 0)) : 0;
}

uint64_t sizeOf(const BookEntry& book)
{
    const ObjFileRecord& file = *fileOfNumber[book.file];
    return sizeOf(file.book.get()) + sizeOf(file.temporary.get());
}

bool hasRoom(const std::string& path, uint64_t bytes)
{
    const std::string folder = WithoutFileName(path);
    return TakesNewFiles(folder) && LeavesRoomForOthers(folder, bytes);
}

// The first that has room; empty: none.
std::string pathWithRoom(const std::array<std::string, 2>& paths, uint64_t bytes)
{
    const auto found = std::ranges::find_if(paths, [&](const auto& path) { return hasRoom(path, bytes); });
    return found != paths.end() ? *found : "";
}

void write(BookEntry& book, const std::string& path, Snapshot& copy)
{
    ObjFileRecord& file = *fileOfNumber[book.file];
    // The user goes on with it, also if he may only read the book.
    const HANDLE likeBook = file.book && !(file.state & OBJ_READ_ONLY) ? file.book->file : 0;
    copy.take(file.lastChange, likeBook, [&](HANDLE target) {
        hooks = {};  // no class, and so no script, hears of it
        (void)setProperty(book.record, Property::OpenReadOnly, false);
        nameBooksFrom(book, path);
        const bool isWritten{writePlainCopy(file, target, {.path = {}, .type = currentBookType, .icon = {}})};
        // Who saves the book meanwhile changes what was read here.
        return isWritten && (!file.book || isAsOpened(file));
    });
}

void keep(BookEntry& book)
{
    UnsavedCopy& copy = copies[book.file];
    if (copy.file && (copy.file->isBeingTaken() || GetTickCount() - copy.begun < copy.rest))
        return;
    const uint64_t kept = copy.file ? copy.file->number() : 0;
    if (kept != 0)
        copy.before.reset();
    if (kept == fileOfNumber[book.file]->lastChange)
        return;
    const uint64_t bytes = sizeOf(book);
    // Its disk may have filled up since the last one.
    if (kept == 0 || !hasRoom(copy.path, bytes)) {
        // As much again must be left, or the copy would keep the user from saving the book itself.
        const std::string path = pathWithRoom(freePathsForUnsaved(book.path), 2 * bytes);
        if (path.empty())
            return;
        copy.path = path;
        if (kept != 0)
            copy.before = std::move(copy.file);
        copy.file = std::make_unique<Snapshot>(copy.path);
    }
    copy.begun = GetTickCount();
    copy.rest = bytes / mostBytesPerMillisecond;
    write(book, copy.path, *copy.file);
}

void lookAtUnsavedBooks()
{
    const bool isNeeded = bookTrust.mayKeepUnsaved() && requests != 0;
    for (BookEntry* const book : loadedBooks())
        if (isNeeded && wouldBeMissed(*book))
            keep(*book);
        else
            dropUnsavedCopy(book->file);
    KillTimer(0, std::exchange(timer, 0));
    if (isNeeded)
        timer = SetTimer(0, 0, millisecondsBetween, [](HWND, uint32_t, uintptr_t, uint32_t) { lookAtUnsavedBooks(); });
}

}

KeepsUnsaved::KeepsUnsaved()
{
    requests++;
    lookAtUnsavedBooks();
}

KeepsUnsaved::~KeepsUnsaved()
{
    requests--;
    lookAtUnsavedBooks();
}

void dropUnsavedCopy(ObjFile file) { copies.erase(file); }

void throwAwayChanges(VALUE which)
{
    BookEntry* const book = bookEntryOf(which);
    if (timer == 0 || !book || !wouldBeMissed(*book))
        return;
    // On the book's own disk there may be no trash that he may use.
    const auto [beside, inHome] = freePathsForUnsaved(book->path);
    const std::string path = pathWithRoom({inHome, beside}, sizeOf(*book));
    Snapshot last(path);
    if (!path.empty())
        write(*book, path, last);
    // Those that lie beside the book may be older.
    const UnsavedCopy& kept = copies[book->file];
    for (Snapshot* const copy : {&last, kept.file.get(), kept.before.get()})
        if (copy && copy->throwAway())
            return;
}

std::array<std::string, 2> freePathsForUnsaved(const std::string& book)
{
    const std::string path = book.empty() ? "Untitled" : book, name = path.substr(WithoutFileName(path).size());
    std::string start = name.substr(0, extensionDot(name));
    if (start.size() > longestStart)  // not amid a letter of two bytes
        start.resize(size_t(CharPrev(start.data(), start.data() + longestStart + 1) - start.data()));
    const auto freePathIn = [&start](const std::string& folder) {
        std::string free = folder + start + " (not saved).vlk";
        for (int number = 2; GetFileAttributes(free) != INVALID_FILE_ATTRIBUTES; number++)
            free = folder + start + " (not saved " + std::to_string(number) + ").vlk";
        return free;
    };
    const std::string home = GetFullPathName(GetEnvironmentVariable("HOME")) + "\\";
    // Where the book has gone, its disk may have, too. That would hide what lies in the bare folder when it comes back.
    const bool isThere = book.empty() || GetFileAttributes(book) != INVALID_FILE_ATTRIBUTES;
    return {freePathIn(isThere ? WithoutFileName(GetFullPathName(path)) : home), freePathIn(home)};
}

}

// What the user has written and not saved lives in this process alone, and a session that ends doesn't wait for his
// answers. So while the program is asked to end, copies of his changed books lie beside them: "diary (not saved).vlk".
// They go with the request, or when he has saved the book. Only a program that was ended from outside leaves them.

#include "base/books/inner/copies.h"
#include "base/books/inner/saving.h"
#include "base/model/book.h"
#include "base/objfile/format.h"
#include "base/store/books.h"
#include "base/store/core.h"
#include "base/store/files.h"
#include "base/store/trust.h"
#include "common/guards.h"
#include "pcode/property.h"
#include "platform/download.h"
#include "platform/file.h"
#include "platform/filerights.h"
#include "platform/separators.h"
#include "platform/settings.h"
#include "platform/text.h"

#include <algorithm>
#include <map>

namespace base {
namespace {

constexpr size_t longestStart = 70;  // letters of a name of 255 bytes, in any code page, with what stands behind them

struct UnsavedCopy {
    std::string path;
    FILETIME written;
};
std::map<ObjFile, UnsavedCopy> copies;
int requests;  // to end, that are being answered

FILETIME timeOfChange(const std::string& path)
{
    FindData facts;
    GetFileFacts(path, &facts);
    return facts.lastWrite;
}

// By it the copy is known again. A server may tell another time once the file is closed, and some disks know no odd
// seconds.
FILETIME giveTime(const std::string& path)
{
    constexpr uint64_t twoSeconds = 20'000'000;
    const FILETIME time = FILETIME::of(timeOfChange(path).steps() / twoSeconds * twoSeconds);
    const HANDLE file = CreateFile(path, GENERIC_READ | GENERIC_WRITE, FILE_SHARE_READ, OPEN_EXISTING);
    SetFileTime(file, nullptr, nullptr, &time);
    CloseHandle(file);
    return time;
}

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

// As much again must be left, or the copy would keep the user from saving the book itself.
bool hasRoom(const BookEntry& book, const std::string& path)
{
    const ObjFileRecord& file = *fileOfNumber[book.file];
    const uint64_t bytes = sizeOf(file.book.get()) + sizeOf(file.temporary.get());
    return LeavesRoomForOthers(WithoutFileName(path), 2 * bytes);
}

Result<void> writeCopy(BookEntry& book, const std::string& path)
{
    const SavedContext before;
    setContextBook(book);
    // The user goes on with the copy, also if the book itself is only to be read.
    TRY_SET(const uint32_t flags, ask(ObjGetHdrLong, book.file, HDR_FLAGS));
    TRY(ObjSetHdrLong(book.file, HDR_FLAGS, flags & ~BOOK_OPEN_READ_ONLY));
    const AtExit asBefore([&] { (void)ObjSetHdrLong(book.file, HDR_FLAGS, flags); });
    const NamesOfCopy names(book, path);
    const Replaced saving(storeIsSaving, true);
    const OnlyForUser mayBePrivate;
    return ObjFileSaveAs(book.file, path.c_str(), false, false, currentBookType, 0, CHECK_NOTHING, 0);
}

void keep(BookEntry& book)
{
    for (const std::string& path : freePathsForUnsaved(book.path))
        if (hasRoom(book, path) && writeCopy(book, path)) {
            copies[book.file] = {path, giveTime(path)};
            return;
        }
}

}

KeepsUnsaved::KeepsUnsaved()
{
    if (requests++ > 0 || !bookTrust.mayKeepUnsaved())
        return;
    for (const HeldBook& book : holdAllBooks())
        if (wouldBeMissed(*book))
            keep(*book);
}

KeepsUnsaved::~KeepsUnsaved()
{
    requests--;
    while (requests == 0 && !copies.empty())
        dropUnsavedCopy(copies.begin()->first);
}

void dropUnsavedCopy(ObjFile file)
{
    const auto copy = copies.find(file);
    if (copy == copies.end())
        return;
    // Whoever has found this program held up may have opened it and gone on there.
    if (timeOfChange(copy->second.path) == copy->second.written)
        DeleteFile(copy->second.path);
    copies.erase(copy);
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

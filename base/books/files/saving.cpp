// Saving one book: in place, or as a copy.

#include "base/books/inner/saving.h"

#include "base/model/classes.h"
#include "base/model/fieldviews.h"
#include "base/model/hostedcontrol.h"
#include "base/model/resourcedata.h"
#include "base/objfile/format.h"
#include "base/store/books.h"
#include "base/store/core.h"
#include "base/store/sources.h"
#include "base/store/textsteps.h"
#include "base/tables/notice.h"
#include "base/tables/storemessage.h"
#include "common/guards.h"
#include "pcode/property.h"
#include "platform/file.h"
#include "platform/memory.h"

#include <algorithm>

namespace base {
namespace {

// Undo logs keep the records of deleted objects, which must not get into the file. The steps of a text keep none: who
// saves while he writes can take them back as before.
void flushUndoLogs(const BookEntry& book)
{
    const auto isText = [](const UNDOENTRY& entry) { return isTextStep(entry.type); };
    std::vector<CDBTHREAD> handles;
    // An empty log counts as all text and is left alone. One step of another kind is enough to
    // flush the whole log, its text steps included.
    for (const THREADREC* thread : allThreads())
        if (thread->book == &book && !std::ranges::all_of(thread->undo.entries, isText))
            handles.push_back(thread->handle);
    // Handles were gathered first and are looked up one by one, so a thread that goes away during
    // a flush does no harm.
    for (const CDBTHREAD handle : handles)
        if (THREADREC* const thread = findThread(handle))
            UndoFlush(thread);
}

Result<void> applyOptions(const BookEntry& book, SaveOptions options)
{
    // Any other value means that the option isn't given, and what the book has stays.
    const auto isGiven = [](int option) { return option == 0 || option == 1; };
    if (isGiven(options.optionA)) {
        TRY_SET(const uint32_t flags, ask(ObjGetHdrLong, book.file, HDR_FLAGS));
        const uint32_t wanted = options.optionA ? flags | BOOK_SAVE_OPTION : flags & ~BOOK_SAVE_OPTION;
        // The option stands in the header of the file and as a property of the book. The header is
        // written only if the bit really differs.
        if (wanted != flags)
            TRY(ObjSetHdrLong(book.file, HDR_FLAGS, wanted));
        TRY(setProperty(book.record, Property::SaveOptionA, options.optionA));
    }
    if (isGiven(options.optionB))
        TRY(setProperty(book.record, Property::SaveOptionB, options.optionB));
    return {};
}

// The options are in place before the book and then its layers hear of the save. A failure in any
// of these steps ends the save before the file is written.
Result<void> prepareSave(BookEntry& book, SaveOptions options, bool toOtherFile)
{
    setContextBook(book);
    TRY(applyOptions(book, options));
    TRY(sendMessage(book.record, StoreMessage::AboutToSave, toOtherFile));
    return tellLayersAboutToSave(&book, toOtherFile).status();
}

void noteSaved(BookEntry& book)
{
    // Must wait until the file is written: saveBook falls back on the old value when writing
    // fails.
    book.fileType = currentBookType;
    dropUnsavedCopy(book.file);
    takeStamps(book);
    setContextBook(book);
    InstNotifyCurBookViewers(Notice::ViewChanged);
}

// None when the book has no icon of its own.
Result<std::vector<std::byte>> iconOf(const BookEntry& book)
{
    RESREF icon;
    TRY(getProperty(book.record, Property::Icon, &icon));
    // A resource of another type is no failure: the empty answer lets the save go on without an
    // icon.
    if (icon.type != ResourceType::Icon)
        return std::vector<std::byte>();
    TRY_SET(const HGLOBAL data, ask(ResMgrExtract, icon.type, icon.id, icon.book));
    const GlobalBlock block(data);
    TRY_SET(const auto file, resourceBody(block.bytes()));
    // The bytes are copied out, as file only looks into the block, which goes at the end of the
    // function.
    return std::vector(file.begin(), file.end());
}

Result<void> makeWayFor(BookEntry& target, bool overwrite)
{
    if (!overwrite)
        return Status::TargetExists;
    // An open book is closed for the new file only if nobody has it locked and no changes would be
    // lost.
    if (target.locks != 0 || isChanged(target))
        return Status::TargetIsOpen;
    closeBook(target);
    return {};
}

Result<void> saveAs(BookEntry& book, const SaveAsRequest& request)
{
    const BookLock lock(&book);
    const std::string path = request.path ? GetFullPathName(request.path) : "";
    if (path.empty())
        return Status::BadArgument;
    // Held to the end, since the entry is needed again after makeWayFor has closed the book.
    const HeldBook target = holdBook(findBookByPath(path));
    // Also true when no open book has that path, as target is then null. It is false only when the
    // book is saved under its own path.
    const bool toOtherFile = target.get() != &book;
    if (target && toOtherFile && GetFileAttributes(path) != INVALID_FILE_ATTRIBUTES)
        TRY(makeWayFor(*target, request.overwrite));
    flushUndoLogs(book);
    TRY(prepareSave(book, request.options, toOtherFile));
    TRY_SET(const auto icon, request.stubKind ? iconOf(book) : std::vector<std::byte>());
    // Objects whose library is missing can't be told new numbers, and would lose their huge data.
    const bool compact = request.compact && !(toOtherFile && hasPlaceholderObjects(book.classes));
    {
        // The names for the new place and the mark that the store is saving are wanted for the
        // writing alone. The block ends both before anyone is told of the result.
        const NamesOfCopy names(book, path);
        const Replaced saving(storeIsSaving, true);
        TRY(ObjFileSaveAs(book.file, path.c_str(), request.overwrite, compact, currentBookType, 0, request.checkLevel,
                          request.stubKind, icon));
    }
    // Saved under its own path, the book is up to date as after a plain save. Otherwise it goes on
    // with its old file, and the controls and fields are told of the copy.
    if (!toOtherFile) {
        noteSaved(book);
        return {};
    }
    dropUnsavedCopy(book.file);
    noteControlsSavedAs(book, path);
    noteFieldsSavedAs(book, path);
    if (target && !target->file)
        for (const HeldLayer& layer : holdLayers(target.get()))
            killLayer(*layer);  // they were those of the book that has been replaced
    return {};
}

}

Result<void> saveBook(BookEntry& book, HWND progress, SaveOptions options)
{
    const BookLock lock(&book);
    if (book.path.empty())
        return Status::NeverSaved;
    flushUndoLogs(book);
    // Comes before the test for changes, since controls that are asked may bring some.
    TRY(askShownControls(book, SaveOccasion::Book));
    if (!isChanged(book))
        return {};
    TRY(prepareSave(book, options, false));
    TRY(ObjSetFileType(book.file, currentBookType));
    {
        // The new type is set before writing and has to go again if that fails. book.fileType is
        // still the old one here, because noteSaved comes later.
        AtExit oldType([&] { (void)ObjSetFileType(book.file, book.fileType); });
        const Replaced saving(storeIsSaving, true);
        TRY(ObjFileSave(book.file, progress, 0));
        oldType.cancel();
    }
    noteSaved(book);
    return {};
}

void CdbFileSave(STATUS* status, WhichBook which, HWND progress, SaveOptions options)
{
    answer(status, [&]() -> Result<void> {
        TRY_SET(BookEntry* const book, enterBook(which));
        return saveBook(*book, progress, options);
    });
}

void CdbFileSaveAs(STATUS* status, WhichBook which, const SaveAsRequest& request)
{
    answer(status, [&]() -> Result<void> {
        TRY_SET(BookEntry* const book, enterBook(which));
        return saveAs(*book, request);
    });
}

}

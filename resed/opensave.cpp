// Opening and saving an editor's resource. The work is done on a copy of its arguments, which takes
// their place when all has gone well: until then the editor stays where it was.

#include "resed/inner/manager.h"

#include "base/model/arguments.h"
#include "base/model/resourcedata.h"
#include "common/globalblock.h"
#include "common/wholefile.h"
#include "platform/choose.h"
#include "platform/control.h"
#include "platform/separators.h"
#include "resed/editorshell.h"

using namespace resed;

namespace {

using FileDialog = decltype(&DoOpenFileDB);

RESREF resourceOf(const BookArguments& arguments) { return {arguments.type, arguments.id, arguments.book}; }

// With 0 for raw files, readFile and writeFile need no second path: they add or skip a header of
// no length.
size_t headerSizeOf(const FileManagerState& manager) { return manager.isRaw ? 0 : sizeof(RESDATAHEADER); }

// Builds the block an editor works on: the header, unless files are raw, then the file's bytes.
// The caller owns the block. On failure complain shows the reason and its 0 becomes the answer.
HGLOBAL readFile(const FileManagerState& manager, const BookArguments& arguments)
{
    const auto bytes = readWholeFile(arguments.path);
    if (!bytes)
        return complain(manager, bytes.status() == Status::OpenFailed ? Text::FileNotFound : Text::FileFailed);
    if (bytes->empty())
        return complain(manager, Text::InvalidFile);
    // GlobalAlloc may give more than was asked for. GHND clears the memory, so such extra bytes at
    // the end are zero.
    GlobalBlock block(GlobalAlloc(GHND, headerSizeOf(manager) + bytes->size()));
    if (!block)
        return complain(manager, Text::NoMemory);
    // The last field counts the whole block with its header, not just the bytes of the file.
    const RESDATAHEADER header{RESDATAHEADER::extendedVersion, arguments.type, uint32_t(block.bytes().size())};
    // For raw files this copies nothing, and the position it returns is the start of the block, so
    // the file's bytes land there.
    const auto behindHeader =
        std::ranges::copy(bytesOfRecord(header).first(headerSizeOf(manager)), block.bytes().begin());
    std::ranges::copy(*bytes, behindHeader.out);
    return block.release();
}

int writeFile(const FileManagerState& manager, const char* path, HGLOBAL block)
{
    const LockedGlobal locked(block);
    // A block no longer than its header has nothing to write. The test also keeps subspan within
    // the block: without it, a shorter one would be cut beyond its end.
    if (locked.bytes().size() <= headerSizeOf(manager))
        return complain(manager, Text::CannotLock);
    const auto bytes = locked.bytes().subspan(headerSizeOf(manager));
    uint32_t done = 0;
    return ReplaceFile(path, [&](HANDLE file) { return WriteFile(file, bytes.data(), uint32_t(bytes.size()), &done); })
        || complain(manager, Text::FileFailed);
}

// Turns the resource manager's error into the answer of a save: 1 without one, else 0 after a box.
// A resource that was not found gets its own text.
int reportSaved(const FileManagerState& manager, FilterError error)
{
    return error == FilterError::None
        || complain(manager, error == FilterError::NotFound ? Text::ResourceGone : Text::CannotUpdate);
}

// The request carries id 0, as the resource has none yet. Cancelling the question for a name
// answers 0 without a box, while an empty name is accepted and sent as 0 instead of a pointer.
int addToBook(FileManagerState& manager, BookArguments& arguments, HGLOBAL block)
{
    const std::optional<std::string> name = askForName(manager);
    if (!name)
        return 0;
    const Reply reply = request(manager, {arguments.type, 0, arguments.book}, ClientRequest::Add, block,
                                name->empty() ? 0 : toArg(name->c_str()));
    // The new id is in the high word: an answer of 0x00050000 gives id 5. After an error the id
    // stays as it was, so the resource still counts as not in the book.
    if (reply.error == FilterError::None)
        arguments.id = HIWORD(reply.answer);
    return reportSaved(manager, reply.error);
}

int replaceInBook(FileManagerState& manager, const BookArguments& arguments, HGLOBAL block)
{
    // The resource manager frees what it gets.
    const LockedGlobal data(block);
    GlobalBlock copy(GlobalAlloc(GHND, data.bytes().size()));
    if (!copy)
        return complain(manager, Text::NoMemory);
    std::ranges::copy(data.bytes(), copy.bytes().begin());
    // release gives the copy away, so the guard does not free it a second time at the end.
    const ResourceDataSource source{.block = copy.release()};
    return reportSaved(manager, request(manager, resourceOf(arguments), ClientRequest::Replace, toArg(&source)).error);
}

// Answers the full path, or nothing when the user cancels or no dialog can be shown. The folder of
// the path before is where the dialog starts.
std::optional<std::string> askForPath(const FileManagerState& manager, FileDialog dialog, bool ofBook,
                                      std::string_view before, const char* extension, uint32_t* filterIndex)
{
    // Books go first, then menu bars: an editor with EDITS_MENU_BARS and EDITS_ICONS, kinds 12,
    // gets the filter for menu bars.
    const Text filter = ofBook            ? Text::BookFilter
        : manager.kinds & EDITS_MENU_BARS ? Text::MenuBarFilter
                                          : Text::IconFilter;
    const Text title = dialog == DoSaveAsFileDB ? Text::SaveAsTitle : ofBook ? Text::ChooseBookTitle : Text::OpenTitle;
    // Plain files are offered just to editors of menu bars or icons. One with EDITS_BITMAPS alone
    // can choose a book, but for a file it gets the box.
    if ((!ofBook && !(manager.kinds & (EDITS_MENU_BARS | EDITS_ICONS))) || textOf(filter).empty()
        || textOf(title).empty())
        return complain(manager, Text::NoFileDialog), std::nullopt;
    char folder[sizeof BookArguments::path], name[sizeof BookArguments::path] = "";
    CopyText(folder, sizeof folder, WithoutFileName(before));
    if (!dialog(manager.owner, extension, textOf(filter).c_str(), folder, name, filterIndex, textOf(title).c_str()))
        return std::nullopt;
    // Nothing is put between the two, so the folder has to come back with its separator at the
    // end.
    return std::string(folder) + name;
}

// Asks for another place, and lets the work be done there. Of two books, the one that is left is closed.
template<class Work> auto atChosenPlace(FileManagerState& manager, BookArguments& arguments, FileDialog dialog,
                                        bool inBook, const char* extension, uint32_t* filterIndex, Work work)
{
    const auto path = askForPath(manager, dialog, inBook, arguments.path, extension, filterIndex);
    // The type is that of the work, an int or a block. For both, 0 means failure.
    decltype(work(arguments)) result = 0;
    if (!path)
        return result;
    // Case does not count: C:\A.VLK and c:\a.vlk are one book, which must not be opened a second
    // time or closed below.
    const bool isSameBook = inBook && arguments.isBookOpen && lstrcmpi(*path, arguments.path) == 0;
    // The same book keeps its open state and number. Any other place starts closed, with id 0 and
    // just the type taken over.
    BookArguments place = isSameBook ? arguments : BookArguments{.type = arguments.type};
    CopyText(place.path, sizeof place.path, *path);
    if (isSameBook || !inBook || OpenBook(&manager, &place))
        result = work(place);
    // After success the old place is left, after failure the new one. This also runs for plain
    // files and after a failed OpenBook, so CloseBook has to accept arguments without an open
    // book.
    if (!isSameBook)
        CloseBook(&manager, result ? &arguments : &place);
    // This has to follow CloseBook, which still needs the old arguments to find the book being
    // left.
    if (result)
        arguments = place;
    return result;
}

int saveAs(FileManagerState& manager, BookArguments& arguments, HGLOBAL block, bool toBook, const char* extension,
           uint32_t* filterIndex)
{
    // The work gets the new place, not the arguments, so an id that addToBook stores there is
    // dropped if saving fails.
    return atChosenPlace(manager, arguments, DoSaveAsFileDB, toBook, extension, filterIndex, [&](BookArguments& place) {
        return toBook ? addToBook(manager, place, block) : writeFile(manager, place.path, block);
    });
}

// An open book takes the resource by its id, or as a new one when the id is 0. Without a book the
// known path is written, and without a path the user is asked for a file.
int save(FileManagerState& manager, BookArguments& arguments, HGLOBAL block)
{
    if (arguments.isBookOpen)
        return arguments.id ? replaceInBook(manager, arguments, block) : addToBook(manager, arguments, block);
    return *arguments.path ? writeFile(manager, arguments.path, block)
                           : saveAs(manager, arguments, block, false, nullptr, nullptr);
}

std::string captionName(FileManagerState& manager, ResourceType type, const BookArguments& arguments)
{
    // In an open book with id 0 the path is the book's, not the resource's, so the name is then
    // the one for untitled work.
    if (arguments.isBookOpen && arguments.id)
        return displayName(manager, {type, arguments.id, arguments.book});
    return !arguments.isBookOpen && *arguments.path ? arguments.path : textOf(Text::Untitled);
}

}

HGLOBAL FileOpen(FileManagerState* manager, BookArguments* arguments, int fromBook, const char* extension,
                 uint32_t* filterIndex)
{
    return atChosenPlace(
        *manager, *arguments, DoOpenFileDB, fromBook, extension, filterIndex,
        [&](BookArguments& place) { return fromBook ? FileOpenResource(manager, &place) : readFile(*manager, place); });
}

HGLOBAL FileOpenResource(FileManagerState* manager, BookArguments* arguments)
{
    const std::optional<RESREF> resource =
        arguments->id ? resourceOf(*arguments) : chooseResource(*manager, arguments->book);
    // A cancelled choice and a book without fitting resources both end here, with 0 and no further
    // box.
    if (!resource || resource->id == 0)
        return 0;
    const Reply reply = request(*manager, *resource, ClientRequest::Extract);
    if (reply.error != FilterError::None)
        return complain(*manager, Text::CannotOpenResource);
    // The type is stored too, since the chooser may have picked another of the editor's types.
    // Both wait for success, so a failed request leaves the arguments alone.
    arguments->type = resource->type;
    arguments->id = resource->id;
    return HGLOBAL(reply.answer);
}

int FileSave(FileManagerState* manager, BookArguments* arguments, HGLOBAL block, HWND window, const char* name)
{
    const int saved = save(*manager, *arguments, block);
    // The caption comes after saving, which may have given the resource a new path or id.
    if (saved && window)
        SetCaption(manager, arguments, name, window);
    return saved;
}

int FileSaveAs(FileManagerState* manager, BookArguments* arguments, HGLOBAL block, int toBook, const char* extension,
               uint32_t* filterIndex)
{
    const GlobalBlock owned(block);
    return saveAs(*manager, *arguments, block, toBook, extension, filterIndex);
}

int DoSaveChanges(FileManagerState* manager, BookArguments* arguments, HWND window, HGLOBAL block, const char* name)
{
    const std::string question = Format(textOf(Text::SaveChanges), captionName(*manager, arguments->type, *arguments));
    const int button = showBox(*manager, window ? window : manager->owner, question, MB_YESNOCANCEL | MB_ICONQUESTION);
    // A failed save and a box that could not be shown both count as IDCANCEL, so the caller does
    // not go on and lose the changes.
    return button == IDNO || (button == IDYES && FileSave(manager, arguments, block, window, name)) ? button : IDCANCEL;
}

int GetBookName(FileManagerState* manager, char* path)
{
    // An empty path before means that no starting folder is suggested. The caller's buffer is
    // written to only after a choice.
    const std::optional<std::string> chosen = askForPath(*manager, DoOpenFileDB, true, "", "vlk", nullptr);
    return chosen && CopyText(path, sizeof BookArguments::path, *chosen);
}

int GetCaptionName(FileManagerState* manager, ResourceType type, const BookArguments* arguments, char* caption)
{
    return CopyText(caption, captionNameSize, captionName(*manager, type, *arguments)) != 0;
}

void SetCaption(FileManagerState* manager, const BookArguments* arguments, const char* name, HWND window)
{
    const std::string caption =
        (name ? name : manager->editorName) + textOf(Text::Dash) + captionName(*manager, arguments->type, *arguments);
    SetWindowText(window ? window : manager->owner, caption.c_str());
}

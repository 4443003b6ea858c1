// A file manager's way to the store and its books. The store is loaded when a book is first needed.

#include "resed/inner/manager.h"

#include "platform/choose.h"
#include "platform/control.h"
#include "platform/input.h"

using namespace resed;

namespace {

// Links a file manager to a library that is loaded at run time and forwards requests to it.
// Connect loads the library and gets a client; request, OpenBook and CloseBook call it first, so
// no caller has to. Entries are looked up by name at each use, so no pointer to one outlives the
// library. BookArguments record which book is open, and disconnect gives back first the client,
// then the library.
constexpr size_t longestEditorName = 32;

// Null while the store isn't loaded.
template<class Function> Function* entryOf(const FileManagerState& manager, Text name)
{
    return manager.store ? reinterpret_cast<Function*>(GetProcAddress(manager.store, textOf(name).c_str())) : nullptr;
}

bool disconnect(FileManagerState& manager)
{
    // The entry lies in the library, so it has to be called before FreeLibrary. Having no client
    // counts as success.
    const auto leave = entryOf<decltype(ResMgrDisconnect)>(manager, Text::DisconnectEntry);
    const bool left = !manager.client || (leave && leave(std::exchange(manager.client, nullptr)) == FilterError::None);
    if (manager.store)
        FreeLibrary(std::exchange(manager.store, 0));
    return left;
}

}

Reply resed::request(FileManagerState& manager, const RESREF& resource, ClientRequest code, ARG first, ARG second)
{
    const auto send = Connect(&manager) ? entryOf<decltype(ResMgrSendMsg)>(manager, Text::SendEntry) : nullptr;
    // Without a store the answer is 0 and Cancelled, so callers needn't connect or check
    // beforehand.
    if (!send)
        return {0, FilterError::Cancelled};
    RESMSG message = requestAbout(resource, ResourceRequest(code), first, second);
    message.source = manager.owner;
    const ARG answer = send(&message);
    return {answer, message.result};
}

int resed::showBox(const FileManagerState& manager, HWND window, const std::string& text, uint32_t style)
{
    // A null window is allowed and gives a box without an owner. A window that is gone, or an
    // empty text, gives a beep and 0, which is no button's number.
    if (text.empty() || (window && !IsWindow(window)))
        return MessageBeep(0), 0;
    return MessageBox(window, text.c_str(), manager.editorName.c_str(), style);
}

// Returns 0 so that a function can report and fail in one statement.
int resed::complain(const FileManagerState& manager, Text text)
{
    showBox(manager, manager.owner, textOf(text), MB_ICONHAND);
    return 0;
}

// The caller owns the result and gives it back to DeleteFileMgr. A null name becomes empty, and of
// raw only the lowest bit counts.
FileManagerState* CreateFileMgr(HWND owner, const char* editorName, uint32_t kinds, int raw)
{
    return new FileManagerState{owner, std::string(editorName ? editorName : "").substr(0, longestEditorName), kinds,
                                (raw & 1) != 0};
}

int DeleteFileMgr(FileManagerState* manager)
{
    // The complaint needs the owner and name of the manager, so it comes before the delete, which
    // happens even if the store can't be left.
    if (manager && !disconnect(*manager))
        complain(*manager, Text::CannotDisconnect);
    delete manager;
    return 1;
}

int Connect(FileManagerState* manager)
{
    if (manager->client)
        return 1;
    manager->store = LoadLibrary((textOf(Text::StoreName) + textOf(Text::LibraryExtension)).c_str());
    const auto connect = entryOf<decltype(ResMgrConnect)>(*manager, Text::ConnectEntry);
    if (connect && connect(&manager->client) == FilterError::None)
        return 1;
    // Cleared first, so that disconnect merely unloads the library and doesn't leave with a client
    // that was never connected. Both fields are then empty, and the next call tries anew.
    manager->client = nullptr;
    disconnect(*manager);
    return 0;
}

int OpenBook(FileManagerState* manager, BookArguments* arguments)
{
    if (!Connect(manager))
        return complain(*manager, Text::CannotConnect);
    uint16_t book = 0;
    if (const auto open = entryOf<decltype(ResMgrOpenBook)>(*manager, Text::OpenBookEntry))
        open(manager->client, arguments->path, &book);
    // The number of the book decides, not what open returns: it stays 0 when the entry is missing,
    // too. Until here the arguments are unchanged.
    if (!book)
        return complain(*manager, Text::CannotOpenBook);
    arguments->book = book;
    arguments->id = 0;
    return int(arguments->isBookOpen = 1);
}

int CloseBook(FileManagerState* manager, BookArguments* arguments)
{
    if (!arguments->isBookOpen)
        return 1;
    const auto close = Connect(manager) ? entryOf<decltype(ResMgrCloseBook)>(*manager, Text::CloseBookEntry) : nullptr;
    // A book without a path fails silently. The arguments are emptied either way, except for type
    // and id, and the result is 1 even then.
    if ((!close || close(arguments->book, SaveChangesProc) != FilterError::None) && *arguments->path)
        complain(*manager, Text::CannotCloseBook);
    *arguments = {.type = arguments->type, .id = arguments->id};
    return 1;
}

void ChangeBookArgs(FileManagerState* manager, BookArguments* arguments, uint16_t book)
{
    // For the same book, just the id is cleared and the path stays. Another book loses the old
    // path in CloseBook.
    if (book != arguments->book)
        CloseBook(manager, arguments);
    arguments->book = book;
    arguments->isBookOpen = book != 0;
    arguments->id = 0;
}

void CopyArgs(FileManagerState*, BookArguments* to, const BookArguments* from) { *to = *from; }

// Given to the store when a book is closed: it answers yes without asking the user.
int SaveChangesProc(const char*, SaveKind, const char*) { return IDYES; }

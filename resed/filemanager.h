// The back end of the resource editors. Through its file manager an editor opens and saves its resource,
// as a plain file or in a book. editorshell.h has the windows that all editors need.
//
// A resource is handed over as a global block. Failures are shown in a box, and answered with 0.
#pragma once

#include "base/model/resources.h"
#include "base/store/files.h"

struct FileManagerState;

// The types that an editor works on.
enum EditorKinds : uint32_t {
    EDITS_BITMAPS = 1,
    EDITS_CURSORS = 2,
    EDITS_ICONS = 4,
    EDITS_MENU_BARS = 8,
    EDITS_PALETTES = 16,
};

// Where the editor's resource lies.
struct BookArguments {
    uint32_t isBookOpen = 0;
    ResourceType type{};
    uint16_t id = 0;  // 0: not in the book yet
    uint16_t book = 0;
    char path[262] = {};  // of the book, or of the file
};

// For ChooseResDBEnum. Each line holds type << 16 | id.
struct ResourceList {
    HWND dialog = 0;
    uint16_t list = 0;
    uint16_t lastLine = 0xFFFF;  // answered
};

constexpr int captionNameSize = 128;

#pragma GCC visibility push(default)

// Raw: files hold all of a block. Else they lack its RESDATAHEADER.
FileManagerState* CreateFileMgr(HWND owner, const char* editorName, uint32_t kinds, int raw);
int DeleteFileMgr(FileManagerState* manager);

// To the store, which is loaded for that.
int Connect(FileManagerState* manager);
int OpenBook(FileManagerState* manager, BookArguments* arguments);
// A book that has changed is saved.
int CloseBook(FileManagerState* manager, BookArguments* arguments);
void ChangeBookArgs(FileManagerState* manager, BookArguments* arguments, uint16_t book);
void CopyArgs(FileManagerState* manager, BookArguments* to, const BookArguments* from);

// These two answer a new block. The first asks for a file or a book; the arguments change when it succeeds.
HGLOBAL FileOpen(FileManagerState* manager, BookArguments* arguments, int fromBook, const char* extension,
                 uint32_t* filterIndex);
HGLOBAL FileOpenResource(FileManagerState* manager, BookArguments* arguments);
// The block stays the editor's. The window, unless it is 0, gets the caption of SetCaption.
int FileSave(FileManagerState* manager, BookArguments* arguments, HGLOBAL block, HWND window, const char* name);
// Frees the block.
int FileSaveAs(FileManagerState* manager, BookArguments* arguments, HGLOBAL block, int toBook, const char* extension,
               uint32_t* filterIndex);
// IDYES: it is saved. Else IDNO or IDCANCEL.
int DoSaveChanges(FileManagerState* manager, BookArguments* arguments, HWND window, HGLOBAL block, const char* name);

// The buffer is as large as BookArguments::path.
int GetBookName(FileManagerState* manager, char* path);
// The file's path, or the resource's type and name, in captionNameSize bytes.
int GetCaptionName(FileManagerState* manager, ResourceType type, const BookArguments* arguments, char* caption);
// Without a name the editor's, without a window its main one.
void SetCaption(FileManagerState* manager, const BookArguments* arguments, const char* name, HWND window);

// What the resource manager calls back.
int SaveChangesProc(const char* path, SaveKind kind, const char* password);
int ChooseResDBEnum(const RESREF* resource, void* list, VALUE book);

#pragma GCC visibility pop

// Dialogs for files and folders as scripts ask for them, and the record that hooks of file
// dialogs share with whoever opened them.
#pragma once

#include "util/filedialogs.h"
#include "util/paths.h"
#include "util/resultblocks.h"

// Controls that the system's templates add to the platform's.
constexpr int optimizeBox = 100, cacheOptionsButton = 101, interlaceBox = 301, optionsButton = 1037;

enum class FileDialogVariant : uint16_t { Plain = 0, Books = 5, ImportGraphic = 9, ExportGraphic = 10 };
enum class FileDialogNotice : uint16_t { CacheOptions = 1, Options = 2, TypeChanged = 3 };

// The custom data of a request that runs with one of the two hooks. There may be none.
struct FileDialogData {
    FileDialogVariant variant = FileDialogVariant::Plain;
    bool helpPressed = false;
    void (*help)(const FileDialogData& data) = nullptr;  // BRIS_Get...FileName sets it
    HWND helpWindow = 0;                                 // 0: the dialog
    void (*notify)(FileDialogData& data, HWND dialog, FileDialogNotice notice) = nullptr;
    bool optimize = false, interlace = false;  // in and out
};

constexpr auto FILE_CANCELLED = FileCode(-2);

struct FileDialogRequest {
    static constexpr uint16_t explorerOpen = 50, explorerSave = 51;  // versions; others have the old style

    uint16_t version = 0;
    FileCode status = FILE_DONE;
    HWND owner = 0;            // 0: the active window
    uint16_t filterIndex = 0;  // in; out with the hook
    std::string initialName{}, initialFolder{}, title{};
    std::string filter{};  // names and patterns in turn, a NUL behind each
    std::string path{};    // out
    std::string folder{};  // out: that of the path, or else where the dialog began

    // The rest counts only with the hook.
    bool withHook = false;
    FileDialogData data{};
    uint32_t flags = 0;
    std::string templateName{}, extension{};
    // Out.
    std::string fileTitle{};
    uint16_t nameOffset = 0, extensionOffset = 0;
    uint32_t dialogError = 0;
};

enum class FileDialogKind : uint16_t { Open = 1, Save = 2 };
constexpr uint16_t noFilterIndex = 0xFFFF;

#pragma GCC visibility push(default)

int IsCommonDlgLaunched();
// DefHelpHook32 for dialogs that also take a URL as it is typed.
intptr_t ImportGraphicHook32(HWND dialog, uint32_t message, WPARAM wParam, LPARAM lParam);
// What the platform's error number means, in a box.
void ShowSystemErrorBox(HWND owner, uint32_t error);

// Parts of the filter are separated by "|". Whether a file was chosen.
int CommonOpenFileNameSTR(HWND owner, char* file, uint32_t size, const char* title, const char* filter,
                          const char* extension);
// With the numbers of three texts.
int CommonOpenFileNameID(HWND owner, char* file, uint32_t size, int title, int filter, int extension);

// The path, or a negative code in 16 bits. Parts of the filter are separated by commas.
// Texts may be null.
OSSTRING32 OpenFileDlg32(const char* title, const char* name, const char* folder, const char* filter,
                         uint16_t filterIndex);
OSSTRING32 SaveAsDlg32(const char* title, const char* name, const char* folder, const char* filter,
                       uint16_t filterIndex);
// Whether a file was chosen.
int OpenFileDlg32Ex(FileDialogRequest* request);
int SaveAsDlg32Ex(FileDialogRequest* request);

// The filter that was chosen last in a dialog of that window; ten are remembered.
uint16_t GetOpenFileDlgFilterIndex32(HWND owner);
uint16_t GetSaveAsDlgFilterIndex32(HWND owner);
void rememberFilterIndex(HWND owner, FileDialogKind kind, uint16_t index);

// Of what CommDlgExtendedError answers.
FileCode fileCodeOfDialogError(uint32_t error);
// Its drive is there and takes such a name.
FileCode checkPathToSave(std::string_view path);

// The folder; an empty text when the user has cancelled.
OSSTRING32 ChooseDirectoryDlg32(const char* title, const char* folder);
int DirBrowseProc32(HWND dialog, uint32_t notice, LPARAM argument, LPARAM data);

#pragma GCC visibility pop

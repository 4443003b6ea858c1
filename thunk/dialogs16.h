// The dialogs for opening and saving as 16-bit callers ask for them. Where the caller has
// to act while one is open, a sub-code is written into the record that both sides share,
// and his procedure is called. It may touch only the answer.
#pragma once

#include "common/types.h"

#include <string>

enum class DialogFunction : uint16_t { Open = 26, Save = 29, ExplorerOpen = 50, ExplorerSave = 51 };

// What the caller's template adds to the dialog.
enum class HookKind : uint16_t {
    Import = 1,    // buttons for options and for the format
    Optimize = 3,  // check box and button for CD-ROM
    Label = 6,     // a text
    Export = 7,    // a button for options
    Confirm = 8,   // nothing; the caller hears of OK
    Preview = 9,   // a switch and an area that the caller paints
    Interlace = 10,
    Folder = 11,  // the folder on show is the answer
    Switch = 12,  // a check box that shows the opposite of the flag
    FolderName = 13,
};

enum class SubCode : uint16_t {
    None = 0,  // the record's other fields tell
    Enabled = 1,
    Options = 2,
    TypeChanged = 3,
    Format = 4,
    Preview = 5,
    Accept = 7,
};

struct Callback16 {
    enum class Answer : uint16_t { None = 0, Accept = 1, Stay = 2, Program = 3 };

    void (*procedure)(Callback16& shared) = nullptr;
    SubCode subCode = SubCode::None;
    Answer answer = Answer::None;
    bool helpPressed = false;
    bool enabled = true;  // the dialog
    HWND dialog = 0, previewArea = 0;
    bool offersFlag = false, flag = false;  // of the kind's check box
    uint32_t typeData = 0;                  // of the selected type of files
    std::string text{};                     // the label's; the path to preview or to accept
};

struct Dialog16 {
    DialogFunction function = DialogFunction::Open;
    int16_t result = 1;  // or a negative code of util/paths.h
    HWND owner = 0;
    uint16_t filterIndex = 0;
    std::string initialName{}, initialFolder{}, title{}, extension{};
    std::string filter{};  // "|" between its parts
    std::string path{};    // out; several files come as their folder and their names, a NUL between them

    bool extended = false;  // what follows counts
    HookKind kind{};
    uint32_t flags = 0;
    std::string templateName{};
    Callback16 shared{};
    // Out.
    uint32_t dialogError = 0;
    uint16_t nameOffset = 0, extensionOffset = 0;
};

#pragma GCC visibility push(default)

// Whether the result is 1.
bool runFileDialog16(Dialog16* record);
// As a hook it turns an open dialog into one for folders.
intptr_t zCDHookProc(HWND dialog, uint32_t message, WPARAM wParam, LPARAM lParam);

#pragma GCC visibility pop

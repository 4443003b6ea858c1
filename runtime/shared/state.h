// What all of the runtime knows about the reader as a whole: how far it has come, how it was started, and the settings
// that no viewer owns. Read viewer.h next for the windows, storecalls.h for how the store is called, messagebox.h for
// what the user is told. What running scripts have in common is in environment.h.
//
// A reader never works at author level, so there is no flag for it.
#pragma once

#include "base/model/attributes.h"
#include "common/types.h"
#include "runtime/shared/cursors.h"
#include "runtime/shared/search.h"

#include <array>
#include <optional>
#include <string>

namespace runtime {

struct VIEWER;

#pragma GCC visibility push(default)

// Window messages that get their numbers at the start.
struct RegisteredMessages {
    uint32_t execute = 0;   // "VLM_EXECUTE"
    uint32_t evaluate = 0;  // "VLM_EVALUATE"
    uint32_t monitor = 0;   // "VLM_OSPY"
    uint32_t proxyKeyDown = 0;
    uint32_t proxyAcceleratorRespond = 0;
    uint32_t reloadControls = 0;
    uint32_t getBookPath = 0;
    uint32_t objectDialogHelp = 0;
};

struct ClipboardFormats {
    uint16_t object = 0, pageAndBackground = 0, page = 0, text = 0, richText = 0, window = 0;
    uint16_t native = 0, ownerLink = 0, objectLink = 0;
};

// Read once. All in pixels.
struct DisplayMetrics {
    bool hasPalette = false;
    SIZE perInch;
    SIZE screen;
    SIZE scrollBars;  // width of the vertical one, height of the horizontal one
    SIZE dialogFrame;
    SIZE dialogUnits;
};

// Who has moved the focus during the message in hand.
enum class FocusSet : uint8_t { No = 0, ByBuiltin = 1, ByScript = 2 };

struct State {
    // Start and end.
    HMODULE module = 0;              // of the runtime; owns its windows
    std::string commandLine;         // without the runtime's own switches
    std::optional<int> pendingShow;  // how the main window is to come up, until it has
    bool starting = true;            // the first page doesn't show yet: scripts hear of nothing
    bool openOnStart = false;        // no book was named, so the user is asked for one

    // The reader's end, in this order. Others tell of a part of it, or of what ends while he goes on:
    //     readerLeavesSince         the books are hearing that the user goes (viewers/leaving.h)
    //     Farewell                  a window goes, whatever its scripts do when they hear of it (there)
    //     environment.noScripts     none hears of what goes now: it has had its say
    bool exitRequested = false;  // the main loop will ask the books whether it may end
    std::string nextBook;        // another reader opens it once this one has ended; "": none
    bool sessionEnds = false;    // the user has agreed, and may not be there any more: nobody is asked
    bool quitting = false;       // the books go, and nothing brings them back

    // Started by another program, in whose window the main frame lies. Secure mode is
    // environment.secureMode.
    bool launched = false;
    HWND hostWindow = 0;

    HWND mainFrame = 0;
    HWND modelessDialog = 0;  // gets keys before all others
    HWND aboutDialog = 0;
    HWND resourceDialog = 0;  // hears of every change of a resource
    HWND downloadNotifyWindow = 0;
    HHOOK keyboardHook = 0;
    HICON defaultIcon = 0;

    // These last until the end of the message during which they were set.
    bool busy = false;  // the runtime itself moves the focus or runs a modal step
    FocusSet focusWasSet = FocusSet::No;
    bool makingRoom = false;  // windows are being disabled for a dialog that is on its way
    bool lockScreen = false;  // sysLockScreen

    const VIEWER* previewed = nullptr;  // the print preview of its pages has the main window
    bool printing = false;

    // What scripts may set.
    bool changesDb = true;  // sysChangesDB as it was set; see offersToSave
    bool historyRecord = true;
    bool hotwordsShown = true;
    bool centered = false;
    bool drawDirect = true;
    bool transparent = false;
    bool useWindowsColors = false;
    bool optimizedSave = false;
    bool sendVellumiaMessages = false;
    bool gifInterlaced = false;
    bool metricUnits = false;
    int16_t idleDelay = 1;                  // milliseconds before an idle message; -1: none
    OBJATTRS newObjectDefaults;             // sysFontFace, sysRgbFill and their like
    std::array<std::string, 10> passwords;  // sysPasswords, scrambled
    SearchState search;

    // These can be read again, and nothing else looks at them.
    bool errorStackFull = false, safePaletteManager = false, overrideParentPalette = false;

    uint16_t safeSave = 0;  // how carefully a book is checked before Save As
    CursorChoice cursor = CursorCode::Default;

    bool mouseButtonsSwapped = false;
    bool activateEditFields = true;
    SIZE newPageSize{8640, 5760};  // of a new book, in page units

    RegisteredMessages messages;
    ClipboardFormats formats;
    DisplayMetrics display;
};

extern State state;

// Whether the user is asked about changes that a book would lose.
bool offersToSave();

// The font of new text before a book has brought its own.
FDESC startFont();

// The section of the settings that is the product's own.
constexpr const char* productSection = "Vellumia";

// Window classes.
constexpr const char* mainFrameClass = "VLKMain";
constexpr const char* clientClass = "VLKClient";
constexpr const char* viewerFrameClass = "VLKChildWindow";
constexpr const char* statusBarClass = "VellumStatusBar";

#pragma GCC visibility pop

}

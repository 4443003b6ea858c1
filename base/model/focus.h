// The focus: the one object of an instance that gets the keys. It is a button, a
// field, a record field, a combo box, or of a class that says it can have it.
// The client hears of every change by the notice FocusChanged.
// The bodies lie in base/authoring/.
#pragma once

#include "base/model/fonts.h"
#include "common/types.h"

#include <optional>

namespace base {

struct CDBINSTANCE;
struct LAYERENTRY;

// How much of the focus shows; it follows the activation of the client's window.
enum class FocusLevel : uint16_t { Inactive = 0, Shown = 1, WithCaret = 2 };

// Part of an instance.
struct FocusState {
    ObjectClass objectClass{};
    LAYERENTRY* layer = nullptr;  // one that the instance shows; not counted
    uint16_t object = 0;          // near offset; 0: nothing has the focus
    FocusLevel level = FocusLevel::Inactive;
};

// Part of an instance: caret and selection of the text that has the focus. Positions are bytes.
struct TEXTSELSTATE {
    uint16_t anchor = 0, caret = 0;
    uint16_t selectionStart = 0, selectionEnd = 0;  // the same two, in order
    uint16_t pendingFont = 0;                       // for what is typed next; 0: none
    uint16_t hotwordState = 0;                      // 1 no hotword is selected, 2 mixed, 3 one hotword
    uint16_t hotword = 0;                           // near offset of the selection's, while it is cached
    bool hotwordCached = false;
    std::string deletedOfHotword;  // while it is cached: what comes back belongs to it again
    bool scrollBarHeld = false;
    bool fontParked = false;
    char heldLeadByte = 0;  // the first half of a double-byte character, until the second comes
    FDESC parkedFont;       // stands for a pending font that the book needn't have
    std::optional<COLORREF> pendingColor;

    int caretLine = 0;
    int caretX = 0, caretLineTop = 0, caretLineHeight = 0;  // page units, like all that follow
    int targetX = 0, caretMidY = 0;                         // for moves up and down
    POINT caretPlace;
    SIZE caretSize;  // no height: hidden
};

// The argument of the notice FocusChanged.
struct FocusInfo {
    ObjectClass layerClass{};
    ObjectClass objectClass{};  // MemoryBlock: nothing has the focus
    uint32_t id = 0;
    bool textLocked = false;                   // fields: activated
    bool pressed = false, highlights = false;  // buttons
    uint16_t hotwordState = 0;
    FocusLevel level = FocusLevel::Inactive;
    uint16_t selectionLength = 0;
    bool selectsLines = false;  // a list for the reader: takes the focus on a background too
    HWND openList = 0;          // combo boxes
    RECT place;                 // page units: the text cursor, the line of a list, or the object
};

enum class FocusMode : uint16_t {
    None = 0,
    // In the order of drawing, the background before the page. Status 66 behind the last one.
    NextField = 1,
    PreviousField = 2,
    Next = 3,
    Previous = 4,
    Keep = 5,          // only the level changes
    OnPage = 6,        // an id
    OnBackground = 7,  // an id
    NextAnyField = 8,
    FindMnemonic = 9,  // a MnemonicSearch; the focus stays
    Object = 10,       // an OP; with instance 0, in the instance that shows it
};

// Added to the level: an object of an extension's class takes the focus even when Tab passes it over.
constexpr uint16_t FOCUS_FORCED = 8;

struct MnemonicSearch {
    struct Match {
        bool found = false;
        FocusMode where = FocusMode::None;  // OnPage or OnBackground
        ObjectClass objectClass{};
        uint32_t id = 0;
    };

    uint8_t character = 0;
    bool afterFocus = false;  // only an object behind the focus can be the result
    Match result;             // may take the focus
    Match fallback;           // the first of all
};

// Lower half of the first argument of the message FocusChange. The second holds the old level in its
// upper half and the new one in its lower.
enum class FocusChange : uint16_t { Lost = 0, Got = 1, NewLevel = 2, Refresh = 3 };

// Each goes to the object as the message of that name, with both arguments.
enum class FocusCommand : uint16_t {
    MouseDown = 4148,
    MouseMove = 4149,
    MouseUp = 4150,
    Character = 4151,
    KeyDown = 4152,
    CutText = 4154,
    CopyText = 4155,
    ClearText = 4156,
    PasteText = 4157,
    MouseTick = 4170,
    DoubleClick = 4171,
    SearchField = 4176,
    ReplaceMatch = 4179,
    FieldInsertItem = 4184,
    SetDateText = 4185,
    SetTimeText = 4186,
    SetPageNumberText = 4187,
    Mnemonic = 4222,
    InsertGraphic = 4223,
    EnterEditMode = 4231,
};

#pragma GCC visibility push(default)

// The flags are a FocusLevel, perhaps with FOCUS_FORCED. Always answers 0.
int CdbSetFocus(STATUS* status, uint16_t instance, FocusMode mode, ARG which, uint16_t flags);
// Status 108 while nothing has the focus.
ARG CdbSendFocus(STATUS* status, uint16_t instance, FocusCommand command, ARG first, ARG second);
ARG CdbGetFocusProp(STATUS* status, uint16_t instance, Property property, ARG first, ARG second);
ARG CdbSetFocusProp(STATUS* status, uint16_t instance, Property property, ARG first, ARG second);

// For the classes.

void FocusReset(CDBINSTANCE* instance);
// In every instance where the object has the focus.
void resetFocusOfObject(OP object);
// In the current instance.
bool FocusIsObject(OP object);
// The object has changed. Where it has the focus it shows that again, or loses it when it is now
// hidden or disabled. A text is told the property and the argument.
void FocusRefreshForObject(OP object, Property changed = Property{}, ARG argument = 0);
// Its text has changed. With collapse, the selection shrinks to its start.
void FocusRefreshForText(OP object, int collapse);
// Tells the client of a caret that has moved, and of the focus.
void FocusNotifyClient(CDBINSTANCE* instance);

#pragma GCC visibility pop

}

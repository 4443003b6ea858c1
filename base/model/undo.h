// Undo. Each thread has a log of how to take back its last step: one change, or all
// changes of a group. Playing it back records the opposite changes, so that the
// next undo does the step again. The client hears of the newest entry by the notice
// UndoChanged.
//
// Classes record before they change something. Recording succeeds, and does
// nothing, while undo is suspended or no layer is shown; a status refuses the change.
// The bodies lie in base/authoring/.
#pragma once

#include "common/result.h"
#include "common/types.h"

#include <memory>
#include <vector>

namespace base {

struct THREADREC;

// Clients name the Undo command after these numbers.
enum class UndoType : uint16_t {
    Bounds = 2,  // top left, bottom right
    Group = 5,
    Ungroup = 6,
    Vertex = 8,  // the vertex, its index
    InlineGraphic = 9,
    Property = 10,  // the value, the Property
    Cut = 11,
    Paste = 13,
    Clear = 14,
    CutUndone = 15,
    PasteUndone = 17,
    ClearUndone = 18,
    // 19 to 30 and the next three are the text engine's, which plays them back and frees them.
    FirstText = 19,
    LastText = 30,
    MakeHotword = 50,
    RemoveHotword = 51,
    InsertGraphic = 65,
    Name = 37,
    Script = 38,
    Caption = 39,
    Font = 40,
    BookCaptionShown = 43,
    BookText = 44,
    BookSize = 45,
    BookScript = 46,
    BookPassword = 47,
    ParagraphFormat = 48,
    PageName = 49,
    PageScript = 52,
    BackgroundName = 53,
    BackgroundScript = 54,
    BackgroundColor = 55,
    BackgroundPattern = 56,
    LineEndPoints = 57,  // the two vertices
    MovePage = 58,       // the arguments of the message that moves it back
    BackgroundStoreImage = 59,
    PageStoreImage = 60,
    BackgroundSize = 64,
    BookProperty = 66,
    ButtonPictures = 67,
    ViewerName = 68,
    ViewerCaption = 69,
    ViewerProperty = 70,
    DragImage = 71,
    NoDropImage = 72,
    Shape = 74,
    LineEnds = 75,
};

// What an entry keeps besides its two words: texts, scripts, uses of resources, drawing orders.
struct UndoData {
    virtual ~UndoData() = default;
};

struct UNDOENTRY {
    // What has changed: an object, a viewer, one of the thread's two layers, or the book.
    ObjectClass recordClass{};
    uint16_t object = 0;  // near offset of an object or viewer
    uint32_t id = 0;      // its id: another one may lie there by now
    UndoType type = UndoType::Property;
    bool isRedo = false;  // it takes back an undo
    bool playing = false;
    bool onBackground = false;
    ARG first = 0, second = 0;
    std::unique_ptr<UndoData> data;
};

// Part of a thread.
struct UNDOLOG {
    std::vector<UNDOENTRY> entries;  // the newest is the last
    int groupDepth = 0;
    bool blocked = false;     // memory ran out: the rest of the group goes unrecorded
    bool groupIsNew = false;  // its first entry replaces the log

    // isRedo << 16 | type of the newest entry; 0 without one.
    uint32_t state() const
    {
        return entries.empty() ? 0 : MAKELONG(uint16_t(entries.back().type), entries.back().isRedo);
    }
};

enum class UndoCommand : uint16_t { Undo = 4113, Discard = 4180, BeginGroup = 4182, EndGroup = 4183 };

#pragma GCC visibility push(default)

// The handle is that of an instance or a thread. Always answers 0.
int CdbSendUndo(STATUS* status, uint16_t handle, UndoCommand command);

// For the classes. A null thread is the current one.

// Before a property is set. What cannot be undone is not recorded.
Result<void> UndoSaveObjectState(OP object, Property property, int onBackground);
// The same; for the property vertex the selector is its index.
Result<void> UndoRecordBeforeSet(OP object, Property property, ARG selector, int onBackground);
// The same for books, layers and viewers; for the property password the selector says which.
Result<void> UndoRecordProperty(OP record, ObjectClass recordClass, Property property, ARG selector = 0);
// All vertices.
Result<void> UndoRecordShape(THREADREC* thread, OP object);

// An entry whose two words say it all. The object may be null. Outside a group the first replaces the
// log, the second adds to it.
Result<void> UndoRecordChange(THREADREC* thread, OP object, UndoType type, ARG first, ARG second);
Result<void> UndoRecordChangeEx(THREADREC* thread, OP object, UndoType type, ARG first, ARG second);

// Before objects come, go, or are grouped: the order of their layer or group, and the selection.
// A null container is that of the selection (status 143 when it lies in several), or else the entered
// group. Null, without a status, while nothing is recorded.
Result<std::unique_ptr<UndoData>> saveOrderForUndo(THREADREC* thread, OP container = nullptr);
// Afterwards. What Cut, Clear or Ungroup have taken from the container is kept for undo and freed
// with the entry; without an order the caller frees it.
void recordOrderForUndo(THREADREC* thread, UndoType type, std::unique_ptr<UndoData> order);

void UndoBeginGroup(THREADREC* thread);
void UndoEndGroup(THREADREC* thread);
void UndoFlush(THREADREC* thread);
// Whether a log has objects that were taken from that background.
bool mayUndoBringBack(OP background);
// For all threads. Answers how it was.
bool UndoSuspend(bool suspended);

#pragma GCC visibility pop

// What is recorded while the object lives is one step.
class [[nodiscard]] UndoGroup {
public:
    explicit UndoGroup(THREADREC* thread) : thread_(thread) { UndoBeginGroup(thread_); }
    ~UndoGroup() { UndoEndGroup(thread_); }
    UndoGroup(const UndoGroup&) = delete;
    UndoGroup& operator=(const UndoGroup&) = delete;

private:
    THREADREC* thread_;
};

// Nothing is recorded while the object lives.
class [[nodiscard]] WithoutUndo {
public:
    WithoutUndo() : before_(UndoSuspend(true)) {}
    ~WithoutUndo() { UndoSuspend(before_); }
    WithoutUndo(const WithoutUndo&) = delete;
    WithoutUndo& operator=(const WithoutUndo&) = delete;

private:
    bool before_;
};

}

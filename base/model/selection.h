// The selection: objects of the layer that a thread shows, or that layer itself, or
// viewers of its book. The client hears of every change by the notice
// SelectionChanged, which carries a SelectionInfo and, for a single object, its OBJATTRS.
// The bodies lie in base/authoring/.
#pragma once

#include "common/types.h"

#include <vector>

namespace base {

struct THREADREC;

// Part of a thread.
struct SELECTIONLIST {
    std::vector<uint16_t> objects;  // near offsets, from the back to the front
    bool layerItself = false;       // the list is empty then
    bool viewers = false;           // the list holds viewers
};

struct SelectionInfo {
    // Else the class of the one object: Page stands for the layer itself, Viewer for viewers.
    static constexpr int32_t nothing = 0, several = -2;

    int32_t kind = nothing;
    int32_t count = 0;
    RECT bounds;
    uint32_t undoState = 0;  // as in the notice UndoChanged
};

// Arguments -> answer. An object is its near offset; "held" is an object << 16 | its handle or vertex.
enum class SelectCommand : uint16_t {
    Cut = 4096,    // -, the page's id when the layer is selected
    Copy = 4097,   // likewise
    Clear = 4098,  // the page's id when the layer is selected
    Paste = 4099,  // paste record, OBJATTRS
    SelectNone = 4101,
    SelectAll = 4102,  // -> count
    Add = 4103,        // object
    Remove = 4104,     // object
    HitHandle = 4108,  // point, HITINFO -> held, or 0
    Group = 4109,
    Ungroup = 4110,
    ClassAt = 4111,      // index -> class
    ChangeOrder = 4114,  // Reorder
    ShowHandles = 4115,  // object, or 0 for all
    BeginResize = 4133,  // -, held
    Resize = 4134,       // distance, held -> held
    EndResize = 4135,    // -, held
    BeginMove = 4139,
    Move = 4140,  // dx, dy
    EndMove = 4141,
    MouseDown = 4148,  // as the message, to the one object
    SelectLayer = 4158,
    BeginDragVertex = 4159,  // -, held
    DragVertex = 4160,       // point, held
    EndDragVertex = 4161,    // point, held
    ShowVertexHandles = 4162,
    HitVertex = 4163,         // point, HITINFO -> held, or 0
    Align = 4166,             // Alignment
    SelectInside = 4167,      // top left, bottom right -> count
    IdAt = 4173,              // index -> id
    SelectClass = 4178,       // class -> count
    CountOfClass = 4190,      // class -> count, members of groups included
    PlacePicture = 4191,      // GRAPHICIMPORT, OBJATTRS
    ShowPictures = 4192,      // whether pictures show their contents
    Transform = 4193,         // as the message, to all objects
    PasteDescriptor = 4198,   // as Paste
    Duplicate = 4199,         // record with the distance, the page's id
    DeleteVertex = 4200,      // -, held
    InsertVertex = 4201,      // -, held
    AddViewer = 4202,         // viewer
    RemoveQuietly = 4203,     // object
    AddReference = 4204,      // reference, whether it may lie outside the entered group
    RemoveReference = 4205,   // reference
    EnterGroup = 4206,        // group, or 0 to leave it
    CanDelete = 4229,         // -> 1 or 0
    CanEnterEditMode = 4230,  // these four as messages, to the one object
    EnterEditMode = 4231,
    LeaveEditMode = 4232,
    ObjectCommand = 4235,
};

enum class Alignment : uint16_t { Left, Right, Top, Bottom, VerticalCentres, HorizontalCentres };

#pragma GCC visibility push(default)

// The handle is that of an instance or a thread. While it shows nothing, these answer 0 without a status.
ARG CdbSendSelect(STATUS* status, uint16_t handle, SelectCommand command, ARG first, ARG second);
// Of the one selected object.
ARG CdbGetSelectProp(STATUS* status, uint16_t handle, Property property, ARG first, ARG second);
// Of all that have the property, as one step for undo.
ARG CdbSetSelectProp(STATUS* status, uint16_t handle, Property property, ARG first, ARG second);

// For the classes.

// The page, or the background while it is shown alone; null while nothing is shown.
OP ViewLayerOfSelection(THREADREC* thread);
// Neither of the two tells the client.
int SelRemove(THREADREC* thread, uint16_t object);
// In its place in the drawing order, whether or not it may be selected. One that is selected moves there.
void sortIntoSelection(THREADREC* thread, uint16_t object);
bool isSelected(const THREADREC* thread, uint16_t object);
// The selected objects; none while the layer or viewers are selected.
std::vector<OP> selectedObjects(THREADREC* thread);
// The group whose members the thread's instance edits, or null.
OP enteredGroup(THREADREC* thread);
// Paints what has changed, in the thread's instance and all that show the same. What is current stays so.
Status syncScreensOfSelection(THREADREC* thread);
// Tells the client.
void SelClear(THREADREC* thread);
void SelNotifyChanged(THREADREC* thread);

#pragma GCC visibility pop

}

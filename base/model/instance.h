// Instances: one for each window or other client of the store. What an instance
// shows stands in its thread record; further threads of it are second places in a
// book, without a window. They are no threads of the machine: all of the store
// runs on one.
//
// A pointer to either is good until the next notice: the client may destroy what
// it likes. Keep the handle across a notice and find it again.
// The bodies lie in base/display/views/.
#pragma once

#include "base/model/client.h"
#include "base/model/focus.h"
#include "base/model/selection.h"
#include "base/model/undo.h"
#include "base/objfile/objfile.h"
#include "common/result.h"

#include <span>

namespace base {

struct View;

enum class Shown : uint8_t { Nothing = 0, Background = 1, Page = 2 };
enum class Attached : uint8_t { NoBook = 1, NewBook = 2, OpenedBook = 3 };

struct THREADREC {
    CDBTHREAD handle = 0;  // odd, also for an instance's own record
    CDBINSTANCE* owner = nullptr;
    Attached attached = Attached::NoBook;
    Shown shown = Shown::Nothing;
    bool editing = false;

    BookEntry* book = nullptr;         // locked
    LAYERENTRY* page = nullptr;        // counted; stays while its background is shown alone
    LAYERENTRY* background = nullptr;  // the page's

    SELECTIONLIST selection;
    UNDOLOG undo;

    // The layer whose objects are selected and edited.
    LAYERENTRY* layer() const
    {
        return shown == Shown::Page ? page : shown == Shown::Background ? background : nullptr;
    }
};

struct CDBINSTANCE {
    CDBID handle = 0;
    CDBCLIENTPROC client = nullptr;
    THREADREC* thread = nullptr;  // its own; never null
    uint16_t extraThreads = 0;
    HWND window = 0;
    VALUE object = {0x4000000};  // the viewer that it shows; counted by the client

    bool opensSystemBooks = false;

    FocusState focus;
    TEXTSELSTATE text;
    uint16_t enteredGroup = 0;  // near offset of the group whose members are edited
    int objectEventsHeld = 0;   // not 0: Notice::ObjectEvent is dropped
    uint32_t viewSetting = 0;   // kept for GetViewSetting and SetViewSetting
    OleWindow* oleWindow = nullptr;

    View* view = nullptr;  // base/display/view.h; never null
};

// Stops the walk by answering 0 or setting a status.
using ViewerCallback = int (*)(STATUS* status, OH record, CDBINSTANCE* instance, void* data);

#pragma GCC visibility push(default)

// In the order in which they were made. Good until the next notice.
constexpr size_t mostInstances = 32;
std::span<CDBINSTANCE* const> allInstances();
// With the instances' own records.
std::span<THREADREC* const> allThreads();
// Null for a handle that is stale or of the other kind.
CDBINSTANCE* findInstance(CDBID handle);
// Of a thread, or an instance's own.
THREADREC* findThread(CDBID handle);
int InstExists(CDBID handle);
// As CtxEnter would, without making it current.
Result<void> InstValidate(CDBID handle);

// Notices answer what the client answers, and 0 without an instance. The current
// context is the same afterwards, except with the raw form.
ARG InstNotifyClient(CDBINSTANCE* instance, Notice notice, Argument first = {}, Argument second = {});
ARG InstNotifyClientRaw(CDBINSTANCE* instance, Notice notice, Argument first = {}, Argument second = {});
// Straight to the owner's client: the store answers none of them itself.
ARG InstCallThreadClient(THREADREC* thread, Notice notice, Argument first = {}, Argument second = {});

// To all instances whose window shows that viewer; to all that show the current book.
void InstNotifyObjectViewers(OP viewer, Notice notice, Argument first = {}, Argument second = {});
void InstNotifyCurBookViewers(Notice notice, Argument first = {}, Argument second = {});

// Repairs the damage of all views of a background; without one, of the page's. What can't be painted now stays damaged.
void SyncScreensCore(LAYERENTRY* background, LAYERENTRY* page);

// All instances that show the page or background on which a record of the current book lies.
int InstEnumLayerViewers(STATUS* status, OH record, ViewerCallback callback, void* data);
// All that show a page, with the handle of that page.
bool InstEnumPageViewers(ViewerCallback callback, void* data);
// Lets an object place its window in each view of its layer.
Result<void> InstCheckLayerViewers(OP object);

// The instance that shows the record's layer, the one with that window before
// others; null when none does. A record of a page counts only while that page is
// the current one.
CDBINSTANCE* InstFindByViewer(HWND window, ObjFile file, OP record);

// The client of the resource manager's own instance.
ARG ResMgrClientProc(Notice notice, ARG argument, const NoticeBlock* block);

#pragma GCC visibility pop

}

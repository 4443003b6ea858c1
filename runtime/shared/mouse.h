// The mouse on a page, and the heartbeat of a book that is left alone. Every event
// goes through PageMouseDispatch, which finds the object under the pointer and sends it
// the messages that scripts know. While a button is held it doesn't return, but reads
// the page window's messages itself.
#pragma once

#include "common/guards.h"
#include "common/types.h"
#include "platform/window.h"

namespace runtime {

struct VIEWER;

// Events of the runtime's own. The others are window messages, with points in page units.
enum MouseEvent : uint32_t {
    MouseStart = 1025,
    MouseLeaveAll = 1026,  // ends all tracking until the next MouseStart
    MouseStop = 1027,      // ends a press and the heartbeat
    MouseActivate = 1028,
    MouseRefreshFocus = 1029,
    MouseDropFocus = 1030,
};

enum class ViewerMode : uint16_t { None = 0, Reader = 100 };

#pragma GCC visibility push(default)

// A script that fails ends the event; its error has been reset.
uint16_t PageMouseDispatch(VIEWER& viewer, uint32_t code, WPARAM wParam = 0, LPARAM lParam = 0);
// He has clicked or pressed a key on a page, or chosen in a menu.
void noteWishOfUser();

// What has scripts run. Program: it goes on with what it was doing, as when a click elsewhere has him leave a field.
enum class Cause { User, Time, Program };

// Lives while scripts answer that; or, if it wasn't his act, while they run though others wait that answer one.
class AnsweringUser {
public:
    explicit AnsweringUser(Cause cause = Cause::User)
        : now_(isNow_, cause == Cause::User),
          byItself_(runsByItself_, cause == Cause::Program ? runsByItself_ : cause == Cause::Time)
    {
    }

    static bool isNow() { return isNow_; }
    // Scripts run that answer nothing.
    static bool runsByItself() { return runsByItself_; }

private:
    static inline bool isNow_ = false, runsByItself_ = false;
    const Replaced<bool> now_, byItself_;
};

// The next message is a move, so that what lies under a resting pointer is found anew.
void RequestMouseSync();

// The main loop's next message. Does what was put off until nothing waits, then makes the
// tick behind Idle, or waits. 0: WM_QUIT.
int IdlePeekMessage(MSG* message);

// A counted reference; emptyValue when there is none.
VALUE ObjectAtPoint(STATUS* status, int32_t x, int32_t y, VIEWER& viewer);

uint16_t SetViewerMode(VIEWER& viewer, ViewerMode mode);
// Starts the tracking of all viewers anew; only the current one keeps its heartbeat, or
// with activeOnly the one whose window is active.
uint16_t SetGlobalMode(ViewerMode mode, bool activeOnly);
void InitViewerTracking(VIEWER& viewer);

#pragma GCC visibility pop

}

// The one way in which the runtime shows a modal dialog. Meanwhile the program's other
// windows are disabled; afterwards viewer, focus and cursor are as they were.
#pragma once

#include "base/model/arguments.h"
#include "platform/control.h"
#include "runtime/shared/messagebox.h"
#include "runtime/shared/viewer.h"

namespace runtime {

// The dialog could not be made, and the user has given up.
constexpr uint16_t dialogFailed = 0xFFFF;

#pragma GCC visibility push(default)

// What the procedure gave to EndDialog; 0 when the dialog did not run. A module of 0 is
// the runtime's own; most templates lie in GetRuntimeLocalizedDLL().
uint16_t RuntimeDialogBox(HWND owner, DLGPROC procedure, HMODULE instance, uint16_t templateId, HMODULE templateModule,
                          LPARAM parameter);

#pragma GCC visibility pop

// Disables the program's windows but the owner for as long as it lives.
class [[nodiscard]] ModalScope {
public:
    explicit ModalScope(HWND wanted);
    ~ModalScope();
    ModalScope(const ModalScope&) = delete;
    ModalScope& operator=(const ModalScope&) = delete;

    explicit operator bool() const { return entered_; }
    HWND owner() const { return owner_; }

private:
    CurrentViewerKept viewer_;
    bool busy_;
    HWND focus_;
    HWND owner_;
    bool entered_;
};

// A dialog, a box or a modal viewer comes before the viewer's window. One that only a script has disabled waits for
// none: a timer may be what enables it again. Whatever tells scripts something by itself, as timers and clips do, asks
// this first: behind a dialog they would change what it is about.
bool waitsForDialog(const VIEWER& viewer);

// What is changed while it lives is one step to undo, if the instance is the current viewer's.
class [[nodiscard]] OneUndoStep {
public:
    explicit OneUndoStep(CDBID instance);
    ~OneUndoStep();
    OneUndoStep(const OneUndoStep&) = delete;
    OneUndoStep& operator=(const OneUndoStep&) = delete;

    // False: the user has been told why not.
    explicit operator bool() const { return !refused_; }

private:
    CDBID instance_ = 0;
    bool refused_ = false;
};

// With a template of the language library. The procedure finds the data by dataOf.
uint16_t runDialog(HWND owner, DLGPROC procedure, uint16_t templateId, void* data);
// The same for a script's question: Ok when it ends with 1, else Cancelled or NoMemory.
Status runPrompt(DLGPROC procedure, uint16_t templateId, void* data);

// Null before WM_INITDIALOG.
template<class T> T* dataOf(HWND dialog, uint32_t message, LPARAM lParam)
{
    if (message == WM_INITDIALOG)
        SetWindowLong(dialog, DWL_USER, lParam);
    return pointerIn<T>(GetWindowLong(dialog, DWL_USER));
}

inline void enableItem(HWND dialog, int id, bool enabled) { EnableWindow(GetDlgItem(dialog, id), enabled); }

// The box of a failure that ends neither the dialog nor the script which has opened it.
void complain(TextNumber text, uint32_t icon = MB_ICONEXCLAMATION);

// A dialog's loop paints no page by itself.
void showChanges();

}

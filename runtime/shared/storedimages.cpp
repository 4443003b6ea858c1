// Stored images for scripts, and the dialog that shows while one is made.

#include "runtime/shared/storedimages.h"

#include "base/display/storedimages.h"
#include "base/store/objectvalues.h"
#include "common/guards.h"
#include "pcode/property.h"
#include "platform/memory.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/messagebox.h"
#include "runtime/shared/storecalls.h"
#include "util/language.h"

namespace runtime {
namespace {

// Lists a layer's stored images as text, and has the store make or discard them while a dialog
// shows the percentage. Storing goes through ZaCdbCallRetry, which is handed storeShowingProgress;
// that creates the dialog and gives the store progressStep as its callback. One Progress on the
// stack joins the two: the dialog procedure sets its cancelled flag, and progressStep reads it to
// decide whether to go on.
constexpr int progressDialog = 745, nameItem = 5301, percentItem = 5302;

struct Progress {
    HWND dialog = 0;
    // Below 0 until the first step, which therefore shows the dialog and writes a number even at 0
    // percent.
    int percent = -1;
    bool cancelled = false;
};

intptr_t progressDialogProc(HWND dialog, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    if (message == WM_INITDIALOG)
        SetWindowLong(dialog, DWL_USER, lParam);
    else if (message == WM_COMMAND && wParam == IDCANCEL)
        pointerIn<Progress>(GetWindowLong(dialog, DWL_USER))->cancelled = true;
    else
        return 0;
    return 1;
}

int progressStep(ARG data, uint32_t total, uint32_t done)
{
    Progress& progress = *pointerIn<Progress>(data);
    if (progress.percent < 0)
        ShowWindow(progress.dialog, SW_SHOW);
    // Multiplied in 64 bits, since done * 100 no longer fits 32 bits from 42,949,673 on. A total
    // of 0 gives 0 percent.
    const int percent = total ? int(uint64_t{done} * 100 / total) : 0;
    if (std::exchange(progress.percent, percent) != percent)
        SetDlgItemInt(progress.dialog, percentItem, uint32_t(percent), false);
    // The caller waits inside the store's call, so the messages are fetched here; otherwise a
    // click on Cancel would not arrive before the end.
    for (MSG message; PeekMessage(&message, 0, 0, 0, PM_REMOVE | PM_NOYIELD);) {
        if (message.message == WM_QUIT) {
            // Posted again, because PeekMessage has removed it and the outer loop must still see
            // it.
            PostQuitMessage(int(message.wParam));
            return 0;
        }
        if (IsDialogMessage(progress.dialog, &message))
            continue;
        TranslateMessage(&message);
        DispatchMessage(&message);
    }
    return !progress.cancelled;
}

void storeShowingProgress(STATUS* status, bool store, bool background, const char* name)
{
    Progress progress;
    if (name) {
        progress.dialog =
            CreateDialogParam(GetRuntimeLocalizedDLL(), progressDialog, 0, progressDialogProc, toArg(&progress));
        if (!progress.dialog) {
            *status = STATUS(Status::NoMemory);
            return;
        }
        SetDlgItemText(progress.dialog, nameItem, name);
    }
    // Declared after progress, so the dialog goes before the record that its procedure points to.
    const AtExit close([&] { DestroyWindow(progress.dialog); });
    CdbImageStore(status, environment.instance, background, store, name ? progressStep : nullptr, toArg(&progress));
    // Calling it off is no failure: the caller gets status 0.
    if (*status == Status::Cancelled)
        *status = 0;
}

}

int StoredImagesText(VALUE layer, VALUE* out, bool detailed)
{
    *out = emptyValue;
    HGLOBAL block = 0;
    const std::optional<ARG> count = storeGet(layer, Property::StoredImages, &block);
    if (!count)
        return 0;
    if (!block)
        return 1;
    const std::span images(static_cast<const IMAGEINFO*>(GlobalLock(block)), size_t(*count));
    std::string text;
    for (const IMAGEINFO& image : images) {
        // The length is in whole units of 1024, rounded down: 1500 gives 1, and 1000 gives 0.
        text += runtimeText(
            detailed ? RuntimeText::StoredImageLineDetailed : RuntimeText::StoredImageLine,
            {image.bitsPerPixel, image.planes, image.perInchAcross, image.perInchDown, image.packedLength / 1024});
        text += "\r\n";
    }
    GlobalUnlock(block);
    // The block is this function's to free, and images points into it, so the text is finished
    // first.
    GlobalFree(block);
    return newString(&environment, out, text);
}

Result<void> StoreImagesWithProgress(bool store, bool background, bool quiet)
{
    std::string name;
    if (VALUE text; !quiet) {
        if (!OBJECTname(&environment, &text, background ? environment.currentBackground : environment.currentPage,
                        NameWithNames))
            return Status::Failed;
        name = textOf(&environment, text);
        VALUEfree(&environment, text);
    }
    STATUS status = 0;
    ZaCdbCallRetry(&status, storeShowingProgress, CallClass::General, store, background,
                   quiet ? nullptr : name.c_str());
    return Status(status);
}

}

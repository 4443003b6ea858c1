// What extensions ask of instances and their clients. They name an instance by its handle.

#include "base/model/extension.h"

#include "base/display/view.h"
#include "base/model/loaded.h"
#include "base/store/core.h"
#include "base/store/files.h"
#include "base/tables/notice.h"
#include "platform/process.h"
#include "platform/window.h"

namespace base {

// Looks the instance up without entering its context, unlike LinkNotifyInstance74.
ARG LinkSendInst(CDBID instance, Notice notice, ARG first, ARG second)
{
    return InstNotifyClient(findInstance(instance), notice, first, second);
}

// An unknown handle counts as not being in author mode.
int LinkAuthorMode(ARG, CDBID handle)
{
    const CDBINSTANCE* const instance = findInstance(handle);
    return instance && instance->view->authorMode;
}

// Works because the record begins with its handle; the pointer must not be null.
CDBID LinkGetCDBID(const CDBID* record) { return *record; }

CDBID LinkCurrentCDBID() { return storeContext.instance ? storeContext.instance->handle : CDBID{0}; }

// 0 stands for no current instance as well as for one whose thread has no book.
uint16_t LinkCurrentThreadWord()
{
    const BookEntry* const book = storeContext.instance ? storeContext.instance->thread->book : nullptr;
    return book ? book->number : uint16_t{0};
}

ARG LinkNotifyInstance74(STATUS* status, CDBID instance, ARG argument)
{
    constexpr ARG changeByExtension = 16;
    // Once this succeeds, storeContext.instance is the instance that the caller named. On failure
    // the reason is in `status` and the client hears nothing.
    if (!CtxEnter(status, instance, HandleKind::Instance))
        return 0;
    return InstNotifyClient(storeContext.instance, Notice::ViewerSettingChanged, changeByExtension, argument);
}

int LinkNotifyBookViewers(Notice notice, ARG first, ARG second)
{
    InstNotifyCurBookViewers(notice, first, second);
    return 0;
}

// The window itself tells which instance it belongs to. SendMessage waits for that answer, so the
// window's thread must be able to handle messages.
ARG LinkNotifyWindowInstance(VlxWindow* record, Notice notice, ARG first, ARG second)
{
    constexpr uint32_t askForInstance = 1236;
    return LinkSendInst(CDBID(SendMessage(record->window, askForInstance, 0, toArg(record))), notice, first, second);
}

int LinkEnumAllCdbIDInstances(STATUS* status, InstanceCallback callback, void* data)
{
    return answer(status, [&]() -> Result<int> {
        // The handles are copied first because the callback may open or close instances, which
        // could upset a walk over the list itself.
        std::vector<CDBID> handles;
        for (const CDBINSTANCE* const instance : allInstances())
            handles.push_back(instance->handle);
        for (const CDBID handle : handles) {
            // An instance closed meanwhile is skipped: with 3, 5 and 7, if the callback for 3
            // closes 5, then 7 comes next. A callback that answers 0 ends the walk, and so does an
            // error.
            TRY_SET(const int goesOn, findInstance(handle) ? ask(callback, handle, data) : 1);
            if (!goesOn)
                return 0;
        }
        return 1;
    });
}

int LinkGetBookPath(char* buffer, int size)
{
    const CDBID instance = LinkCurrentCDBID();
    const SavedContext saved;
    const auto state = ask(CdbClientStatus, instance);
    // The masked bits must equal CLIENT_OPENED_BOOK; being non-zero isn't enough. Otherwise the
    // buffer stays untouched.
    if (!state || (*state & CLIENT_BOOK) != CLIENT_OPENED_BOOK)
        return 0;
    STATUS ignored;
    return CdbFilePath(&ignored, instance, buffer, size);
}

int LinkContextHelp(CDBID, ARG, HelpRequest kind, VlxHelp* request)
{
    constexpr uint16_t helpIsThere = 6, popUpCommand = 15;
    switch (kind) {
    case HelpRequest::Ask:
        request->result = helpIsThere;
        return 1;
    case HelpRequest::ShowHelp:
        CxtHelpShowHelp(request->window);
        return 1;
    case HelpRequest::SaveContext:
        CxtHelpGetContext(&request->context);
        request->isSaved = true;
        return 1;
    case HelpRequest::Dialog:
        CxtHelpDialogDll(request->id);
        return 1;
    case HelpRequest::RestoreContext:
        // Without an earlier SaveContext on the same request there is nothing to restore, yet the
        // request still counts as handled.
        if (request->isSaved)
            CxtHelpRestoreContext(&request->context);
        return 1;
    case HelpRequest::ShowContextHelp:
        CxtHelpShowContextHelp(request->window, popUpCommand, request->id);
        return 1;
    }
    return 0;
}

int LinkMessagePump(uint32_t milliseconds)
{
    const uint32_t start = GetTickCount();
    // The dispatched messages may run code that enters another context.
    const SavedContext saved;
    int any = 0;
    for (MSG message; PeekMessage(&message, 0, 0, 0, PM_REMOVE);) {
        any = 1;
        // That one is for the loop further out.
        if (message.message == WM_QUIT) {
            PostQuitMessage(int(message.wParam));
            // Going on would fetch the quit message just posted again, and the loop would not get
            // past it.
            break;
        }
        TranslateMessage(&message);
        DispatchMessage(&message);
        // Tested after the dispatch, so even 0 milliseconds handles one waiting message. The
        // unsigned difference stays right when the tick count wraps: from 0xFFFFFFF0 to 0x10 it is
        // 32.
        if (GetTickCount() - start >= milliseconds)
            break;
    }
    return any;
}

}

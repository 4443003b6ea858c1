// Events of a client's frame, on their way to the control that is active in it.

#include "base/store/inplace.h"

#include "base/model/classes.h"
#include "base/model/instance.h"
#include "base/store/core.h"
#include "base/tables/storemessage.h"
#include "pcode/property.h"

namespace base {
namespace {

// Passes events of a client's frame on to the site object of the window record that is registered
// for an instance. Registering only stores the client's pointer, so the record must live until it
// is unregistered or replaced. A forwarding call enters the handle's context, takes the record
// from the instance that is then current and sends its message to the site. tellSite answers
// whether a record is registered, askSite what the control has answered.
Result<OleWindow*> enterWindow(CDBID handle)
{
    TRY(enterContext(handle));
    return storeContext.instance->oleWindow;
}

// Answers whether there is a record.
int tellSite(STATUS* status, CDBID handle, auto tell)
{
    return answer(status, [&]() -> Result<int> {
        TRY_SET(const OleWindow* const window, enterWindow(handle));
        // A record without an active site is no failure: nothing is sent, and the answer is still
        // 1. A failed message ends the call with its status.
        if (window && window->siteObject)
            TRY(tell(window->siteObject));
        return window != nullptr;
    });
}

ARG askSite(STATUS* status, CDBID handle, StoreMessage message, Argument second)
{
    return answer(status, [&]() -> Result<ARG> {
        // This also enters the handle's context, so the message below is sent with that instance
        // current.
        TRY_SET(const OP site, InstGetActiveSiteObject(handle));
        return site ? sendMessage(site, message, handle, second) : ARG(0);
    });
}

}

int CdbRegisterOLE2Window(STATUS* status, CDBID handle, OleWindow* window)
{
    return answerDone(status, [&] {
        // Checks the handle without entering, so the current context stays as it is. A thread's
        // handle registers the window for the instance that owns the thread.
        TRY_SET(const THREADREC* const thread, checkHandle(handle, HandleKind::Either));
        thread->owner->oleWindow = window;
        return Status::Ok;
    });
}

int CdbUnRegisterOLE2Window(STATUS* status, CDBID handle) { return CdbRegisterOLE2Window(status, handle, nullptr); }

OleWindow* CdbGetOLE2Window(STATUS* status, CDBID instance)
{
    // Null has two meanings that only the status tells apart: no window is registered, or the
    // handle is wrong.
    const CDBINSTANCE* const found = findInstance(instance);
    *status = STATUS(found ? Status::Ok : Status::WrongHandle);
    return found ? found->oleWindow : nullptr;
}

Result<OP> InstGetActiveSiteObject(CDBID handle)
{
    TRY_SET(const OleWindow* const window, enterWindow(handle));
    return window ? window->siteObject : nullptr;
}

int CdbDeactivateOLESite(STATUS* status, CDBID handle, ARG argument)
{
    return tellSite(status, handle, [&](OP site) { return setProperty(site, Property::SiteActive, 0, argument); });
}

int CdbDeactivateOLEServer(STATUS* status, CDBID handle)
{
    return tellSite(status, handle, [](OP site) { return sendMessage(site, StoreMessage::DeactivateOleServer); });
}

int CdbOLE2ForwardActivateApp(STATUS* status, CDBID handle, ARG argument)
{
    return tellSite(status, handle,
                    [&](OP site) { return sendMessage(site, StoreMessage::ActivateOleApplication, handle, argument); });
}

int CdbOLE2ResizeBorder(STATUS* status, CDBID handle, ARG argument)
{
    return tellSite(status, handle,
                    [&](OP site) { return sendMessage(site, StoreMessage::ResizeOleBorder, handle, argument); });
}

ARG CdbOLE2ForwardSetFocus(STATUS* status, CDBID handle)
{
    return askSite(status, handle, StoreMessage::ForwardOleFocus, 0);
}

ARG CdbOLE2ForwardTranslateAccelerator(STATUS* status, CDBID handle, void* message)
{
    return askSite(status, handle, StoreMessage::TranslateOleAccelerator, message);
}

}

// Moving the focus between the objects of a page. The store keeps it and tells every change;
// here scripts hear that an object is left or entered.

#include "runtime/viewers/inner/input.h"

#include "base/tables/objectclass.h"
#include "generated/scriptmessage.h"
#include "platform/input.h"
#include "runtime/shared/references.h"
#include "runtime/shared/state.h"
#include "runtime/shared/storecalls.h"
#include "runtime/viewers/inner/windows.h"
#include "runtime/viewers/leaving.h"

namespace runtime {

// Carries a focus change from request to store and tells scripts on either side of it.
// SetFocusState first sends the leave message, which can stop the move, then turns the request
// into a mode and a level, sets the focus through the function below, and sends the enter message
// last. RefreshFocusState builds such a request from the focus the viewer already has. What was
// hit comes from the viewer's mouse state, and what is left or entered from its focus record.
void ZaCdbSetFocus(STATUS* status, uint16_t instance, FocusMode mode, ARG object, FocusLevel level)
{
    // Clearing the focus leaves the last record of who set it untouched.
    if (mode != FocusMode::None)
        state.focusWasSet = scriptRuns() ? FocusSet::ByScript : FocusSet::No;
    ZaCdbCallRetry(status, CdbSetFocus, CallClass::Message, instance, mode, object, uint16_t(level));
}

// While this is set, SendEnterFocus reports success without telling any script.
bool enterSuppressed = false;

namespace {

FocusMode modeOf(FocusMove move, const HITINFO& hit)
{
    switch (move) {
    case FocusMove::Next:
        return FocusMode::Next;
    case FocusMove::Previous:
        return FocusMode::Previous;
    case FocusMove::Keep:
        return FocusMode::Keep;
    case FocusMove::ToHit:
        // A record field counts as background whatever layer the hit gives.
        return hit.layerClass == ObjectClass::Background || hit.objectClass == ObjectClass::RecordField
            ? FocusMode::OnBackground
            : FocusMode::OnPage;
    default:
        return FocusMode::None;
    }
}

FocusLevel levelOf(const FocusRequest& request, const VIEWER& viewer)
{
    // This comes before the activation is looked at, so keeping a locked text gives Shown even for
    // an inactive request.
    if (request.move == FocusMove::Keep && focusTextIsLocked(viewer))
        return FocusLevel::Shown;
    if (request.activation == Activation::Inactive)
        return FocusLevel::Inactive;
    if (request.activation != Activation::ByActiveWindow)
        return request.activation == Activation::Active ? FocusLevel::WithCaret : FocusLevel::Shown;
    // Only ByActiveWindow gets this far, and the window that is active now decides.
    const HWND active = GetActiveWindow();
    if (active && (IsChild(active, viewer.hwndClient) || active == state.mainFrame))
        return FocusLevel::WithCaret;
    return isForeignWindow(active) ? FocusLevel::Inactive : FocusLevel::Shown;
}

bool tellFocusObject(VIEWER& viewer, ScriptMessage FocusMessages::*which)
{
    const FocusMessages* const messages = focusMessagesOf(viewer.focus.objectClass);
    // Objects without messages and locked texts hear nothing, and that counts as success, so the
    // focus can still move.
    if (!messages || focusTextIsLocked(viewer))
        return true;
    const VALUE object = ViewerFocusVALUE(viewer);
    const auto tell = [&] { return SendTrackedMessage(object, messages->*which, {}, viewer); };
    if (object == noValue)
        return failTracking();
    return which == &FocusMessages::leave ? tellLeaving(object, messages->leave, tell) : tell();
}

}

const FocusMessages* focusMessagesOf(ObjectClass objectClass)
{
    using enum ScriptMessage;
    static constexpr FocusMessages table[] = {
        {ObjectClass::Button, EnterButton, LeaveButton},
        {ObjectClass::Field, EnterField, LeaveField},
        {ObjectClass::RecordField, EnterRecordField, LeaveRecordField},
        {ObjectClass::ComboBox, EnterCombobox, LeaveCombobox},
    };
    const auto found = std::ranges::find(table, objectClass, &FocusMessages::objectClass);
    return found == std::end(table) ? nullptr : found;
}

bool hasFocusObject(const VIEWER& viewer) { return viewer.focus.objectClass != ObjectClass{}; }

bool focusTextIsLocked(const VIEWER& viewer)
{
    const FocusInfo& focus = viewer.focus;
    // A background field that doesn't select lines is locked even if its own textLocked is false.
    if (focus.objectClass == ObjectClass::Field)
        return focus.textLocked || (focus.layerClass == ObjectClass::Background && !focus.selectsLines);
    return focus.objectClass == ObjectClass::RecordField && focus.textLocked;
}

bool SetFocusState(FocusRequest request, VIEWER& viewer)
{
    // Leaving comes before mode and level are worked out, so they reflect whatever the leave
    // handler has changed.
    if (viewer.closed || (request.leave && !SendLeaveFocus(viewer)))
        return false;
    const FocusMode mode = modeOf(request.move, viewer.mouse.hit);
    const FocusLevel level = levelOf(request, viewer);
    const auto set = [&](FocusMode how) {
        STATUS status;
        ZaCdbSetFocus(&status, viewer.instance, how, viewer.mouse.hit.objectId, level);
        return Status{status};
    };

    Status status = set(mode);
    // With three objects and the focus on the third, Next finds nothing; None clears the focus,
    // and the second Next starts over at the first. Previous wraps the same way. If nothing is
    // found without a focus, the move ends as a success and no enter message is sent.
    if (status == Status::NotFound && (mode == FocusMode::Next || mode == FocusMode::Previous)) {
        // Behind the last object comes the first, if there is any.
        if (!hasFocusObject(viewer))
            return true;
        if (set(FocusMode::None) != Status::Ok)
            return failTracking();
        status = set(mode);
        if (status == Status::NotFound)
            return true;
    }
    if (status != Status::Ok)
        return failTracking();
    return !request.enter || SendEnterFocus(viewer);
}

bool RefreshFocusState(VIEWER& viewer)
{
    const FocusInfo& focus = viewer.focus;
    const bool ofBackground = focus.objectClass == ObjectClass::Field && focus.layerClass == ObjectClass::Background;
    // A selection keeps even a locked or background field worth returning to. Without one, the
    // focus moves on to the next object.
    const bool useless = !focus.selectionLength && (ofBackground || focusTextIsLocked(viewer));
    FocusRequest request = enterFocusAgain;
    if (!hasFocusObject(viewer) || useless)
        request.move = FocusMove::Next;
    return viewer.noPageYet || SetFocusState(request, viewer);
}

bool SendEnterFocus(VIEWER& viewer) { return enterSuppressed || tellFocusObject(viewer, &FocusMessages::enter); }

// The message is still sent while quitting, but a refusal no longer holds the focus back.
bool SendLeaveFocus(VIEWER& viewer) { return tellFocusObject(viewer, &FocusMessages::leave) || state.quitting; }

}

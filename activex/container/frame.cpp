// Between an object that is active in place and the frame of its view.

#include "activex/inner/site.h"

#include "activex/hosting.h"
#include "activex/inner/host.h"
#include "base/tables/notice.h"
#include "platform/input.h"

namespace activex {
namespace {

// Asked for each time: it is the client's, and goes with its window.
ZAOLEINPLACE* recordOf(uint16_t view)
{
    auto* const record = pointerIn<ZAOLEINPLACE>(host::VLSendInst(view, Notice::GetOleInPlaceRecord, 0, 0, view));
    uint32_t type = 0;
    host::VLZAOLEINPLACE_GetTypeIdentifier(record, &type, view);
    // type stays 0 unless the call fills it in, so a view without a proper record yields null
    // here.
    return type == ZAOLEINPLACE::validType ? record : nullptr;
}

OP currentObjectOf(uint16_t view)
{
    OP object = nullptr;
    host::VLZAOLEINPLACE_GetCurrentObject(recordOf(view), &object, view);
    return object;
}

}

HACCEL frameAccelerators()
{
    constexpr uint32_t number = 1001;
    // Loaded at the first call and kept. GetWindowContext hands out this same table, so object and
    // book agree on which keys are the book's.
    static const HACCEL table = LoadAccelerators(DoGetDLLInstance(), number);
    return table;
}

bool leaveToBook(MSG& message)
{
    // This only tests the message and carries out no command. Clearing hwnd changes the caller's
    // own message, which then no longer names the object's window.
    const bool isBooks = IsAccelerator(frameAccelerators(), &message, nullptr);
    if (isBooks)
        message.hwnd = 0;
    return isBooks;
}

HWND pageWindowOf(uint16_t view)
{
    const auto window = HWND(host::VLSendInst(view, Notice::GetInstanceWindow, 0, 0, view));
    // The answer may name a window that is already destroyed; callers get 0 instead and must allow
    // for it.
    return IsWindow(window) ? window : 0;
}

ComPtr<InPlaceFrame> InPlaceFrame::Create(uint16_t view, ObjectTraits traits)
{
    // A view without a valid record gets no frame, so callers must expect null.
    return recordOf(view) ? new InPlaceFrame(view, traits) : nullptr;
}

ARG InPlaceFrame::Notify(FrameRequest request, ARG first, ARG second) const
{
    // Stays 0 if the client's procedure sets nothing, which SetBorderSpace takes as a refusal and
    // SetMenu as a reason to stop.
    ARG result = 0;
    host::VLZAOLEINPLACE_CallOLENotifyProc(recordOf(view), ARG(request), first, second, &result, view);
    return result;
}

HRESULT InPlaceFrame::GetBorder(RECT* border) { return Notify(FrameRequest::GetBorder, toArg(border)), S_OK; }

HRESULT InPlaceFrame::SetBorderSpace(const RECT* widths)
{
    return Notify(FrameRequest::SetBorderSpace, toArg(widths)) ? S_OK : INPLACE_E_NOTOOLSPACE;
}

HRESULT InPlaceFrame::SetActiveObject(IOleInPlaceActiveObject* object, const char*)
{
    if (object == active_.get())
        return S_OK;
    active_ = object;
    // The old window is kept for the test below, and the new one stays 0 if there is no object or
    // it gives none. Say A had window 5 and B has since put 7 in the record: when A steps back,
    // object is null and 7 is not 5, so B's entry stays.
    const HWND before = std::exchange(activeWindow_, 0);
    callOn(active_, &IOleInPlaceActiveObject::GetWindow, &activeWindow_);
    // One that steps back late leaves its successor in place.
    if (ZAOLEINPLACE* const record = recordOf(view); record && (object || record->activeWindow == before)) {
        host::VLZAOLEINPLACE_SetHasInPlaceActiveObject(record, object != nullptr, view);
        host::VLZAOLEINPLACE_SetInPlaceActiveWindow(record, activeWindow_, view);
    }
    return S_OK;
}

HRESULT InPlaceFrame::InsertMenus(HMENU shared, std::array<int32_t, 6>* groupWidths)
{
    if (!groupWidths)
        return E_POINTER;
    // The first width goes in as a flag, 1 for a server and 0 otherwise. The request carries the
    // array itself, so its receiver can write there.
    groupWidths->front() = traits_.isServer;
    return Notify(FrameRequest::InsertMenus, shared, toArg(groupWidths->data())), S_OK;
}

HRESULT InPlaceFrame::SetMenu(HMENU shared, HGLOBAL descriptor, HWND activeWindow)
{
    // The menu request goes out in any case. The descriptor is set only if the client accepted the
    // menu and the object takes descriptors.
    if (!Notify(FrameRequest::SetMenu, shared) || !traits_.takesMenuDescriptor)
        return S_OK;
    return OleSetMenuDescriptor(descriptor, GetParent(GetSiteWindow()), activeWindow);
}

HRESULT InPlaceFrame::RemoveMenus(HMENU shared)
{
    // Takes the menu out of use before the client is asked to remove its groups from it.
    SetMenu(0, 0, 0);
    return Notify(FrameRequest::RemoveMenus, shared, traits_.isServer), S_OK;
}

HRESULT InPlaceFrame::TranslateAccelerator(MSG* message, uint16_t)
{
    // The key is posted to the page's window rather than handled here, and S_OK tells the object
    // that it is dealt with.
    if (const HWND window = GetSiteWindow())
        PostMessage(window, message->message, message->wParam, message->lParam);
    return S_OK;
}

HWND InPlaceFrame::GetSiteWindow() const { return pageWindowOf(view); }

// The request carries the opposite: 0 when the object becomes active, 1 when it ends.
void InPlaceFrame::noteUIActive(bool active) const { Notify(FrameRequest::UIChanged, !active); }

// The record is shared by the whole view, so a frame that has set no object itself answers null
// instead of naming another's.
OP InPlaceFrame::GetCurrentObject() const { return hasSetCurrent_ ? currentObjectOf(view) : nullptr; }

void InPlaceFrame::SetCurrentObject(OP object)
{
    hasSetCurrent_ = object != nullptr;
    host::VLZAOLEINPLACE_SetCurrentObject(recordOf(view), object, view);
}

void InPlaceFrame::withdraw(OP object)
{
    // If another object has become current since, its entry stays; only this frame's own flag is
    // cleared.
    if (currentObjectOf(view) == object)
        SetCurrentObject(nullptr);
    hasSetCurrent_ = false;
}

bool InPlaceFrame::ForwardAccelerator(MSG* message) const
{
    // The active object has first choice. The book's table is tried only when the object answers
    // anything but S_OK.
    return callOn(active_, &IOleInPlaceActiveObject::TranslateAccelerator, message) == S_OK || leaveToBook(*message);
}

HWND InPlaceFrame::FocusActiveObject() const
{
    const HWND window = IsWindow(activeWindow_) ? activeWindow_ : 0;
    if (window)
        SetFocus(window);
    return window;
}

bool InPlaceFrame::ActivateFrame(bool active) const
{
    // With no active object there is nobody to tell, and that counts as success.
    return !active_ || SUCCEEDED(callOn(active_, &IOleInPlaceActiveObject::OnFrameWindowActivate, active));
}

bool InPlaceFrame::ResizeActiveBorder(const RECT* border)
{
    // A missing border fails, a missing object doesn't. The final true says that the frame's
    // border changed, not the document's.
    return border
        && (!active_ || SUCCEEDED(callOn(active_, &IOleInPlaceActiveObject::ResizeBorder, border, &document_, true)));
}

// detach passes a counted reference to the caller, who must release it. For any other interface
// the pointer is set to null.
HRESULT InPlaceFrame::Document::QueryInterface(const IID& wanted, void** object)
{
    *object = HasInterface<IOleInPlaceUIWindow>(wanted) ? ComPtr<IOleInPlaceUIWindow>(this).detach() : nullptr;
    return *object ? S_OK : E_NOINTERFACE;
}

}

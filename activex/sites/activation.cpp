// An object in its view: for a reader a control is active there, in a window of its own, for as long as its
// page shows. One object of a view is the current one, which the client's frame passes its keys on to.

#include "activex/inner/site.h"

#include "activex/inner/host.h"
#include "activex/inner/library.h"
#include "base/model/handlers.h"
#include "common/guards.h"
#include "platform/input.h"

namespace activex {

void Site::enterView(uint16_t view, bool isAuthor, const ViewMapping& mapping, HWND above)
{
    finishLeaving();
    if (view != view_)
        forgetView();
    view_ = view;
    mapping_ = mapping;
    authorMode_ = isAuthor;
    isShown_ = true;
    SetExtentFromSite();
    if (isAuthor)
        return;
    activateAndShow(above);
    thawEvents();
}

void Site::leaveView(Closing closing)
{
    isShown_ = false;
    isLeaving_ = isSendingEvent;
    if (isLeaving_) {
        ShowWindow(objectWindow(), SW_HIDE);
        deactivate(Closing::No);
    } else if (closing == Closing::Yes) {
        // One that has locked itself active at least doesn't show on the next page.
        if (!deactivate(Closing::Yes))
            ShowWindow(objectWindow(), SW_HIDE);
        else if (!isEmpty() && OleIsRunning(object_.get()))
            callOn(ole_, &IOleObject::Close, OLECLOSE_NOSAVE);
    }
    forgetView();
}

void Site::finishLeaving()
{
    if (isLeaving_ && !isSendingEvent)
        leaveView(Closing::Yes);
    isLeaving_ = false;
}

void Site::forgetView()
{
    giveUpCurrent();
    if (frame_)
        frame_->SetActiveObject(nullptr, nullptr);
    frame_.reset();
    view_ = 0;
}

bool Site::mayBeUIActive() const
{
    return !isEmpty() && !isHiddenFromReaders_
        && !(miscStatus() & (OLEMISC_ONLYICONIC | OLEMISC_STATIC | OLEMISC_NOUIACTIVATE));
}

bool Site::doVerb(int32_t verb, VerbArea area, HWND window)
{
    window = window ? window : pageWindow();
    if (isEmpty() || !window || (verb == OLEIVERB_UIACTIVATE && !mayBeUIActive()))
        return false;
    RECT place = rectangle();
    const std::optional<SIZE> extent = area == VerbArea::Extent ? extentInPixels() : std::nullopt;
    if (extent)
        place = {place.left, place.top, place.left + extent->cx, place.top + extent->cy};
    becomeCurrent();
    if ((extent || area == VerbArea::Site)
        && SUCCEEDED(callOn(ole_, &IOleObject::DoVerb, verb, &clientSite, window, &place)))
        return true;
    giveUpCurrent();
    return false;
}

void Site::becomeCurrent()
{
    const ComPtr<InPlaceFrame> own = frame();
    if (!own)
        return;
    const OP current = own->GetCurrentObject();
    const ComPtr<Site> other = current && current != record_ ? find(findControlSite(current)) : nullptr;
    if (other && !other->isAuthorMode() && other->deactivate(Closing::Yes) && !other->isServer())
        other->activateAndShow();
    own->SetCurrentObject(record_);
}

void Site::giveUpCurrent()
{
    if (frame_)
        frame_->withdraw(record_);
}

// It needs its window all the same, which must not flash up on the page.
void Site::activateUnseen()
{
    constexpr int farAway = -32000;
    const HWND window = pageWindow();
    const RECT place = rectangle();
    RECT away = bounds();
    OffsetRect(&away, farAway, farAway);
    away = toClient(away);
    if (!window)
        return;
    callOn(ole_, &IOleObject::DoVerb, OLEIVERB_INPLACEACTIVATE, &clientSite, window, &away);
    callOn(ole_, &IOleObject::DoVerb, OLEIVERB_HIDE, &clientSite, window, &away);
    setObjectRects(place);
}

void Site::activateAndShow(HWND above)
{
    if (!as<IOleControl>())
        return;
    if (!OleIsRunning(object_.get()))
        GuardedCall([&] { return OleRun(object_.get()); });
    if (isHiddenFromReaders_)
        activateUnseen();
    else if (doVerb(OLEIVERB_INPLACEACTIVATE) && record_)
        SetWindowPos(objectWindow(), above ? above : host::VLGetHWNDInsertAfter(record_, view_, view_), 0, 0, 0, 0,
                     SWP_NOMOVE | SWP_NOSIZE | SWP_NOACTIVATE);
    showOrHide();
    if (const HWND window = isServer() ? 0 : objectWindow())
        deferFocusLoss(window);
}

bool Site::deactivate(Closing closing)
{
    callOn(inPlace, &IOleInPlaceObject::UIDeactivate);
    giveUpCurrent();
    if (closing == Closing::No)
        return true;
    if (isLockedActive)
        return false;
    const bool isDone = !inPlace || SUCCEEDED(callOn(inPlace, &IOleInPlaceObject::InPlaceDeactivate));
    inPlace.reset();
    return isDone;
}

bool Site::gainFocus()
{
    const Replaced changing(isChangingFocus, true);
    if (isOfClass(touchyPlayer) || !doVerb(OLEIVERB_UIACTIVATE) || !frame_)
        return false;
    const HWND window = frame()->FocusActiveObject();
    if (!window)
        return false;
    InvalidateRect(window, nullptr, true);
    UpdateWindow(window);
    return true;
}

bool Site::isVisible() const { return record_ && GraphicIsShown(record_); }

void Site::setReaderVisible(bool visible)
{
    isHiddenFromReaders_ = !visible || miscStatus() & OLEMISC_INVISIBLEATRUNTIME;
    showOrHide();
}

bool Site::isDrawable() { return isVisible() && isShown_ && (!isHiddenFromReaders_ || isAuthorMode()); }

void Site::showOrHide()
{
    isShown_ = view_ != 0;
    if (const HWND window = objectWindow())
        ShowWindow(window, isDrawable() ? SW_SHOWNA : SW_HIDE);
}

bool Site::takesTabFocus() { return mayBeUIActive() && (!isServer() || isAuthorMode()); }

HWND Site::objectWindow() const
{
    HWND window = 0;
    return SUCCEEDED(callOn(inPlace, &IOleInPlaceObject::GetWindow, &window)) ? window : 0;
}

ComPtr<InPlaceFrame> Site::frame()
{
    if (!frame_ && view_)
        frame_ = InPlaceFrame::Create(view_, {isServer(), takesMenuDescriptor()});
    return frame_;
}

bool Site::takesMenuDescriptor() const
{
    return !isOfClass(GuidOfText("{9D998170-B884-11CE-8D47-444553540000}"))
        && !isOfClass(GuidOfText("{9D998140-B884-11CE-8D47-444553540000}"));
}

}

// What an object tells its site while it becomes active in place, and when that ends.

#include "activex/inner/site.h"

#include "activex/inner/library.h"

namespace activex {

// Answers an object's calls as it becomes active in place, shows its menus and tools, and steps
// back. OnInPlaceActivate stores the object's in-place interface in the site, where a set pointer
// means active, and OnInPlaceDeactivate clears it. The calls between make the object current and
// pass its state on to the view's frame.
HRESULT InPlaceSite::GetWindow(HWND* window)
{
    *window = site_.pageWindow();
    if (site_.bookObject())
        return S_OK;
    reportInternalError("INPSITE", 341);
    return S_FALSE;
}

HRESULT InPlaceSite::CanInPlaceActivate() { return site_.bookObject() ? S_OK : S_FALSE; }

HRESULT InPlaceSite::OnInPlaceActivate()
{
    site_.inPlace = site_.as<IOleInPlaceObject>();
    return site_.inPlace ? S_OK : S_FALSE;
}

HRESULT InPlaceSite::OnUIActivate()
{
    if (const ComPtr<InPlaceFrame> frame = site_.frame())
        frame->noteUIActive(true);
    site_.becomeCurrent();
    return S_OK;
}

HRESULT InPlaceSite::GetWindowContext(IOleInPlaceFrame** frame, IOleInPlaceUIWindow** document, RECT* position,
                                      RECT* clip, OLEINPLACEFRAMEINFO* info)
{
    site_.becomeCurrent();
    const ComPtr<InPlaceFrame> own = site_.frame();
    if (!own)
        return E_UNEXPECTED;
    // Frame and document are two interfaces of one InPlaceFrame, which holds the document as a
    // part of itself.
    GiveOut(own.get(), frame);
    GiveOut(&own->document(), document);
    *position = site_.rectangle();
    *clip = {0, 0, INT16_MAX, INT16_MAX};
    *info = {.hwndFrame = GetParent(site_.pageWindow()),
             .haccel = frameAccelerators(),
             .cAccelEntries = frameAcceleratorCount};
    return S_OK;
}

HRESULT InPlaceSite::OnUIDeactivate(bool)
{
    if (site_.takesMenuDescriptor())
        OleSetMenuDescriptor(0, site_.pageWindow(), 0);
    if (const ComPtr<InPlaceFrame> frame = site_.frame())
        frame->noteUIActive(false);
    return S_OK;
}

HRESULT InPlaceSite::OnInPlaceDeactivate()
{
    // Taken while the object still counts as active, since the verb below needs a place.
    const RECT place = site_.rectangle();
    callOn(site_.as<IOleObject>(), &IOleObject::DoVerb, OLEIVERB_DISCARDUNDOSTATE, &site_.clientSite,
           site_.pageWindow(), &place);
    site_.inPlace.reset();
    // A server's contents may have been edited in place, so they are saved and the page is drawn
    // anew.
    if (site_.isServer()) {
        site_.saveOrTell();
        site_.repaintNow();
    }
    return S_OK;
}

HRESULT InPlaceSite::DeactivateAndUndo()
{
    // By OLE's rules the object answers this by calling OnInPlaceDeactivate, which clears the
    // pointer.
    callOn(site_.inPlace, &IOleInPlaceObject::InPlaceDeactivate);
    return S_OK;
}

HRESULT InPlaceSite::OnPosRectChange(const RECT* position)
{
    // The temporary reference keeps the site alive until acceptRectangle returns.
    return position ? ComPtr(&site_)->acceptRectangle(*position) : E_UNEXPECTED;
}

}

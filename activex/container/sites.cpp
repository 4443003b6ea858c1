// What every object may ask of its site, and what controls may ask besides.

#include "activex/inner/site.h"

#include "activex/inner/host.h"
#include "activex/inner/library.h"
#include "base/model/context.h"
#include "base/model/focus.h"
#include "base/model/handlers.h"
#include "common/guards.h"
#include "platform/input.h"

#include <map>

namespace activex {
namespace {

// It has nothing to tell, and is never destroyed while the library is loaded.
struct Container final : IOleContainer {
    HRESULT QueryInterface(const IID& wanted, void** object) override
    {
        *object = HasInterface<IOleContainer>(wanted) ? this : nullptr;
        return *object ? S_OK : E_NOINTERFACE;
    }
    // The map in GetContainerObject owns the containers, so references aren't counted and the last
    // Release destroys nothing.
    uint32_t AddRef() override { return 1; }
    uint32_t Release() override { return 1; }
};

IOleContainer& GetContainerObject(uint16_t view)
{
    // One for each view, made when first asked for. A map doesn't move its elements as it grows,
    // so pointers given out earlier stay good.
    static std::map<uint16_t, Container> containers;
    return containers[view];
}

// An object that has been told to let go of its site has no business with it. The number tells the callers apart.
bool hasObject(const Site& site, int reportedLine)
{
    if (!site.bookObject())
        reportInternalError("ICLISITE", reportedLine);
    // The pointer becomes a bool: callers learn whether there is an object, and a missing one has
    // been reported by then.
    return site.bookObject();
}

}

// With no object there is nothing to save, which counts as success. Only a save that was tried and
// failed gives E_FAIL.
HRESULT ClientSite::SaveObject() { return !hasObject(site_, 239) || site_.save() == Status::Ok ? S_OK : E_FAIL; }

HRESULT ClientSite::GetContainer(IOleContainer** container)
{
    *container = site_.bookObject() ? &GetContainerObject(site_.viewId()) : nullptr;
    return *container ? S_OK : E_NOTIMPL;
}

HRESULT ClientSite::ShowObject() { return hasObject(site_, 389), S_OK; }

HRESULT ClientSite::OnShowWindow(bool shown)
{
    if (hasObject(site_, 422))
        site_.setOpenElsewhere(shown);
    return S_OK;
}

void AdviseSink::OnViewChange(uint32_t aspect, int32_t)
{
    // Changes to icons or other aspects don't alter what the page shows, and an object that is
    // hidden or in no view has nothing to redraw.
    if (aspect != DVASPECT_CONTENT || !site_.bookObject() || !site_.viewId() || !site_.isVisible())
        return;
    // The new picture may have another size, so an author's site is fitted before the repaint.
    if (site_.isAuthorMode())
        site_.FitSiteToExtent();
    site_.repaintNow();
}

HRESULT ControlSite::OnControlInfoChanged() { return site_.readControlInfo() ? S_OK : E_UNEXPECTED; }

HRESULT ControlSite::LockInPlaceActive(bool lock)
{
    site_.isLockedActive = lock;
    return S_OK;
}

HRESULT ControlSite::GetExtendedControl(IDispatch** control) { return GiveOut(&site_.extendedControl, control); }

HRESULT ControlSite::TransformCoords(POINT* himetric, POINTF* container, uint32_t flags)
{
    if (!himetric || !container)
        return E_POINTER;
    // At least one of the two kinds must be named, and below that one direction; if both
    // directions are set, the first test wins.
    if (!(flags & (XFORMCOORDS_POSITION | XFORMCOORDS_SIZE)))
        return E_INVALIDARG;
    if (flags & XFORMCOORDS_HIMETRICTOCONTAINER) {
        // Goes by way of pixels: himetric to pixels, then pixels to the page's units. The other
        // branch takes the same steps backwards.
        const SIZE pixels = pixelsOfHimetric({himetric->x, himetric->y});
        const POINT onPage = site_.toPage({pixels.cx, pixels.cy});
        *container = {float(onPage.x), float(onPage.y)};
    } else if (flags & XFORMCOORDS_CONTAINERTOHIMETRIC) {
        // The cast cuts off fractions, so 10.7 becomes 10.
        const POINT pixels = site_.toClient(POINT{LONG(container->x), LONG(container->y)});
        const SIZE size = himetricOfPixels({pixels.x, pixels.y});
        *himetric = {size.cx, size.cy};
    } else {
        return E_INVALIDARG;
    }
    return S_OK;
}

// S_FALSE gives the key back to the control, which then handles it itself.
HRESULT ControlSite::TranslateAccelerator(MSG* message, uint32_t) { return leaveToBook(*message) ? S_OK : S_FALSE; }

HRESULT ControlSite::OnFocus(bool gotFocus)
{
    // The host's change of focus can make the control report its focus again; the flag ends that
    // second call here instead of going round in a circle.
    if (!gotFocus || site_.isChangingFocus || !site_.bookObject())
        return S_OK;
    // Declared before the flag's guard and so destroyed after it: the flag is put back while the
    // site surely still exists.
    const ComPtr<Site> stays = &site_;
    const Replaced changing(site_.isChangingFocus, true);
    const SavedContext saved;
    (void)ask(host::VLSetFocus, 0, FocusMode::Object, toArg(site_.bookObject()), uint16_t(FocusLevel::Shown), 0);
    return S_OK;
}

}

// A site's beginning and end, and when its events get through. The book's object holds one count of it.

#include "activex/inner/site.h"

#include "activex/inner/host.h"
#include "platform/choose.h"
#include "platform/input.h"

#include <set>

namespace activex {
namespace {

// Bare addresses that hold no count. They let find test a pointer without touching what it points
// to, which may be gone already.
std::set<const OcxSite*> living;

uint32_t descriptorOf(OP object)
{
    const void* const own = host::VLGetClassData(object, classOf(object), 0);
    return own ? loadNumber<uint32_t>(own) : 0;
}

}

IUnknown& unknownOf(Site& site) { return *site.unknown(); }

Site::Site(OP object, uint16_t view) : record_(object), descriptor_(descriptorOf(object)), view_(view) {}

ComPtr<Site> Site::create(OP object, uint16_t view)
{
    if (findControlSite(object))
        return {};
    const ComPtr<Site> site = new Site(object, view);
    // The detached copy leaves one count with the control state, which keeps only a bare pointer.
    // The Release call in release() gives that count back.
    living.insert(ensureControlState(object).site = ComPtr(site).detach());
    return site;
}

ComPtr<Site> Site::find(OcxSite* site) { return living.contains(site) ? static_cast<Site*>(site) : nullptr; }

bool Site::close()
{
    if (isEmpty())
        return true;
    // An object that refuses to be deactivated stays open, and false tells the caller to keep the
    // site.
    if (!deactivate(Closing::Yes)) {
        MessageBeep(MB_ICONEXCLAMATION);
        return false;
    }
    disconnect();
    // Only a running object is asked to close, and without saving, so whoever wants its state must
    // have saved it before.
    if (OleIsRunning(object_.get()) && FAILED(callOn(ole_, &IOleObject::Close, OLECLOSE_NOSAVE)))
        return false;
    ReleaseObject();
    return true;
}

// Its record goes, so the object can't refuse.
void Site::release()
{
    // The Release call below may give back the last other count; this one keeps the members valid
    // to the end of the method.
    const ComPtr<Site> stays = this;
    // Erasing also serves as the mark that this has run: a second or nested call finds nothing to
    // erase and returns.
    if (!living.erase(this))
        return;
    // Cleared before close() runs, so that dropsEvents already holds back whatever the object
    // fires while it shuts down.
    isLockedActive = isConnected_ = false;
    close();
    forgetView();
    // Needed again although close() does it too, since close() returns early on a refusal. It has
    // to come before record_ is emptied, because it resets the record's hosted kind.
    ReleaseObject();
    storage_.reset();
    ensureControlState(std::exchange(record_, nullptr)).site = nullptr;
    Release();
    CoFreeUnusedLibraries();
}

void Site::disconnect()
{
    if (frame_)
        frame_->SetActiveObject(nullptr, nullptr);
    // The cookie is zeroed before the call, so a repeated disconnect, as from close() and then
    // ReleaseObject, does not unadvise twice.
    if (const uint32_t cookie = std::exchange(eventCookie_, 0))
        callOn(eventPoint(), &IConnectionPoint::Unadvise, cookie);
    if (const uint32_t cookie = std::exchange(adviseCookie_, 0))
        callOn(ole_, &IOleObject::Unadvise, cookie);
}

// The object and the site count each other, so it is told to let go.
void Site::ReleaseObject()
{
    disconnect();
    callOn(viewObject_, &IViewObject::SetAdvise, DVASPECT_CONTENT, 0, nullptr);
    // The links back to the site are cut while the pointers are still held; once they are reset,
    // there is nothing left to call. An object without ole_ is asked for the interface on the
    // spot.
    callOn(ole_ ? ole_ : QueryAs<IOleObject>(object_.get()), &IOleObject::SetClientSite, nullptr);
    isConnected_ = false;
    freezeCount_ = 0;
    controlInfo.reset();
    ambient.ReleaseAmbientFont();
    dispatch = {};
    frame_.reset();
    inPlace.reset();
    viewObject_.reset();
    ole_.reset();
    object_.reset();
    if (record_)
        controlDataOf(record_).hosted = HostedKind::None;
}

HRESULT Site::QueryInterface(const IID& wanted, void** object)
{
    const std::pair<IID, IUnknown*> interfaces[] = {
        // clang-format off
        {IUnknown::iid, unknown()},           {IOleClientSite::iid, &clientSite},
        {IAdviseSink::iid, &adviseSink},      {IOleWindow::iid, &inPlaceSite},
        {IOleInPlaceSite::iid, &inPlaceSite}, {IOleControlSite::iid, &controlSite},
        {IDispatch::iid, &ambient},           {ISimpleFrameSite::iid, &simpleFrame},
        {IVBGetControl::iid, &enumerator},
        // clang-format on
    };
    if (!object)
        return E_POINTER;
    // Detaching hands the caller a count of its own. An unknown interface sets the result to null.
    const auto found = std::ranges::find(interfaces, wanted, &std::pair<IID, IUnknown*>::first);
    *object = found != std::end(interfaces) ? ComPtr(found->second).detach() : nullptr;
    return *object ? S_OK : E_NOINTERFACE;
}

Site::EventSettings Site::eventSettings()
{
    // Read from the record once and then remembered. Without a record the defaults are returned
    // but not remembered, so a later call can still read them.
    if (!eventSettings_ && record_) {
        const OCXOBJDATA& data = controlDataOf(record_);
        eventSettings_ = {data.suspendMessages != 0, data.sendVellumiaMessages != 0};
    }
    return eventSettings_.value_or(EventSettings());
}

bool Site::dropsEvents()
{
    return !isConnected_ || isBeingMade || freezeCount_ > 0 || isAuthorMode() || eventSettings().isSuspended;
}

void Site::freezeEvents()
{
    // Freezes nest, and the object hears only of the outermost pair: after two freezes, the first
    // thaw is silent and the second one lets events flow again.
    if (freezeCount_++ == 0)
        callOn(as<IOleControl>(), &IOleControl::FreezeEvents, true);
}

void Site::thawEvents()
{
    // A thaw without a freeze is ignored. That can happen when ReleaseObject has set the count to
    // 0 in between.
    if (freezeCount_ > 0 && --freezeCount_ == 0)
        callOn(as<IOleControl>(), &IOleControl::FreezeEvents, false);
}

uint32_t Site::miscStatus() const
{
    uint32_t status = 0;
    return SUCCEEDED(callOn(ole_, &IOleObject::GetMiscStatus, DVASPECT_CONTENT, &status)) ? status : 0;
}

bool Site::isAuthorMode()
{
    // The answer is remembered only once there is a view to ask about; until then it is false and
    // the question stays open.
    if (!authorMode_ && view_)
        authorMode_ = host::VLAuthorMode(0, view_, view_) != 0;
    return authorMode_.value_or(false);
}

}

// The commands that give an object its site and its control, save them, and take them away.

#include "activex/commands.h"

#include "activex/inner/host.h"
#include "activex/inner/object.h"
#include "activex/inner/site.h"
#include "base/display/damage.h"
#include "base/model/prepare.h"
#include "base/model/transfer.h"
#include "base/tables/notice.h"
#include "common/guards.h"
#include "platform/transfer.h"

using namespace activex;

namespace {

// An object that is made in a view has never entered it.
void askMapping(Site& site)
{
    POINT scroll;
    uint16_t magnification = 1;
    host::VLSendInst(site.viewId(), Notice::GetMapping, toArg(&scroll), toArg(&magnification), site.viewId());
    site.setMapping({magnification, scroll.x, scroll.y});
}

// In a reader's view a control shows at once.
bool make(Site& site, OP object, auto create)
{
    const Replaced making(site.isBeingMade, true);
    const bool isForReader = !site.isAuthorMode() && !site.isServer();
    askMapping(site);
    if (!site.close() || !create())
        return false;
    setMadeForReader(object, isForReader);
    if (isForReader)
        site.activateAndShow();
    return true;
}

// A reader gets the control as the author leaves it, the same as in a book that was saved and opened.
void handToReader(Site& site, OP object)
{
    const uint16_t view = site.viewId();
    site.saveOrTell();
    site.leaveView(Closing::Yes);
    site.release();
    if (const ComPtr<Site> next = Site::create(object, view)) {
        next->restore();
        next->enterView(view, false, site.mapping(), 0);
    }
}

}

int DoCmdInit(OP object, STATUS* status, ARG, ARG, uint16_t view, uint16_t, OcxSite*)
{
    if (!Site::create(object, view))
        *status = STATUS(Status::Failed);
    return *status != 0;
}

int DoCmdOleObjectInit(OP object, STATUS*, int origin, const void* chosen, OcxSite* given)
{
    const ComPtr<Site> site = Site::find(given);
    if (!site)
        return 0;
    if (ControlOrigin(origin) == ControlOrigin::Inserted) {
        const auto* const request = static_cast<const OLEUIINSERTOBJECT*>(chosen);
        return request && make(*site, object, [&] { return site->CreateFromInsertDialog(*request); });
    }
    const CControlTypeDescriptor* const type = site->typeDescriptor();
    const Replaced creating(controlDataOf(object).isCreated, Stored<uint16_t>(0));
    return ControlOrigin(origin) == ControlOrigin::Drawn && type
        && make(*site, object, [&] { return site->CreateNew(type->classId); });
}

int DoCmdPasteInit(OP object, STATUS*, ARG, uint16_t view, uint16_t, OcxSite* given)
{
    ComPtr<IDataObject> data;
    if (FAILED(OleGetClipboard(data.put())) || !data)
        return 0;
    if (const ComPtr<Site> site = Site::find(given))
        return make(*site, object, [&] { return site->CreateFromData(*data); });
    controlDataOf(object).hosted = HostedKind::None;
    Site::create(object, view);
    return 0;
}

int DoCmdLoad(OP object, STATUS*, uint16_t options, uint16_t view, uint16_t, OcxSite*)
{
    if (options & PREPARE_REFRESH)
        return 1;
    if (const ComPtr<Site> old = Site::find(findControlSite(object))) {
        if (options & PREPARE_FIRST_LOAD || old->viewId() == 0 || view == 0 || old->viewId() == view)
            return 1;
        old->release();
    } else if (!(options & PREPARE_FIRST_LOAD)) {
        return 1;
    }
    const ComPtr<Site> site = Site::create(object, view);
    if (site)
        site->restore();
    return bool(site);
}

int DoCmdUnload(OP, STATUS*, uint16_t options, OcxSite* given)
{
    if (options & PREPARE_REFRESH)
        return 1;
    ReleaseAllDispatchObjects();
    if (const ComPtr<Site> site = Site::find(given))
        site->release();
    return 1;
}

int DoCmdFree(OP object, STATUS* status, uint16_t, OcxSite* given)
{
    // An object of another program saves itself as it closes, so its image goes last.
    DoCmdUnload(object, status, RELEASE_ALL, given);
    freeImage(object);
    return 0;
}

int DoCmdSave(OP, STATUS* status, ARG occasion, OcxSite* given)
{
    const ComPtr<Site> site = Site::find(given);
    if (!site)
        return 1;
    // The page is left also when this fails, and the scripts of the next one would wipe out an error.
    if (SaveOccasion(occasion) == SaveOccasion::InPassing)
        return site->saveOrTell(), 1;
    const Status saved = site->saveOrReport();
    // A control that can't save itself keeps its old image, and doesn't keep the book from being saved.
    if (saved != Status::Ok && saved != Status::Failed && saved != Status::CannotCopyObject)
        *status = STATUS(saved);
    return saved == Status::Ok;
}

int DoCmdWrite(OP object, STATUS* status, XFERSTREAM* stream, OcxSite* given)
{
    answer(status, [&]() -> Result<void> {
        if (const ComPtr<Site> site = Site::find(given))
            TRY(site->saveOrReport());
        TRY_SET(const std::vector<std::byte> image, readImage(object));
        const Stored<uint32_t> size = uint32_t(image.size());
        const bool isWritten = host::VLWrStreamBuff(stream, &size, sizeof size, 0)
            && (image.empty() || host::VLWrStreamBuff(stream, image.data(), size, 0));
        return isWritten ? Status::Ok : Status::NoMemory;
    });
    return *status == 0;
}

// The copy gets its site when it is prepared, which one in a page that nobody loads never is.
int DoCmdRead(OP object, STATUS* status, XFERSTREAM* stream, ARG, uint16_t view, uint16_t, OcxSite*)
{
    setMadeForReader(object, !host::VLAuthorMode(0, view, view));
    answer(status, [&]() -> Result<void> {
        Stored<uint32_t> size;
        controlDataOf(object).forgetImage();
        if (!host::VLRdStreamBuff(stream, &size, sizeof size, 0) || size > stream->limit - stream->position)
            return Status::EndOfStream;
        std::vector<std::byte> image(size);
        if (image.empty())
            return Status::Ok;
        return host::VLRdStreamBuff(stream, image.data(), size, 0) ? replaceImage(object, image) : Status::EndOfStream;
    });
    return *status == 0;
}

int DoCmdGoAuthor(OP object, STATUS*, int toAuthor, OcxSite* given)
{
    ReleaseAllDispatchObjects();
    const ComPtr<Site> site = Site::find(given);
    if (!site)
        return 0;
    if (site->isServer()) {
        site->setAuthorMode(toAuthor);
        return toAuthor;
    }
    const uint16_t view = site->viewId();
    if (!toAuthor && !site->isEmpty()) {
        handToReader(*site, object);
    } else {
        // What the reader has done with it is dropped. Its storage may hold half of a save that has failed.
        setMadeForReader(object, false);
        const bool isClosed = site->close();
        site->setAuthorMode(toAuthor);
        if (isClosed && site->restore() && !toAuthor)
            site->activateAndShow();
        site->showOrHide();
        site->forgetEventSettings();
    }
    host::VLDamagedObject(view, DAMAGE_IN_IMAGE, object, view);
    return controlDataOf(object).sendVellumiaMessages;
}

IDataObject* OCXGetDataObject(GUID* classId, uint16_t format)
{
    ComPtr<IDataObject> data;
    const auto described =
        SUCCEEDED(OleGetClipboard(data.put())) && data ? describedClass(*data, format) : std::nullopt;
    if (!described)
        return nullptr;
    *classId = *described;
    return data.detach();
}

void OCXFreeDataObject(IDataObject* data)
{
    if (data)
        data->Release();
}

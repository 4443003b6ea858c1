// How a site gets its object: a new one, one from a file or the clipboard, or the one that the book has stored.
// It is made on the site's storage, and then connected.

#include "activex/inner/site.h"

#include "activex/inner/host.h"
#include "activex/inner/library.h"
#include "common/globalblock.h"
#include "common/guards.h"
#include "pcode/property.h"
#include "platform/compoundfile.h"
#include "platform/presentations.h"

namespace activex {
namespace {

constexpr uint32_t inProcess = CLSCTX_INPROC_SERVER | CLSCTX_INPROC_HANDLER;

// Null when the class can't be made, or its first state fails. Some objects want their site before that.
ComPtr<IUnknown> makeObject(const GUID& classId, uint32_t context, IOleClientSite& site, auto initialise)
{
    ComPtr<IOleObject> object;
    const HRESULT result = GuardedCall([&] {
        if (const HRESULT made = CoCreateInstance(classId, nullptr, context, IOleObject::iid, object.putVoid());
            FAILED(made))
            return made;
        uint32_t status = 0;
        object->GetMiscStatus(DVASPECT_CONTENT, &status);
        const bool isSiteFirst = status & OLEMISC_SETCLIENTSITEFIRST;
        if (isSiteFirst)
            object->SetClientSite(&site);
        const HRESULT initialised = initialise(*object);
        if (SUCCEEDED(initialised) && !isSiteFirst)
            object->SetClientSite(&site);
        return initialised;
    });
    if (SUCCEEDED(result))
        return object.get();
    callOn(object, &IOleObject::SetClientSite, nullptr);
    return {};
}

HRESULT makeContents(IStorage& storage, const GUID& classId)
{
    ComPtr<IStream> stream;
    const HRESULT made = storage.CreateStream(contentsName, STGM_CREATE, stream.put());
    return FAILED(made) ? made : storage.SetClass(classId);
}

HRESULT initialiseNew(IUnknown& object, IStorage& storage, const GUID& classId)
{
    const auto byStream = QueryAs<IPersistStreamInit>(&object);
    if (!byStream)
        return callOn(QueryAs<IPersistStorage>(&object), &IPersistStorage::InitNew, &storage);
    const HRESULT made = makeContents(storage, classId);
    return FAILED(made) ? made : byStream->InitNew();
}

HRESULT load(IUnknown& object, IStorage& storage)
{
    constexpr char earlierName[] = "Ian";
    if (const auto byStream = QueryAs<IPersistStreamInit>(&object)) {
        ComPtr<IStream> stream;
        if (storage.OpenStream(contentsName, stream.put()) == STG_E_FILENOTFOUND
            && SUCCEEDED(storage.RenameElement(earlierName, contentsName)))
            storage.OpenStream(contentsName, stream.put());
        if (stream && SUCCEEDED(byStream->Load(stream.get())))
            return S_OK;
    }
    return callOn(QueryAs<IPersistStorage>(&object), &IPersistStorage::Load, &storage);
}

struct Medium : STGMEDIUM {
    Medium(IDataObject& data, uint16_t format, uint32_t kind)
    {
        if (const FORMATETC wanted{.cfFormat = format, .tymed = kind}; FAILED(data.GetData(&wanted, this)))
            tymed = TYMED_NULL;
    }
    ~Medium()
    {
        if (tymed != TYMED_NULL)
            ReleaseStgMedium(this);
    }
    Medium(const Medium&) = delete;
    Medium& operator=(const Medium&) = delete;
};

HRESULT loadPasted(IUnknown& object, IDataObject& data, IStorage& storage, const GUID& classId)
{
    const uint16_t format = clipboardFormats().embeddedObject;
    if (const Medium stream(data, format, TYMED_ISTREAM); stream.tymed == TYMED_ISTREAM
        && SUCCEEDED(makeContents(storage, classId))
        && SUCCEEDED(callOn(QueryAs<IPersistStreamInit>(&object), &IPersistStreamInit::Load, stream.pstm)))
        return S_OK;
    const Medium source(data, format, TYMED_ISTORAGE);
    return source.tymed == TYMED_ISTORAGE && SUCCEEDED(source.pstg->CopyTo(&storage)) ? load(object, storage) : E_FAIL;
}

}

std::optional<GUID> describedClass(IDataObject& data, uint16_t format)
{
    const Medium medium(data, format, TYMED_HGLOBAL);
    const LockedGlobal descriptor(medium.tymed == TYMED_HGLOBAL ? medium.hGlobal : 0);
    if (descriptor.bytes().size() < sizeof(OBJECTDESCRIPTOR))
        return {};
    GUID id;
    std::memcpy(static_cast<void*>(&id), &descriptor.bytes()[offsetof(OBJECTDESCRIPTOR, clsid)], sizeof id);
    return id;
}

bool Site::restore()
{
    const Replaced making(isBeingMade, true);
    const auto image = readImage(record_);
    if (image && image->empty())
        return typeDescriptor() && CreateNew(typeDescriptor()->classId);
    return image && SUCCEEDED(StgOpenOnMemory(*image, storage_.put())) && LoadFromStorage();
}

bool Site::PrepareSite()
{
    ReleaseObject();
    return storage_ || SUCCEEDED(StgCreateOnMemory(storage_.put()));
}

bool Site::CreateNew(const GUID& classId)
{
    if (classId.isNull() || !PrepareSite())
        return false;
    if (typeDescriptor() && typeDescriptor()->isControl)
        object_ = makeObject(classId, CLSCTX_ALL, clientSite,
                             [&](IUnknown& object) { return initialiseNew(object, *storage_, classId); });
    else
        GuardedCall([&] { return OleCreate(classId, &clientSite, storage_.get(), object_.put()); });
    return FinishObject();
}

bool Site::CreateFromInsertDialog(const OLEUIINSERTOBJECT& chosen)
{
    if (!(chosen.flags & OLEUIINSERTOBJECT::CreateNew ? CreateNew(chosen.classId) : createFromFile(chosen)))
        return false;
    if (!(chosen.flags & OLEUIINSERTOBJECT::AsIcon)
        || (switchAspect({.icon = chosen.icon}) != AspectChanged::No && save() == Status::Ok))
        return true;
    ReleaseObject();
    storage_.reset();
    return false;
}

bool Site::createFromFile(const OLEUIINSERTOBJECT& chosen)
{
    if (!PrepareSite())
        return false;
    const auto create = chosen.flags & OLEUIINSERTOBJECT::Link ? OleCreateLinkToFile : OleCreateFromFile;
    GuardedCall([&] { return create(chosen.file.c_str(), &clientSite, storage_.get(), object_.put()); });
    return FinishObject();
}

bool Site::CreateFromData(IDataObject& data)
{
    if (!PrepareSite())
        return false;
    if (const std::optional<GUID> classId = describedClass(data, clipboardFormats().objectDescriptor))
        object_ = makeObject(*classId, inProcess, clientSite,
                             [&](IUnknown& object) { return loadPasted(object, data, *storage_, *classId); });
    if (!object_)
        GuardedCall([&] { return OleCreateFromData(&data, &clientSite, storage_.get(), object_.put()); });
    return FinishObject();
}

bool Site::LoadFromStorage()
{
    STATSTG facts;
    if (!storage_ || (FAILED(OleDoAutoConvert(storage_.get(), &facts.clsid)) && FAILED(storage_->Stat(&facts))))
        return false;
    {
        const Replaced loading(isLoading, true);
        object_ =
            makeObject(facts.clsid, inProcess, clientSite, [&](IUnknown& object) { return load(object, *storage_); });
    }
    if (!ConnectObject())
        return ReleaseObject(), false;
    readReaderVisible();
    return true;
}

bool Site::FinishObject()
{
    AtExit giveUp([&] {
        ReleaseObject();
        storage_.reset();
    });
    if (!ConnectObject())
        return false;
    SetExtentFromSite();
    FitSiteToExtent();
    if (save() != Status::Ok)
        return false;
    giveUp.cancel();
    readReaderVisible();
    isShown_ = true;
    repaintNow();
    return true;
}

bool Site::ConnectObject()
{
    viewObject_ = QueryAs<IViewObject2>(object_.get()).get();
    if (!viewObject_)
        viewObject_ = QueryAs<IViewObject>(object_.get());
    ole_ = QueryAs<IOleObject>(object_.get());
    if (!viewObject_ || !ole_ || !record_)
        return false;

    GUID id;
    callOn(ole_, &IOleObject::GetUserClassID, &id);
    const bool isPicture = id == CLSID_StaticMetafile || id == CLSID_StaticDib;
    controlDataOf(record_).hosted = isPicture ? HostedKind::StaticPicture : HostedKind::Other;

    callOn(viewObject_, &IViewObject::SetAdvise, DVASPECT_CONTENT, ADVF_PRIMEFIRST, &adviseSink);
    if (const auto automation = as<IDispatch>())
        dispatch.AttachDispatch(automation.get(), error);
    callOn(ole_, &IOleObject::Advise, &adviseSink, &adviseCookie_);
    GuardedCall([&] { return OleSetContainedObject(object_.get(), true); });
    callOn(eventPoint(), &IConnectionPoint::Advise, &eventSink, &eventCookie_);
    if (miscStatus() & OLEMISC_ALWAYSRUN)
        GuardedCall([&] { return OleRun(object_.get()); });
    callOn(as<IOleControl>(), &IOleControl::OnAmbientPropertyChange, DISPID_UNKNOWN);
    readControlInfo();
    return isConnected_ = true;
}

bool Site::readControlInfo()
{
    const auto control = as<IOleControl>();
    CONTROLINFO info;
    controlInfo = SUCCEEDED(callOn(control, &IOleControl::GetControlInfo, &info)) ? std::optional(info) : std::nullopt;
    return bool(control);
}

AspectChanged Site::switchAspect(const AspectChange& change)
{
    const auto cache = as<IOleCache>();
    if (FAILED(callOn(cache, &IOleCache::Cache, change.to)))
        return AspectChanged::No;
    const bool hasPicture = change.to == DVASPECT_ICON && change.icon
        && SUCCEEDED(callOn(cache, &IOleCache::SetData, change.to, change.icon));
    if (change.followsView)
        callOn(viewObject_, &IViewObject::SetAdvise, change.to, 0, &adviseSink);
    if (change.dropsOld)
        callOn(cache, &IOleCache::Uncache, change.from);
    return hasPicture ? AspectChanged::Yes : AspectChanged::NeedsUpdate;
}

void Site::readReaderVisible()
{
    STATUS status = 0;
    isHiddenFromReaders_ = miscStatus() & OLEMISC_INVISIBLEATRUNTIME
        || !host::VLOLEDefGet(&status, record_, Property::ReaderVisible, 0, 0, view_);
}

ComPtr<IConnectionPoint> Site::eventPoint() const
{
    ComPtr<IConnectionPoint> point;
    if (const CControlTypeDescriptor* const type = typeDescriptor(); type && type->eventTable)
        callOn(as<IConnectionPointContainer>(), &IConnectionPointContainer::FindConnectionPoint,
               type->eventTable->guid(), point.put());
    return point;
}

}

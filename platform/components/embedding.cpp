// The usual steps with an embedded object, each a few calls of its interfaces.

#include "platform/clipboard.h"
#include "platform/hosting.h"
#include "platform/image.h"
#include "platform/memory.h"

namespace platform {
namespace {

enum class State { New, Stored };

HRESULT makeObject(const GUID& classId, State state, IOleClientSite* site, IStorage* storage, IUnknown** object)
{
    *object = nullptr;
    ComPtr<IOleObject> made;
    if (const HRESULT result = CoCreateInstance(classId, nullptr, CLSCTX_ALL, IOleObject::iid, made.putVoid());
        FAILED(result))
        return result;
    return GuardedCall([&] {
        const auto persistent = QueryAs<IPersistStorage>(made.get());
        if (!persistent)
            return E_NOINTERFACE;
        uint32_t status = 0;
        made->GetMiscStatus(DVASPECT_CONTENT, &status);
        const bool siteFirst = status & OLEMISC_SETCLIENTSITEFIRST;
        HRESULT result = siteFirst ? made->SetClientSite(site) : S_OK;
        if (SUCCEEDED(result))
            result = state == State::New ? persistent->InitNew(storage) : persistent->Load(storage);
        if (SUCCEEDED(result) && !siteFirst)
            result = made->SetClientSite(site);
        return FAILED(result) ? result : made->QueryInterface(IUnknown::iid, reinterpret_cast<void**>(object));
    });
}

void freeHandle(const STGMEDIUM& medium)
{
    if (medium.tymed == TYMED_GDI) {
        DeleteObject(medium.hGlobal);
        return;
    }
    if (medium.tymed == TYMED_MFPICT && GlobalSize(medium.hGlobal) >= sizeof(METAFILEPICT)) {
        DeleteMetaFile(static_cast<const METAFILEPICT*>(GlobalLock(medium.hGlobal))->hMF);
        GlobalUnlock(medium.hGlobal);
    }
    GlobalFree(medium.hGlobal);
}

}

void ReleaseStgMedium(STGMEDIUM* medium)
{
    const STGMEDIUM old = std::exchange(*medium, {});
    if (old.tymed == TYMED_ISTREAM && old.pstm)
        old.pstm->Release();
    else if (old.tymed == TYMED_ISTORAGE && old.pstg)
        old.pstg->Release();
    else if (old.tymed != TYMED_NULL && old.hGlobal && !old.pUnkForRelease)
        freeHandle(old);
    if (old.pUnkForRelease)
        old.pUnkForRelease->Release();
}

HRESULT OleRun(IUnknown* object)
{
    const auto runnable = QueryAs<IRunnableObject>(object);
    return runnable ? GuardedCall([&] { return runnable->Run(); }) : S_OK;
}

bool OleIsRunning(IUnknown* object)
{
    const auto runnable = QueryAs<IRunnableObject>(object);
    return runnable ? GuardedCall([&] { return runnable->IsRunning() ? S_OK : S_FALSE; }) == S_OK : object != nullptr;
}

HRESULT OleSetContainedObject(IUnknown* object, bool contained)
{
    const auto runnable = QueryAs<IRunnableObject>(object);
    return runnable ? GuardedCall([&] { return runnable->SetContainedObject(contained); }) : S_OK;
}

HRESULT OleDraw(IUnknown* object, uint32_t aspect, HDC context, const RECT* bounds)
{
    const auto view = QueryAs<IViewObject>(object);
    return view ? GuardedCall([&] { return view->Draw(aspect, 0, context, bounds); }) : E_NOINTERFACE;
}

HRESULT OleSave(IPersistStorage* object, IStorage* storage, bool sameAsLoad)
{
    return GuardedCall([&] {
        GUID classId;
        HRESULT result = object->GetClassID(&classId);
        if (SUCCEEDED(result))
            result = storage->SetClass(classId);
        return FAILED(result) ? result : object->Save(storage, sameAsLoad);
    });
}

HRESULT OleDoAutoConvert(IStorage* storage, GUID* classId)
{
    STATSTG facts;
    const HRESULT result = storage->Stat(&facts);
    const std::string other = ClassKeyValue(facts.clsid, "AutoConvertTo");
    *classId = IsGuidText(other) ? GuidOfText(other) : facts.clsid;
    return FAILED(result) ? result : storage->SetClass(*classId);
}

HRESULT OleCreate(const GUID& classId, IOleClientSite* site, IStorage* storage, IUnknown** object)
{
    const HRESULT result = makeObject(classId, State::New, site, storage, object);
    if (SUCCEEDED(result))
        storage->SetClass(classId);
    return result;
}

HRESULT OleCreateFromData(IDataObject* data, IOleClientSite* site, IStorage* storage, IUnknown** object)
{
    *object = nullptr;
    for (const char* const name : {"Embedded Object", "Embed Source"}) {
        const FORMATETC format = {.cfFormat = uint16_t(RegisterClipboardFormat(name)), .tymed = TYMED_ISTORAGE};
        STGMEDIUM medium;
        if (FAILED(data->GetData(&format, &medium)))
            continue;
        const ComPtr<IStorage> source = medium.tymed == TYMED_ISTORAGE ? medium.pstg : nullptr;
        ReleaseStgMedium(&medium);
        if (source)
            return OleCreateFromStorage(source.get(), site, storage, object);
    }
    return DV_E_FORMATETC;
}

HRESULT OleCreateFromStorage(IStorage* source, IOleClientSite* site, IStorage* storage, IUnknown** object)
{
    *object = nullptr;
    GUID classId;
    HRESULT result = source->CopyTo(storage);
    if (SUCCEEDED(result))
        result = OleDoAutoConvert(storage, &classId);
    return FAILED(result) ? result : makeObject(classId, State::Stored, site, storage, object);
}

HRESULT OleCreateLinkToFile(const char*, IOleClientSite*, IStorage*, IUnknown** object)
{
    *object = nullptr;
    return E_NOTIMPL;
}

HRESULT OleSetMenuDescriptor(HGLOBAL, HWND frame, HWND) { return IsWindow(frame) ? S_OK : E_INVALIDARG; }

}

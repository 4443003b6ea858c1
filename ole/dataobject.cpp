// A data object that holds what it is given. Whoever gets a medium holds the object with it, so a handle
// stays good until that medium is released, unless the object is emptied.

#include "ole/datastubs.h"

#include "ole/objectdescriptor.h"

#include <algorithm>
#include <vector>

namespace {

// Keeps pairs of a format and a medium in two vectors, where an index in one means the same index
// in the other. SetData puts new pairs in front and find takes the first match, so a later medium
// hides an earlier one of the same format until purge releases both. GetData lends a medium out
// with a count on this object, while GetDataHere copies a storage into the caller's own. The
// DataStub functions below work on any IDataObject and deal in plain global blocks.
class HeldData : public ComObject<IDataObject> {
public:
    ~HeldData() override { purge(); }

    HRESULT GetData(const FORMATETC* format, STGMEDIUM* medium) override
    {
        const STGMEDIUM* const held = find(format);
        if (!held || !medium)
            return DV_E_FORMATETC;
        *medium = *held;
        // With this set, ReleaseStgMedium drops a count on this object instead of freeing a global
        // block.
        medium->pUnkForRelease = ComPtr(unknown()).detach();
        // ReleaseStgMedium releases a storage or stream itself as well as pUnkForRelease, so these
        // two need a count of their own.
        if (held->tymed == TYMED_ISTORAGE)
            held->pstg->AddRef();
        else if (held->tymed == TYMED_ISTREAM)
            held->pstm->AddRef();
        return S_OK;
    }

    HRESULT GetDataHere(const FORMATETC* format, STGMEDIUM* medium) override
    {
        const STGMEDIUM* const held = find(format);
        if (!held || !medium || held->tymed != TYMED_ISTORAGE || !(format->tymed & TYMED_ISTORAGE))
            return DV_E_FORMATETC;
        medium->tymed = TYMED_ISTORAGE;
        return held->pstg->CopyTo(medium->pstg);
    }

    HRESULT QueryGetData(const FORMATETC* format) override { return find(format) ? S_OK : S_FALSE; }

    HRESULT SetData(const FORMATETC* format, STGMEDIUM* medium, bool release) override
    {
        // The object only takes media over; it makes no copy for a caller who wants to keep his.
        if (!release)
            return E_FAIL;
        if (format && medium) {
            formats_.insert(formats_.begin(), *format);
            media_.insert(media_.begin(), *medium);
        } else {
            // A null format or medium empties the object, and handles lent out earlier go bad with
            // it.
            purge();
        }
        return S_OK;
    }

    HRESULT EnumFormatEtc(uint32_t direction, IEnumFORMATETC** formats) override
    {
        return direction == DATADIR_GET ? CreateFormatEnumerator(formats_, unknown(), formats) : E_FAIL;
    }

private:
    const STGMEDIUM* find(const FORMATETC* wanted) const
    {
        const auto found = std::ranges::find_if(formats_, [&](const FORMATETC& held) {
            return wanted && held.cfFormat == wanted->cfFormat && held.dwAspect == wanted->dwAspect
                && held.tymed & wanted->tymed;
        });
        return found == formats_.end() ? nullptr : &media_[size_t(found - formats_.begin())];
    }

    void purge()
    {
        formats_.clear();
        // media_ is already empty while its old content is released, so no medium can be released
        // twice.
        for (STGMEDIUM& medium : std::exchange(media_, {}))
            ReleaseStgMedium(&medium);
    }

    // Side by side, the newest first.
    std::vector<FORMATETC> formats_;
    std::vector<STGMEDIUM> media_;
};

}

IDataObject* CreateVlkDataObject() { return ComPtr<IDataObject>(new HeldData).detach(); }

int DataStubSetData(IDataObject* data, uint16_t format, HGLOBAL block)
{
    const FORMATETC described{.cfFormat = format};
    STGMEDIUM medium;
    medium.tymed = TYMED_HGLOBAL;
    medium.hGlobal = block;
    return SUCCEEDED(data->SetData(&described, &medium, true));
}

// Does not call ReleaseStgMedium, which would free the block about to be returned if
// pUnkForRelease is null.
HGLOBAL DataStubGetData(IDataObject* data, uint16_t format)
{
    const FORMATETC wanted{.cfFormat = format};
    STGMEDIUM medium;
    if (FAILED(data->GetData(&wanted, &medium)))
        return 0;
    // The caller has no medium to release, and holds the object himself.
    if (medium.pUnkForRelease)
        medium.pUnkForRelease->Release();
    return medium.hGlobal;
}

// classId is read as well as written, so the caller must set it first.
IDataObject* DataStubGetClipboard(ARG, GUID* classId, ARG)
{
    IDataObject* data = nullptr;
    if (FAILED(OleGetClipboard(&data)))
        return nullptr;
    *classId = describedClass(*data).value_or(*classId);
    return data;
}

int DataStubSetClipboard(IDataObject* data) { return SUCCEEDED(OleSetClipboard(data)); }

uint32_t DataStubRelease(IDataObject* data) { return data->Release(); }

// The clipboard as a data object, and data objects on the clipboard.

#include "platform/inner/clipboard.h"

#include "common/globalblock.h"
#include "platform/image.h"

#include <algorithm>

namespace platform {
namespace {

// Carries clipboard contents to and from IDataObject. OleSetClipboard copies each format that the
// object delivers, hands the copies to the clipboard and has it remember the object as its source.
// OleGetClipboard gives that source back while there is one; else it builds a FetchedData from the
// list of formats, whose fetcher opens the clipboard and copies anew at each request. Both ways go
// through copyOf, because the clipboard owns its handles and a medium is released after use.
class FormatEnumerator : public ComObject<IEnumFORMATETC> {
public:
    FormatEnumerator(std::span<const FORMATETC> formats, IUnknown* owner, size_t position)
        : formats_(formats.begin(), formats.end()), owner_(owner), position_(position)
    {
    }

    HRESULT Next(uint32_t count, FORMATETC* formats, uint32_t* fetched) override
    {
        if (!fetched && count != 1)
            return E_POINTER;
        const size_t first = position_;
        // Skip moves position_, and the distance it went is what gets copied. With 3 formats,
        // position 2 and a count of 5 it stops at 3: one format is copied, and the result is
        // S_FALSE. Without a buffer nothing moves, so copy_n has 0 to do.
        const HRESULT result = formats && position_ < formats_.size() ? Skip(count) : S_FALSE;
        std::copy_n(formats_.data() + first, position_ - first, formats);
        if (fetched)
            *fetched = uint32_t(position_ - first);
        return result;
    }

    HRESULT Skip(uint32_t count) override
    {
        const size_t wanted = position_ + count;
        position_ = std::min(wanted, formats_.size());
        return position_ == wanted ? S_OK : S_FALSE;
    }

    HRESULT Reset() override
    {
        position_ = 0;
        return S_OK;
    }

    HRESULT Clone(IEnumFORMATETC** copy) override
    {
        return GiveOut(ComPtr(new FormatEnumerator(formats_, owner_.get(), position_)).get(), copy);
    }

private:
    const std::vector<FORMATETC> formats_;
    const ComPtr<IUnknown> owner_;
    size_t position_;
};

class FetchedData : public ComObject<IDataObject> {
public:
    FetchedData(const std::vector<uint32_t>& formats, DataFetcher fetch) : fetch_(std::move(fetch))
    {
        std::ranges::transform(formats, std::back_inserter(formats_), plainFormat);
    }

    HRESULT GetData(const FORMATETC* format, STGMEDIUM* medium) override
    {
        *medium = {};
        // The fetcher must give a handle that the clipboard doesn't own, for it passes with the
        // medium to the caller, who releases it. A 0 from it is answered like a format that isn't
        // offered.
        const HANDLE handle = QueryGetData(format) == S_OK ? fetch_(format->cfFormat) : 0;
        if (!handle)
            return DV_E_FORMATETC;
        medium->tymed = mediumOfFormat(format->cfFormat);
        medium->hGlobal = handle;
        return S_OK;
    }

    HRESULT QueryGetData(const FORMATETC* format) override
    {
        return std::ranges::count(formats_, format->cfFormat, &FORMATETC::cfFormat)
                && format->tymed & mediumOfFormat(format->cfFormat)
            ? S_OK
            : DV_E_FORMATETC;
    }

    HRESULT EnumFormatEtc(uint32_t direction, IEnumFORMATETC** formats) override
    {
        return direction == DATADIR_GET ? CreateFormatEnumerator(formats_, nullptr, formats) : E_NOTIMPL;
    }

private:
    std::vector<FORMATETC> formats_;
    DataFetcher fetch_;
};

HANDLE copyOf(uint32_t format, HANDLE data)
{
    if (format == CF_BITMAP)
        return bitmapOf(GlobalBlock(dibOf(data)).handle());
    if (format == CF_PALETTE) {
        std::vector<PALETTEENTRY> entries(GetPaletteEntries(data, 0, 0, nullptr));
        GetPaletteEntries(data, 0, uint32_t(entries.size()), entries.data());
        return CreatePalette(entries);
    }
    const LockedGlobal original(data);
    const size_t size = original.bytes().size();
    // An empty block gets no copy, and neither does a CF_METAFILEPICT too short to hold the hMF
    // that is read below; the result is then 0.
    GlobalBlock copy(size < (format == CF_METAFILEPICT ? sizeof(METAFILEPICT) : 1) ? 0 : GlobalAlloc(GHND, size));
    if (!copy)
        return 0;
    std::ranges::copy(original.bytes(), copy.bytes().begin());
    // The bytes hold just a handle. If both blocks shared the metafile, it would be deleted with
    // each of them.
    if (auto* const picture = reinterpret_cast<METAFILEPICT*>(copy.bytes().data()); format == CF_METAFILEPICT)
        picture->hMF = CopyMetaFile(picture->hMF, nullptr);
    return copy.release();
}

void freeCopy(uint32_t format, HANDLE copy)
{
    STGMEDIUM medium;
    medium.tymed = mediumOfFormat(format);
    medium.hGlobal = copy;
    ReleaseStgMedium(&medium);
}

}

ComPtr<IDataObject> makeDataObject(const std::vector<uint32_t>& formats, DataFetcher fetch)
{
    return new FetchedData(formats, std::move(fetch));
}

void forEachFormat(IDataObject& data, const std::function<void(uint32_t, HANDLE)>& use)
{
    ComPtr<IEnumFORMATETC> formats;
    if (FAILED(data.EnumFormatEtc(DATADIR_GET, formats.put())))
        return;
    std::vector<uint16_t> done;
    for (FORMATETC offered; formats->Next(1, &offered, nullptr) == S_OK;) {
        // Asked for in its plain form, whatever form was offered, so a format that comes in
        // several forms is used once. One that failed isn't in done, and gets another try if it is
        // offered again.
        const FORMATETC wanted = plainFormat(offered.cfFormat);
        STGMEDIUM medium;
        if (std::ranges::count(done, wanted.cfFormat) || FAILED(data.GetData(&wanted, &medium)))
            continue;
        done.push_back(wanted.cfFormat);
        if (medium.tymed == wanted.tymed)
            use(wanted.cfFormat, medium.hGlobal);
        ReleaseStgMedium(&medium);
    }
}

HRESULT OleSetClipboard(IDataObject* data)
{
    // Emptying the clipboard releases its source, which may be this same object.
    const ComPtr<IDataObject> held = data;
    const OpenedClipboard clipboard(0);
    if (!clipboard)
        return CLIPBRD_E_CANT_OPEN;
    // All copies first: without them the clipboard keeps what it has.
    std::vector<std::pair<uint32_t, HANDLE>> copies;
    if (data)
        forEachFormat(*data, [&](uint32_t format, HANDLE handle) {
            copies.push_back({format, copyOf(format, handle)});
        });
    const bool isWhole = std::ranges::all_of(copies, [](const auto& copy) { return copy.second != 0; });
    if (isWhole) {
        // This clears the old source too, so the new one is set behind it. Without data there are
        // no copies, and the clipboard is left empty.
        EmptyClipboard();
        setClipboardSource(data);
    }
    // A handle that is accepted belongs to the clipboard from then on; the others are still ours
    // to free.
    for (const auto& [format, copy] : copies)
        if (!isWhole || !SetClipboardData(format, copy))
            freeCopy(format, copy);
    return isWhole ? S_OK : E_OUTOFMEMORY;
}

HRESULT OleGetClipboard(IDataObject** data)
{
    if (IDataObject* const source = clipboardSource())
        return GiveOut(source, data);
    std::vector<uint32_t> formats;
    for (uint32_t format = 0; (format = EnumClipboardFormats(format));)
        formats.push_back(format);
    const auto fetch = [](uint32_t format) {
        // Closed again by the destructor, but only when the copy has been made: the clipboard's
        // own handle isn't good for longer.
        const OpenedClipboard clipboard(0);
        return copyOf(format, GetClipboardData(format));
    };
    return GiveOut(makeDataObject(formats, fetch).get(), data);
}

HRESULT OleFlushClipboard()
{
    // The copies have been on the clipboard since OleSetClipboard, so only the object is let go.
    setClipboardSource(nullptr);
    return S_OK;
}

HRESULT CreateFormatEnumerator(std::span<const FORMATETC> formats, IUnknown* owner, IEnumFORMATETC** enumerator)
{
    return GiveOut(ComPtr(new FormatEnumerator(formats, owner, 0)).get(), enumerator);
}

}

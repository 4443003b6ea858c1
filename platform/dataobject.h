// Objects that offer the same data in several formats, to the clipboard or to a window on which they are dropped.
#pragma once

#include "platform/storage.h"

namespace platform {

constexpr HRESULT DV_E_FORMATETC = HRESULT(0x80040064);
constexpr HRESULT DATA_S_SAMEFORMATETC = 0x00040130;

constexpr uint32_t DVASPECT_CONTENT = 1, DVASPECT_ICON = 4;
constexpr uint32_t DATADIR_GET = 1, DATADIR_SET = 2;
constexpr uint32_t DROPEFFECT_NONE = 0, DROPEFFECT_COPY = 1;

// What holds the data, as bits. TYMED_MFPICT is a global block with a METAFILEPICT.
constexpr uint32_t TYMED_NULL = 0, TYMED_HGLOBAL = 1, TYMED_ISTREAM = 4, TYMED_ISTORAGE = 8, TYMED_GDI = 16,
                   TYMED_MFPICT = 32;

struct FORMATETC {
    uint16_t cfFormat = 0;
    uint32_t dwAspect = DVASPECT_CONTENT;
    int32_t lindex = -1;
    uint32_t tymed = TYMED_HGLOBAL;
};

struct STGMEDIUM {
    uint32_t tymed = TYMED_NULL;
    union {
        IStream* pstm = nullptr;
        IStorage* pstg;
        HGLOBAL hGlobal;  // also the handle of TYMED_GDI and TYMED_MFPICT
    };
    IUnknown* pUnkForRelease = nullptr;  // owns the handle, when there is one
};

#pragma GCC visibility push(default)

struct IEnumFORMATETC : IUnknown {
    using Base = IUnknown;
    static constexpr IID iid = StandardGuid(0x103);

    virtual HRESULT Next(uint32_t count, FORMATETC* formats, uint32_t* fetched) = 0;
    virtual HRESULT Skip(uint32_t count) = 0;
    virtual HRESULT Reset() = 0;
    virtual HRESULT Clone(IEnumFORMATETC** copy) = 0;
};

// Hears of changes in an object.
struct IAdviseSink : IUnknown {
    using Base = IUnknown;
    static constexpr IID iid = StandardGuid(0x10F);

    virtual void OnDataChange(const FORMATETC*, const STGMEDIUM*) {}
    virtual void OnViewChange(uint32_t /*aspect*/, int32_t /*index*/) {}
    virtual void OnRename() {}
    virtual void OnSave() {}
    virtual void OnClose() {}
};

struct IDataObject : IUnknown {
    using Base = IUnknown;
    static constexpr IID iid = StandardGuid(0x10E);

    // The caller releases the medium.
    virtual HRESULT GetData(const FORMATETC* format, STGMEDIUM* medium) = 0;
    virtual HRESULT GetDataHere(const FORMATETC*, STGMEDIUM*) { return DV_E_FORMATETC; }
    virtual HRESULT QueryGetData(const FORMATETC* format) = 0;
    virtual HRESULT GetCanonicalFormatEtc(const FORMATETC*, FORMATETC*) { return DATA_S_SAMEFORMATETC; }
    // With release the medium becomes the object's.
    virtual HRESULT SetData(const FORMATETC*, STGMEDIUM*, bool /*release*/) { return E_FAIL; }
    virtual HRESULT EnumFormatEtc(uint32_t direction, IEnumFORMATETC** formats) = 0;
    virtual HRESULT DAdvise(const FORMATETC*, uint32_t /*flags*/, IAdviseSink*, uint32_t* /*cookie*/) { return E_FAIL; }
    virtual HRESULT DUnadvise(uint32_t /*cookie*/) { return E_FAIL; }
    virtual HRESULT EnumDAdvise(IUnknown** /*connections*/) { return E_FAIL; }
};

// Points are on the screen.
struct IDropTarget : IUnknown {
    using Base = IUnknown;
    static constexpr IID iid = StandardGuid(0x122);

    virtual HRESULT DragEnter(IDataObject* data, uint32_t keys, POINT point, uint32_t* effect) = 0;
    virtual HRESULT DragOver(uint32_t keys, POINT point, uint32_t* effect) = 0;
    virtual HRESULT DragLeave() = 0;
    virtual HRESULT Drop(IDataObject* data, uint32_t keys, POINT point, uint32_t* effect) = 0;
};

// Frees the handle, or releases its owner in its place. A stream or storage is released in both cases.
void ReleaseStgMedium(STGMEDIUM* medium);

#pragma GCC visibility pop

}

// The holder of data on their way to the clipboard and from it.

#include "base/graphics/clipdata.h"

#include "base/model/transfer.h"
#include "ole/datastubs.h"
#include "platform/module.h"

namespace base {
namespace {

// The library stays loaded: the clipboard may hold one of its objects at any time.
template<class Function> Function* findStub(const char* name)
{
    // Each function type asked for has its own static handle, since the static belongs to the
    // template's instance. LoadLibrary counts its uses, so several handles mean the same module.
    static const HMODULE library = LoadLibrary("VLOLE.DLL");
    return reinterpret_cast<Function*>(GetProcAddress(library, name));
}

// The name serves twice, as the declared function whose type the pointer gets and as the text of
// the export looked up, so the two can't drift apart.
#define STUB(name) findStub<decltype(name)>(#name)

ComPtr<IDataObject> takenOver(IDataObject* counted)
{
    // The pointer goes straight into the holder's slot, which adds no reference: the one that the
    // callee has already counted becomes the holder's.
    ComPtr<IDataObject> held;
    *held.put() = counted;
    return held;
}

}

ClipData::~ClipData()
{
    // GetFormatData keeps what it fetched here, so the handles it answered with end together with
    // the holder.
    for (STGMEDIUM& medium : fetched_)
        ReleaseStgMedium(&medium);
}

Status ClipData::SetFormatData(uint32_t format, HANDLE data)
{
    const FORMATETC described = plainFormat(uint16_t(format));
    STGMEDIUM medium;
    medium.tymed = described.tymed;
    medium.hGlobal = data;
    // With the last argument true, the data object owns the handle once this call succeeds.
    if (SUCCEEDED(data_->SetData(&described, &medium, true)))
        return Status::Ok;
    ReleaseStgMedium(&medium);
    return Status::ClipboardFailed;
}

Status ClipData::put(uint32_t format, Result<GlobalBlock> block)
{
    // A block that could not be made passes its own status on, and nothing is set.
    if (!block)
        return block.status();
    return SetFormatData(format, block->release());
}

Status ClipData::PutOnClipboard() const
{
    return STUB(DataStubSetClipboard)(data_.get()) ? Status::Ok : Status::CopyFailed;
}

Result<HANDLE> ClipData::GetFormatData(uint32_t format)
{
    // Either global memory or the format's own medium will do.
    const FORMATETC wanted{.cfFormat = uint16_t(format), .tymed = TYMED_HGLOBAL | mediumOfFormat(format)};
    STGMEDIUM medium;
    ComPtr<IDataObject> clipboard;
    // The holder's own data object is asked first, and the system's clipboard only if that one
    // can't deliver.
    if (FAILED(data_->GetData(&wanted, &medium))
        && (FAILED(OleGetClipboard(clipboard.put())) || FAILED(clipboard->GetData(&wanted, &medium))))
        return Status::ClipboardFailed;
    // The medium stays in the holder and the caller only borrows its handle. The member is one of
    // a union, so it also reads the handle of a medium that isn't global memory.
    return fetched_.emplace_back(medium).hGlobal;
}

Result<ClipData> ClipDataNew()
{
    const auto create = STUB(CreateVlkDataObject);
    return create ? Result(ClipData(takenOver(create()), {})) : Status::CopyFailed;
}

Result<ClipData> ClipDataFromClipboard(const PASTEINFO& request)
{
    GUID classId = std::bit_cast<GUID>(request.classId);
    // A data object that comes with the request is used as it is, and the clipboard isn't asked.
    // Otherwise the class id is passed by address, so the value kept is the one that stands there
    // after the call.
    if (request.data)
        return ClipData(request.data, classId);
    const auto fetch = STUB(DataStubGetClipboard);
    const ComPtr<IDataObject> data = takenOver(fetch ? fetch(0, &classId, 0) : nullptr);
    return data ? Result(ClipData(data, classId)) : Status::EndOfStream;
}

void* DataProxyGetDataObject(ClipData* holder) { return holder ? holder->dataObject() : nullptr; }

}

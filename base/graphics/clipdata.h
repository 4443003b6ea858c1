// What holds the data of a copy until the clipboard takes them, and those of the clipboard or of a drop while
// they are pasted. It is the first argument of StoreMessage::AddClipboardFormats, and the second of InitialisePasted.
#pragma once

#include "common/result.h"
#include "ole/objectdescriptor.h"

#include <vector>

namespace base {

struct PASTEINFO;

#pragma GCC visibility push(default)

class ClipData {
public:
    ClipData(ComPtr<IDataObject> data, const GUID& classId) : data_(std::move(data)), classId_(classId) {}
    ClipData(ClipData&&) = default;
    ~ClipData();

    // The data are no longer the caller's, whether that works or not.
    Status SetFormatData(uint32_t format, HANDLE data);
    // One of the store's own formats.
    Status put(uint32_t format, Result<GlobalBlock> block);
    Status PutOnClipboard() const;

    // Good for as long as this lives. ClipboardFailed: neither the data object nor the clipboard has the format.
    Result<HANDLE> GetFormatData(uint32_t format);
    IDataObject* dataObject() const { return data_.get(); }
    // Of the "Object Descriptor".
    const GUID& classId() const { return classId_; }

private:
    ComPtr<IDataObject> data_;
    GUID classId_;
    std::vector<STGMEDIUM> fetched_;
};

Result<ClipData> ClipDataNew();
// Of the record's own data object, if it has one.
Result<ClipData> ClipDataFromClipboard(const PASTEINFO& request);

// For extensions: the holder's IDataObject.
void* DataProxyGetDataObject(ClipData* holder);

// Lets objects, pictures and files be dropped on a page window, or ends that. The instance's client gets the notices
// DataDropped (PASTEINFO*) and FileDropped (the name, a packed point); points are page units.
HRESULT InitDragDrop(HWND window, int accept, uint16_t instance);

#pragma GCC visibility pop

}

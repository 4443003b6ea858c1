// What the clipboard, its data objects and drag and drop use of each other.
#pragma once

#include "platform/transfer.h"

#include <functional>
#include <vector>

namespace platform {

// New ones; 0 for damaged data (clipboard/clipboard.cpp).
HBITMAP bitmapOf(HGLOBAL packed);
HGLOBAL dibOf(HBITMAP bitmap);
// The object whose data the clipboard holds, or null.
IDataObject* clipboardSource();
void setClipboardSource(IDataObject* data);

// A new handle with the data of a format, or 0 (clipboard/dataobjects.cpp).
using DataFetcher = std::function<HANDLE(uint32_t format)>;
ComPtr<IDataObject> makeDataObject(const std::vector<uint32_t>& formats, DataFetcher fetch);
// For each format that is held by a handle. The handle stays the object's.
void forEachFormat(IDataObject& data, const std::function<void(uint32_t format, HANDLE handle)>& use);

}

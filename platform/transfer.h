// Data objects on the clipboard, and dragged between windows. For the thread of the user interface.
#pragma once

#include "platform/clipboard.h"
#include "platform/dataobject.h"

#include <span>

namespace platform {

constexpr HRESULT CLIPBRD_E_CANT_OPEN = HRESULT(0x800401D0);
constexpr HRESULT DRAGDROP_E_NOTREGISTERED = HRESULT(0x80040100), DRAGDROP_E_ALREADYREGISTERED = HRESULT(0x80040101),
                  DRAGDROP_E_INVALIDHWND = HRESULT(0x80040102);
constexpr HRESULT DRAGDROP_S_DROP = 0x00040100, DRAGDROP_S_CANCEL = 0x00040101;

#pragma GCC visibility push(default)

// The clipboard keeps the object until it gets something else, and copies of all of its data but streams and
// storages. Null empties it.
HRESULT OleSetClipboard(IDataObject* data);
// That object, or one that reads whatever is on the clipboard when it is asked.
HRESULT OleGetClipboard(IDataObject** data);
// Lets the object go; the copies stay.
HRESULT OleFlushClipboard();

// Counts its owner, if it has one, as long as it lives.
HRESULT CreateFormatEnumerator(std::span<const FORMATETC> formats, IUnknown* owner, IEnumFORMATETC** enumerator);

// One target for each window, which serves its children too. It is called while messages are dispatched, and
// gets a drop only when its last answer has accepted the data. Files arrive as "FileName".
HRESULT RegisterDragDrop(HWND window, IDropTarget* target);
HRESULT RevokeDragDrop(HWND window);

#pragma GCC visibility pop

// What holds the data of a format on the clipboard.
constexpr uint32_t mediumOfFormat(uint32_t format)
{
    return format == CF_BITMAP || format == CF_PALETTE ? TYMED_GDI
        : format == CF_METAFILEPICT                    ? TYMED_MFPICT
                                                       : TYMED_HGLOBAL;
}

constexpr FORMATETC plainFormat(uint32_t format)
{
    return {.cfFormat = uint16_t(format), .tymed = mediumOfFormat(format)};
}

}

// What may be dropped on a page. The store pastes nothing by itself: it tells the client what has come, and where.

#include "base/graphics/clipdata.h"

#include "base/display/view.h"
#include "base/model/classes.h"
#include "base/model/graphic.h"
#include "base/model/instance.h"
#include "base/model/store.h"
#include "base/model/transfer.h"
#include "base/tables/notice.h"
#include "platform/input.h"
#include "util/units.h"

#include <algorithm>

namespace base {
namespace {

uint16_t fileNameFormat() { return uint16_t(RegisterClipboardFormat("FileName")); }

// The format is chosen once, in DragEnter, and format_ carries it: DragOver answers from it, and
// DragLeave and Drop set it back to 0. The instance is kept by number and looked up in Drop, since
// it may have ended while the window was still registered.
class ObjDropTarget : public ComObject<IDropTarget> {
public:
    ObjDropTarget(HWND window, CDBID instance) : window_(window), instance_(instance) {}

    HRESULT DragEnter(IDataObject* data, uint32_t keys, POINT point, uint32_t* effect) override
    {
        // Any answer other than S_OK counts as not offered, S_FALSE too, which a plain test for
        // success would let through.
        const auto offers = [data](uint16_t format) {
            const FORMATETC wanted{.cfFormat = format, .tymed = TYMED_HGLOBAL | mediumOfFormat(format)};
            return data->QueryGetData(&wanted) == S_OK;
        };
        // The order is the preference, as the first format that is offered wins. Data that offers
        // both a DIB and a file name is therefore taken as a DIB, and the client hears
        // DataDropped, not FileDropped.
        const uint16_t formats[] = {objectDescriptorFormat(), CF_METAFILEPICT, CF_DIB, CF_BITMAP, fileNameFormat()};
        const uint16_t* const best = std::ranges::find_if(formats, offers);
        format_ = best == std::end(formats) || CdbIsViewerInGenericEditMode() ? 0 : *best;
        return DragOver(keys, point, effect);
    }

    HRESULT DragOver(uint32_t, POINT, uint32_t* effect) override
    {
        *effect = format_ ? DROPEFFECT_COPY : DROPEFFECT_NONE;
        return S_OK;
    }

    HRESULT DragLeave() override
    {
        format_ = 0;
        return S_OK;
    }

    HRESULT Drop(IDataObject* data, uint32_t, POINT point, uint32_t*) override
    {
        // Taken and cleared in one step, so that each way out of here leaves the target refusing
        // until the next DragEnter.
        const uint16_t format = std::exchange(format_, 0);
        // Setting the focus sends window messages at once, and these can run other code. The
        // instance is looked up after it for that reason.
        SetFocus(window_);
        if (!format || !findInstance(instance_))
            return S_OK;
        const POINT16 place = onPage(point);
        if (format == fileNameFormat()) {
            tellOfFile(data, place);
        } else {
            // The request lies on the stack and is good for the length of the notice. Data that
            // describes no class gets a GUID of zeros.
            PASTEINFO request{.data = data, .position = place};
            request.classId = std::bit_cast<decltype(request.classId)>(describedClass(*data).value_or(GUID()));
            InstNotifyClient(findInstance(instance_), Notice::DataDropped, &request);
        }
        return S_OK;
    }

private:
    POINT16 onPage(POINT screen) const
    {
        POINT client{std::clamp<LONG>(screen.x, 0, INT16_MAX), std::clamp<LONG>(screen.y, 0, INT16_MAX)};
        ScreenToClient(window_, &client);
        const auto [magnification, scrollX, scrollY] = mappingOf(instance_);
        const POINT page = ClientToPage(client.x, client.y, scrollX, scrollY, magnification);
        // Page coordinates are stored in 16 bits. Clamping keeps a far point at the edge: 40000
        // becomes 32767, where a bare cast would make it -25536.
        return {int16_t(std::clamp<LONG>(page.x, INT16_MIN, INT16_MAX)),
                int16_t(std::clamp<LONG>(page.y, INT16_MIN, INT16_MAX))};
    }

    void tellOfFile(IDataObject* data, POINT16 place) const
    {
        const FORMATETC wanted{.cfFormat = fileNameFormat()};
        STGMEDIUM medium;
        if (FAILED(data->GetData(&wanted, &medium)))
            return;
        const auto* const text = static_cast<const char*>(GlobalLock(medium.hGlobal));
        // The length is that of the whole block, which may be longer than the name. The string
        // adds a terminator of its own, so c_str() ends at the first zero even if the block holds
        // none. A block that can't be locked gives an empty name.
        const std::string name(text ? text : "", text ? GlobalSize(medium.hGlobal) : 0);
        GlobalUnlock(medium.hGlobal);
        ReleaseStgMedium(&medium);
        InstNotifyClient(findInstance(instance_), Notice::FileDropped, name.c_str(), packPoint(place.x, place.y));
    }

    const HWND window_;
    const CDBID instance_;
    uint16_t format_ = 0;  // the best of what is dragged over the window; 0: it is refused
};

}

// RegisterDragDrop takes its own reference to the target, so the ComPtr may let go at the end of
// the statement. RevokeDragDrop gives that reference back.
HRESULT InitDragDrop(HWND window, int accept, CDBID instance)
{
    return accept ? RegisterDragDrop(window, ComPtr(new ObjDropTarget(window, instance)).get())
                  : RevokeDragDrop(window);
}

}

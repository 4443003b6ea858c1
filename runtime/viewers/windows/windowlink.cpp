// The record that links a viewer's window to its instance. Between making and releasing
// it, the store holds the only pointer.

#include "runtime/viewers/windowlink.h"

#include "base/store/inplace.h"

#include <algorithm>
#include <memory>

namespace runtime {

// Makes, finds and frees the link record of an instance, which the store keeps under another type.
// The casts between the two types rest on this assertion.
static_assert(offsetof(ZAOLEINPLACE, siteObject) == offsetof(OleWindow, siteObject) && sizeof(OleWindow) == sizeof(OP));

Result<ZAOLEINPLACE*> makeWindowLink(CDBID instance, ZAOLEINPLACE::NotifyProc notify)
{
    auto link = std::make_unique<ZAOLEINPLACE>();
    link->instance = instance;
    link->notify = notify;
    // If registering fails, the link is freed on return. Only a registered one is released to the
    // store.
    TRY(ask(CdbRegisterOLE2Window, instance, reinterpret_cast<OleWindow*>(link.get())));
    return link.release();
}

ZAOLEINPLACE* windowLinkOf(CDBID instance)
{
    STATUS status = 0;
    auto* const link = reinterpret_cast<ZAOLEINPLACE*>(CdbGetOLE2Window(&status, instance));
    // A record without the valid type counts as none.
    return link && link->type == ZAOLEINPLACE::validType ? link : nullptr;
}

void setWindowLinkBorder(ZAOLEINPLACE& link, const RECT& widths)
{
    // Widths must fit 16 bits: 40000 becomes 32767.
    const auto limited = [](LONG width) { return std::clamp<LONG>(width, INT16_MIN, INT16_MAX); };
    link.border = {limited(widths.left), limited(widths.top), limited(widths.right), limited(widths.bottom)};
}

void releaseWindowLink(CDBID instance)
{
    // The store forgets the pointer first; the record is freed at the end of the scope.
    const std::unique_ptr<ZAOLEINPLACE> link(windowLinkOf(instance));
    if (STATUS status = 0; link)
        CdbRegisterOLE2Window(&status, instance, nullptr);
}

}

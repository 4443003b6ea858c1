// The caret of a field that is being typed into. Every viewer remembers its own; the
// window system has one for all.

#include "runtime/shared/cursors.h"

#include "platform/input.h"
#include "runtime/shared/viewer.h"
#include "util/units.h"

namespace runtime {

void SetCaret(VIEWER& viewer, POINT position, SIZE size)
{
    if (!IsWindow(viewer.hwndClient))
        return;
    Caret& caret = viewer.caret;
    const POINT client = clientPointOf(viewer, position);
    caret.position = position;
    if (caret.shown && caret.size == size && !isScreenLocked(viewer)) {
        SetCaretPos(client.x, client.y);
        return;
    }
    DestroyViewerCaret(viewer);
    caret.size = size;
    caret.shown = caret.hasExtent();
    if (!caret.shown || isScreenLocked(viewer))
        return;
    // Rounded first: it is as many page pixels wide at every magnification.
    CreateCaret(viewer.hwndClient, 0, int16_t(PXTtoCXT(size.cx) * viewer.magnification),
                int16_t(PYTtoCYT(size.cy) * viewer.magnification));
    SetCaretPos(client.x, client.y);
    ShowCaret(viewer.hwndClient);
}

void DestroyViewerCaret(VIEWER& viewer)
{
    DestroyCaret();
    viewer.caret.shown = false;
}

void restoreCaret(VIEWER& viewer)
{
    DestroyViewerCaret(viewer);
    SetCaret(viewer, viewer.caret.position, viewer.caret.size);
}

}

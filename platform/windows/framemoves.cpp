// Windows whose frame the desktop moves without telling them, as it should. They would open their menus where they have
// been, and the mouse would miss.

#include "platform/inner/xserver.h"

#include "platform/inner/native.h"

#include <QAbstractNativeEventFilter>
#include <QGuiApplication>

#include <algorithm>
#include <xcb/xcb.h>

namespace platform {
namespace {

// Watches the raw xcb events that Qt passes through and keeps, for each native window, the X
// window that was put around it. A reparent event stores the new parent as the frame and
// subscribes to its moves; later configure events of that frame are traced back to the window,
// whose place is then reported again. followFrames() makes the one instance, and only where Qt
// runs on X11.
class FrameMoves : public QAbstractNativeEventFilter {
public:
    explicit FrameMoves(xcb_connection_t* server) : server_(server) { qGuiApp->installNativeEventFilter(this); }

private:
    bool nativeEventFilter(const QByteArray&, void* message, qintptr*) override
    {
        const auto* const event = static_cast<const xcb_generic_event_t*>(message);
        if (event->response_type == XCB_REPARENT_NOTIFY) {
            const auto& framed = *static_cast<const xcb_reparent_notify_event_t*>(message);
            if (Native* const n = find([&](Native* each) { return each->winId() == framed.window; }))
                follow(*n, framed.parent);
        } else if (event->response_type == XCB_CONFIGURE_NOTIFY) {
            const auto& moved = *static_cast<const xcb_configure_notify_event_t*>(message);
            if (Native* const n = find([&](Native* each) { return each->frame == moved.window; }))
                reportDesktopPlace(uint32_t(n->winId()));
        }
        // Qt must still see the event, so it is never consumed.
        return false;
    }

    Native* find(auto isMeant) const
    {
        // The handle is tested first, so isMeant is asked only about windows that have one.
        const auto found = std::ranges::find_if(natives(), [&](Native* n) { return n->handle() && isMeant(n); });
        return found == natives().end() ? nullptr : *found;
    }

    void follow(Native& native, xcb_window_t parent)
    {
        // Without a frame it hears of its moves by itself.
        const bool isFrame = parent != xcb_setup_roots_iterator(xcb_get_setup(server_)).data->root;
        native.frame = isFrame ? parent : 0;
        if (!isFrame)
            return;
        // The server tells a client of another window's moves only if it selects them. Selecting
        // comes before reporting, so a move in between is still heard.
        constexpr uint32_t moves = XCB_EVENT_MASK_STRUCTURE_NOTIFY;
        xcb_change_window_attributes(server_, parent, XCB_CW_EVENT_MASK, &moves);
        reportDesktopPlace(uint32_t(native.winId()));  // it may have moved before
    }

    xcb_connection_t* server_;
};

}

void followFrames()
{
    const auto* const x11 = qGuiApp->nativeInterface<QNativeInterface::QX11Application>();
    if (!x11)
        return;
    static FrameMoves moves(x11->connection());
}

}

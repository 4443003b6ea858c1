// For tests on a real desktop. It answers late, and on a busy machine very late: so the
// time that it gets passes by its answers, and not by the clock.

#include "platform/inner/native.h"
#include "platform/test.h"

#include "platform/inner/clock.h"

#include <QAbstractNativeEventFilter>
#include <QGuiApplication>

#include <cstdlib>
#include <memory>
#include <xcb/xcb.h>

namespace platform {
namespace {

constexpr uint32_t timeOfAnAnswer = 100;
uint32_t answers = 0;

template<class Reply> using ReplyOf = std::unique_ptr<Reply, void (*)(void*)>;

// Asks the window manager how wide a frame would be. It does one thing after the other, and so does Qt: who sees the
// answer has seen all that the manager did before it.
class FrameQuestion : public QAbstractNativeEventFilter {
public:
    explicit FrameQuestion(xcb_connection_t* server)
        : server_(server),
          root_(xcb_setup_roots_iterator(xcb_get_setup(server)).data->root),
          window_(xcb_generate_id(server)),
          request_(atomOf("_NET_REQUEST_FRAME_EXTENTS")),
          answer_(atomOf("_NET_FRAME_EXTENTS"))
    {
        constexpr uint32_t changes = XCB_EVENT_MASK_PROPERTY_CHANGE;
        xcb_create_window(server_, XCB_COPY_FROM_PARENT, window_, root_, 0, 0, 1, 1, 0, XCB_WINDOW_CLASS_INPUT_OUTPUT,
                          XCB_COPY_FROM_PARENT, XCB_CW_EVENT_MASK, &changes);
        qGuiApp->installNativeEventFilter(this);
    }

    void ask()
    {
        answered_ = false;
        xcb_client_message_event_t message{};
        message.response_type = XCB_CLIENT_MESSAGE;
        message.format = 32;
        message.window = window_;
        message.type = request_;
        xcb_send_event(server_, false, root_, XCB_EVENT_MASK_SUBSTRUCTURE_REDIRECT | XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY,
                       reinterpret_cast<const char*>(&message));
        xcb_flush(server_);
        while (!answered_)
            QCoreApplication::processEvents(QEventLoop::AllEvents | QEventLoop::WaitForMoreEvents);
    }

    // Qt tells late that it has lost the focus.
    bool focusIsKnown() const
    {
        const ReplyOf<xcb_get_input_focus_reply_t> focus(
            xcb_get_input_focus_reply(server_, xcb_get_input_focus(server_), nullptr), std::free);
        const auto hasIt = [&](const QWindow* w) { return w->handle() && focus && w->winId() == focus->focus; };
        const QWindowList all = QGuiApplication::allWindows();
        const auto owner = std::ranges::find_if(all, hasIt);
        const QWindow* const told = QGuiApplication::focusWindow();
        // A list that has dropped down in a dialog for files has the keys as Qt sees it.
        return told == (owner == all.end() ? nullptr : *owner) || (told && told->type() == Qt::Popup);
    }

private:
    xcb_atom_t atomOf(std::string_view name) const
    {
        const ReplyOf<xcb_intern_atom_reply_t> atom(
            xcb_intern_atom_reply(server_, xcb_intern_atom(server_, false, uint16_t(name.size()), name.data()),
                                  nullptr),
            std::free);
        return atom ? atom->atom : xcb_atom_t{XCB_ATOM_NONE};
    }

    bool nativeEventFilter(const QByteArray&, void* message, qintptr*) override
    {
        const auto& event = *static_cast<const xcb_property_notify_event_t*>(message);
        answered_ = answered_
            || ((event.response_type & 0x7F) == XCB_PROPERTY_NOTIFY && event.window == window_
                && event.atom == answer_);
        return false;
    }

    xcb_connection_t* server_;
    xcb_window_t root_, window_;
    xcb_atom_t request_, answer_;
    bool answered_ = false;
};

FrameQuestion& question()
{
    static FrameQuestion one(qGuiApp->nativeInterface<QNativeInterface::QX11Application>()->connection());
    return one;
}

}

uint32_t desktopTime() { return IsTestClock() ? answers * timeOfAnAnswer : milliseconds(); }

void letDesktopAnswer()
{
    if (!IsTestClock())
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    else if (desktopFrames())
        question().ask();
    noteOnly();
    answers++;
}

bool TestDesktopSettled()
{
    if (!desktopFrames())
        return true;
    const Queue& queue = queueOfThread();
    const uint32_t before = queue.arrivals;
    letDesktopAnswer();
    return queue.arrivals == before && question().focusIsKnown() && desktopIsAdopted();
}

}

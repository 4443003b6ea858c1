// Asks the X server by a connection of our own, which any thread may use.

#include "platform/inner/xserver.h"

#include "platform/attention.h"
#include "platform/inner/native.h"
#include "platform/input.h"

#include <QAbstractNativeEventFilter>
#include <QGuiApplication>

#include <algorithm>
#include <bitset>
#include <cstdlib>
#include <memory>
#include <string_view>
#include <xcb/xcb.h>
#include <xcb/xcbext.h>
#include <xcb/xfixes.h>

namespace platform {
namespace {

template<class T> using ReplyOf = std::unique_ptr<T, void (*)(void*)>;

// Qt hands out nothing while its thread reads no events. One that has failed answers every request with null.
// Null: the desktop has no X server.
xcb_connection_t* connectionOfQt()
{
    const auto* const x11 = qGuiApp->nativeInterface<QNativeInterface::QX11Application>();
    return x11 ? x11->connection() : nullptr;
}

xcb_connection_t* ownConnection()
{
    static xcb_connection_t* const server = xcb_connect(nullptr, nullptr);
    return server;
}

xcb_atom_t atomOf(xcb_connection_t* server, std::string_view name)
{
    const ReplyOf<xcb_intern_atom_reply_t> atom(
        xcb_intern_atom_reply(server, xcb_intern_atom(server, false, uint16_t(name.size()), name.data()), nullptr),
        std::free);
    return atom ? atom->atom : xcb_atom_t(XCB_ATOM_NONE);
}

// With zeros when the server has none of that name.
xcb_query_extension_reply_t extensionOf(xcb_connection_t* server, std::string_view name)
{
    const ReplyOf<xcb_query_extension_reply_t> extension(
        xcb_query_extension_reply(server, xcb_query_extension(server, uint16_t(name.size()), name.data()), nullptr),
        std::free);
    return extension && extension->present ? *extension : xcb_query_extension_reply_t();
}

xcb_atom_t activeWindowAtom(xcb_connection_t* server)
{
    static const xcb_atom_t found = atomOf(server, "_NET_ACTIVE_WINDOW");
    return found;
}

xcb_atom_t bareDesktopAtom(xcb_connection_t* server)
{
    static const xcb_atom_t found = atomOf(server, "_NET_SHOWING_DESKTOP");
    return found;
}

// What the desktop tells all programs, of one window or (0) of itself. Empty: nothing.
std::vector<uint32_t> toldByDesktop(xcb_connection_t* server, xcb_atom_t property, xcb_atom_t type,
                                    xcb_window_t window = 0)
{
    constexpr uint32_t most = 1024;
    const xcb_window_t root = xcb_setup_roots_iterator(xcb_get_setup(server)).data->root;
    const ReplyOf<xcb_get_property_reply_t> told(
        xcb_get_property_reply(server, xcb_get_property(server, false, window ? window : root, property, type, 0, most),
                               nullptr),
        std::free);
    if (!told)
        return {};
    const auto* const first = static_cast<const uint32_t*>(xcb_get_property_value(told.get()));
    return {first, first + size_t(xcb_get_property_value_length(told.get())) / sizeof *first};
}

// What the window manager says that it heeds. Empty: there is none.
std::vector<uint32_t> heededByManager(xcb_connection_t* server)
{
    static const xcb_atom_t supported = atomOf(server, "_NET_SUPPORTED");
    return toldByDesktop(server, supported, XCB_ATOM_ATOM);
}

bool isOfOther(xcb_connection_t* server, xcb_window_t window)
{
    const xcb_setup_t* const setup = xcb_get_setup(server);
    return window && (window & ~setup->resource_id_mask) != setup->resource_id_base;
}

// On the screen. Nothing: the window has gone.
std::optional<QRect> placeOf(xcb_connection_t* server, xcb_window_t window)
{
    const xcb_window_t root = xcb_setup_roots_iterator(xcb_get_setup(server)).data->root;
    const xcb_get_geometry_cookie_t sizeAsked = xcb_get_geometry(server, window);
    const xcb_translate_coordinates_cookie_t cornerAsked = xcb_translate_coordinates(server, window, root, 0, 0);
    const ReplyOf<xcb_get_geometry_reply_t> size(xcb_get_geometry_reply(server, sizeAsked, nullptr), std::free);
    const ReplyOf<xcb_translate_coordinates_reply_t> corner(
        xcb_translate_coordinates_reply(server, cornerAsked, nullptr), std::free);
    if (!size || !corner)
        return {};
    return QRect(corner->dst_x, corner->dst_y, size->width, size->height);
}

// Qt hears its own wish for the keys, and takes the window for the one that has them. The desktop may refuse, or have
// given them to another meanwhile: what the user types there would go to this one.
class UnheardWishes : public QAbstractNativeEventFilter {
    bool nativeEventFilter(const QByteArray&, void* message, qintptr*) override
    {
        const auto& event = *static_cast<const xcb_client_message_event_t*>(message);
        return (event.response_type & 0x7F) == XCB_CLIENT_MESSAGE && event.type == activeWindowAtom(ownConnection());
    }
};

KeyOfDesktop lastKey;

class KeysOfDesktop : public QAbstractNativeEventFilter {
    bool nativeEventFilter(const QByteArray&, void* message, qintptr*) override
    {
        const uint8_t type = *static_cast<const uint8_t*>(message) & 0x7F;
        // While none has the keyboard, the window below the pointer hears of it, too.
        const bool isReal = static_cast<const xcb_focus_in_event_t*>(message)->detail != XCB_NOTIFY_DETAIL_POINTER;
        const bool hasKeyboard = std::exchange(isGiven_, type == XCB_FOCUS_IN && isReal);
        if (type == XCB_FOCUS_OUT) {
            // Of Alt and a drag that moves the window, or of Alt and a key of the desktop's, the program hears only Alt.
            if (static_cast<const xcb_focus_out_event_t*>(message)->mode == XCB_NOTIFY_MODE_GRAB)
                queueOfThread().menuKey = 0;
            else
                held_.reset();
        } else if (type == XCB_KEYMAP_NOTIFY && hasKeyboard) {
            const auto& keys = static_cast<const xcb_keymap_notify_event_t*>(message)->keys;  // from the 8th on
            for (size_t code = 8; code < held_.size(); code++)
                held_[code] = keys[code / 8 - 1] >> code % 8 & 1;
            keysAre(held_);
            // Once more when Qt has handed out the keys that had gone down before.
            QMetaObject::invokeMethod(
                qGuiApp, [this] { keysAre(held_); }, Qt::QueuedConnection);
        } else if (type == XCB_KEY_PRESS || type == XCB_KEY_RELEASE) {
            const auto& key = *static_cast<const xcb_key_press_event_t*>(message);
            held_[key.detail] = type == XCB_KEY_PRESS;
            if (type == XCB_KEY_PRESS)
                lastKey = {key.detail, key.state};
        }
        return false;
    }

    std::bitset<256> held_;  // by the events that Qt has read so far, and may have yet to hand out
    bool isGiven_ = false;   // the keyboard, by the last event: the next one tells which keys are held
};

}

void hearHeldKeys(QWindow& window)
{
    xcb_connection_t* const server = connectionOfQt();
    if (!server || !window.handle())
        return;
    const auto id = uint32_t(window.winId());
    const ReplyOf<xcb_get_window_attributes_reply_t> heard(
        xcb_get_window_attributes_reply(server, xcb_get_window_attributes(server, id), nullptr), std::free);
    const uint32_t events = (heard ? heard->your_event_mask : 0) | XCB_EVENT_MASK_KEYMAP_STATE;
    if (heard)
        xcb_change_window_attributes(server, id, XCB_CW_EVENT_MASK, &events);
}

std::optional<bool> desktopHoldsKey(int key)
{
    // As X11 numbers them.
    const int code = key == VK_LSHIFT ? 50 : key == VK_RSHIFT ? 62 : 0;
    if (!code || !desktopFrames())
        return {};
    xcb_connection_t* const server = ownConnection();
    const ReplyOf<xcb_query_keymap_reply_t> held(xcb_query_keymap_reply(server, xcb_query_keymap(server), nullptr),
                                                 std::free);
    if (!held)
        return {};
    return (held->keys[code / 8] >> code % 8 & 1) != 0;
}

bool desktopHasGone()
{
    if (!desktopFrames())
        return false;
    static const bool wasThere = !xcb_connection_has_error(ownConnection());
    return wasThere && xcb_connection_has_error(ownConnection());
}

std::optional<uint32_t> desktopFocus()
{
    xcb_connection_t* const server = connectionOfQt();
    if (!server)
        return {};
    const ReplyOf<xcb_get_input_focus_reply_t> found(
        xcb_get_input_focus_reply(server, xcb_get_input_focus(server), nullptr), std::free);
    return found ? std::optional(found->focus) : std::nullopt;
}

std::optional<bool> desktopIsElsewhere()
{
    xcb_connection_t* const server = connectionOfQt();
    if (!server)
        return {};
    // The one that the user clicks into has the focus before the desktop calls it active. In between windows the focus
    // lies with the desktop.
    const std::optional<uint32_t> focus = desktopFocus();
    if (!focus || !isOfOther(server, *focus))
        return false;
    const std::vector<uint32_t> active = toldByDesktop(server, activeWindowAtom(server), XCB_ATOM_WINDOW);
    // None is for long where he has gone to an empty workspace: Qt reports that.
    return active.empty() || !active.front() ? std::nullopt : std::optional(isOfOther(server, active.front()));
}

bool ComesUpWithKeys()
{
    if (!desktopFrames() || isWayland())
        return isWayland();
    // By _NET_WM_USER_TIME a window can ask to come up without them.
    xcb_connection_t* const server = connectionOfQt();
    static const xcb_atom_t userTime = atomOf(server, "_NET_WM_USER_TIME");
    const std::vector<uint32_t> heeded = heededByManager(server);
    return !heeded.empty() && std::ranges::count(heeded, userTime) == 0;
}

bool desktopHasManager()
{
    xcb_connection_t* const server = connectionOfQt();
    return !server || !heededByManager(server).empty();
}

bool desktopIsBare()
{
    xcb_connection_t* const server = connectionOfQt();
    if (!server)
        return false;
    const std::vector<uint32_t> told = toldByDesktop(server, bareDesktopAtom(server), XCB_ATOM_CARDINAL);
    return !told.empty() && told.front();
}

uint32_t desktopNow()
{
    xcb_connection_t* const server = ownConnection();
    if (!desktopFrames() || xcb_connection_has_error(server))
        return 0;
    // It tells the time with what happens to a window.
    const xcb_window_t root = xcb_setup_roots_iterator(xcb_get_setup(server)).data->root,
                       window = xcb_generate_id(server);
    constexpr uint32_t changes = XCB_EVENT_MASK_PROPERTY_CHANGE;
    xcb_create_window(server, XCB_COPY_FROM_PARENT, window, root, 0, 0, 1, 1, 0, XCB_WINDOW_CLASS_INPUT_ONLY,
                      XCB_COPY_FROM_PARENT, XCB_CW_EVENT_MASK, &changes);
    xcb_change_property(server, XCB_PROP_MODE_REPLACE, window, XCB_ATOM_WM_NAME, XCB_ATOM_STRING, 8, 0, nullptr);
    xcb_destroy_window(server, window);
    xcb_flush(server);
    while (const ReplyOf<xcb_generic_event_t> event{xcb_wait_for_event(server), std::free}) {
        // The last call's window has left one more, as its property went with it.
        const auto& change = *reinterpret_cast<const xcb_property_notify_event_t*>(event.get());
        if (change.response_type == XCB_PROPERTY_NOTIFY && change.window == window)
            return change.time;
    }
    return 0;
}

void askForKeys(uint32_t window, uint32_t time)
{
    xcb_connection_t* const server = connectionOfQt();
    if (!server)
        return;
    constexpr uint32_t byProgram = 1;
    xcb_client_message_event_t wish{};
    wish.response_type = XCB_CLIENT_MESSAGE;
    wish.format = 32;
    wish.window = window;
    wish.type = activeWindowAtom(server);
    wish.data.data32[0] = byProgram;
    wish.data.data32[1] = time;
    xcb_send_event(server, false, xcb_setup_roots_iterator(xcb_get_setup(server)).data->root,
                   XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY | XCB_EVENT_MASK_SUBSTRUCTURE_REDIRECT,
                   reinterpret_cast<const char*>(&wish));
    xcb_flush(server);
}

void tellDesktopOwner(uint32_t window, uint32_t owner)
{
    xcb_connection_t* const server = connectionOfQt();
    if (!server)
        return;
    xcb_change_property(server, XCB_PROP_MODE_REPLACE, window, XCB_ATOM_WM_TRANSIENT_FOR, XCB_ATOM_WINDOW, 32, 1,
                        &owner);
    xcb_flush(server);
}

std::vector<uint32_t> desktopWindowsUnderPointer()
{
    std::vector<uint32_t> windows;
    xcb_connection_t* const server = connectionOfQt();
    if (!server)
        return windows;
    for (uint32_t next = xcb_setup_roots_iterator(xcb_get_setup(server)).data->root; next;) {
        windows.push_back(next);
        const ReplyOf<xcb_query_pointer_reply_t> found(
            xcb_query_pointer_reply(server, xcb_query_pointer(server, next), nullptr), std::free);
        next = found ? found->child : 0;
    }
    return windows;
}

void reportDesktopPlace(uint32_t window)
{
    xcb_connection_t* const server = connectionOfQt();
    if (!server)
        return;
    // The desktop's own report may come in between: Qt would go on with ours, which is older.
    std::optional<QRect> told;
    while (const std::optional<QRect> now = placeOf(server, window)) {
        if (now == told)
            return;
        union {
            xcb_configure_notify_event_t report;
            char bytes[32];
        } event{};
        event.report.response_type = XCB_CONFIGURE_NOTIFY;
        event.report.event = event.report.window = window;
        event.report.x = int16_t(now->x());
        event.report.y = int16_t(now->y());
        event.report.width = uint16_t(now->width());
        event.report.height = uint16_t(now->height());
        xcb_send_event(server, false, window, XCB_EVENT_MASK_NO_EVENT, event.bytes);
        told = now;
    }
}

void letFocusDecide()
{
    static UnheardWishes filter;
    if (connectionOfQt())
        qGuiApp->installNativeEventFilter(&filter);
}

void heedKeysOfDesktop()
{
    static KeysOfDesktop filter;
    // Heard before the window is left. What is held on, an X server tells with the next focus.
    QObject::connect(qGuiApp, &QGuiApplication::focusWindowChanged, [](const QWindow* now) {
        if (!now)
            keysAre({});
    });
    if (connectionOfQt())
        qGuiApp->installNativeEventFilter(&filter);
}

KeyOfDesktop lastKeyOfDesktop() { return lastKey; }

void askForSingleReleases()
{
    // The keyboard extension's request for the flags of one client, here Qt.
    constexpr uint8_t clientFlags = 21;
    constexpr uint16_t coreKeyboard = 0x100;
    constexpr uint32_t detectableRepeat = 1;
    struct {
        uint8_t extension = 0, request = clientFlags;
        uint16_t length = 0, device = coreKeyboard, unused = 0;
        uint32_t change = detectableRepeat, value = detectableRepeat;
        uint32_t controls = 0, autoControls = 0, autoValues = 0;
    } flags;
    static_assert(sizeof flags == 28);

    xcb_connection_t* const server = connectionOfQt();
    if (!server)
        return;
    const xcb_query_extension_reply_t keyboard = extensionOf(server, "XKEYBOARD");
    if (!keyboard.present)
        return;
    // The library writes the length, and needs two places in front of the request for itself.
    iovec parts[3] = {{}, {}, {&flags, sizeof flags}};
    const xcb_protocol_request_t request{1, nullptr, keyboard.major_opcode, 0};
    xcb_discard_reply(server, xcb_send_request(server, XCB_REQUEST_CHECKED, parts + 2, &request));
    xcb_flush(server);
}

}

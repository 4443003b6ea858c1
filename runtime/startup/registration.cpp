// What the runtime tells the window system at its start: its messages, classes and
// clipboard formats, and its main frame.

#include "platform/attention.h"
#include "platform/clipboard.h"
#include "platform/desktoplook.h"
#include "platform/image.h"
#include "platform/input.h"
#include "platform/otherprocesses.h"
#include "platform/process.h"
#include "runtime/programs/dde.h"
#include "runtime/shared/messagebox.h"
#include "runtime/shared/state.h"
#include "runtime/shared/storecalls.h"
#include "runtime/shared/viewer.h"
#include "runtime/startup/inner/start.h"
#include "runtime/viewers/statusbar.h"
#include "runtime/viewers/windowprocs.h"
#include "util/browser.h"
#include "util/language.h"
#include "util/runtimewindow.h"

namespace runtime {
namespace {

// Gathers what the runtime needs from the window system before it can show anything, and then
// makes the main frame. Numbers and measures that the system hands out are kept in the shared
// state. InitFirstInstance has to succeed before CreateMainFrameWindow is called, since the
// frame's class is registered there. The registering loops stop at their first failure and answer
// false, and what was registered up to then stays registered.
constexpr uint32_t productIcon = 40;

bool readDisplayMetrics()
{
    const HDC screen = CreateDC("DISPLAY", nullptr, nullptr, nullptr);
    if (!screen)
        return false;
    const auto metrics = [](int x, int y) { return SIZE{GetSystemMetrics(x), GetSystemMetrics(y)}; };
    // GetDialogBaseUnits packs two numbers into one, the width in the low word and the height in
    // the high word. Scroll bars are measured across: the width of a vertical one, the height of a
    // horizontal one.
    state.display = {
        .hasPalette = (GetDeviceCaps(screen, RASTERCAPS) & RC_PALETTE) != 0,
        .perInch = {GetDeviceCaps(screen, LOGPIXELSX), GetDeviceCaps(screen, LOGPIXELSY)},
        .screen = metrics(SM_CXSCREEN, SM_CYSCREEN),
        .scrollBars = metrics(SM_CXVSCROLL, SM_CYHSCROLL),
        .dialogFrame = metrics(SM_CXDLGFRAME, SM_CYDLGFRAME),
        .dialogUnits = {LOWORD(GetDialogBaseUnits()), HIWORD(GetDialogBaseUnits())},
    };
    DeleteDC(screen);
    return true;
}

bool registerClasses()
{
    // Without CS_DBLCLKS a double click would arrive as plain clicks. The redrawn classes are
    // painted whole after a change of size, the aligned ones are not.
    constexpr uint32_t aligned = CS_BYTEALIGNCLIENT | CS_DBLCLKS, redrawn = CS_VREDRAW | CS_HREDRAW | CS_DBLCLKS;
    const HCURSOR arrow = LoadCursor(0, IDC_ARROW);
    const struct {
        const char* name;
        WNDPROC procedure;
        uint32_t style;
        int extraBytes;
        HICON icon;
        HCURSOR cursor;
        // A system colour is given as its number plus one, so that colour 0 differs from no
        // background. Where this is 0, the system erases nothing and the window's procedure has to
        // cover its whole area.
        HBRUSH background;
    } classes[] = {
        {mainFrameClass, MainWndProc, aligned, 4, state.defaultIcon, arrow, 0},
        {clientClass, ZarandClientWndProc, aligned, 4, 0, 0, 0},
        {statusBarClass, StatusBarWndProc, redrawn | CS_DESKTOPLOOK, 52, 0, arrow, COLOR_BTNFACE + 1},
        {"VLKReserved_1", DefWindowProc, 0, 4, 0, 0, 0},
        {viewerFrameClass, ZarandChildWndProc, redrawn, 4, 0, arrow, 0},
    };
    return std::ranges::all_of(classes, [](const auto& c) {
        // The values go in by position, so they must keep the order of WNDCLASS. The 0 before
        // extraBytes is memory for the class itself; extraBytes is set aside for each window.
        const WNDCLASS description{c.style,  c.procedure,  0,       c.extraBytes, state.module, c.icon,
                                   c.cursor, c.background, nullptr, c.name};
        return RegisterClass(&description) != 0;
    });
}

bool registerClipboardFormats()
{
    constexpr std::pair<uint16_t ClipboardFormats::*, RuntimeText> formats[] = {
        {&ClipboardFormats::object, RuntimeText::ObjectFormat},
        {&ClipboardFormats::pageAndBackground, RuntimeText::PageAndBackgroundFormat},
        {&ClipboardFormats::page, RuntimeText::PageFormat},
        {&ClipboardFormats::text, RuntimeText::TextFormat},
        {&ClipboardFormats::richText, RuntimeText::RichTextFormat},
        {&ClipboardFormats::window, RuntimeText::WindowFormat},
        {&ClipboardFormats::native, RuntimeText::NativeFormat},
        {&ClipboardFormats::ownerLink, RuntimeText::OwnerLinkFormat},
        {&ClipboardFormats::objectLink, RuntimeText::ObjectLinkFormat},
    };
    // Registered formats have numbers from 0xC000 to 0xFFFF, so the cast to 16 bits loses nothing
    // and 0 can only mean failure.
    for (const auto& [format, name] : formats)
        if (state.formats.*format = uint16_t(RegisterClipboardFormat(runtimeText(name).c_str()));
            !(state.formats.*format))
            return false;
    return true;
}

}

bool registerWindowMessages()
{
    // Whoever registers the same text gets the same number, in other processes too. Changing a
    // text here cuts the tie with a program that still uses the old one.
    const std::pair<uint32_t RegisteredMessages::*, std::string> messages[] = {
        {&RegisteredMessages::execute, runtimeText(RuntimeText::ExecuteMessage)},
        {&RegisteredMessages::evaluate, runtimeText(RuntimeText::EvaluateMessage)},
        {&RegisteredMessages::monitor, "VLM_OSPY"},
        {&RegisteredMessages::proxyKeyDown, runtimeText(RuntimeText::ProxyKeyDownMessage)},
        {&RegisteredMessages::proxyAcceleratorRespond, runtimeText(RuntimeText::ProxyRespondMessage)},
        {&RegisteredMessages::reloadControls, "BRIS_UM_RELOAD_ACTIVEX_THUNKLAYER VL90"},
        {&RegisteredMessages::getBookPath, runtimeText(RuntimeText::BookPathMessage)},
        {&RegisteredMessages::objectDialogHelp, "OLEUI_MSG_HELP"},
    };
    for (const auto& [message, name] : messages)
        if (state.messages.*message = RegisterWindowMessage(name.c_str()); !(state.messages.*message))
            return false;
    // Registering a text again gives the same number, which is how the two messages without a
    // field in the state are found. The loop above must have filled the other three.
    for (const uint32_t withAddress : {state.messages.execute, state.messages.evaluate, state.messages.getBookPath,
                                       RegisterWindowMessage(timerMessage), RegisterWindowMessage(readerKeyMessage)})
        RefuseFromOtherProcesses(withAddress);
    return true;
}

bool InitFirstInstance()
{
    // Comes before registerClasses, which copies this icon into the class of the main frame.
    state.defaultIcon = LoadIcon(GetRuntimeLocalizedDLL(), productIcon);
    return readDisplayMetrics() && registerClasses() && registerDdeClass() && registerClipboardFormats()
        && ask(ZaCdbInit);
}

bool CreateMainFrameWindow(HWND host, POINT place)
{
    // No window has its parent in another process: the frame stands by itself then.
    if (uint32_t process = 0; !GetWindowThreadProcessId(host, &process) || process != GetCurrentProcessId())
        host = 0;
    // With a host in this process the frame becomes a child inside it. Otherwise it is a top-level
    // window.
    const uint32_t style = WS_OVERLAPPEDWINDOW | WS_CLIPCHILDREN | (host ? WS_CHILD : 0);
    const HWND frame = CreateWindowEx(0, mainFrameClass, "", style, place.x, place.y, CW_USEDEFAULT, CW_USEDEFAULT,
                                      host, 0, state.module, nullptr);
    if (!IsWindow(frame))
        return false;
    if (state.launched) {
        // SetFocus calls window procedures before it returns, and they find the runtime marked as
        // busy while it does.
        state.busy = true;
        SetFocus(frame);
        state.busy = false;
    }
    PluginSetVLFrameWnd(frame);
    tellHost("RM_SET_VL_HFRAMEWND", frame);
    return true;
}

// Waits until the host has handled the message, so the host may call back in the meantime. Without
// a launching host, or once its window has gone, nothing is sent.
void tellHost(const char* message, WPARAM wParam)
{
    if (state.launched && IsWindow(state.hostWindow))
        SendMessage(state.hostWindow, RegisterWindowMessage(message), wParam, 0);
}

}

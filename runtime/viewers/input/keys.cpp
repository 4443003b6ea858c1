// The way of a key: to the script of the object that has the focus, or else of the page, and
// when no script keeps it, into that object.

#include "runtime/viewers/keyboard.h"

#include "base/tables/objectclass.h"
#include "base/value/convert.h"
#include "common/guards.h"
#include "generated/scriptmessage.h"
#include "pcode/property.h"
#include "platform/input.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/references.h"
#include "runtime/shared/state.h"
#include "runtime/shared/storecalls.h"
#include "runtime/viewers/geometry.h"
#include "runtime/viewers/inner/input.h"
#include "runtime/viewers/inner/windows.h"
#include "util/scriptdialogs.h"

#include <tuple>

namespace runtime {
namespace {

struct Key {
    int code = 0;
    bool shift = false, control = false;

    ARG modifiers() const { return (shift ? MK_SHIFT : 0) | (control ? MK_CONTROL : 0); }
};

std::optional<Key> keyOf(VALUE key, VALUE isShift, VALUE isCtrl)
{
    const ErrorsOff quiet;
    CDatum code, shift, control;
    if (!VALUEasC(&environment, TypeCode::Int, &code, key)
        || !VALUEasC(&environment, TypeCode::Logical, &shift, isShift)
        || !VALUEasC(&environment, TypeCode::Logical, &control, isCtrl))
        return {};
    return Key{int(code.number), shift.number != 0, control.number != 0};
}

bool wantsKeysFirst(VIEWER& viewer)
{
    constexpr ARG takesKeys = 0x10;
    const VALUE object = ViewerFocusVALUE(viewer);
    return object != noValue && quietlyGet(object, Property::InputFlags).value_or(0) & takesKeys;
}

// The key that is on its way has come to a text.
bool isTyped = false;
// Return has gone down, and no script has kept it. Its character may still be kept.
bool isReturnFree = false;

void deliver(FocusCommand request, const Key& key, VIEWER& viewer)
{
    const FocusInfo& focus = viewer.focus;
    const bool editable = focus.objectClass == ObjectClass::RecordField
        || (focus.objectClass == ObjectClass::Field && focus.layerClass == ObjectClass::Page);
    // Texts take no others, as of Escape or of Ctrl and a letter.
    const bool isTaken = request != FocusCommand::Character || key.code >= ' ' || key.code == '\t' || key.code == '\n'
        || key.code == '\r';
    if (focus.objectClass == ObjectClass::ComboBox || (editable ? !focus.textLocked : focus.selectsLines))
        isTyped = SendFocusInput(request, key.code, key.modifiers(), viewer) && isTaken;
}

void KeyboardClickButton(VIEWER& viewer)
{
    const Reference button(CdbRefVALUE(ViewerFocusVALUE(viewer)));
    const FocusInfo focus = viewer.focus;
    if (!button || (focus.highlights && !trackedSet(*button, Property::Pressed, !focus.pressed, viewer)))
        return;
    const HeapSection section(environment.heap);
    const auto [where, isShift, isCtrl] = keyClickArguments(*button);
    const std::initializer_list<VALUE> arguments = {where, isShift, isCtrl};
    const bool pressed = SendTrackedMessage(*button, ScriptMessage::ButtonDown, arguments, viewer);
    if (focus.highlights && !viewer.closed)
        trackedSet(*button, Property::Pressed, focus.pressed, viewer);
    if (pressed && trackedSet(*button, Property::ClickToggle, 0, viewer)
        && SendTrackedMessage(*button, ScriptMessage::ButtonUp, arguments, viewer))
        SendTrackedMessage(*button, ScriptMessage::ButtonClick, arguments, viewer);
}

// Whether a character comes of a key depends on the desktop for these two. Tab alone moves the focus.
bool isDeliveredByKeyDown(const Key& key)
{
    return key.code == VK_TAB || (key.code == VK_SPACE && key.control && key.shift);
}

void character(const Key& key, VIEWER& viewer)
{
    const bool isReturn = std::exchange(isReturnFree, false) && key.code == '\r';
    if ((key.code == ' ' || isReturn) && viewer.focus.objectClass == ObjectClass::Button)
        KeyboardClickButton(viewer);
    else if (!isDeliveredByKeyDown(key))
        deliver(FocusCommand::Character, key, viewer);
}

void keyDown(const Key& key, VIEWER& viewer)
{
    isReturnFree = key.code == VK_RETURN;
    if (isDeliveredByKeyDown(key) && key.control)
        deliver(FocusCommand::Character, key, viewer);
    else if (key.code == VK_TAB)
        SetFocusState({true, key.shift ? FocusMove::Previous : FocusMove::Next, Activation::ByActiveWindow, true},
                      viewer);
    else if (key.code == VK_BACK || key.code == VK_DELETE || (key.code >= VK_PRIOR && key.code <= VK_DOWN))
        deliver(FocusCommand::KeyDown, key, viewer);
}

// Bits of a key message's lParam.
constexpr LPARAM altHeld = 1 << 29, wasDown = 1 << 30, goesUp = LPARAM{1} << 31;

bool endsScriptCapture(LPARAM flags)
{
    if (scriptCapture == ScriptCapture::SwallowRelease) {
        scriptCapture = ScriptCapture::None;
        return flags & wasDown && flags & goesUp;
    }
    if (scriptCapture != ScriptCapture::Held || flags & wasDown)
        return false;
    uint16_t cursor = 0;
    ViewerCapture(*NextViewer(&cursor, ViewersCapturing), GetCapture() ? Capture::CloseAll : Capture::GiveUp);
    return true;
}

// Viewers have F1 among their accelerators. A dialog gets it by way of the main frame;
// those for files have their own help.
bool asksForHelp(WPARAM key, LPARAM flags)
{
    if (key != VK_F1 || flags & (altHeld | goesUp) || GetKeyState(VK_SHIFT) < 0 || GetKeyState(VK_CONTROL) < 0
        || GetCapture() || IsCommonDlgLaunched())
        return false;
    const HWND top = GetTopLevelWindow(GetFocus());
    return top && !ViewerFromWindow(top) && PostMessage(state.mainFrame, ShellHelpKey, top, 0);
}

}

void FocusKeyDefault(ScriptMessage message, VALUE code, VALUE isShift, VALUE isCtrl, VIEWER& viewer)
{
    const std::optional<Key> key = keyOf(code, isShift, isCtrl);
    if (!key)
        return;
    const bool isCharacter = message == ScriptMessage::KeyChar;
    if (wantsKeysFirst(viewer)
        && !SendFocusInput(isCharacter ? FocusCommand::Character : FocusCommand::KeyDown, key->code, key->modifiers(),
                           viewer)
                .value_or(0))
        return;
    if (isCharacter)
        character(*key, viewer);
    else
        keyDown(*key, viewer);
}

LRESULT KeyboardHookProc(int code, WPARAM wParam, LPARAM lParam)
{
    if (code >= 0 && (endsScriptCapture(lParam) || (code != HC_NOREMOVE && asksForHelp(wParam, lParam))))
        return 1;
    return CallNextHookEx(state.keyboardHook, code, wParam, lParam);
}

void RouteKeyMessage(const InputEvent& event, VIEWER& viewer)
{
    const FocusInfo& focus = viewer.focus;
    const bool toPage = !hasFocusObject(viewer) || focus.objectClass == ObjectClass::Stage || focusTextIsLocked(viewer)
        || (focus.objectClass == ObjectClass::ComboBox && focus.textLocked);
    const ScriptMessage message = event.code == WM_CHAR ? ScriptMessage::KeyChar
        : event.code == WM_KEYUP                        ? ScriptMessage::KeyUp
                                                        : ScriptMessage::KeyDown;
    const auto shown = [&] { return std::tuple(viewer.pageRef, viewer.scrollX, viewer.scrollY); };
    const auto object = [&] { return std::pair(focus.layerClass, focus.id); };
    const auto shownBefore = shown();
    const auto objectBefore = object();
    const Replaced notYet(isTyped, false);
    SendTrackedMessage(toPage ? noValue : ViewerFocusVALUE(viewer), message,
                       {makeValue(KindInteger, LOWORD(event.wParam)), keyIsDown(VK_SHIFT), keyIsDown(VK_CONTROL)},
                       viewer);
    // In a field whose script has gone on to a button it was for the field; held, for the dialog before.
    isReturnFree &= object() == objectBefore && !(event.lParam & wasDown);
    // A script that has turned or scrolled the page has chosen what the reader sees.
    if (!viewer.closed && (isTyped || object() != objectBefore) && shown() == shownBefore)
        ScrollToFocus(viewer);
}

}

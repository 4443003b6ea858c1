// Key presses of the desktop as virtual keys and characters of the code page.

#include "platform/codepage.h"
#include "platform/inner/native.h"

#include "platform/inner/keyboard.h"
#include "platform/inner/wide.h"
#include "platform/inner/xserver.h"

#include <QKeyEvent>

#include <map>

namespace platform {
namespace {

struct NamedKey {
    int native, key;
};

constexpr NamedKey namedKeys[] = {
    // clang-format off
    {Qt::Key_Escape, VK_ESCAPE},     {Qt::Key_Tab, VK_TAB},          {Qt::Key_Backtab, VK_TAB},
    {Qt::Key_Backspace, VK_BACK},    {Qt::Key_Return, VK_RETURN},    {Qt::Key_Enter, VK_RETURN},
    {Qt::Key_Insert, VK_INSERT},     {Qt::Key_Delete, VK_DELETE},    {Qt::Key_Pause, VK_PAUSE},
    {Qt::Key_Print, VK_SNAPSHOT},    {Qt::Key_Clear, VK_CLEAR},      {Qt::Key_Home, VK_HOME},
    {Qt::Key_End, VK_END},           {Qt::Key_Left, VK_LEFT},        {Qt::Key_Up, VK_UP},
    {Qt::Key_Right, VK_RIGHT},       {Qt::Key_Down, VK_DOWN},        {Qt::Key_PageUp, VK_PRIOR},
    {Qt::Key_PageDown, VK_NEXT},     {Qt::Key_CapsLock, VK_CAPITAL}, {Qt::Key_NumLock, VK_NUMLOCK},
    {Qt::Key_ScrollLock, VK_SCROLL}, {Qt::Key_Menu, VK_APPS},        {Qt::Key_Help, VK_HELP},
    {Qt::Key_AltGr, VK_RMENU},       {Qt::Key_Space, VK_SPACE},      {Qt::Key_Cancel, VK_CANCEL},
    // clang-format on
};

// X11 numbers a key 8 higher than the keyboard does.
constexpr uint32_t firstScan = 8, rightShift = 62, rightControl = 105, rightAlt = 108;

// By the desktop's codes, as they went down last: Shift, Num Lock and layouts may make others of them before they come up.
// These may go down in a window of Qt's, or without any event.
std::map<uint32_t, uint32_t> keyOfCode = {{36, VK_RETURN},     {37, VK_LCONTROL},       {rightControl, VK_RCONTROL},
                                          {50, VK_LSHIFT},     {rightShift, VK_RSHIFT}, {64, VK_LMENU},
                                          {rightAlt, VK_RMENU}};

}

uint32_t virtualKeyOf(const QKeyEvent& event)
{
    const int key = event.key();
    const uint32_t scan = desktopFrames() ? event.nativeScanCode() : 0;
    switch (key) {
    case Qt::Key_Shift:
        return scan == rightShift ? VK_RSHIFT : VK_LSHIFT;
    case Qt::Key_Control:
        return scan == rightControl ? VK_RCONTROL : VK_LCONTROL;
    case Qt::Key_Alt:
        return scan == rightAlt ? VK_RMENU : VK_LMENU;
    }
    if (key >= Qt::Key_A && key <= Qt::Key_Z)
        return uint32_t(key);
    if (key >= Qt::Key_F1 && key <= Qt::Key_F24)
        return uint32_t(key - Qt::Key_F1 + VK_F1);
    for (const NamedKey& k : namedKeys)
        if (k.native == key)
            return uint32_t(k.key);
    if (event.modifiers() & Qt::KeypadModifier) {
        if (key >= Qt::Key_0 && key <= Qt::Key_9)
            return uint32_t(key - Qt::Key_0 + VK_NUMPAD0);
        switch (key) {
        case Qt::Key_Asterisk:
            return VK_MULTIPLY;
        case Qt::Key_Plus:
            return VK_ADD;
        case Qt::Key_Minus:
            return VK_SUBTRACT;
        case Qt::Key_Period:
        case Qt::Key_Comma:
            return VK_DECIMAL;
        case Qt::Key_Slash:
            return VK_DIVIDE;
        }
    }
    // The key code of a shifted digit or mark is the character: the place on the
    // keyboard tells the key.
    if (const uint32_t found = scan > firstScan ? keyOfScan(scan - firstScan) : 0)
        return found;
    const int16_t usual = key < 128 ? VkKeyScan(char(key)) : int16_t(-1);
    return usual < 0 ? 0 : uint8_t(usual);
}

int qtKeyOf(uint32_t virtualKey)
{
    for (const NamedKey& k : namedKeys)
        if (k.key == int(virtualKey))
            return k.native;
    return virtualKey >= '0' && virtualKey <= 'Z' ? int(virtualKey) : 0;
}

void modifiersAre(const QInputEvent& event)
{
    // The event of a modifier's own key may tell what was before, or what is now.
    const auto* const own = dynamic_cast<const QKeyEvent*>(&event);
    if (own && keyWithoutSide(virtualKeyOf(*own)) != virtualKeyOf(*own))
        return;
    for (const auto& [modifier, both, left] : {std::tuple{Qt::ShiftModifier, VK_SHIFT, VK_LSHIFT},
                                               {Qt::ControlModifier, VK_CONTROL, VK_LCONTROL},
                                               {Qt::AltModifier, VK_MENU, VK_LMENU}}) {
        const bool isHeld = event.modifiers() & modifier;
        if (isHeld == keyIsDown(uint32_t(both)))
            continue;
        keyIs(uint32_t(left), isHeld);
        if (modifier != Qt::AltModifier)  // AltGr isn't told
            keyIs(uint32_t(left) + 1, false);
    }
}

void keysAre(const std::bitset<256>& held)
{
    std::bitset<256> down;
    for (const auto& [code, key] : keyOfCode)
        if (held[code & 0xFF])
            down.set(key);
    for (const auto& [code, key] : keyOfCode)
        keyIs(key, key && down[key]);
}

void postKey(HWND top, const QKeyEvent& event, bool unheard)
{
    const bool down = event.type() == QEvent::KeyPress;
    if (!down && event.isAutoRepeat())
        return;  // a held key sends pairs
    uint32_t key = virtualKeyOf(event);
    std::string characters = down ? InCodePage(event.text().toStdU16String()) : "";
    // The desktop makes no difference; programs know the key that deletes a word by its character.
    if (down && key == VK_BACK && event.modifiers() & Qt::ControlModifier)
        characters = char(0x7F);
    // Keyboards without Latin letters have none for commands. Then the place of the key counts: always with Ctrl, and with
    // Alt for a letter that has no byte in the code page.
    const std::string inPage = Bytes(event.text().toStdU16String());
    const bool isForeign = down && event.text() > QString("\x7F"), isLost = inPage.size() != 1 || inPage == "?";
    const bool hasLatin = key >= 'A' && key <= 'Z';
    if (isForeign && event.modifiers() & Qt::AltModifier)
        characters = hasLatin && isLost ? std::string(1, char(key - 'A' + 'a')) : characters;
    else if (isForeign && event.modifiers() & Qt::ControlModifier)
        characters = hasLatin ? std::string(1, char(key - 'A' + 1)) : "";
    if (desktopFrames() && event.nativeScanCode()) {  // else it tells nothing of the locks
        uint32_t& pressed = keyOfCode.try_emplace(event.nativeScanCode(), key).first->second;
        if (down && pressed != key)
            keyIs(std::exchange(pressed, key), false);
        key = pressed;
        constexpr uint32_t capsLock = 2, numLock = 16;
        if (key != VK_CAPITAL)
            keyToggledIs(VK_CAPITAL, event.nativeModifiers() & capsLock);
        if (key != VK_NUMLOCK)
            keyToggledIs(VK_NUMLOCK, event.nativeModifiers() & numLock);
    }
    if (key == 0) {
        for (const char c : characters)
            PostInput(
                {.top = top, .message = WM_CHAR, .unheard = unheard, .characters = std::string(1, c), .screen = {}});
        return;
    }
    PostInput({.top = top,
               .message = down ? WM_KEYDOWN : WM_KEYUP,
               .key = key,
               .alt = event.modifiers() & Qt::AltModifier || key == VK_LMENU,
               .unheard = unheard,
               .characters = characters,
               .screen = {},
               .pressedAt = uint32_t(event.timestamp())});
}

void postComposed(HWND top, const QString& text)
{
    const KeyOfDesktop pressed = lastKeyOfDesktop();
    const auto event = [&](QEvent::Type type) {
        const int letter = text.normalized(QString::NormalizationForm_D).at(0).toUpper().unicode();
        return QKeyEvent(type, letter, Qt::NoModifier, pressed.code, 0, pressed.modifiers, text);
    };
    // Space, Return and digits choose what an input method proposes, and aren't typed themselves.
    const uint32_t key = virtualKeyOf(event(QEvent::KeyPress));
    if (text.size() != 1 || key < 'A' || key > 'Z') {
        for (const char c : InCodePage(text.toStdU16String()))
            PostInput({.top = top, .message = WM_CHAR, .characters = std::string(1, c), .screen = {}});
        return;
    }
    // As of any other letter, programs hear of its key. That is let go at once, for not every text comes of one.
    postKey(top, event(QEvent::KeyPress));
    postKey(top, event(QEvent::KeyRelease));
}

}

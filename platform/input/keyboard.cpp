// Keys: their numbers, the characters of the usual layout, and which are down.

#include "platform/inner/keyboard.h"

#include "platform/inner/xserver.h"
#include "platform/letters.h"

#include <atomic>

namespace platform {
namespace {

// The US layout. Scan codes from 0x100 on are those with the extended bit.
struct Key {
    uint8_t key;
    // 0x100 marks the extended bit here: the right arrow has 0x14D, while the key of the number
    // pad at the same place has 0x4D.
    uint16_t scan;
    // 0 in plain: the key types nothing, and charactersOf and VkKeyScan pass it over.
    char plain = 0, shifted = 0;
};

// The order counts where two entries share a scan code or a character, as searches take the first.
// VK_LCONTROL stands before VK_CONTROL, so keyOfScan(0x1D) tells the side; the 5 of the number pad
// stands before VK_CLEAR for 0x4C.
constexpr Key layout[] = {
    {VK_ESCAPE, 0x01, 27, 27},
    {'1', 0x02, '1', '!'},
    {'2', 0x03, '2', '@'},
    {'3', 0x04, '3', '#'},
    {'4', 0x05, '4', '$'},
    {'5', 0x06, '5', '%'},
    {'6', 0x07, '6', '^'},
    {'7', 0x08, '7', '&'},
    {'8', 0x09, '8', '*'},
    {'9', 0x0A, '9', '('},
    {'0', 0x0B, '0', ')'},
    {189, 0x0C, '-', '_'},
    {187, 0x0D, '=', '+'},
    {VK_BACK, 0x0E, 8, 8},
    {VK_TAB, 0x0F, 9, 9},
    {'Q', 0x10, 'q', 'Q'},
    {'W', 0x11, 'w', 'W'},
    {'E', 0x12, 'e', 'E'},
    {'R', 0x13, 'r', 'R'},
    {'T', 0x14, 't', 'T'},
    {'Y', 0x15, 'y', 'Y'},
    {'U', 0x16, 'u', 'U'},
    {'I', 0x17, 'i', 'I'},
    {'O', 0x18, 'o', 'O'},
    {'P', 0x19, 'p', 'P'},
    {219, 0x1A, '[', '{'},
    {221, 0x1B, ']', '}'},
    {VK_RETURN, 0x1C, 13, 13},
    {VK_LCONTROL, 0x1D},
    {VK_CONTROL, 0x1D},
    {'A', 0x1E, 'a', 'A'},
    {'S', 0x1F, 's', 'S'},
    {'D', 0x20, 'd', 'D'},
    {'F', 0x21, 'f', 'F'},
    {'G', 0x22, 'g', 'G'},
    {'H', 0x23, 'h', 'H'},
    {'J', 0x24, 'j', 'J'},
    {'K', 0x25, 'k', 'K'},
    {'L', 0x26, 'l', 'L'},
    {186, 0x27, ';', ':'},
    {222, 0x28, '\'', '"'},
    {192, 0x29, '`', '~'},
    {VK_LSHIFT, 0x2A},
    {VK_SHIFT, 0x2A},
    {220, 0x2B, '\\', '|'},
    {'Z', 0x2C, 'z', 'Z'},
    {'X', 0x2D, 'x', 'X'},
    {'C', 0x2E, 'c', 'C'},
    {'V', 0x2F, 'v', 'V'},
    {'B', 0x30, 'b', 'B'},
    {'N', 0x31, 'n', 'N'},
    {'M', 0x32, 'm', 'M'},
    {188, 0x33, ',', '<'},
    {190, 0x34, '.', '>'},
    {191, 0x35, '/', '?'},
    {VK_RSHIFT, 0x36},
    {VK_MULTIPLY, 0x37, '*', '*'},
    {VK_LMENU, 0x38},
    {VK_MENU, 0x38},
    {VK_SPACE, 0x39, ' ', ' '},
    {VK_CAPITAL, 0x3A},
    {112, 0x3B},
    {113, 0x3C},
    {114, 0x3D},
    {115, 0x3E},
    {116, 0x3F},
    {117, 0x40},
    {118, 0x41},
    {119, 0x42},
    {120, 0x43},
    {121, 0x44},
    {122, 0x57},
    {123, 0x58},
    {VK_NUMLOCK, 0x145},
    {VK_SCROLL, 0x46},
    {VK_NUMPAD0 + 7, 0x47, '7', '7'},
    {VK_NUMPAD0 + 8, 0x48, '8', '8'},
    {VK_NUMPAD0 + 9, 0x49, '9', '9'},
    {VK_SUBTRACT, 0x4A, '-', '-'},
    {VK_NUMPAD0 + 4, 0x4B, '4', '4'},
    {VK_NUMPAD0 + 5, 0x4C, '5', '5'},
    {VK_NUMPAD0 + 6, 0x4D, '6', '6'},
    {VK_ADD, 0x4E, '+', '+'},
    {VK_NUMPAD0 + 1, 0x4F, '1', '1'},
    {VK_NUMPAD0 + 2, 0x50, '2', '2'},
    {VK_NUMPAD0 + 3, 0x51, '3', '3'},
    {VK_NUMPAD0, 0x52, '0', '0'},
    {VK_DECIMAL, 0x53, '.', '.'},
    {226, 0x56, '\\', '|'},
    {VK_DIVIDE, 0x135, '/', '/'},
    {VK_RCONTROL, 0x11D},
    {VK_RMENU, 0x138},
    {VK_SNAPSHOT, 0x137},
    {VK_PAUSE, 0x45},
    {VK_CANCEL, 0x146},
    {VK_HOME, 0x147},
    {VK_UP, 0x148},
    {VK_PRIOR, 0x149},
    {VK_LEFT, 0x14B},
    {VK_RIGHT, 0x14D},
    {VK_END, 0x14F},
    {VK_DOWN, 0x150},
    {VK_NEXT, 0x151},
    {VK_INSERT, 0x152},
    {VK_DELETE, 0x153},
    {VK_CLEAR, 0x4C},
    {VK_APPS, 0x15D},
};

const Key* findKey(uint32_t key)
{
    for (const Key& k : layout)
        if (k.key == key)
            return &k;
    return nullptr;
}

// The newest state, changed as input is posted. The keys of a queue follow only when the message
// is taken, so the two differ while input waits. Atomic, as threads without windows read it too.
std::atomic<uint8_t> keysNow[256];

// Keys that have a left and a right one count as one, too.
uint8_t commonKey(uint32_t key)
{
    switch (key) {
    case VK_LSHIFT:
    case VK_RSHIFT:
        return VK_SHIFT;
    case VK_LCONTROL:
    case VK_RCONTROL:
        return VK_CONTROL;
    case VK_LMENU:
    case VK_RMENU:
        return VK_MENU;
    }
    // No key has this number, so callers can take it for "has no sides".
    return 0;
}

// A template because it serves both the atomic keysNow and the plain bytes of a queue.
template<class States> void setState(States& keys, uint32_t key, bool down)
{
    if (key >= 256)
        return;
    // Only going from up to down switches the toggle. A held key that repeats finds keyDown set
    // already, so Caps Lock doesn't flicker.
    if (down && !(keys[key] & keyDown))
        keys[key] = uint8_t(keys[key] ^ keyToggled);
    keys[key] = uint8_t(down ? keys[key] | keyDown : keys[key] & ~keyDown);
    if (const uint8_t both = commonKey(key)) {
        // The right key's number follows the left one's, hence first + 1 below.
        const uint32_t first = both == VK_SHIFT ? VK_LSHIFT : both == VK_CONTROL ? VK_LCONTROL : VK_LMENU;
        // Letting go of one Shift leaves VK_SHIFT down while the other is held.
        keys[both] = uint8_t((keys[first] | keys[first + 1]) & keyDown);
    }
}

// 0x8000 is the sign bit of the result, so a key that is down gives a negative number.
int16_t answerState(uint8_t state) { return int16_t((state & keyDown ? 0x8000 : 0) | (state & keyToggled)); }

}

uint32_t scanOf(uint32_t key)
{
    const Key* k = findKey(key);
    return k ? k->scan : 0;
}

// 0 if no key has this code. The extended bit has to be in it: 0x1C is Return, and 0x11D the right
// Ctrl.
uint32_t keyOfScan(uint32_t scan)
{
    for (const Key& k : layout)
        if (k.scan == scan)
            return k.key;
    return 0;
}

// Bits 16 to 23 of details hold the scan code. With 0x1E there, a typed character above 127 gives
// 'A' from the layout, and so 'a'.
char letterOfKey(WPARAM typed, LPARAM details)
{
    if (const char other = OtherAltLetter(char(typed)))
        return other;
    // "?" stands for what the code page doesn't have.
    const uint32_t key = typed > 127 || typed == '?' ? keyOfScan(uint32_t(details >> 16 & 0xFF)) : 0;
    return key >= 'A' && key <= 'Z' ? char(key - 'A' + 'a') : '\0';
}

// Callers also compare the result with the key itself, to learn whether it is one of a pair.
uint32_t keyWithoutSide(uint32_t key)
{
    const uint8_t both = commonKey(key);
    return both ? both : key;
}

bool keyIsDown(uint32_t key) { return key < 256 && keysNow[key] & keyDown; }

void keyChanged(uint32_t key, bool down) { setState(keysNow, key, down); }

void keyToggledIs(uint32_t key, bool on)
{
    // Keeps the down bit, as the desktop may tell of a lock without any press of its key.
    keysNow[key] = uint8_t((keysNow[key] & ~keyToggled) | (on ? keyToggled : 0));
}

void takeKeyChange(Queue& queue, uint32_t key, bool down)
{
    setState(queue.keys, key, down);
    // Locks may change with no message to tell of it, so each change of another key brings their
    // toggles up to date. The lock that changes itself is left out: setState has just switched it,
    // and keysNow may be ahead by presses that still wait.
    for (const uint32_t lock : {VK_CAPITAL, VK_NUMLOCK, VK_SCROLL})
        if (key != lock)
            queue.keys[lock] = uint8_t((queue.keys[lock] & keyDown) | (keysNow[lock] & keyToggled));
}

std::string charactersOf(const uint8_t (&keys)[256], uint32_t key)
{
    const Key* k = findKey(key);
    if (!k || !k->plain)
        return "";
    const bool control = keys[VK_CONTROL] & keyDown, alt = keys[VK_MENU] & keyDown;
    const bool letter = key >= 'A' && key <= 'Z';
    // Ctrl and Alt together are AltGr, and type as if neither were held.
    if (control && !alt) {
        // Ctrl+C gives 'C' - 'A' + 1 = 3.
        if (letter)
            return std::string(1, char(key - 'A' + 1));
        return key == VK_RETURN                   ? "\n"
            : key == VK_BACK                      ? "\x7F"
            : key == VK_ESCAPE || key == VK_SPACE ? std::string(1, k->plain)
                                                  : "";
    }
    const bool capitals = letter && keys[VK_CAPITAL] & keyToggled;
    // Shift and Caps Lock cancel each other for letters: both on give "a". For "1" Caps Lock
    // doesn't count.
    return std::string(1, bool(keys[VK_SHIFT] & keyDown) != capitals ? k->shifted : k->plain);
}

int16_t GetKeyState(int key)
{
    if (key < 0 || key >= 256)
        return 0;
    // A thread with windows sees the keys as of the last message it took, not as they are by now.
    return answerState(queueHere && queueHere->ui ? queueHere->keys[key] : keysNow[key].load());
}

int16_t GetAsyncKeyState(int key)
{
    // A loop that only asks for keys still has to learn of them.
    if (isUiThread())
        noteOnly();
    else if (const std::optional<bool> held = desktopHoldsKey(key))
        return answerState(*held ? keyDown : 0);
    // Also the answer on other threads when the desktop can't tell.
    return key < 0 || key >= 256 ? int16_t(0) : answerState(keysNow[key]);
}

int16_t VkKeyScan(char character)
{
    constexpr int shift = 0x100, control = 0x200;
    // The number pad is left out, so '*' is found as Shift+8: 0x38 | 0x100 = 0x138.
    for (const Key& k : layout)
        if (k.plain && (k.plain == character || k.shifted == character) && !(k.key >= VK_NUMPAD0 && k.key <= VK_DIVIDE))
            return int16_t(k.key | (k.plain == character ? 0 : shift));
    // Reached only by what no key types itself: 3 becomes 'C' | 0x200, but 8, 9 and 13 were found
    // above as Backspace, Tab and Return.
    if (character > 0 && character <= 26)
        return int16_t((character + 'A' - 1) | control);
    return -1;
}

uint32_t MapVirtualKey(uint32_t key, uint32_t kind)
{
    const Key* k = findKey(key);
    switch (kind) {
    case 0:
        return scanOf(key) & 0xFF;
    case 1:
        // For this kind, key holds a scan code. 0x1D is found as VK_LCONTROL and answered as
        // VK_CONTROL.
        return keyWithoutSide(keyOfScan(key));
    case 2:
        return k ? uint8_t(k->shifted) : 0;
    }
    return 0;
}

}

// What Qt doesn't tell of a desktop with an X server.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

class QWindow;

namespace platform {

// This moment, for a thread that must know while the user-interface thread is too busy to note anything. Nothing: there
// is no such desktop, or it is no Shift key.
std::optional<bool> desktopHoldsKey(int key);
// For such a thread, too.
bool desktopHasGone();

// The window to which it gives the keys now.
std::optional<uint32_t> desktopFocus();
// Another program has the keys. Qt tells late that its own window has lost them.
std::optional<bool> desktopIsElsewhere();

// Who frames and maximises windows. A kiosk may do without.
bool desktopHasManager();

// It shows in place of all windows, for a while. None is minimised, though each seems to be.
bool desktopIsBare();

// From now on the desktop tells which keys are held whenever it gives the keyboard to that window.
void hearHeldKeys(QWindow& window);

// Its time. 0: there is no such desktop.
uint32_t desktopNow();
// Lets the window have the keys, and come to the front, for what the user did at that time, here or in another program.
void askForKeys(uint32_t window, uint32_t time);

// The first goes, and comes back, with the second.
void tellDesktopOwner(uint32_t window, uint32_t owner);

// Windows that lie one inside the other where it is, the outermost first.
std::vector<uint32_t> desktopWindowsUnderPointer();

// Lets Qt hear where this window of it really is. Some desktops ignore the place that a program wishes, without the
// answer that they owe, and Qt goes on with the wish.
void reportDesktopPlace(uint32_t window);
// Does so whenever the desktop moves a window. Some don't tell it.
void followFrames();

// Which window has the keys.
void letFocusDecide();
// Alt opens no menu when it was for the desktop.
void heedKeysOfDesktop();
// The key that went down last, whose press Qt keeps to itself when it makes a text of it. Zeros: it isn't known.
struct KeyOfDesktop {
    uint32_t code = 0, modifiers = 0;
};
KeyOfDesktop lastKeyOfDesktop();
// Else a key that is held down would seem to be let go again and again.
void askForSingleReleases();

}

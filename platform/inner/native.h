// What the desktop knows of a top-level window. User-interface thread only.
#pragma once

#include "platform/inner/tree.h"

#include <QBackingStore>
#include <QWindow>

#include <bitset>
#include <chrono>
#include <functional>

class QInputEvent;
class QKeyEvent;

namespace platform {

// Its event handler notes and shows, nothing else: procedures run after Qt
// has returned.
class Native : public QWindow {
public:
    explicit Native(HWND window);
    ~Native() override;

    const HWND top;
    std::shared_ptr<Surface> surface;
    bool changed = false;  // place, size or state, by the desktop
    std::optional<EndWish> closeAsked;

    static constexpr Qt::WindowStates filling = Qt::WindowMaximized | Qt::WindowFullScreen;
    bool fillsScreen = false;     // as the desktop has last told
    bool commandPosted = false;   // about a state that the user chose
    uint32_t quietUntil = 0;      // what is reported till then may be out of date
    uint32_t besideUntil = 0;     // the desktop may give it the keys only because it comes up
    bool hasOthersKeys = false;   // it does, and they go on to the active window
    bool placeAgain = false;      // the frame had another size when it was placed
    bool minimisedByUs = false;   // and not by the user, who may have gone on elsewhere
    bool placeWished = false;     // and maybe ignored
    uint32_t frame = 0;           // that the desktop has put around it, as an X server knows it
    std::optional<bool> isTiled;  // a Wayland desktop has at once given it another size, which it has to keep
    QSize given;                  // the size with which it came, or that the desktop has given it since
    bool lostOwner = false;       // a Wayland desktop has to hear of it again
    bool minimisedAlone = false;  // unless its owner turns out to be minimised too
    QRect caret;                  // as last shown
    int wheelRest = 0;            // less than a line

    void showDirty();
    void setFlags(Qt::WindowFlags flags);

protected:
    bool event(QEvent* event) override;

private:
    QBackingStore store_;
    double shownAt_ = 0;  // pixels of the screen for each of ours. 0: nothing of it has been there
};

const std::vector<Native*>& natives();
Native* nativeOf(QWindow* window);
Native* nativeOf(std::optional<uint32_t> ofDesktop);

// Window managers report late, and in between: what comes this soon after a change of our own may still mean the state
// before it, and only what has been stable for a while counts.
constexpr uint32_t quietTime = 300, stableTime = 30;

// Tells the desktop at once, or when it has done what it has heard before, which takes it so long for each. Newer news
// of a kind replace those that wait.
enum class News { Title, Place, Rise, Keys };
constexpr std::chrono::milliseconds usualWork(5), workForNewFrame(20);
void announce(Native& window, News news, std::function<void()> tell, std::chrono::milliseconds work = usualWork);
bool isUntold(const QWindow* window, News news);
bool isAnyUntold();
void tellInTime();
// Before a window comes or gets another state: what is older would reach it later.
void tellAll();
void forgetNewsOf(const Native& window);

// A desktop that keeps the places of windows to itself.
bool isWayland();
// Menus, lists and tips: never framed, and the desktop's focus stays where it is.
bool isPopUp(const Window& w);
// The user has wanted to close a window for that long, and the program is too busy to hear of it.
bool closingHasWaited(std::chrono::seconds patience);
// wayout.cpp. True: the program ends.
void noteClosingAsked(const Native& native);
bool isWayOutDue();
bool settleWayOut();

uint32_t virtualKeyOf(const QKeyEvent& event);
void postKey(HWND top, const QKeyEvent& event, bool unheard = false);
// What an event tells of Shift, Ctrl and Alt, just before. Sticky keys and keyboards on the screen hold them without a key.
void modifiersAre(const QInputEvent& event);
// All that are held, by the desktop's codes.
void keysAre(const std::bitset<256>& held);
// What an input method makes of keys, or of a dead key and a letter's.
void postComposed(HWND top, const QString& text);
// Of the dialog for files for which a box or another dialog comes up now, or null.
QWindow* chooserBelow();
// 0: none.
int qtKeyOf(uint32_t virtualKey);
// Of a test, without a desktop.
bool typeIntoChooser(const Input& input);
bool isChooserAtWork();
void applyCursorTo(Native& native);
void settleNatives(Queue& queue);
// The program follows the desktop to the window that has the keys.
void settleFocus(Queue& queue);
// Whether the desktop has yet to say which window has the keys, or the program to follow it.
bool isFocusUnsettled();
bool isFocusAdopted();
// It has the keys still, and the desktop was asked to give them to another.
bool isHandingOn(const Native& holder);
// Whether nothing that the desktop has told waits to be settled.
bool desktopIsAdopted();
// Milliseconds that the desktop has had for its answers.
uint32_t desktopTime();
void letDesktopAnswer();

// The caret on the surface of this window, empty while it isn't seen.
QRect caretOn(const Native& native);
void blinkCaret(Queue& queue);

}

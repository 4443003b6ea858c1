// The window that drops down from a combo box: a list of its items for the reader, a text of them for the author.
#pragma once

#include "base/model/context.h"
#include "base/model/loaded.h"
#include "base/text/dropdown.h"
#include "base/text/inner/combo.h"
#include "platform/window.h"

#include <memory>
#include <optional>

namespace base {

// Its record may be moved, unloaded or deleted between two messages to the window.
struct BoxName {
    ObjFile file = 0;
    OH layer = 0;
    uint32_t id = 0;

    friend bool operator==(const BoxName&, const BoxName&) = default;
};

struct Popup {
    BoxName box;
    CDBID instance = 0;
    HWND window = 0, child = 0, pageWindow = 0;
    WNDPROC childProcedure = nullptr;
    HBRUSH brush = 0;
    uint16_t registryIndex = 0;  // 0: closed
    bool editsItems = false;
    // The press that has dropped it goes on, and hasn't reached the list yet.
    bool pressHeld = false;
    RECT buttonOnScreen;
    std::string lineBefore;   // what Escape brings back
    bool leftByUser = false;  // else a script has closed it

    bool isOpen() const { return registryIndex != 0; }
};

// Posted to the window. The first: not 0 to take the current item, 0 to show the selected one again.
constexpr uint32_t PopupCommit = WM_USER, PopupDestroy = WM_USER + 1;

// Null when it is gone, or not in memory.
OP findComboBox(const BoxName& name);
// Of the window or its child. Whoever handles a message keeps it alive: scripts may destroy the window.
std::shared_ptr<Popup> popupOfWindow(HWND window);
std::shared_ptr<Popup> openPopupOf(OP box);
void forgetPopup(HWND window);
// Also when its box is gone.
void closePopup(Popup& popup, TellFocus tell);

// Makes the instance of a pop-up current and holds its box in memory.
class [[nodiscard]] PopupContext {
public:
    explicit PopupContext(const Popup& popup);

    // Null when the box or the instance is gone. Ask again after a notice.
    OP box() const;

private:
    BoxName name_;
    CDBID instance_;
    SavedContext saved_;
    std::optional<BookLock> book_;
    HeldLayer layer_;
};

void tellScripts(OP box, ScriptMessage message);

}

// The menus that are open at one time: the frame's menu line or a first pop-up, and
// the pop-ups of their items. The owner hears what is selected and opened.
//
// The owner holds the mouse capture. Its procedure may change or destroy menus at
// any time, so items are looked up again after each message that was sent.
#pragma once

#include "platform/inner/menu.h"

namespace platform {

struct OpenMenu {
    HMENU menu = 0;
    HWND window = 0;  // 0: the frame's menu line
    MenuLayout layout;
    POINT corner;  // on the screen
    int selected = -1;
    int opened = -1;  // item that the next level belongs to
    // What the items of a pop-up say as long as it is open, whatever a script makes of them meanwhile.
    std::vector<std::string> texts = {};

    // The menu with these texts. Nothing: it has gone.
    std::optional<Menu> asShown() const;
};

class OpenMenus {
public:
    enum class Kind { Bar, Popup, System };

    OpenMenus(HWND owner, HMENU menu, Kind kind);
    ~OpenMenus();
    OpenMenus(const OpenMenus&) = delete;
    OpenMenus& operator=(const OpenMenus&) = delete;

    // False when the owner is busy with something else.
    bool begin();
    // A pop-up menu of its own, at a point and beside what must stay free.
    bool openAt(POINT corner, uint32_t flags, const RECT* keptFree);
    // What closes without an item: the message about it, and the owner is free.
    void end();

    // Null when there is none at this position.
    const MenuItem* item(size_t level, int position) const;
    size_t deepest() const { return levels.size() - 1; }
    bool isBar(size_t level) const { return kind == Kind::Bar && level == 0; }
    bool onlyBar() const { return kind == Kind::Bar && levels.size() == 1; }

    // Position -1: nothing. How: MF_MOUSESELECT or 0.
    void select(size_t level, int position, uint32_t how = 0);
    void tell(size_t level, uint32_t how = 0) const;
    // To the next item that is no separator, round the ends.
    void step(int by);
    // The pop-up of an item, in place of another one.
    void open(size_t level, int position);
    void closeBelow(size_t level);
    void redraw(size_t level) const;

    // -1: beside the menus.
    int levelAt(POINT screen) const;
    int itemAt(size_t level, POINT screen) const;

    const HWND owner;
    const Kind kind;
    std::vector<OpenMenu> levels;
    OpenMenus* const before;  // those that a procedure opened these from

private:
    void placeBar();
    void show(OpenMenu next, POINT corner);
};

}

// Menus, for the files that keep, draw and run them.
#pragma once

#include "platform/menu.h"

#include <memory>
#include <optional>
#include <vector>

namespace platform {

struct MenuItem {
    uint32_t flags = 0;  // MF_..., without how it was found
    uint16_t number = 0;
    HMENU popup = 0;
    std::string text;
    // In pixels, once it has been laid out.
    mutable SIZE size = {};
    mutable int keyColumn = 0;  // width of the keys beside it

    bool isSeparator() const { return flags & MF_SEPARATOR; }
    bool isPopup() const { return flags & MF_POPUP; }
    bool isEnabled() const { return !(flags & (MF_GRAYED | MF_DISABLED | MF_SEPARATOR)); }
    std::string label() const { return text.substr(0, text.find('\t')); }
    std::string keyText() const { return label().size() < text.size() ? text.substr(label().size() + 1) : ""; }
};

struct Menu {
    std::vector<MenuItem> items;
};

// Null for a dead handle.
std::shared_ptr<Menu> menuOf(HMENU menu);
// The item that the letter chooses, from one position on and round: by the letter
// that is marked, else by the first one of items without a mark.
struct Found {
    int position = -1;
    bool isOnly = true;
};
Found findByLetter(const Menu& menu, char letter, int from);

// menudraw.cpp: where the items lie, from the menu's corner on.
struct MenuLayout {
    SIZE size;
    std::vector<RECT> items;
};
MenuLayout layOutBar(const Menu& menu, int width);
MenuLayout layOutPopup(const Menu& menu, int mostHeight);
void drawBarItems(HDC dc, const Menu& menu, RECT place, int selected, struct Window& frame);
void drawPopup(HDC dc, const Menu& menu, const MenuLayout& layout, int selected);

// bar.cpp
void drawBarNow(HWND frame);
// openmenus.cpp: the item of the frame's menu line that is selected; -1: none.
int selectedInBar(HWND frame);
// systemmenu.cpp: with states that suit the window now.
HMENU systemMenuOf(HWND window);

}

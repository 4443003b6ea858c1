// How the routines about menus find what a script names. Whatever answers nothing has
// recorded a script error, unless told otherwise.
#pragma once

#include "base/value/errors.h"
#include "runtime/viewers/menubar.h"

namespace runtime {

struct VIEWER;

// What a script says behind "at". A reader has no bar for authors: that one is passed over in silence.
enum class MenuLevel : uint16_t { Current, Author, Reader, Both };

// A menu in the bar of a viewer, or that bar itself.
struct NamedMenu {
    VIEWER& viewer;
    MENUBAR& bar;
    HMENU menu;

    bool isBar() const { return menu == bar.menu; }
    std::optional<MenuPlace> item(std::string_view name) const;
    std::optional<MenuPlace> popup(std::string_view name) const;
    // The bar no longer is what its resource says.
    void changed() const;
};

// The path is a list of the names of pop-ups, the deepest first.
std::optional<NamedMenu> findMenu(VIEWER& viewer, uint16_t level, VALUE path);

// With a name or caption as the script gave it.
void raiseMenuError(ScriptError error, std::string_view name);

}

// From what a script says to a menu, a pop-up or an item of a bar.

#include "runtime/language/inner/menupaths.h"

#include "runtime/machine/routines.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/viewer.h"
#include "runtime/viewers/menus.h"

namespace runtime {
namespace {

std::optional<MenuPlace> required(std::optional<MenuPlace> found, std::string_view name, ScriptError ifMissing)
{
    // A name of which MakeMenuItemName leaves nothing is reported as a bad name rather than a
    // missing entry.
    if (!found)
        raiseMenuError(MakeMenuItemName(name).empty() ? ScriptError::BadMenuName : ifMissing, name);
    return found;
}

MENUBAR* barAt(VIEWER& viewer, MenuLevel level)
{
    // This level has no bar here and raises no error, so a script's command for it does nothing.
    if (level == MenuLevel::Author)
        return nullptr;
    MENUBAR* const bar = level == MenuLevel::Current ? GetMenuBar(viewer) : viewer.menuRec;
    // The level comes from a script as a bare number; the comparison refuses numbers beyond Both
    // even if there is a bar.
    if (bar && level <= MenuLevel::Both)
        return bar;
    raiseError(SeverityValue, ScriptError::NotAMenuLevel, emptyValue);
    return nullptr;
}

}

std::optional<MenuPlace> NamedMenu::item(std::string_view name) const
{
    return required(findMenuItem(bar, menu, name), name, ScriptError::NotAMenuItem);
}

std::optional<MenuPlace> NamedMenu::popup(std::string_view name) const
{
    return required(findPopup(bar, menu, name), name, ScriptError::NotAMenu);
}

void NamedMenu::changed() const
{
    bar.edited = true;
    // A changed pop-up is drawn anew when it opens. Only the bar itself has to be shown again, and
    // only if it is the one in use.
    if (isBar() && &bar == GetMenuBar(viewer))
        ShowMenuBar(viewer);
}

std::optional<NamedMenu> findMenu(VIEWER& viewer, uint16_t level, VALUE path)
{
    MENUBAR* const bar = barAt(viewer, MenuLevel{level});
    std::vector<VALUE> names;
    if (!bar || (path != emptyValue && !ForEachListItem(path, [&](VALUE name) { return names.push_back(name), true; })))
        return {};
    NamedMenu named{viewer, *bar, bar->menu};
    // The path names the innermost menu first. With "Recent,File", File is looked up in the bar
    // and Recent inside File. An empty path stays at the bar; an empty name ends the walk where it
    // stands.
    for (auto name = names.rbegin(); name != names.rend() && *name != emptyValue; ++name) {
        const std::optional<MenuPlace> popup = named.popup(textOfValue(*name));
        // popup() has raised the error already.
        if (!popup)
            return {};
        named.menu = popup->popup();
    }
    return named;
}

void raiseMenuError(ScriptError error, std::string_view name)
{
    if (VALUE text; newString(&environment, &text, name))
        raiseError(SeverityValue, error, text);
}

}

// The life of a menu bar: it is made empty, filled from a resource, filled anew when a script
// restores it, and freed. A resource that can't be used leaves the bar as it was.

#include "runtime/viewers/menus.h"

#include "base/model/resources.h"
#include "base/model/store.h"
#include "common/globalblock.h"
#include "pcode/property.h"
#include "platform/menu.h"
#include "platform/window.h"
#include "runtime/shared/needs.h"
#include "runtime/shared/state.h"
#include "runtime/shared/viewer.h"
#include "runtime/viewers/inner/menus.h"

#include <memory>

namespace runtime {
namespace {

constexpr MenuSource readersMenus{readersMenuBar}, previewMenus{802};

std::unique_ptr<MENUBAR> previewBar;

bool fail(ErrorCode error)
{
    raiseError(SeverityValue, error, emptyValue);
    return false;
}

// For the user a damaged bar is one that could not be made.
bool failAsDamaged() { return fail(Status::NoMemory); }

bool addItem(MENUBAR& bar, HMENU menu, const MenuEntry& entry)
{
    if (entry.flags & MF_SEPARATOR)
        return AppendMenu(menu, entry.flags, 0, nullptr);
    const uint16_t id = addMenuItem(bar, entry.name, entry.help);
    if (!id)
        return fail(Status::TableFull);
    for (const uint16_t key : entry.keys)
        bar.keys.emplace(key, id);
    return AppendMenu(menu, entry.flags, id, entry.caption.c_str());
}

// Takes the entries of one level off the front. The limit on pop-ups is one on the depth too.
bool addLevel(MENUBAR& bar, HMENU menu, std::span<const MenuEntry>& rest)
{
    for (bool ended = false; !ended;) {
        if (rest.empty())
            return failAsDamaged();
        const MenuEntry& entry = rest.front();
        rest = rest.subspan(1);
        ended = entry.flags & MF_END;
        if (!(entry.flags & MF_POPUP)) {
            if (!addItem(bar, menu, entry))
                return false;
            continue;
        }
        const HMENU popup = CreatePopupMenu();
        if (!AppendMenu(menu, entry.flags & ~MF_SEPARATOR, popup, entry.caption.c_str()))
            return fail(ScriptError::NoMemoryForMenu);
        if (!AddPopupEntry(bar, popup, entry.name, entry.help))
            return fail(ScriptError::TooManyMenus);
        if (!addLevel(bar, popup, rest))
            return false;
    }
    return true;
}

bool fill(MENUBAR& bar, MenuSource source)
{
    if (!source.id && !source.book)
        return true;
    const Result<HGLOBAL> data = ask(ResMgrExtract, ResourceType::Menu, source.id, source.book);
    if (!data)
        return fail(data.status());
    const auto entries = readMenuDefinition(GlobalBlock(*data).bytes());
    if (!entries)
        return failAsDamaged();
    std::span<const MenuEntry> rest = *entries;
    return rest.empty() || addLevel(bar, bar.menu, rest);
}

std::optional<MenuSource> sourceOf(VALUE viewerObject)
{
    RESREF resource;
    if (!getProperty(currentViewer().instance, viewerObject, Property::MenuBar, &resource))
        return {};
    return MenuSource{resource.id, resource.book};
}

}

MENUBAR::MENUBAR() : menu(CreateMenu()) {}

MENUBAR::~MENUBAR() { DestroyMenu(menu); }

bool LoadMenuBarResource(MENUBAR& bar)
{
    MENUBAR fresh;
    // The command of an old item may still be on its way, and must not mean a new one.
    fresh.lastItemId = bar.lastItemId;
    if (!fill(fresh, bar.source))
        return false;
    std::swap(bar.menu, fresh.menu);
    bar.items = std::move(fresh.items);
    bar.popups = std::move(fresh.popups);
    bar.keys = std::move(fresh.keys);
    bar.lastItemId = fresh.lastItemId;
    bar.edited = false;
    return true;
}

bool RestoreMenuBar(MENUBAR& bar) { return !bar.edited || LoadMenuBarResource(bar); }

MENUBAR* NewMenuBar(bool hidden)
{
    MENUBAR* const bar = new (std::nothrow) MENUBAR;
    if (bar) {
        bar->source = readersMenus;
        bar->hidden = hidden;
    }
    return bar;
}

void FreeMenuBar(MENUBAR* bar) { delete bar; }

bool LoadBookMenuBar(VALUE viewerObject, MENUBAR* bar)
{
    const std::optional<MenuSource> source = sourceOf(viewerObject);
    if (!source)
        return false;
    bar->source = *source;
    if (LoadMenuBarResource(*bar))
        return true;
    if (!scriptRuns())
        ReportPendingScriptError();
    return false;
}

void RefreshBookMenuBarRef(VIEWER& viewer)
{
    MenuSource& held = viewer.menuRec->source;
    if (const auto now = held.book ? sourceOf(viewer.viewerRef) : std::nullopt; now && now->book)
        held.book = now->book;
}

void SetViewerMenuBar(VIEWER& viewer, MENUBAR* bar)
{
    FreeMenuBar(std::exchange(viewer.menuRec, bar));
    bar->edited = false;
}

void ReleaseMainMenuBars()
{
    SetMenu(mainViewer().hwndFrame, 0);
    FreeMenuBar(std::exchange(mainViewer().menuRec, nullptr));
    previewBar.reset();
}

MENUBAR* GetMenuBar(const VIEWER& viewer)
{
    if (!state.previewed || !isMainViewer(viewer))
        return viewer.menuRec;
    if (!previewBar) {
        previewBar = std::make_unique<MENUBAR>();
        previewBar->source = previewMenus;
        LoadMenuBarResource(*previewBar);
    }
    return previewBar.get();
}

}

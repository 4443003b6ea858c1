// What a viewer's frame wears: menu bar, system menu, icons, and the name of its book.

#include "runtime/viewers/viewerwindows.h"

#include "base/model/resources.h"
#include "base/store/objectvalues.h"
#include "base/tables/storemessage.h"
#include "pcode/property.h"
#include "platform/image.h"
#include "platform/memory.h"
#include "platform/menu.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/needs.h"
#include "runtime/shared/state.h"
#include "runtime/shared/storecalls.h"
#include "runtime/viewers/framestyles.h"
#include "runtime/viewers/geometry.h"
#include "runtime/viewers/inner/layout.h"
#include "runtime/viewers/menus.h"
#include "runtime/viewers/pathtext.h"
#include "runtime/viewers/viewerprops.h"

namespace runtime {
namespace {

// Puts menu bar, system menu and icons on a viewer's frame and frees what they replace.
// ReloadViewerMenuBar loads a bar and shows it through ShowViewerMenuBar, or defers it while the
// screen is locked. Icons take two steps: RefreshViewerIcon asks the store for a handle, then
// SetViewerIconResource adds a big and a small one from the book's resource.
constexpr WPARAM smallIcon = 0, bigIcon = 1;

void clearIcons(VIEWER& viewer)
{
    SendMessage(viewer.hwndFrame, WM_SETICON, bigIcon, 0);
    SendMessage(viewer.hwndFrame, WM_SETICON, smallIcon, 0);
    // The frame has let go of its icons above, so they can be destroyed. The default icon belongs
    // to state and must outlive the viewer.
    for (HICON* const icon : {&viewer.hIcon, &viewer.hIconBig, &viewer.hIconSmall})
        if (const HICON old = std::exchange(*icon, 0); old && old != state.defaultIcon)
            DestroyIcon(old);
    viewer.pending.icon = false;
}

// The data of an icon resource are a whole icon file behind a header.
HICON iconOfSize(HGLOBAL data, SIZE size)
{
    constexpr size_t header = 8;
    const auto* const bytes = static_cast<const std::byte*>(GlobalLock(data));
    const size_t length = GlobalSize(data);
    // A resource that can't be locked, or that holds no more than the header, gives 0.
    const HICON icon = bytes && length > header ? CreateIconFromFile({bytes + header, length - header}, size) : 0;
    GlobalUnlock(data);
    return icon;
}

void wear(VIEWER& viewer, WPARAM which, HICON& kept, HICON icon)
{
    SendMessage(viewer.hwndFrame, WM_SETICON, which, icon);
    // Destroyed only after WM_SETICON has replaced it, so the frame doesn't draw a dead handle.
    if (const HICON old = std::exchange(kept, icon))
        DestroyIcon(old);
}

}

void ShowViewerMenuBar(VIEWER& viewer)
{
    const bool hasNone = viewer.borderStyle == ViewerBorder::DialogFrame || FrameStyleOf(viewer) != FrameStyle::System;
    if (state.previewed && isMainViewer(viewer))
        return;
    // A menu bar takes its height from the client area, so the fit is set up before SetMenu and
    // restored after it.
    PageFit fit(viewer);
    SetMenu(viewer.hwndFrame, hasNone || !viewer.menuRec ? 0 : shownMenuOf(viewer.menuRec));
    fit.restore();
}

bool ReloadViewerMenuBar(VIEWER& viewer)
{
    MENUBAR* const bar = NewMenuBar(false);
    if (!bar)
        return false;
    // The main viewer keeps its old bar if loading fails. Any other viewer goes on with the new
    // one, whatever was loaded into it.
    if (!LoadBookMenuBar(viewer.viewerRef, bar) && isMainViewer(viewer)) {
        FreeMenuBar(bar);
        return false;
    }
    SetViewerMenuBar(viewer, bar);
    if (isScreenLocked(viewer))
        deferMenuBar(bar);
    else
        ShowViewerMenuBar(viewer);
    return true;
}

void ResetSystemMenu(VIEWER& viewer)
{
    if (GetWindowLong(viewer.hwndFrame, GWL_STYLE) & WS_SYSMENU) {
        // With true, Windows throws away the changed copy and goes back to its standard menu, so
        // entries deleted for an earlier state return.
        GetSystemMenu(viewer.hwndFrame, true);
        const bool isDialog = viewer.borderStyle == ViewerBorder::DialogFrame && viewer.captionBar == CaptionBar::Normal
            && viewer.state == ViewerState::Normal;
        if (isDialog || viewer.state == ViewerState::LockMinimized) {
            const HMENU menu = GetSystemMenu(viewer.hwndFrame, false);
            // From the end, since a deletion moves up the positions behind it.
            for (int position = GetMenuItemCount(menu); position-- > 0;)
                if (const uint32_t command = GetMenuItemID(menu, position); command != SC_MOVE && command != SC_CLOSE)
                    DeleteMenu(menu, uint32_t(position), MF_BYPOSITION);
        }
    }
    ShowViewerMenuBar(viewer);
}

void RefreshViewerIcon(VIEWER& viewer)
{
    if (viewer.hIcon)
        clearIcons(viewer);
    const Result<ARG> icon = sendMessage(viewer.instance, viewer.viewerRef, StoreMessage::GetIconHandle);
    viewer.hIcon = icon ? HICON(*icon) : 0;
    SetViewerIconResource(viewer);
    // After SetViewerIconResource, which does nothing without hIcon: a viewer that falls back to
    // the default icon gets no resource icons.
    if (!viewer.hIcon && isMainViewer(viewer))
        viewer.hIcon = state.defaultIcon;
}

void SetViewerIconResource(VIEWER& viewer)
{
    if (!viewer.hIcon)
        return;
    viewer.pending.icon = viewer.captionBar == CaptionBar::Thin;
    RESREF icon;
    if (!getProperty(viewer.instance, viewer.viewerRef, Property::Icon, &icon) || !icon.book)
        return;
    const Result<HGLOBAL> data = ask(ResMgrExtract, ResourceType::Icon, icon.id, icon.book);
    if (!data)
        return;
    // The small icon is tried only once the big one has been made.
    if (const HICON big = iconOfSize(*data, {GetSystemMetrics(SM_CXICON), GetSystemMetrics(SM_CYICON)})) {
        wear(viewer, bigIcon, viewer.hIconBig, big);
        wear(viewer, smallIcon, viewer.hIconSmall,
             iconOfSize(*data, {GetSystemMetrics(SM_CXSMICON), GetSystemMetrics(SM_CYSMICON)}));
    }
    GlobalFree(*data);
}

void ResetViewerResources(VIEWER& viewer)
{
    clearIcons(viewer);
    if (!isMainViewer(viewer) && viewer.menuRec) {
        // The bar leaves the window before it is freed.
        SetMenu(viewer.hwndFrame, 0);
        FreeMenuBar(std::exchange(viewer.menuRec, nullptr));
    }
    if (const HPALETTE palette = std::exchange(viewer.palette, 0))
        DeleteObject(palette);
    // So that no new one is made.
    viewer.paletteValid = true;
}

std::string GetViewerTitleText(const VIEWER& viewer, size_t limit)
{
    constexpr size_t shortest = 3, longest = 311;
    VALUE name = emptyValue;
    if (kindOf(viewer.bookRef) != KindCdbBook || !OBJECTname(&environment, &name, viewer.bookRef, NameWithBook))
        return {};
    std::string_view quoted = textOf(&environment, name);
    // Drops all before the first quotation mark: book "a.vlk" becomes "a.vlk" with its marks.
    // Without a mark, find gives npos, min makes that the whole length, and the empty rest fails
    // the test for shortest below.
    quoted.remove_prefix(std::min(quoted.find('"'), quoted.size()));
    return quoted.size() >= shortest && quoted.size() <= longest ? ShortenPathText(quoted, limit, true) : "";
}

}

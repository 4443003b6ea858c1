// From a Viewer object to its window. The main viewer keeps its frame from book to book and
// only takes on each one's settings.

#include "runtime/viewers/viewerwindows.h"

#include "base/display/paint.h"
#include "base/display/view.h"
#include "base/model/instance.h"
#include "base/model/pagerequests.h"
#include "base/store/objectvalues.h"
#include "base/tables/objectclass.h"
#include "base/tables/storemessage.h"
#include "common/guards.h"
#include "pcode/property.h"
#include "runtime/machine/bridge.h"
#include "runtime/shared/errorbox.h"
#include "runtime/shared/needs.h"
#include "runtime/shared/patience.h"
#include "runtime/shared/state.h"
#include "runtime/shared/storecalls.h"
#include "runtime/viewers/geometry.h"
#include "runtime/viewers/inner/layout.h"
#include "runtime/viewers/leaving.h"
#include "runtime/viewers/menus.h"
#include "runtime/viewers/needs.h"
#include "runtime/viewers/notices.h"
#include "runtime/viewers/statusbar.h"
#include "runtime/viewers/viewerprops.h"

namespace runtime {
namespace {

struct Settings : ViewerSettings {
    char captionText[128] = {};

    bool read(VALUE viewerObject)
    {
        caption = captionText;
        captionSize = sizeof captionText;
        return storeSend(viewerObject, StoreMessage::GetWindowSettings, static_cast<ViewerSettings*>(this))
            && !environment.severity;
    }
};

// While a script runs, it is the one that fails.
uint32_t errorsBefore = 0;  // the windows of a book that opens

void reportOutsideScripts()
{
    if (!scriptRuns() && environment.severity > SeverityAbort)
        ReportPendingScriptError();
}

Reference findPage(const std::string& text, VALUE book, const VIEWER& viewer)
{
    VALUE found = noValue;
    CDBValueLayerFromStrBook(&environment, &found, text.c_str(), uint16_t(text.size()), book, viewer.instance);
    return Reference(found);
}

Reference defaultPageOf(const VIEWER& viewer, VALUE book)
{
    const auto name = storeGet(viewer.viewerRef, Property::DefaultPage, static_cast<ENVPACKET*>(&environment));
    const std::string text(name ? textOf(&environment, valueIn(*name)) : "");
    if (text.empty())
        return {};
    Reference page = findPage(text, book, viewer);
    if (!page) {
        ResetScriptError();
        raiseError(SeverityValue, ScriptError::BadDefaultPage, valueIn(*name));
        ReportPendingScriptError();
        return {};
    }
    if (CdbSameVALUEP(*page, book, Same::Book))
        return page;
    STATUS status;
    const Reference otherBook(CdbBookOfVALUE(&status, *page));
    if (CheckBookScriptAccess(*otherBook))
        return page;
    ResetScriptError();
    return {};
}

Reference firstPageOf(const VIEWER& viewer)
{
    STATUS status;
    const Reference book(CdbBookOfVALUE(&status, viewer.viewerRef));
    if (Reference page = defaultPageOf(viewer, *book))
        return page;
    VALUE first = noValue;
    CDBValueNewLayerRef(&environment, &first, *book, ObjectClass::Page, PageBy::Index, 0);
    return Reference(first);
}

VIEWER* makeFrame(VALUE viewerObject, const Settings& settings, const VIEWER& parent)
{
    WindowStyles styles =
        ComputeViewerStyles(settings.style, settings.defaultType, settings.borderStyle, settings.captionBar, false);
    styles.style |= WS_CLIPCHILDREN | WS_CLIPSIBLINGS;
    if (settings.alwaysOnTop && !environment.isGuests)
        styles.extended |= WS_EX_TOPMOST;
    if (settings.defaultState == ViewerState::Maximized)
        styles.style |= WS_MAXIMIZE;
    if (settings.defaultState == ViewerState::Minimized || settings.defaultState == ViewerState::LockMinimized)
        styles.style |= WS_MINIMIZE;

    STATUS status;
    const CDBID instance =
        ZaCdbCreateInstance(&status, ZarandNotifyProc, 1, uint8_t(imageMemoryModelOf(settings.imageBuffers)));
    if (status)
        return nullptr;
    ViewerCreation creation{viewerObject, instance, parent.inheritWord, settings};
    const HWND above = settings.defaultType == ViewerType::Child ? parent.hwndClient : parent.hwndFrame;
    return ViewerFromWindow(CreateWindowEx(styles.extended, viewerFrameClass, settings.captionText, styles.style, 0, 0,
                                           0, 0, above, 0, state.module, &creation));
}

void equip(VIEWER& viewer, const Settings& settings)
{
    SetViewerTileSide(viewer, settings.tile, 0);
    ReloadViewerMenuBar(viewer);
    RefreshViewerIcon(viewer);
    ResetSystemMenu(viewer);
    ZaCdbDisplayState(viewer.instance, DISPLAY_CLEAR | DISPLAY_AUTHOR_MODE, 0);
    if (viewer.readerStatusBar)
        ShowStatusBar(viewer, true, true);
}

bool showFirstPage(VIEWER& viewer, const Settings& settings)
{
    const Reference page = firstPageOf(viewer);
    if (!page || !placeNewViewer(viewer, settings, *page) || environment.severity)
        return false;
    InitViewerTracking(viewer);
    if (!ViewerGoToObject(*page, viewer)) {
        // A handler that ends the scripts doesn't keep the window from opening, and one that
        // closes the window again doesn't end the script that opened it.
        if (environment.severity != SeverityAbort || (viewer.noPageYet && !viewer.closed))
            return false;
        ResetScriptError();
    }
    if (viewer.closed)
        return false;
    PageMouseDispatch(viewer, MouseStop);
    return true;
}

HWND open(VALUE viewerObject, VIEWER& parent)
{
    Settings settings;
    if (!settings.read(viewerObject))
        return 0;
    VIEWER* const viewer = makeFrame(viewerObject, settings, parent.closed ? mainViewer() : parent);
    if (!viewer)
        return 0;
    AtExit destroy([&] {
        // Closing a book resets the script error, and the caller is to learn this one.
        const ENVPACKET failed = environment;
        destroyViewer(*viewer);
        if (failed.severity)
            std::tie(environment.severity, environment.code, environment.text) =
                std::tie(failed.severity, failed.code, failed.text);
    });
    equip(*viewer, settings);
    if (!showFirstPage(*viewer, settings))
        return 0;
    destroy.cancel();
    return viewer->hwndFrame;
}

}

void InitMainViewer(uint16_t instance, uint32_t inheritWord)
{
    VIEWER& viewer = mainViewer() = {};
    viewer.instance = instance;
    viewer.inheritWord = inheritWord;
    viewer.menuRec = NewMenuBar(false);
    InitViewerTracking(viewer);
    SetCurrentViewer(&viewer);
}

void SetUpMainViewer(bool keepMenu)
{
    VIEWER& viewer = mainViewer();
    if (!viewer.hwndFrame || state.previewed || viewer.viewerRef == noValue)
        return;
    STATUS status;
    CdbRegisterInstWindow(&status, viewer.instance, viewer.hwndClient, viewer.viewerRef);
    viewer.windowOpened = viewer.moveUntold = viewer.sizeUntold = false;

    Settings settings;
    if (!settings.read(viewer.viewerRef))
        return reportOutsideScripts();
    if (state.pendingShow == SW_SHOWMINNOACTIVE)
        settings.defaultState = ViewerState::Minimized;
    else if (settings.defaultState == ViewerState::None)
        settings.defaultState = state.pendingShow == SW_SHOWMAXIMIZED ? ViewerState::Maximized : viewer.state;
    if (state.launched && state.hostWindow && GetParent(viewer.hwndFrame) == state.hostWindow)
        settings.defaultType = ViewerType::Child;

    applySettings(viewer, settings);
    ViewerSend(nullptr, viewer.viewerRef, ViewerOperation::Restyle);
    CdbSetImageMemoryModel(&status, viewer.instance, imageMemoryModelOf(settings.imageBuffers));
    if (viewer.readerStatusBar || viewer.statusBar.window)
        ShowStatusBar(viewer, viewer.readerStatusBar, false);
    // The book opens all the same, also for a script.
    if (!keepMenu && !ReloadViewerMenuBar(viewer) && environment.severity > SeverityAbort)
        ReportPendingScriptError();
    RefreshViewerIcon(viewer);
    SetViewerState(viewer, settings.defaultState, true);
    if (const Reference page = firstPageOf(viewer))
        placeNewViewer(viewer, settings, *page);
}

HWND OpenViewer(VALUE viewerObject, VIEWER& parent)
{
    const VIEWER* const before = ViewerFromVALUE(viewerObject);
    if (before && !before->closing)
        return before->hwndFrame;
    if (before)
        raiseError(SeverityNumber, ScriptError::ViewerIsClosing);
    VALUEobjRefToCdbValue(&environment, &viewerObject);
    const HWND frame = before || !mayHoldUp() ? 0 : open(viewerObject, parent);
    if (!frame)
        reportOutsideScripts();
    return frame;
}

void RegisterOpenBookEnum()
{
    errorsBefore = errorBoxesShown;
    storeSend(mainViewer().bookRef, StoreMessage::EnumViewers, reinterpret_cast<ARG>(&EnumWinsForOpen));
}

int EnumWinsForOpen(BookEnumeration*, uint32_t id)
{
    // There may be hundreds. Who has read why three don't open needs no more of that, but the others open.
    constexpr uint32_t patience = 3;
    const Replaced hidden(errorsStayHidden, errorsStayHidden || errorBoxesShown - errorsBefore >= patience);
    const Result<Reference> object =
        askReference(CdbCreateGraphicRef, mainViewer().bookRef, ObjectClass::Viewer, ObjectBy::Id, id);
    if (!object)
        return 0;
    if (storeGet(**object, Property::AutoShow).value_or(0) && !storeGet(**object, Property::HideOnReader).value_or(0))
        ViewerSetProp(nullptr, **object, Property::Visible, true, showFromMainViewer);
    return 1;
}

void CloseBookViewers(VALUE book, VIEWER& keep)
{
    if (isMainViewer(keep))
        ResetViewerResources(keep);
    EnableWindow(keep.hwndFrame, true);
    destroyViewers([&](const VIEWER& viewer) {
        return &viewer != &keep && !viewer.closing && CdbSameVALUEP(viewer.viewerRef, book, Same::Book);
    });
}

void destroyViewers(const std::function<bool(const VIEWER&)>& isMeant)
{
    std::vector<VIEWER*> open;
    for (VIEWER& viewer : Viewers(ViewersButMain))
        open.push_back(&viewer);
    for (VIEWER* const viewer : open)
        if (FindViewerSlot(viewer) && !viewer->closed && isMeant(*viewer))
            destroyViewer(*viewer);
}

bool destroyViewer(VIEWER& viewer)
{
    const Farewell farewell;
    // A window takes those below it along.
    if (GetParent(state.mainFrame) == viewer.hwndFrame) {
        SetViewerParent(mainViewer(), 0);
        if (const std::optional<HWND> noted = std::exchange(mainViewer().pending.parent, {}))
            SetWindowLong(state.mainFrame, GWL_HWNDPARENT, *noted);
    }
    DestroyWindow(viewer.hwndFrame);
    return !farewell.wasCutShort();
}

void applySettings(VIEWER& viewer, const ViewerSettings& settings)
{
    if (!isMainViewer(viewer) && settings.defaultState != ViewerState::None)
        viewer.state = settings.defaultState;
    viewer.viewerType = settings.defaultType;
    viewer.borderStyle = settings.borderStyle;
    viewer.captionBar = settings.captionBar;
    viewer.alwaysReader = settings.alwaysReader && !isMainViewer(viewer);
    viewer.capturesMouse = settings.autoClose;
    viewer.noKeepFocus = settings.revertFocus;
    viewer.scrollBarsWanted = settings.style & ViewerScrolling;
    viewer.readerStatusBar = settings.readerStatusBar;
    viewer.authorStatusBar = settings.authorStatusBar;
    viewer.useWorkspaceColour = settings.useWindowsColors;
    viewer.frameColour = settings.matColor;
    viewer.failedAuthorPassword = false;
}

}

// What the store tells a viewer, and what it asks. Notices come in the middle of store calls.

#include "runtime/viewers/notices.h"

#include "base/model/pagerequests.h"
#include "base/model/resources.h"
#include "base/store/objectvalues.h"
#include "base/tables/notice.h"
#include "base/tables/objectclass.h"
#include "base/tables/storemessage.h"
#include "generated/scriptmessage.h"
#include "pcode/property.h"
#include "pcode/routinecalls.h"
#include "platform/input.h"
#include "runtime/machine/bridge.h"
#include "runtime/machine/storerequests.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/messagebox.h"
#include "runtime/shared/mouse.h"
#include "runtime/shared/references.h"
#include "runtime/shared/state.h"
#include "runtime/shared/storecalls.h"
#include "runtime/viewers/geometry.h"
#include "runtime/viewers/inner/input.h"
#include "runtime/viewers/inner/windows.h"
#include "runtime/viewers/leaving.h"
#include "runtime/viewers/needs.h"
#include "runtime/viewers/viewerprops.h"
#include "util/units.h"

namespace runtime {

int creationNesting = 0;

namespace {

void viewChanged(VIEWER& viewer)
{
    if (!state.previewed)
        viewer.barsStale = true;
    MSG waiting;
    if (viewer.barsStale && !isScreenLocked(viewer)
        && !PeekMessage(&waiting, viewer.hwndFrame, ShellRefreshBars, ShellRefreshBars, PM_NOREMOVE))
        PostMessage(viewer.hwndFrame, ShellRefreshBars, 0, 0);
}

void pageSizeChanged(VIEWER& viewer, SIZE pixels)
{
    if (pixels == SIZE{viewer.pageWidthPx, viewer.pageHeightPx})
        return;
    viewer.pageWidthPx = pixels.cx;
    viewer.pageHeightPx = pixels.cy;
    if (IsIconic(viewer.hwndFrame)) {
        viewer.pending.layout = true;
        return;
    }
    const bool fitFrame = viewer.state == ViewerState::Normal && viewer.viewerRef != noValue
        && storeGet(viewer.viewerRef, Property::AutoSize).value_or(0);
    ViewerSizeChanged(viewer, fitFrame, viewer.centred);
}

void pageListChanged(VIEWER& viewer, PageListChange change, uint32_t where)
{
    if (change == PageListChange::Reordered) {
        ObjectFacts facts;
        STATUS status;
        CdbQueryVALUE(&status, viewer.pageRef, &facts);
        if (!status)
            viewer.pageIndex = facts.layerIndex;
        return;
    }
    viewer.pageIndex = pageIndexAfter(viewer.pageIndex, change, where);
    if (!isMainViewer(viewer))
        return;
    if (change == PageListChange::Deleted)
        SendMessage(state.mainFrame, ShellForgetPage, 1, where);
    followPageListInHistory(change, where);
}

void selectionChanged(VIEWER& viewer, const SelectionInfo& selection, const OBJATTRS* detail)
{
    viewer.selection = selection;
    const bool oneObject = selection.count == 1 && selection.kind != int32_t(ObjectClass::Page);
    viewer.selectionDetail = oneObject && detail ? *detail : OBJATTRS{};
    if (selection.count > 0 && viewer.selectionDetail.font.face().empty())
        viewer.selectionDetail.font = state.newObjectDefaults.font;
}

void focusChanged(VIEWER& viewer, const FocusInfo& focus)
{
    viewer.focus = focus;
    viewer.focusCached = false;
    CdbDerefVALUE(std::exchange(viewer.focusRef, noValue));
}

void paletteChanged(VIEWER& viewer)
{
    viewer.paletteValid = false;
    InvalidateRect(viewer.hwndClient, nullptr, false);
}

void resourceChanged(VIEWER& viewer, ResourceType type, ARG id)
{
    const bool minimised = IsIconic(viewer.hwndFrame);
    if (type == ResourceType::Icon)
        RefreshViewerIcon(viewer);
    else if (type == ResourceType::Menu)
        ReloadViewerMenuBar(viewer);
    else if (type == ResourceType::Palette && !minimised)
        viewer.paletteValid = false;
    if (type == (minimised ? ResourceType::Icon : ResourceType::Palette))
        InvalidateRect(viewer.hwndFrame, nullptr, true);
    if (state.resourceDialog)
        SendMessage(state.resourceDialog, ShellResourceChanged, WPARAM(type), id);
}

void invalidatePagePixels(const VIEWER& viewer, RECT area)
{
    OffsetRect(&area, -viewer.scrollX, -viewer.scrollY);
    const int zoom = viewer.magnification;
    area = {area.left * zoom, area.top * zoom, area.right * zoom, area.bottom * zoom};
    InvalidateRect(viewer.hwndClient, &area, false);
}

void objectEvent(const VIEWER& viewer, const ObjectEvent& event)
{
    const ScriptMessage message{event.message};
    // What he chooses in a list that has dropped down doesn't come by way of the page.
    std::optional<AnsweringUser> answering;
    if (message == ScriptMessage::SelectChange && !scriptRuns())
        answering.emplace();
    // Later: the store is still looking for the mnemonic.
    if (message == ScriptMessage::KeyMnemonic) {
        Reference object(CdbRefVALUE(event.object));
        if (PostMessage(viewer.hwndFrame, ShellClickObject, WPARAM(event.first), toArg(*object)))
            object.release();
        return;
    }
    std::vector<VALUE> arguments;
    if (message == ScriptMessage::ButtonClick)
        arguments = {pointValue(pointIn(event.first)), keyIsDown(VK_SHIFT), keyIsDown(VK_CONTROL)};
    else if (message == ScriptMessage::SelectChange)
        newString(&environment, &arguments.emplace_back(emptyValue),
                  event.first ? pointerIn<const char>(event.first) : "");
    const SendRequest request{event.object, arguments};
    SendMessage(viewer.hwndFrame, ShellSendMessage, event.message, toArg(&request));
}

bool setObjectBounds(const ObjectBounds& request)
{
    const auto [left, top, right, bottom] = request.bounds;
    for (const VALUE layer : {environment.currentPage, environment.currentBackground})
        if (const auto object = askReference(CdbCreateGraphicRef, layer, request.objectClass, ObjectBy::Id, request.id))
            return storeSet(**object, Property::Bounds, packed({left, top}), packed({right, bottom})).has_value();
    return false;
}

// An untitled book is named by two quotes.
bool tellCurrentBook(CurrentBook& answer)
{
    VALUE name;
    const VALUE book = mainViewer().bookRef;
    if (kindOf(book) != KindCdbBook)
        return false;
    answer.book = book;
    if (!CDBValueBookToString(&environment, &name, book))
        return false;
    const std::string_view text = textOf(&environment, name);
    if (text.size() > 2 && text.ends_with('"')) {
        answer.status = 0;
        if (!text.ends_with("\"\"")) {
            answer.failed = true;
            raiseError(SeverityText, ScriptError::NotABook, "");
        }
    }
    return true;
}

ARG fileRequest(ARG request)
{
    return pcode::mayReach(pcode::Reach::Outside) ? FileServiceRequest(pointerIn<FileRequest>(request)) : 0;
}

// These have an answer of their own.
std::optional<ARG> answerQuestion(VIEWER& viewer, Notice notice, ARG first, ARG second)
{
    constexpr int32_t ambientBackColour = -701;
    constexpr Notice denied[] = {Notice::ExtensionQuestion1, Notice::ExtensionQuestion2, Notice::ExtensionQuestion3};
    switch (notice) {
    case Notice::ConfirmWithoutUndo:
        return !isScreenLocked(viewer)
            && RuntimeMessageBox(RuntimeText::CannotUndo, MB_OKCANCEL | MB_ICONHAND) != IDCANCEL;
    case Notice::LoadGraphicFile:
        return LoadGraphicFile(pointerIn<const char>(first), pointerIn<GRAPHICIMPORT>(second)) == 0;
    case Notice::PageToClientPoint:
        return packed(clientPointOf(viewer, pointIn(first)));
    case Notice::ScriptRequest:
        return RunScriptRequest(pointerIn<const ScriptRequest>(first), &viewer);
    case Notice::GetEnvPacket:
        return toArg(static_cast<ENVPACKET*>(&environment));
    case Notice::MayLeaveAuthorMode:
        return 1;
    case Notice::MayChangeClassTable:
        return boundSystemBooksChanged(first);
    case Notice::FileRequest:
        return fileRequest(first);
    case Notice::GetSendMessagesDefault:
        return state.sendVellumiaMessages;
    case Notice::QueryClips:
        return ClipQueryForWindows(pointerIn<const ClipQuery>(second));
    case Notice::QueryClipResource:
        return ClipResourceQuery(pointerIn<ClipResourceRequest>(first));
    case Notice::SetObjectBounds:
        return setObjectBounds(*pointerIn<const ObjectBounds>(first));
    case Notice::IsOnPage:
        return viewer.onPage;
    case Notice::GetFrameWindow:
        return currentViewer().hwndFrame;
    case Notice::LeaveEditing: {
        const uint32_t before = movesGivenUp;
        const uint16_t answer = PageMouseDispatch(viewer, MouseDropFocus);
        return movesGivenUp == before ? answer : refusesToLeave;
    }
    case Notice::GetClassSourceUse:
        return storeSend(environment.currentBook, StoreMessage::GetClassSourceUse, first, second).value_or(0);
    case Notice::GetBookVersion: {
        STATUS status;
        return ObjBookVersion(&status, pointerIn<const char>(first));
    }
    case Notice::GetCurrentBook:
        return tellCurrentBook(*pointerIn<CurrentBook>(first));
    case Notice::AreaUnpainted:
        invalidatePagePixels(viewer, *pointerIn<const RECT>(first));
        return 0;
    case Notice::BackgroundColorChanged:
        if (uint32_t(first) != viewer.bkgndQuery || viewer.pageRef == noValue)
            return 1;
        return storeSend(viewer.pageRef, StoreMessage::AmbientChanged, ambientBackColour).value_or(0);
    case Notice::IsInGenericEditMode:
    case Notice::RefusesControls:
        return 0;
    default:
        return std::ranges::count(denied, notice) ? std::optional<ARG>(0) : std::nullopt;
    }
}

// These are noted whether the screen is locked or not.
bool takeNews(VIEWER& viewer, Notice notice, ARG first, ARG second)
{
    switch (notice) {
    case Notice::SetCaret:
        SetCaret(viewer, pointIn(first), {LOWORD(second), HIWORD(second)});
        break;
    case Notice::PageSizeChanged:
        pageSizeChanged(viewer, {PXTtoCXT(LOWORD(first)), PYTtoCYT(LOWORD(second))});
        break;
    case Notice::PageListChanged:
        pageListChanged(viewer, PageListChange{LOWORD(second)}, uint32_t(first));
        break;
    case Notice::SelectionChanged:
        selectionChanged(viewer, *pointerIn<const SelectionInfo>(first), pointerIn<const OBJATTRS>(second));
        break;
    case Notice::FocusChanged:
        focusChanged(viewer, *pointerIn<const FocusInfo>(first));
        break;
    case Notice::UndoChanged:
        viewer.selection.undoState = uint32_t(first);
        break;
    case Notice::FocusRectangle:
        changeFocusRectangle(viewer, pointerIn<const RECT>(first), uint32_t(second));
        break;
    case Notice::ResourceChanged:
        resourceChanged(viewer, ResourceType{LOWORD(first)}, second);
        break;
    case Notice::ViewerSettingChanged:
        viewerSettingChanged(viewer, ViewerChange{LOWORD(first)}, second);
        break;
    case Notice::ObjectEvent:
        objectEvent(viewer, *pointerIn<const ObjectEvent>(second));
        break;
    case Notice::WantTicks:
        viewer.ticksWanted = first != 0;
        break;
    case Notice::FileDropped:
        fileWasDropped(pointerIn<const char>(first));
        break;
    case Notice::EndMouseTracking:
        viewer.mouse.generation++;
        break;
    case Notice::CreationNesting:
        creationNesting += first ? 1 : -1;
        break;
    default:
        return false;
    }
    return true;
}

// For these and all others the answer tells whether the viewer draws.
void takeDisplayNotice(VIEWER& viewer, Notice notice, ARG first, ARG second)
{
    switch (notice) {
    case Notice::ViewChanged:
        viewChanged(viewer);
        break;
    case Notice::Paint:
        if (!isScreenLocked(viewer) && !viewer.noPageYet && IsWindowVisible(viewer.hwndFrame)
            && !IsIconic(viewer.hwndFrame))
            drawRequest(viewer, *pointerIn<const PAINTREC>(first));
        break;
    case Notice::CustomColorsChanged:
    case Notice::SolidColorsChanged:
        InvalidateRect(viewer.hwndFrame, nullptr, false);
        [[fallthrough]];
    case Notice::PaletteChanged:
        paletteChanged(viewer);
        break;
    case Notice::GetMapping:
        *pointerIn<POINT>(first) = {viewer.scrollX, viewer.scrollY};
        *pointerIn<uint16_t>(second) = viewer.magnification;
        break;
    default:
        break;
    }
}

}

uint16_t pageIndexAfter(uint16_t index, PageListChange change, uint32_t where)
{
    const uint16_t position = LOWORD(where), other = HIWORD(where);
    switch (change) {
    case PageListChange::Deleted:
        return index - (position < index);
    case PageListChange::Inserted:
        return index + (position <= index);
    case PageListChange::SeveralInserted:
        return position <= index ? index + other : index;
    case PageListChange::Moved:
        if (index == position)
            return other;
        return index - (position < index && index <= other) + (other <= index && index < position);
    default:
        return index;
    }
}

ARG ZarandNotifyProc(Notice notice, ARG argument, const NoticeBlock* block)
{
    if (notice == Notice::GetHostModes) {
        *pointerIn<HostModes>(argument) = {state.launched, environment.secureMode};
        return 1;
    }
    const HWND frame = GetParent(block->window);
    if (!frame)
        return notice == Notice::GetEnvPacket ? toArg(static_cast<ENVPACKET*>(&environment)) : 1;
    VIEWER* const viewer = ViewerFromWindow(frame);
    if (!viewer)
        return 0;

    if (const std::optional<ARG> answer = answerQuestion(*viewer, notice, argument, block->second))
        return *answer;
    if (takeNews(*viewer, notice, argument, block->second))
        return 1;
    takeDisplayNotice(*viewer, notice, argument, block->second);
    return !isScreenLocked(*viewer);
}

}

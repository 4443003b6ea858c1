// The print preview: the first sheet in the main viewer's window, with a menu bar and a loop of
// its own. Each painting lays the sheet out anew from the settings, as a job would.
//
// The sheet has a window that covers the page's, with all that lies there: controls, films, child
// viewers and the caret.

#include "runtime/viewers/preview.h"

#include "common/guards.h"
#include "generated/scriptmessage.h"
#include "platform/image.h"
#include "platform/input.h"
#include "platform/text.h"
#include "runtime/books/navigation.h"
#include "runtime/dialogs/commanddialogs.h"
#include "runtime/dialogs/procedures.h"
#include "runtime/machine/bridge.h"
#include "runtime/printing/inner/printdialogs.h"
#include "runtime/printing/inner/printguides.h"
#include "runtime/printing/inner/printjob.h"
#include "runtime/shared/state.h"
#include "runtime/shared/viewer.h"
#include "runtime/viewers/geometry.h"
#include "runtime/viewers/menubar.h"
#include "runtime/viewers/menus.h"
#include "runtime/viewers/offscreen.h"
#include "runtime/viewers/statusbar.h"
#include "runtime/viewers/windowprocs.h"

#include <algorithm>

namespace runtime {
namespace {

// A page scroll also moves one line less than the window's size, so linePixels is the strip that
// stays in view.
constexpr int borderPixels = 16, linePixels = 16;
constexpr StatusPane statusPanes[] = {StatusPane::PageNumber, StatusPane::PageButtons, StatusPane::Position};

// The main viewer's frame wears what the preview needs for as long as this lives.
class [[nodiscard]] PreviewFrame {
public:
    PreviewFrame() : title_(GetWindowText(viewer_.hwndFrame))
    {
        // A minimized frame is restored before its rectangle is read, since dress would otherwise
        // take over the size of the icon.
        ShowWindow(viewer_.hwndFrame, IsIconic(viewer_.hwndFrame) ? SW_RESTORE : SW_SHOW);
        GetWindowRect(viewer_.hwndFrame, &place_);
        for (size_t i = 0; i < std::size(statusPanes); i++) {
            // The flag is read before it is cleared, so that the destructor can put each pane back
            // as it was.
            panes_[i] = GetStatusPaneFlag(viewer_, statusPanes[i]);
            SetStatusPaneFlag(viewer_, statusPanes[i], false);
        }
        SetWindowText(viewer_.hwndFrame, runtimeText(RuntimeText::PreviewTitle).c_str());
        EnableWindow(viewer_.hwndFrame, true);
        dress(&currentViewer());
        SetStatusText(viewer_, runtimeText(RuntimeText::FirstSheet).c_str());
        // The status bar is subclassed for the time of the preview, so that a double click on it
        // opens the print dialog. The procedure it had is kept for all other messages.
        statusProcedure = WNDPROC(SetWindowLong(viewer_.statusBar.window, GWL_WNDPROC, intptr_t(FontStatusWndProc)));
    }

    ~PreviewFrame()
    {
        // Goes first, while the preview that FontStatusWndProc calls still exists.
        SetWindowLong(viewer_.statusBar.window, GWL_WNDPROC, intptr_t(statusProcedure));
        SetStatusText(viewer_, nullptr);
        SetWindowText(viewer_.hwndFrame, title_.c_str());
        for (size_t i = 0; i < std::size(statusPanes); i++)
            SetStatusPaneFlag(viewer_, statusPanes[i], panes_[i]);
        EnableWindow(viewer_.hwndFrame, wasEnabled_);
        // Comes after the panes have their flags back, so that the status bar is updated with
        // them.
        dress(nullptr);
    }

    PreviewFrame(const PreviewFrame&) = delete;
    PreviewFrame& operator=(const PreviewFrame&) = delete;

    // Static because a window procedure has no object to ask. This allows for one PreviewFrame at
    // a time.
    static inline WNDPROC statusProcedure = nullptr;

private:
    void dress(const VIEWER* previewed) const
    {
        // Set before the menu bar and status bar are brought up to date, so that they already find
        // the new state.
        state.previewed = previewed;
        ShowMenuBar(viewer_);
        UpdateViewerStatusBar(viewer_, true);
        // Gives the frame the size it had before the preview, both on entry and on exit, so a
        // resize by the user during the preview is undone. Its position is left alone, and so is a
        // maximized frame.
        if (!IsZoomed(viewer_.hwndFrame))
            SetWindowPos(viewer_.hwndFrame, 0, 0, 0, widthOf(place_), heightOf(place_),
                         SWP_NOMOVE | SWP_NOZORDER | SWP_NOACTIVATE);
        ViewerSyncLayout(viewer_);
        InvalidateRect(viewer_.hwndFrame, nullptr, true);
    }

    // Must stay the first member: the initializers of title_ and wasEnabled_ use it, and members
    // are initialized in the order of their declaration.
    VIEWER& viewer_ = mainViewer();
    const std::string title_;
    const bool wasEnabled_ = IsWindowEnabled(viewer_.hwndFrame);  // not beside a modal viewer
    RECT place_;
    bool panes_[std::size(statusPanes)];
};

void DrawPreviewBackground(const Sheet& sheet, const RECT& area)
{
    FillRect(sheet.device, &area, GetStockObject(GRAY_BRUSH));
    FillRect(sheet.device, &sheet.area, GetStockObject(WHITE_BRUSH));
}

// The global settings are what is edited here. A command or a drag changes them and calls
// LayoutPreview, which works out the sheet's area and invalidates the window; the next WM_PAINT
// then draws the sheet and collects the guides that the mouse can catch.
class Preview {
public:
    Preview(const Paper& paper, CDBID view);
    ~Preview() { DestroyWindow(client_); }
    Preview(const Preview&) = delete;
    Preview& operator=(const Preview&) = delete;

    void run();
    bool has(HWND window) const { return window == client_; }
    void coverPage();
    // Just sets a flag. The loop in run ends once the message at hand is dealt with, so callers
    // still have a living object.
    void close() { closed_ = true; }
    void PreviewCommand(ScriptMessage command);
    void showPrintDialog();
    // After any change of the settings or of the window's size.
    void LayoutPreview();
    void ResetPrinterDC();
    void PaintPreview();
    bool isPainting() const { return painting_; }
    void ScrollPreview(int bar, int code, int thumb);
    void PreviewMouse(uint32_t message, POINT point);

private:
    Sheet sheetOn(HDC device) const;
    SIZE clientSize() const;
    RECT wholeSheetArea() const;
    RECT fullSizeArea();
    Status drawContents(Sheet& sheet, SheetContents& contents) const;
    void scrollTo(int bar, int position);
    void ToggleZoom();
    void SnapshotPageWindow();
    void print();
    void StartGuideDrag(POINT point);
    void MoveGuideBar(POINT point);
    void dropGuide(POINT point);
    void invertDragged() const;

    VIEWER& viewer_ = currentViewer();  // whose book is printed
    const HWND frame_ = mainViewer().hwndFrame;
    HWND client_ = 0;
    const CDBID view_;
    Paper paper_;
    bool closed_ = false, zoomed_ = false;
    bool layingOut_ = false, painting_ = false, toldOfNoMatch_ = false;
    RECT area_;                      // of the sheet, before it is scrolled
    Margins margins_;                // of the sheet as it was painted
    int scroll_[2]{}, ranges_[2]{};  // by SB_HORZ and SB_VERT; they stay while the whole sheet shows
    // In window coordinates as of the last full painting, with scrolling included. Empty while the
    // margins are hidden, so that no drag can start.
    std::vector<Guide> guides_;
    // A copy, so a painting during the drag can replace guides_ without harm.
    std::optional<Guide> dragged_;
    POINT pressed_;
    std::optional<OffScreen> snapshot_;  // while a job runs: conditions are not asked twice at a time
};

// Set for the length of run. Window procedures and refreshPreview reach the running preview
// through it.
Preview* preview = nullptr;

Preview::Preview(const Paper& paper, CDBID view) : view_(view), paper_(paper)
{
    constexpr const char* windowClass = "VellumiaSheet";
    const WNDCLASS description{.style = CS_DBLCLKS, .lpfnWndProc = PreviewClientWndProc, .lpszClassName = windowClass};
    // For a second preview the class exists already; the call then fails and the first
    // registration serves on.
    RegisterClass(&description);
    // Starts without a size and hidden until coverPage places it. Messages sent during creation
    // come before run has set the preview, so they go to DefWindowProc.
    client_ = CreateWindowEx(0, windowClass, nullptr, WS_CHILD | WS_CLIPSIBLINGS, 0, 0, 0, 0, frame_, 0, state.module,
                             nullptr);
}

void Preview::coverPage()
{
    RECT page;
    GetWindowRect(mainViewer().hwndClient, &page);
    POINT corner{page.left, page.top};
    // GetWindowRect answers in screen coordinates, but a child window is placed in those of its
    // parent's client area.
    ScreenToClient(frame_, &corner);
    SetWindowPos(client_, HWND_TOP, corner.x, corner.y, widthOf(page), heightOf(page), SWP_NOACTIVATE | SWP_SHOWWINDOW);
}

void Preview::run()
{
    // Declared before the frame and so undone after it: the status bar has its own procedure back
    // before the pointer is reset.
    const Replaced current(preview, this);
    const PreviewFrame frame;
    PrinterNames();  // to compare later ones with
    coverPage();
    LayoutPreview();
    SetFocus(mainViewer().hwndClient);
    for (MSG message; !closed_ && !viewer_.closed;) {
        if (GetMessage(&message, 0, 0, 0) <= 0) {
            // WM_QUIT has been taken off the queue here, so it is posted again for the loop
            // outside, which must end too.
            PostQuitMessage(int(message.wParam));
            break;
        }
        if (!translateMainAccelerators(message)) {
            TranslateMessage(&message);
            DispatchMessage(&message);
        }
    }
}

void Preview::PreviewCommand(ScriptMessage command)
{
    using enum ScriptMessage;
    // A command acts on the book being printed, whichever viewer has become current since.
    SetCurrentViewer(&viewer_);
    // Cases that break get a new layout at the end. Those that return need none, or have had it
    // from ResetPrinterDC or ToggleZoom.
    switch (command) {
    case Exit:
        return close();
    case AboutVellumia:
        return runAboutDialog(frame_);
    case PreviewHelp:
        tellScripts(viewer_.pageRef, PreviewHelp);
        return;
    case PrintSetup:
        if (PrintSetupDialog(frame_))
            ResetPrinterDC();
        return;
    case PrintPages:
    case PrintReport:
        print();
        break;
    case Draft:
        PrintPreviewState.draft = !PrintPreviewState.draft;
        break;
    case Zoom:
        return ToggleZoom();
    case Margins:
        settings.showMargins = !settings.showMargins;
        break;
    case Header:
    case Footer:
        EditHeaderFooter(frame_, command == Header ? Band::Header : Band::Footer);
        [[fallthrough]];
    case Border:
    case Cliptext:
        settings.changed = true;
        break;
    case Options:
        runPrintOptionsDialog(frame_, settings.printsPages());
        break;
    default:
        return;
    }
    LayoutPreview();
}

void Preview::ToggleZoom()
{
    zoomed_ = !zoomed_;
    LayoutPreview();
}

void Preview::SnapshotPageWindow()
{
    // Paints what is still pending, so that the copy shows the current sheet. This must come
    // before snapshot_ is filled, as PaintPreview draws no contents from then on.
    UpdateWindow(client_);
    const HDC shown = GetDC(client_);
    const SIZE size = clientSize();
    BitBlt(snapshot_.emplace(shown, size).context(), 0, 0, size.cx, size.cy, shown, 0, 0, SRCCOPY);
    ReleaseDC(client_, shown);
}

void Preview::print()
{
    SnapshotPageWindow();
    PrintJob(frame_);
    // From here on paintings draw the sheet again. Both callers follow with a new layout, which
    // asks for one.
    snapshot_.reset();
}

void Preview::showPrintDialog()
{
    const bool changed = settings.changed;
    const PrintChoice choice = (settings.printsPages() ? runPrintPagesDialog : runPrintReportDialog)(frame_);
    // A change made before the dialog stays marked, even if the dialog leaves the flag cleared.
    settings.changed |= changed;
    if (choice == PrintChoice::Print)
        print();
    ResetPrinterDC();
}

void Preview::ResetPrinterDC()
{
    const std::optional<Paper> paper = currentPaper();
    // Without a paper there is nothing to lay out, so the preview ends.
    if (!paper)
        return close();
    paper_ = *paper;
    LayoutPreview();
}

SIZE Preview::clientSize() const
{
    RECT client;
    GetClientRect(client_, &client);
    return {client.right, client.bottom};
}

RECT Preview::wholeSheetArea() const
{
    const SIZE client = clientSize(), paper = GetPrinterPageSize(paper_);
    const SIZE room{std::max(client.cx - 2 * borderPixels, 1), std::max(client.cy - 2 * borderPixels, 1)};
    // Takes the full height first and turns to the full width if that is too wide. A window of 632
    // by 432 leaves room for 600 by 400; paper of 12240 by 15840 then becomes 309 by 400, with its
    // corner at 161, 16.
    SIZE size{MulDiv(room.cy, paper.cx, paper.cy), room.cy};
    if (size.cx > room.cx)
        size = {room.cx, MulDiv(room.cx, paper.cy, paper.cx)};
    const POINT corner{(client.cx - size.cx) / 2, (client.cy - size.cy) / 2};
    // At least one pixel each way, since lengthOf divides by the width and height of this area.
    return {corner.x, corner.y, corner.x + std::max(size.cx, 1), corner.y + std::max(size.cy, 1)};
}

// Sets the scroll bars for it too.
RECT Preview::fullSizeArea()
{
    const SIZE perInch = state.display.perInch;
    const SIZE size{GetPrinterPageSize(paper_).cx * perInch.cx / twipsPerInch,
                    GetPrinterPageSize(paper_).cy * perInch.cy / twipsPerInch};
    const auto place = [&](int bar, int length, int room, int halfInch) {
        // A sheet that fits is centred, one that does not gets half an inch on both sides. At 96
        // pixels per inch a length of 816 in a room of 640 starts at 48 and has a range of 2 * 48
        // + 816 - 640 = 272.
        const int start = length < room ? (room - length) / 2 : halfInch;
        const int range = std::max(0, 2 * start + length - room);
        // Keeps the same part of the sheet in view when the range changes: 136 of 272 becomes 68
        // of 136. A range of zero leaves the position at zero, so nothing is lost by skipping the
        // division then.
        if (const int before = std::exchange(ranges_[bar], range))
            scroll_[bar] = MulDiv(scroll_[bar], range, before);
        SetScrollRange(client_, bar, 0, range, false);
        SetScrollPos(client_, bar, scroll_[bar], true);
        return start;
    };
    const int left = place(SB_HORZ, size.cx, clientSize().cx, perInch.cx / 2);
    const int top = place(SB_VERT, size.cy, clientSize().cy, perInch.cy / 2);
    return {left, top, left + size.cx, top + size.cy};
}

void Preview::LayoutPreview()
{
    // Scroll bars that come or go change the window's size.
    if (layingOut_)
        return;
    // ShowScrollBar can send WM_SIZE, which leads back here through PreviewClientWndProc while the
    // area is only half worked out.
    const Replaced laying(layingOut_, true);
    // Comes before the area is computed, because the bars take room from the client area.
    ShowScrollBar(client_, SB_BOTH, zoomed_);
    area_ = zoomed_ ? fullSizeArea() : wholeSheetArea();
    if (!settings.printsPages())
        ReportSheetGeometry(paper_);
    const bool marginsFixed = settings.scaling() == Scaling::ActualSize;
    // Turned off in the settings themselves, so the guides do not come back by themselves when the
    // scaling changes later.
    settings.showMargins = settings.showMargins && !marginsFixed;
    // Built anew from the settings each time. The draft flag has no other home, so it is carried
    // over.
    PrintPreviewState = {.draft = PrintPreviewState.draft,
                         .zoomed = zoomed_,
                         .border = settings.borders != 0,
                         .clipText = settings.clipText != 0,
                         .adjustsMargins = settings.showMargins != 0,
                         .marginsFixed = marginsFixed};
    InvalidateRect(client_, nullptr, false);
}

Sheet Preview::sheetOn(HDC device) const
{
    Sheet sheet{device, paper_, area_, zoomed_ ? OutputMode::FullSize : OutputMode::WholeSheet, view_, 1, margins_};
    // The scroll positions outlive a switch to the whole sheet, so they must not count there.
    if (zoomed_)
        OffsetRect(&sheet.area, -scroll_[SB_HORZ], -scroll_[SB_VERT]);
    return sheet;
}

// NotFound: no page is selected.
Status Preview::drawContents(Sheet& sheet, SheetContents& contents) const
{
    // Draws one sheet and stops. Each painting begins a new selection, so this is the first sheet
    // every time.
    const auto drawFirst = [&](Printout& printout) {
        TRY_SET(const bool any, printout.prepareSheet());
        return any ? printout.draw(sheet) : Status::NotFound;
    };
    const WaitCursor wait;
    SetCurrentViewer(&viewer_);
    TRY_SET(auto selection, BeginPageSelection());
    if (settings.printsPages()) {
        using enum PagePrintout::Drawn;
        PagePrintout pages(std::move(selection), PrintPreviewState.draft ? FramesOnly : Pages);
        TRY(drawFirst(pages));
        contents.arrangement = pages.arrangement();
    } else {
        ReportPrintout report(std::move(selection));
        TRY(drawFirst(report));
        contents.firstHeight = report.firstHeight();
    }
    return Status::Ok;
}

void Preview::PaintPreview()
{
    PAINTSTRUCT paint;
    Sheet sheet = sheetOn(BeginPaint(client_, &paint));
    DrawPreviewBackground(sheet, paint.rcPaint);
    if (snapshot_)
        BitBlt(sheet.device, 0, 0, clientSize().cx, clientSize().cy, snapshot_->context(), 0, 0, SRCCOPY);
    // The box of a condition that fails has the window painted again.
    if (snapshot_ || painting_ || IsRectEmpty(&paint.rcPaint) || IsIconic(frame_)) {
        EndPaint(client_, &paint);
        return;
    }
    const Replaced painting(painting_, true);
    SheetContents contents;
    // Drawing may enlarge these margins for a header or footer, which is why margins_ is copied
    // after drawContents: later hit tests then use the margins that are on the screen.
    sheet.margins = EffectiveMargins(paper_);
    const Status drawn = drawContents(sheet, contents);
    margins_ = sheet.margins;
    // Also over a sheet without room, so that the margins can be dragged back.
    guides_ = settings.showMargins ? guidesOf(sheet, contents) : std::vector<Guide>();
    DrawMarginGuides(sheet, guides_);
    // The painting has wiped the dragged line, so it is inverted once more; otherwise the next
    // invertDragged would add a line instead of removing it.
    if (dragged_)
        invertGuide(sheet, *dragged_);
    EndPaint(client_, &paint);
    // Dealt with after EndPaint, so that a box opens when the painting is over. The box for no
    // match comes once per preview, as each later painting would find no page again.
    if (drawn == Status::Failed)
        close();
    else if (drawn == Status::Cancelled)
        InvalidateRect(client_, nullptr, false);  // the user has ended a slow page, and may stay
    else if (drawn == Status::NotFound && !std::exchange(toldOfNoMatch_, true))
        RuntimeMessageBox(RuntimeText::NoPagesMatch, MB_ICONEXCLAMATION);
}

void Preview::ScrollPreview(int bar, int code, int thumb)
{
    const int page = (bar == SB_HORZ ? clientSize().cx : clientSize().cy) - linePixels, now = scroll_[bar];
    // Codes missing here, such as SB_THUMBTRACK, do nothing, so the sheet moves when the thumb is
    // released. The horizontal codes have the same values as these vertical ones.
    const std::pair<int, int> targets[] = {
        {SB_LINEUP, now - linePixels}, {SB_LINEDOWN, now + linePixels}, {SB_PAGEUP, now - page},
        {SB_PAGEDOWN, now + page},     {SB_THUMBPOSITION, thumb},       {SB_TOP, 0},
        {SB_BOTTOM, ranges_[bar]},
    };
    for (const auto& [asked, position] : targets)
        if (asked == code && zoomed_)
            scrollTo(bar, std::clamp(position, 0, ranges_[bar]));
}

void Preview::scrollTo(int bar, int position)
{
    SetScrollPos(client_, bar, position, true);
    // Every scroll draws the whole sheet again, so a position that stays the same must not cause a
    // painting.
    if (std::exchange(scroll_[bar], position) != position)
        InvalidateRect(client_, nullptr, false);
}

// The second time takes its line away.
void Preview::invertDragged() const
{
    const Sheet sheet = sheetOn(GetDC(client_));
    invertGuide(sheet, *dragged_);
    ReleaseDC(client_, sheet.device);
}

void Preview::StartGuideDrag(POINT point)
{
    // Finding a guide is pure geometry, so the sheet needs no device.
    dragged_ = guideAt(sheetOn(0), guides_, point);
    if (!dragged_)
        return;
    pressed_ = point;
    // Keeps the mouse messages coming when the pointer leaves the window, above all the release of
    // the button.
    SetCapture(client_);
    invertDragged();
    ShowGuideStatus(sheetOn(0), *dragged_);
}

void Preview::MoveGuideBar(POINT point)
{
    // Removes the line at its old position, so it must run before the position changes.
    invertDragged();
    const int wanted = dragged_->isVertical() ? point.x : point.y;
    // Not std::clamp, which needs least <= most. On a cramped sheet the range can be empty, and
    // then least wins: with 100 and 90, a wanted 95 gives 100.
    dragged_->position = std::max(dragged_->least, std::min(wanted, dragged_->most));
    invertDragged();
    ShowGuideStatus(sheetOn(0), *dragged_);
}

void Preview::dropGuide(POINT point)
{
    invertDragged();
    // Cleared before the settings are touched, because ApplyGuideDrag may open a message box, and
    // a painting behind it must not draw the line again.
    const Guide dropped = *std::exchange(dragged_, std::nullopt);
    ReleaseCapture();
    SetStatusText(mainViewer(), runtimeText(RuntimeText::FirstSheet).c_str());
    // A click without a move stores nothing. Otherwise it could ask for custom margins, or replace
    // a length with the one rounded to pixels.
    if (point != pressed_) {
        ApplyGuideDrag(sheetOn(0), dropped);
        LayoutPreview();
    }
}

void Preview::PreviewMouse(uint32_t message, POINT point)
{
    SetCursor(LoadCursor(0, IDC_ARROW));
    // Also runs for the release of the button, so the guide is dropped where the pointer was let
    // go.
    if (dragged_)
        MoveGuideBar(point);
    if (dragged_ && message == WM_LBUTTONUP)
        dropGuide(point);
    else if (!dragged_ && message == WM_LBUTTONDOWN)
        StartGuideDrag(point);
}

// A key sends the command itself, a menu the id of its item.
ScriptMessage commandOf(uint16_t id)
{
    const MENUBAR* const bar = GetMenuBar(mainViewer());
    const auto item = bar->items.find(id);
    return ScriptMessage{item == bar->items.end() ? id : item->second.symbol};
}

}

// A condition that changes them runs amid each painting.
void refreshPreview()
{
    if (preview && !preview->isPainting())
        preview->LayoutPreview();
}

void RunPreview()
{
    const std::optional<Paper> paper = currentPaper();
    if (!paper)
        return;
    if (settings.printsPages() && !hasRoomForPageBitmap()
        && RuntimeMessageBox(RuntimeText::NoMemoryToPreview, MB_OKCANCEL | MB_ICONASTERISK) != IDOK)
        return;
    const CurrentViewerKept viewer;
    const Replaced busy(state.busy, true);
    // The view lives until the end of this statement, which is as long as the preview draws with
    // its id.
    if (const Result<std::unique_ptr<ClonedView>> view = PreparePrinting())
        Preview(*paper, ***view).run();
    saveChangedSettings();
}

std::optional<LRESULT> PreviewFrameMessage(HWND, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    constexpr WPARAM commandBits = 0xFFF0;
    switch (message) {
    case WM_SIZE:
        if (wParam != SIZE_MINIMIZED)
            ViewerSyncLayout(mainViewer());
        return 0;
    case WM_SETFOCUS:
        return 0;
    case WM_ACTIVATEAPP:
        // He may come from setting up a printer; if so, WM_WININICHANGE follows.
        if (wParam)
            PrinterNames();
        return 0;
    case WM_SYSCOMMAND:
        // Windows uses the low four bits of this parameter itself, so they are masked off before
        // the comparison.
        if ((wParam & commandBits) != SC_CLOSE)
            break;
        [[fallthrough]];
    case WM_CLOSE:
        // Closes the preview and not the frame: the message counts as handled, so default
        // processing does not destroy the window.
        preview->close();
        return 0;
    case WM_QUERYENDSESSION:
        // Saved now, as the process may end without returning to RunPreview. The answer to Windows
        // is left to the caller.
        saveChangedSettings();
        break;
    case WM_ENDSESSION:
        if (wParam)
            state.previewed = nullptr;  // books are left with their own menus
        break;
    case WM_WININICHANGE:
        // The parameter names the changed section and may be null. Other sections do not concern
        // the paper.
        if (lParam && lstrcmpi(pointerIn<const char>(lParam), "devices") == 0)
            preview->ResetPrinterDC();
        break;
    case WM_COMMAND:
        if (!lParam)
            preview->PreviewCommand(commandOf(LOWORD(wParam)));
        return 0;
    }
    return std::nullopt;
}

LRESULT PreviewClientWndProc(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    if (!preview || !preview->has(window)) {
        // Another window with this procedure has moved or changed its size, so the sheet is fitted
        // over the page again.
        if (preview && (message == WM_SIZE || message == WM_MOVE))
            preview->coverPage();
        return DefWindowProc(window, message, wParam, lParam);
    }
    switch (message) {
    case WM_PAINT:
        preview->PaintPreview();
        return 0;
    case WM_ERASEBKGND:
        // Claims the background as erased, since PaintPreview fills all of it and erasing first
        // would flicker.
        return 1;
    case WM_SIZE:
        preview->LayoutPreview();
        return 0;
    case WM_HSCROLL:
    case WM_VSCROLL:
        preview->ScrollPreview(message == WM_HSCROLL ? SB_HORZ : SB_VERT, LOWORD(wParam), HIWORD(wParam));
        return 0;
    case WM_LBUTTONDBLCLK:
        preview->PreviewCommand(ScriptMessage::Zoom);
        return 0;
    case WM_MOUSEMOVE:
    case WM_LBUTTONDOWN:
    case WM_LBUTTONUP:
        preview->PreviewMouse(message, pointIn(lParam));
        return 0;
    }
    return DefWindowProc(window, message, wParam, lParam);
}

LRESULT FontStatusWndProc(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    if (message != WM_LBUTTONDBLCLK)
        return CallWindowProc(PreviewFrame::statusProcedure, window, message, wParam, lParam);
    preview->showPrintDialog();
    return 1;
}

}

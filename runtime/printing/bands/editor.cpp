// The dialog that edits the header or the footer. Its window "VLKHeadedit" shows the book's hidden
// page through an instance of its own, with only that field visible; every change is made in place.

#include "runtime/printing/inner/printdialogs.h"

#include "base/display/paint.h"
#include "base/tables/notice.h"
#include "base/tables/objectclass.h"
#include "common/guards.h"
#include "generated/scriptmessage.h"
#include "pcode/property.h"
#include "platform/input.h"
#include "runtime/dialogs/commanddialogs.h"
#include "runtime/dialogs/procedures.h"
#include "runtime/machine/bridge.h"
#include "runtime/machine/properties.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/state.h"
#include "runtime/shared/storecalls.h"
#include "runtime/shared/viewer.h"
#include "runtime/viewers/menus.h"
#include "runtime/viewers/preview.h"
#include "runtime/viewers/windowprocs.h"
#include "util/help.h"
#include "util/language.h"

#include <functional>

namespace runtime {
namespace {

// Lets the user edit one band's field in a dialog. EditHeaderFooter puts a BandEditor into
// `editor`, where two callbacks find it. HeadFootWndProc passes the window's messages to
// answerWindow, which turns keys, mouse and timer into focus commands for the field.
// HeaderNotifyProc passes the view's notices to answerNotice, which keeps focus and undo state and
// shows changes and caret. What either answers with nullopt goes on to the usual procedure. Until
// openField has filled `field_`, that is so for every window message, and the destructor has
// nothing to save.
constexpr uint16_t editorTemplate = 716, footerHelp = 699;
enum Control {
    characterButton = 2102,
    paragraphButton,
    pageButton,
    timeButton,
    dateButton,
    editWindow = 2108,
    clearButton,
};
constexpr int keyF4 = VK_F1 + 3, keyF6 = VK_F1 + 5, keyF7 = VK_F1 + 6;
constexpr uintptr_t scrollTimer = 1;
constexpr uint32_t scrollMilliseconds = 50;

// The sign bit means down. The state is that at the message being handled, not at this instant.
bool isDown(int key) { return GetKeyState(key) < 0; }

ARG modifiers() { return (isDown(VK_SHIFT) ? MK_SHIFT : 0) | (isDown(VK_CONTROL) ? MK_CONTROL : 0); }

class BandEditor : public Dialog {
public:
    explicit BandEditor(Band band) : band_(band) {}
    ~BandEditor() override;

    std::optional<LRESULT> answerWindow(const MSG& message);
    std::optional<ARG> answerNotice(Notice notice, ARG first, ARG second);

private:
    bool open() override;
    void command(int id, int notice) override;

    Status openField();
    void setFocusLevel(FocusLevel level) const;
    // Without `second` the field gets Shift and Ctrl as they are at the call; callers that pass 0
    // want them ignored.
    ARG tellField(FocusCommand command, ARG first, ARG second = modifiers()) const;
    void insert(BandItem item) const;
    void clear() const;
    void asViewer(const std::function<void()>& work);
    bool keyDown(const MSG& key);
    void mouse(const MSG& event);
    void paint() const;
    void showChange(PAINTREC record) const;
    void showCaret(POINT place, SIZE size) const;

    const Band band_;
    // Made before `editor` points here, so a notice sent during its making would go to
    // PreviewNotifyProc.
    const ClonedView view_{HeaderNotifyProc};
    Reference field_;
    // Null until open() has run; caret and paint notices aren't taken while it is.
    HWND edit_ = 0;
    // As the last FocusChanged told it. setFocusLevel reads it, and asViewer lends it to the
    // viewer.
    FocusInfo focus_;
    uint32_t undoState_ = 0;
    ARG lastMove_ = 0;  // what the field answered, and wants back with each tick
};

BandEditor* editor = nullptr;

// Runs after OK and Cancel alike. The text has already changed in place, so Cancel takes nothing
// back; what remains is to note whether the band has any text and to save. If the length can't be
// read, the presence stays as it was.
BandEditor::~BandEditor()
{
    if (!field_)
        return;
    edit_ = 0;
    (void)ask(CdbSetFocus, *view_, FocusMode::None, ARG{0}, uint16_t{0});
    if (const Result<ARG> length = getProperty(0, *field_, Property::TextLength))
        presenceOf(band_) = *length != 0;
    SavePrintSettings();
}

bool BandEditor::open()
{
    edit_ = item(editWindow);
    if (!view_ || openField() != Status::Ok) {
        complain(RuntimeText::MemoryLow);
        return EndDialog(window, 0);
    }
    std::string caption = runtimeText(band_ == Band::Header ? RuntimeText::HeaderLabel : RuntimeText::FooterLabel);
    // Drops the label's last character, so that "Header:" would give "Header". For an empty label
    // max makes the new size 0 instead of letting it wrap round.
    caption.resize(std::max<size_t>(caption.size(), 1) - 1);
    SetWindowText(window, caption.c_str());
    if (band_ == Band::Footer)
        CxtHelpDialogDll(footerHelp);
    SetFocus(edit_);
    // False tells the system that the focus has been set here; true would let it choose a control
    // itself.
    return false;
}

Status BandEditor::openField()
{
    RECT client;
    GetClientRect(edit_, &client);
    // Nothing shows beyond the edge of the page.
    const SIZE area{CXTtoPXT(std::min(client.right, currentViewer().pageWidthPx) - 1),
                    CYTtoPYT(std::min(client.bottom, currentViewer().pageHeightPx) - 1)};
    TRY(ask(CdbRegisterInstWindow, *view_, edit_, currentViewer().viewerRef));
    TRY_SET(const Reference other, openBandField(*view_, band_ == Band::Header ? Band::Footer : Band::Header, area));
    // From here on answerWindow takes the window's messages. The other field was opened only to be
    // hidden, since both lie on the same page.
    TRY_SET(field_, openBandField(*view_, band_, area));
    TRY(setProperty(*view_, *other, Property::Visible, false));
    TRY(setProperty(*view_, *field_, Property::Visible, true));
    // No sheet is being printed, so 1 stands in for the page number.
    SetPageNumberText(*field_, 1);
    for (const BandItem item : {BandItem::Date, BandItem::Time})
        SetDateTimeText(*field_, item);
    return setProperty(*view_, *field_, Property::Bounds, packed({0, 0}), packed({area.cx, area.cy})).status();
}

void BandEditor::command(int id, int)
{
    if (id == IDOK) {
        EndDialog(window, 1);
        return;
    }
    // The button has taken the focus. SetFocus sends WM_SETFOCUS before it returns, so the field
    // has its focus again when the command below works on it.
    SetFocus(edit_);
    if (id == pageButton || id == timeButton || id == dateButton)
        insert(id == pageButton ? BandItem::PageNumber : id == timeButton ? BandItem::Time : BandItem::Date);
    else if (id == clearButton)
        clear();
    else if (id == characterButton || id == paragraphButton)
        asViewer(
            [&] { (id == characterButton ? runCharacterDialogFor : ParagraphDialogFor)(window, *view_, emptyValue); });
}

// As the user would, so that he can undo it.
void BandEditor::clear() const
{
    constexpr uint32_t fromStartToEnd = 0xFFFF0000;
    (void)ask(CdbSetFocusProp, *view_, Property::CaretAndAnchor, ARG{fromStartToEnd}, ARG{0});
    tellField(FocusCommand::ClearText, 0, 0);
}

void BandEditor::setFocusLevel(FocusLevel level) const
{
    // Once a field has the focus only the level changes; otherwise the focus is put on the field
    // whose id is the band.
    const FocusMode mode = focus_.objectClass == ObjectClass::Field ? FocusMode::Keep : FocusMode::OnPage;
    (void)ask(CdbSetFocus, *view_, mode, ARG(band_), uint16_t(level));
}

ARG BandEditor::tellField(FocusCommand command, ARG first, ARG second) const
{
    STATUS status;
    const ARG answer = ZaCdbSendFocus(&status, *view_, command, first, second);
    // These two failures are passed over without a message, but like the others they make the
    // answer 0, which mouse() takes as a refusal.
    if (status != Status::Ok && status != Status::NotFound && status != Status::Failed)
        complain(Status(status));
    (void)ask(CdbSyncScreens, *view_);
    return status == Status::Ok ? answer : 0;
}

void BandEditor::insert(BandItem item) const
{
    // Renewed right before the insertion, so that the item shows the present moment and not that
    // of opening the dialog.
    if (item != BandItem::PageNumber)
        SetDateTimeText(*field_, item);
    tellField(FocusCommand::FieldInsertItem, ARG(item), 0);
}

// The system's commands for texts work on the focus of the current viewer. The book's
// scripts hear of none of them.
void BandEditor::asViewer(const std::function<void()>& work)
{
    VIEWER& viewer = currentViewer();
    {
        // Until the end of the block the viewer has this view's instance, focus and undo state.
        // SetCurrentViewer is called once they are in and again when the old ones are back, so it
        // has to stay on both sides of the block's end.
        const Replaced instance(viewer.instance, *view_);
        const Replaced focus(viewer.focus, focus_);
        const Replaced cached(viewer.focusCached, true);
        const Replaced undo(viewer.selection.undoState, undoState_);
        const Replaced focusRef(viewer.focusRef, *field_);
        const Replaced<HWND> page(viewer.hwndClient, edit_);       // so that the page window paints nothing of it
        const Replaced selected(state.focusWasSet, FocusSet::No);  // objects, by a script
        const Replaced quiet(environment.suspendMessages, 1u);
        SetCurrentViewer(&viewer);
        work();
        complainOfScriptError();
    }
    SetCurrentViewer(&viewer);
    (void)ask(CdbSyncScreens, *view_);
}

bool BandEditor::keyDown(const MSG& key)
{
    const int code = int(key.wParam);
    // Clear is left out, so that its key reaches the branches below and goes to the field as a
    // key.
    if (const std::optional<ScriptMessage> edit = editCommandOfKey(key); edit && *edit != ScriptMessage::Clear)
        asViewer([&] { tellScripts(currentViewer().pageRef, *edit); });
    else if (key.message == WM_SYSKEYDOWN)
        return code == keyF4 && PostMessage(window, WM_COMMAND, IDOK, 0);
    else if (code == keyF6 || code == keyF7)
        command(code == keyF6 ? characterButton : paragraphButton, BN_CLICKED);
    else if ((code == VK_TAB || code == VK_RETURN) && isDown(VK_CONTROL))
        tellField(FocusCommand::Character, code, 0);
    else if (code == VK_BACK || code == VK_DELETE || (code >= VK_PRIOR && code <= VK_DOWN))
        tellField(FocusCommand::KeyDown, code);
    // Also for keys that did nothing here: only keys with Alt, other than Alt+F4, go on to the
    // default procedure. Typed text comes separately, as WM_CHAR.
    return true;
}

void BandEditor::mouse(const MSG& event)
{
    const POINT pixel = pointIn(event.lParam);
    const ARG point = packed(ClientToPage(pixel.x, pixel.y, 0, 0, 1));
    const bool dragging = GetCapture() == edit_;
    if (event.message == WM_LBUTTONDOWN || event.message == WM_LBUTTONDBLCLK) {
        SetFocus(edit_);
        lastMove_ = 0;
        // Only if the field takes the click does a drag begin. The capture is also the mark of it:
        // without it, later moves and the button's release just set the cursor.
        if (tellField(event.message == WM_LBUTTONDOWN ? FocusCommand::MouseDown : FocusCommand::DoubleClick, point)) {
            SetCapture(edit_);
            SetTimer(edit_, scrollTimer, scrollMilliseconds, nullptr);
        }
    } else if (event.message == WM_LBUTTONUP && dragging) {
        KillTimer(edit_, scrollTimer);
        ReleaseCapture();
        tellField(FocusCommand::MouseUp, point);
    } else if (dragging) {
        // A mouse held still sends no moves, so the timer gives this answer back to the field
        // every 50 milliseconds until the button is released.
        lastMove_ = LOWORD(tellField(FocusCommand::MouseMove, point));
    } else {
        const Result<ARG> outside = getProperty(*view_, *field_, Property::IsOutsideText, point);
        SetCursor(LoadCursor(0, outside && *outside ? IDC_ARROW : IDC_IBEAM));
    }
}

void BandEditor::paint() const
{
    PAINTSTRUCT paint;
    BeginPaint(edit_, &paint);
    const RECT all{0, 0, INT16_MAX, INT16_MAX};
    (void)ask(CdbPaintClient, *view_, &all, paint.hdc, uint16_t{0}, HRGN{0});
    EndPaint(edit_, &paint);
}

void BandEditor::showChange(PAINTREC record) const
{
    // Drawing over a visible caret would leave traces of it. Hiding is counted, so ShowCaret may
    // follow only a HideCaret that succeeded.
    const bool hidesCaret = HideCaret(edit_);
    record.hdc = GetDC(edit_);
    record.callback(&record, &record.rect, SRCCOPY);
    ReleaseDC(edit_, record.hdc);
    if (hidesCaret)
        ShowCaret(edit_);
}

void BandEditor::showCaret(POINT place, SIZE size) const
{
    if (GetFocus() != edit_)
        return;
    DestroyCaret();
    // A height of 0 asks for no caret, and the old one is already gone.
    if (size.cy == 0)
        return;
    CreateCaret(edit_, 0, std::max(PXTtoCXT(size.cx), 1), PYTtoCYT(size.cy));
    SetCaretPos(PXTtoCXT(place.x), PYTtoCYT(place.y));
    ShowCaret(edit_);
}

std::optional<LRESULT> BandEditor::answerWindow(const MSG& message)
{
    if (!field_)
        return std::nullopt;
    switch (message.message) {
    case WM_PAINT:
        paint();
        return 0;
    case WM_SETFOCUS:
        setFocusLevel(FocusLevel::WithCaret);
        return 0;
    case WM_KILLFOCUS:
        DestroyCaret();
        setFocusLevel(FocusLevel::Shown);
        return 0;
    case WM_GETDLGCODE:
        // Without Ctrl these two are the dialog's.
        if (isDown(VK_CONTROL) && (message.wParam == VK_RETURN || message.wParam == VK_TAB))
            return message.wParam == VK_RETURN ? DLGC_WANTALLKEYS : DLGC_WANTTAB;
        return DLGC_WANTARROWS | DLGC_WANTCHARS;
    case WM_KEYDOWN:
    case WM_SYSKEYDOWN:
        return keyDown(message) ? std::optional<LRESULT>(0) : std::nullopt;
    case WM_CHAR:
        // Control characters are dropped: Backspace also comes here, as 8, after its WM_KEYDOWN
        // has done the work.
        if (message.wParam >= ' ')
            tellField(FocusCommand::Character, ARG(message.wParam));
        return 0;
    case WM_MOUSEMOVE:
    case WM_LBUTTONDOWN:
    case WM_LBUTTONUP:
    case WM_LBUTTONDBLCLK:
        mouse(message);
        return 0;
    case WM_TIMER:
        tellField(FocusCommand::MouseTick, lastMove_);
        return 0;
    }
    return std::nullopt;
}

// Only SetCaret uses `second`. A paint record that brings its own device context isn't taken here
// and goes to PreviewNotifyProc, as do notices not named below.
std::optional<ARG> BandEditor::answerNotice(Notice notice, ARG first, ARG second)
{
    if (notice == Notice::FocusChanged)
        focus_ = *pointerIn<const FocusInfo>(first);
    else if (notice == Notice::UndoChanged)
        undoState_ = uint32_t(first);
    else if (notice == Notice::SetCaret && edit_)
        showCaret(pointIn(first), {LOWORD(second), HIWORD(second)});
    else if (notice == Notice::Paint && edit_ && !pointerIn<const PAINTREC>(first)->hdc)
        showChange(*pointerIn<const PAINTREC>(first));
    else
        return std::nullopt;
    return 1;
}

}

void EditHeaderFooter(HWND owner, Band band)
{
    // Without CS_DBLCLKS a double click would come as two plain clicks, and
    // FocusCommand::DoubleClick would never be sent.
    const WNDCLASS description{.style = CS_DBLCLKS | CS_GLOBALCLASS,
                               .lpfnWndProc = HeadFootWndProc,
                               .hInstance = state.module,
                               .hbrBackground = COLOR_WINDOW + 1,
                               .lpszClassName = "VLKHeadedit"};
    [[maybe_unused]] static const ATOM registered = RegisterClass(&description);
    const Replaced printing(state.printing, true);
    BandEditor dialog(band);
    // Declared after `dialog`, so undone before it: when ~BandEditor runs, `editor` has its old
    // value again, and notices that the destructor causes don't come back to the dying object.
    const Replaced open(editor, &dialog);
    dialog.run(owner, editorTemplate);
}

ARG HeaderNotifyProc(Notice notice, ARG argument, const NoticeBlock* block)
{
    const std::optional<ARG> answer = editor ? editor->answerNotice(notice, argument, block->second) : std::nullopt;
    return answer ? *answer : PreviewNotifyProc(notice, argument, block);
}

LRESULT HeadFootWndProc(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    const auto answer = editor ? editor->answerWindow({window, message, wParam, lParam, 0, {}}) : std::nullopt;
    return answer ? *answer : DefWindowProc(window, message, wParam, lParam);
}

}

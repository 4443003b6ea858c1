// Fields for text, of one line or many. Every key and mouse message passes the
// window's procedure first; then the editor inside gets it.

#include "platform/clipboard.h"
#include "platform/codepage.h"
#include "platform/desktoplook.h"
#include "platform/inner/control.h"
#include "platform/inner/editor.h"
#include "platform/inner/font.h"
#include "platform/inner/tree.h"
#include "platform/inner/wide.h"

#include "platform/input.h"
#include "platform/menu.h"
#include "platform/text.h"

#include "common/guards.h"

#include <QClipboard>
#include <QGuiApplication>
#include <QPainter>
#include <QScrollBar>

#include <cstring>

namespace platform {
namespace {

// Makes a window of the class Edit out of an Editor, whose widget is never shown. Messages reach
// handle, which offers them to handleText first and then sees to painting, focus, keys and mouse
// itself. What the user types or pastes goes through insertByUser and its rules, while texts from
// programs go straight to the editor. Edits, scrolling and new fonts or sizes end in settle, which
// repaints, adjusts the scroll bars and reports a change to the parent. Positions count a line end
// as two. noLimit is both the greatest length and a position behind any text, which Editor clamps
// to the end.
constexpr int noLimit = 0x7FFFFFFF;

Qt::KeyboardModifiers modifiersNow()
{
    Qt::KeyboardModifiers result;
    if (GetKeyState(VK_SHIFT) < 0)
        result |= Qt::ShiftModifier;
    if (GetKeyState(VK_CONTROL) < 0)
        result |= Qt::ControlModifier;
    return result;
}

// The character that a letter's key gives with Ctrl.
constexpr char withCtrl(char letter) { return char(letter & 31); }

class Edit final : public Control {
public:
    using Control::Control;

    LRESULT handle(uint32_t message, WPARAM wParam, LPARAM lParam) override;

private:
    bool create(const CREATESTRUCT& made);
    bool isMultiline() const { return has(ES_MULTILINE); }
    int keysWanted(WPARAM key, const MSG* message) const;

    void paint() const;
    void applyFont();
    void applyPlace();
    // After anything that may have changed the text or what shows of it.
    void settle();
    void syncBars();
    void scroll(bool down, WPARAM how);

    void type(char c);
    void insertByUser(std::string text);
    bool workKey(WPARAM key);
    void copy();
    void paste();
    void clear();
    void showMenu(POINT at);

    LRESULT handleText(uint32_t message, WPARAM wParam, LPARAM lParam, bool& done);
    int lineOf(int byte) const;
    int lengthOfLine(int line) const;
    LRESULT getLine(int line, char* buffer) const;

    // Null until create has succeeded; handle passes messages to DefWindowProc while it is.
    std::unique_ptr<Editor> editor_;
    // In bytes. Only insertByUser obeys it, so a program's text may be longer.
    int limit_ = noLimit;
    // 0 while the text is readable. Otherwise copying and cutting are off, too.
    char password_ = 0;
    char lead_ = 0;  // a letter's first byte, which waits for the other
    // Set by settle, cleared by WM_SETTEXT and set either way by EM_SETMODIFY.
    bool modified_ = false;
};

const ATOM registered = controlClass<Edit>("Edit", IDC_IBEAM);

bool Edit::create(const CREATESTRUCT& made)
{
    // The false becomes -1 as the answer to WM_CREATE, and no window comes of it.
    if (!isUiThread())
        return false;  // the widget inside lives there only
    const Qt::Alignment align = has(ES_CENTER) ? Qt::AlignHCenter : has(ES_RIGHT) ? Qt::AlignRight : Qt::AlignLeft;
    // ES_AUTOHSCROLL decides about wrapping: a field of many lines that can't scroll sideways by
    // itself breaks its lines at its width. The callback repaints when the selection changes.
    editor_ = std::make_unique<Editor>(!isMultiline()            ? Editor::Lines::One
                                           : has(ES_AUTOHSCROLL) ? Editor::Lines::Many
                                                                 : Editor::Lines::ManyWrapped,
                                       align, [this] { repaint(); });
    if (has(ES_PASSWORD) && !isMultiline())
        editor_->setPasswordCharacter(password_ = '*');
    editor_->setReadOnly(has(ES_READONLY));
    applyFont();
    applyPlace();
    editor_->setText(made.lpszName ? made.lpszName : "");
    // Drops the note that setText has just left. Otherwise the first settle would call the
    // starting text a change and set modified_.
    editor_->takeChange();
    return true;
}

int Edit::keysWanted(WPARAM key, const MSG* message) const
{
    // A dialog therefore leaves letters and arrows to the field but keeps Tab, which isn't asked
    // for.
    int result = DLGC_HASSETSEL | DLGC_WANTCHARS | DLGC_WANTARROWS;
    // Ctrl makes Return and Tab characters of the text.
    if (message && isMultiline() && key == VK_RETURN && (has(ES_WANTRETURN) || GetKeyState(VK_CONTROL) < 0))
        result |= DLGC_WANTALLKEYS;
    return result;
}

void Edit::applyFont()
{
    // Nothing is drawn here. The context only tells which typeface stands for the font, so that
    // the hidden widget measures and breaks lines with that face.
    const ControlContext dc(window, font, WM_CTLCOLOREDIT, ControlContext::For::Drawing);
    const std::shared_ptr<Context> context = ContextOf(dc);
    if (!context)
        return;
    const Typeface& face = typefaceOf(*context);
    QFont used(face.design.family);
    used.setPixelSize(face.size);
    used.setBold(face.design.bold);
    used.setItalic(face.design.italic);
    used.setKerning(false);
    used.setHintingPreference(QFont::PreferFullHinting);
    // Only "0" turns smoothing off.
    used.setStyleStrategy(LayerSetting("Fonts", "Smooth", "1") == "0" ? QFont::NoAntialias : QFont::PreferAntialias);
    editor_->setFont(used);
}

void Edit::applyPlace()
{
    RECT r = client();
    // Editor::place wants screen coordinates. A RECT is two points in a row, hence the 2.
    MapWindowPoints(window, 0, reinterpret_cast<POINT*>(&r), 2);
    editor_->place(r);
}

void Edit::paint() const
{
    const bool sleeps = !isEnabled();
    // A field that is disabled or read-only asks its parent for colours as a label does.
    const ControlContext dc(window, font, sleeps || has(ES_READONLY) ? WM_CTLCOLORSTATIC : WM_CTLCOLOREDIT);
    RECT r = client();
    dc.erase(r);
    const std::shared_ptr<Context> context = ContextOf(dc);
    if (!context)
        return;
    // Without the focus the selection is kept but not shown, unless ES_NOHIDESEL is set.
    const Editor::Colours colours{sleeps ? GetSysColor(COLOR_GRAYTEXT) : GetTextColor(dc), GetSysColor(COLOR_HIGHLIGHT),
                                  GetSysColor(COLOR_HIGHLIGHTTEXT), GetFocus() == window || has(ES_NOHIDESEL)};
    // The painter counts from the context's origin, not from the window's corner.
    OffsetRect(&r, context->origin.x, context->origin.y);
    context->paint(r, [&](QPainter& painter) { editor_->draw(painter, {r.left, r.top}, colours); });
}

void Edit::syncBars()
{
    // The widget's own bars are hidden but hold the true values, which are copied to the window's.
    // Fields of one line have none, and a bar without its window style is passed over.
    for (const int which : {SB_HORZ, SB_VERT}) {
        const QScrollBar* const bar = editor_->bar(which == SB_VERT);
        if (!bar || !has(which == SB_VERT ? WS_VSCROLL : WS_HSCROLL))
            continue;
        int least, most;
        GetScrollRange(window, which, &least, &most);
        // The range is set only when it differs, as this runs after every key and mouse move that
        // the editor gets.
        if (most != bar->maximum())
            SetScrollRange(window, which, 0, bar->maximum(), true);
        SetScrollPos(window, which, bar->value(), true);
        SetScrollPage(window, which, bar->pageStep());
    }
}

void Edit::settle()
{
    repaint();
    syncBars();
    // takeChange also clears the note, so each change is reported once. Moves of the caret or the
    // view end here.
    if (!editor_->takeChange())
        return;
    // Set before the parent hears of it, so that EM_GETMODIFY asked from within EN_CHANGE gives
    // true.
    modified_ = true;
    notify(EN_UPDATE);
    notify(EN_CHANGE);
}

void Edit::scroll(bool down, WPARAM how)
{
    QScrollBar* const bar = editor_->bar(down);
    if (!bar)
        return;
    // The upright bar counts lines, the level one pixels, so a step sideways is 8 pixels.
    const int line = down ? 1 : 8;
    switch (LOWORD(how)) {
    case SB_LINEUP:
        bar->setValue(bar->value() - line);
        break;
    case SB_LINEDOWN:
        bar->setValue(bar->value() + line);
        break;
    case SB_PAGEUP:
        bar->setValue(bar->value() - bar->pageStep());
        break;
    case SB_PAGEDOWN:
        bar->setValue(bar->value() + bar->pageStep());
        break;
    case SB_THUMBPOSITION:
    case SB_THUMBTRACK:
        // setValue keeps to the bar's range, here and in the other cases, so no sum needs a check.
        bar->setValue(HIWORD(how));
        break;
    case SB_TOP:
        bar->setValue(0);
        break;
    case SB_BOTTOM:
        bar->setValue(bar->maximum());
        break;
    }
    settle();
}

// What he types and pastes keeps to the field's rules; programs need not.
void Edit::insertByUser(std::string text)
{
    // The style is asked here because Editor::insert would change the text of a read-only widget
    // all the same.
    if (has(ES_READONLY)) {
        MessageBeep(0);
        return;
    }
    if (!isMultiline())
        text.resize(std::min(text.find_first_of("\r\n"), text.size()));
    if (has(ES_UPPERCASE))
        text = CharUpper(std::string_view(text));
    if (has(ES_LOWERCASE))
        text = CharLower(std::string_view(text));
    // One other character refuses the whole text: "12a" inserts nothing, not "12".
    if (has(ES_NUMBER) && text.find_first_not_of("0123456789") != text.npos) {
        MessageBeep(0);
        return;
    }
    // The selection will be replaced, so its bytes count as free: with a limit of 10, a text of 9
    // and 4 selected, 10 - 5 leaves room for 5. A program's text may exceed the limit; then the
    // room is 0, not negative.
    const size_t room =
        size_t(std::max<int64_t>(0, limit_ - int64_t(editor_->text().size() - editor_->selectedText().size())));
    const bool tooLong = text.size() > room;
    size_t end = 0;
    // Goes by whole letters, so that one of two bytes isn't cut in half: with room for 3 and two
    // such letters, next is 0, 2, then 4, and end stays at 2. A lead byte at the very end, without
    // its second, is dropped.
    for (size_t next = 0; next <= std::min(text.size(), room); next += IsDBCSLeadByte(uint8_t(text[next])) ? 2 : 1)
        end = next;
    text.resize(end);
    // Inserting an empty text would delete the selection, so a field without room keeps it.
    if (!text.empty()) {
        editor_->insert(text);
        editor_->showCaret();
    }
    settle();
    if (tooLong) {
        MessageBeep(0);
        notify(EN_MAXTEXT);
    }
}

void Edit::copy()
{
    const std::string text = editor_->selectedText();
    // The clipboard gets plain line feeds; the editor puts the pairs back when it gives out its
    // text.
    if (!text.empty() && !password_)
        QGuiApplication::clipboard()->setText(QString::fromStdU16String(Wide(text)).replace("\r\n", "\n"));
}

void Edit::paste()
{
    if (!IsClipboardFormatAvailable(CF_TEXT))
        return;
    std::string text = InCodePage(QGuiApplication::clipboard()->text().toStdU16String());
    if (!text.empty())
        insertByUser(std::move(text));
}

void Edit::clear()
{
    if (!has(ES_READONLY) && !editor_->selectedText().empty()) {
        // An empty insertion deletes the selection and can be undone.
        editor_->insert("");
        settle();
    }
}

// Its commands have the numbers of the messages that carry them out.
void Edit::showMenu(POINT at)
{
    const bool selected = !editor_->selectedText().empty(), changes = !has(ES_READONLY), readable = !password_;
    const struct {
        const char* text;
        uint32_t command;
        bool works;
    } items[] = {
        {"&Undo", WM_UNDO, changes && editor_->canUndo()},
        {nullptr, 0, false},
        {"Cu&t", WM_CUT, selected && changes && readable},
        {"&Copy", WM_COPY, selected && readable},
        {"&Paste", WM_PASTE, changes && IsClipboardFormatAvailable(CF_TEXT)},
        {"&Delete", WM_CLEAR, selected && changes},
        {nullptr, 0, false},
        {"Select &All", EM_SETSEL, !editor_->text().empty()},
    };
    const HMENU menu = CreatePopupMenu();
    // Destroys the menu however the function is left.
    const AtExit destroy([&] { DestroyMenu(menu); });
    for (const auto& item : items)
        AppendMenu(menu, item.text ? item.works ? MF_STRING : MF_STRING | MF_GRAYED : MF_SEPARATOR, item.command,
                   item.text);
    ClientToScreen(window, &at);
    TrackPopupMenu(menu, TPM_RIGHTBUTTON, at.x, at.y, 0, window, nullptr);
    MSG chosen;
    // The choice comes as a posted WM_COMMAND, which is taken out of the queue here and sent as
    // the message whose number it bears. Select All needs 0 and -1 as its range; the others take
    // zeros. The window may have gone while the menu was open, hence IsWindow.
    if (IsWindow(window) && PeekMessage(&chosen, window, WM_COMMAND, WM_COMMAND, PM_REMOVE))
        SendMessage(window, uint32_t(chosen.wParam), 0, chosen.wParam == EM_SETSEL ? -1 : 0);
}

void Edit::type(char c)
{
    // A byte becomes the waiting one only if none waits already, so a second byte that looks like
    // a lead byte still ends its letter. Where 0x82 leads, 0x82 0xA0 goes so: the first is stored
    // and nothing inserted, the second finds it, empties lead_ and inserts both.
    if (const char lead = std::exchange(lead_, IsDBCSLeadByte(uint8_t(c)) && !lead_ ? c : '\0'))
        return insertByUser({lead, c});
    if (lead_)
        return;
    switch (c) {
    // 65 & 31 is 1, the character that Ctrl+A types.
    case withCtrl('A'):
        editor_->select({0, noLimit});
        settle();
        return;
    case withCtrl('C'):
        copy();
        return;
    case withCtrl('V'):
        paste();
        return;
    case withCtrl('X'):
        // Sent rather than called, so that a procedure placed before this one sees the cut, too.
        SendMessage(window, WM_CUT, 0, 0);
        return;
    case withCtrl('Z'):
        SendMessage(window, WM_UNDO, 0, 0);
        return;
    case 8:
    case 127:  // with Ctrl: the word
        // The widget knows that it is read-only and then ignores the key.
        editor_->key(Qt::Key_Backspace, c == 8 ? Qt::NoModifier : Qt::ControlModifier);
        settle();
        return;
    case '\r':
    case '\n':
        if (isMultiline())
            insertByUser("\r\n");
        return;
    case '\t':
        if (isMultiline())
            insertByUser("\t");
        return;
    }
    // Control characters not named above are dropped. Without the cast, bytes over 127 could be
    // negative and would go with them.
    if (uint8_t(c) >= ' ')
        insertByUser(std::string(1, c));
}

bool Edit::workKey(WPARAM key)
{
    constexpr struct {
        int key, qtKey;
    } keys[] = {{VK_LEFT, Qt::Key_Left},    {VK_RIGHT, Qt::Key_Right},   {VK_UP, Qt::Key_Up},
                {VK_DOWN, Qt::Key_Down},    {VK_HOME, Qt::Key_Home},     {VK_END, Qt::Key_End},
                {VK_PRIOR, Qt::Key_PageUp}, {VK_NEXT, Qt::Key_PageDown}, {VK_DELETE, Qt::Key_Delete}};
    const Qt::KeyboardModifiers modifiers = modifiersNow();
    // The older keys: Shift+Insert pastes, Ctrl+Insert copies, Shift+Delete cuts. The comparisons
    // are exact, so Insert alone or with both keys sends WM_NULL, which does nothing.
    if (key == VK_INSERT || (key == VK_DELETE && modifiers == Qt::ShiftModifier)) {
        const uint32_t command = key == VK_DELETE ? WM_CUT
            : modifiers == Qt::ShiftModifier      ? WM_PASTE
            : modifiers == Qt::ControlModifier    ? WM_COPY
                                                  : WM_NULL;
        SendMessage(window, command, 0, 0);
        return true;
    }
    for (const auto& k : keys)
        if (key == WPARAM(k.key)) {
            // Shift and Ctrl go along, so the widget itself extends the selection or moves by
            // words.
            editor_->key(k.qtKey, modifiers);
            settle();
            return true;
        }
    return false;
}

int Edit::lineOf(int byte) const
{
    const std::vector<int> starts = editor_->lineStarts();
    return std::max(0, int(std::upper_bound(starts.begin(), starts.end(), byte) - starts.begin()) - 1);
}

// Without its end.
int Edit::lengthOfLine(int line) const
{
    const std::vector<int> starts = editor_->lineStarts();
    if (line < 0 || size_t(line) >= starts.size())
        return 0;
    const std::string text = editor_->text();
    size_t end = size_t(line) + 1 < starts.size() ? size_t(starts[size_t(line) + 1]) : text.size();
    const size_t begin = size_t(starts[size_t(line)]);
    if (end >= begin + 2 && text.compare(end - 2, 2, "\r\n") == 0)
        end -= 2;
    return int(end - begin);
}

// The buffer's first word tells its size. No NUL is added.
LRESULT Edit::getLine(int line, char* buffer) const
{
    uint16_t size;
    // Read before the text overwrites it, and by memcpy, since a char buffer needn't be aligned
    // for a word.
    std::memcpy(&size, buffer, sizeof size);
    const std::vector<int> starts = editor_->lineStarts();
    if (line < 0 || size_t(line) >= starts.size())
        return 0;
    return LRESULT(
        editor_->text().copy(buffer, size_t(std::min<int>(size, lengthOfLine(line))), size_t(starts[size_t(line)])));
}

LRESULT Edit::handleText(uint32_t message, WPARAM wParam, LPARAM lParam, bool& done)
{
    // Tells the caller whether the message was one of these, as 0 is also a valid result.
    done = true;
    const Editor::Selection now = editor_->selection();
    // The anchor lies behind the caret when the selection was made backwards; programs get the
    // ends in order.
    const int first = std::min(now.anchor, now.caret), last = std::max(now.anchor, now.caret);
    switch (message) {
    case WM_GETTEXT:
        return wParam ? CopyText(at<char>(lParam), wParam, editor_->text()) : 0;
    case WM_GETTEXTLENGTH:
        return LRESULT(editor_->text().size());
    case WM_SETTEXT:
        editor_->setText(lParam ? at<const char>(lParam) : "");
        editor_->select({0, 0});
        // The change is reported by hand below. Left standing, its note would make the next settle
        // report it again and set modified_.
        editor_->takeChange();
        repaint();
        syncBars();
        modified_ = false;
        // Programs rely on hearing of their own texts, too.
        notify(EN_UPDATE);
        notify(EN_CHANGE);
        return 1;
    case EM_GETSEL:
        if (wParam)
            *reinterpret_cast<uint32_t*>(wParam) = uint32_t(first);
        if (lParam)
            *at<uint32_t>(lParam) = uint32_t(last);
        // Each half has 16 bits, so positions over 65535 come whole only through the pointers.
        return MAKELONG(uintptr_t(first), uintptr_t(last));
    case EM_SETSEL: {
        const int from = int(wParam), to = int(lParam);
        // A start of -1 drops the selection and leaves the caret; an end of -1 reaches to the end
        // of the text.
        if (from == -1)
            editor_->select({now.caret, now.caret});
        else
            editor_->select({from, to == -1 ? noLimit : to});
        settle();
        return 1;
    }
    case EM_REPLACESEL:
        editor_->insert(lParam ? at<const char>(lParam) : "");
        // A false wParam means that this can't be undone, and earlier steps go with it.
        if (!wParam)
            editor_->emptyUndo();
        editor_->showCaret();
        settle();
        return 1;
    case EM_GETMODIFY:
        return modified_;
    case EM_SETMODIFY:
        modified_ = wParam != 0;
        return 0;
    case EM_LIMITTEXT:
        // 0 lifts the limit, as does a value too big for an int.
        limit_ = wParam && wParam < WPARAM(noLimit) ? int(wParam) : noLimit;
        return 1;
    case EM_GETLIMITTEXT:
        return limit_;
    case EM_SETREADONLY:
        // Both must change together: insertByUser and clear go by the style, the widget's own keys
        // by its flag.
        SetWindowLong(window, GWL_STYLE, wParam ? style() | ES_READONLY : style() & ~ES_READONLY);
        editor_->setReadOnly(wParam != 0);
        repaint();
        return 1;
    case EM_SETPASSWORDCHAR:
        editor_->setPasswordCharacter(password_ = isMultiline() ? 0 : char(wParam));
        repaint();
        return 0;
    case EM_GETPASSWORDCHAR:
        return uint8_t(password_);

    case EM_GETLINECOUNT:
        return LRESULT(editor_->lineStarts().size());
    case EM_GETLINE:
        return getLine(int(wParam), at<char>(lParam));
    case EM_LINEFROMCHAR:
        return lineOf(int(wParam) == -1 ? first : int(wParam));
    case EM_LINEINDEX: {
        const std::vector<int> starts = editor_->lineStarts();
        const int line = int(wParam) == -1 ? lineOf(now.caret) : int(wParam);
        return line >= 0 && size_t(line) < starts.size() ? starts[size_t(line)] : -1;
    }
    case EM_LINELENGTH:  // -1: what the selected lines have outside the selection
        if (int(wParam) != -1)
            return lengthOfLine(lineOf(int(wParam)));
        // For "hello world" with 2 to 5 selected: 2 before it, and 0 + 11 - 5 = 6 behind it, make
        // 8.
        return first - editor_->lineStarts()[size_t(lineOf(first))] + editor_->lineStarts()[size_t(lineOf(last))]
            + lengthOfLine(lineOf(last)) - last;
    case EM_LINESCROLL:
        // A field of one line has no bars, so nothing moves and the answer is false.
        for (const bool down : {false, true})
            if (QScrollBar* const bar = editor_->bar(down))
                bar->setValue(bar->value() + (down ? int(lParam) : int(wParam) * 8));
        settle();
        return isMultiline();
    case EM_SCROLLCARET:
        editor_->showCaret();
        settle();
        return 1;
    case EM_GETFIRSTVISIBLELINE:
        return isMultiline() ? editor_->bar(true)->value() : 0;

    case EM_CANUNDO:
        return editor_->canUndo();
    case EM_EMPTYUNDOBUFFER:
        editor_->emptyUndo();
        return 0;
    case EM_UNDO:
    case WM_UNDO: {
        // Asked first, as undoing may use up the last step.
        const bool can = editor_->canUndo();
        editor_->undo();
        settle();
        return can;
    }
    case WM_COPY:
        copy();
        return 0;
    case WM_CUT:
        copy();
        // A password isn't copied, so it isn't deleted either: cutting would lose it.
        if (!password_)
            clear();
        return 0;
    case WM_PASTE:
        paste();
        return 0;
    case WM_CLEAR:
        clear();
        return 0;
    }
    done = false;
    return 0;
}

LRESULT Edit::handle(uint32_t message, WPARAM wParam, LPARAM lParam)
{
    if (message == WM_CREATE)
        return create(*at<CREATESTRUCT>(lParam)) ? 0 : -1;
    if (!editor_)
        return DefWindowProc(window, message, wParam, lParam);
    bool done;
    if (const LRESULT result = handleText(message, wParam, lParam, done); done)
        return result;

    switch (message) {
    case WM_PAINT:
        paint();
        return 0;
    case WM_GETDLGCODE:
        return keysWanted(wParam, at<const MSG>(lParam));
    case WM_SETFONT:
        font = HFONT(wParam);
        applyFont();
        // Another font changes line breaks and the reach of the bars.
        settle();
        return 0;
    case WM_SIZE:
        applyPlace();
        settle();
        return 0;
    case WM_VSCROLL:
        scroll(true, wParam);
        return 0;
    case WM_HSCROLL:
        scroll(false, wParam);
        return 0;

    case WM_SETFOCUS:
        editor_->setFocus(true);
        repaint();
        notify(EN_SETFOCUS);
        return 0;
    case WM_KILLFOCUS:
        editor_->setFocus(false);
        repaint();
        notify(EN_KILLFOCUS);
        return 0;
    case WM_KEYDOWN:
        if (workKey(wParam))
            return 0;
        break;
    case WM_CHAR:
        type(char(wParam));
        return 0;

    case WM_LBUTTONDOWN:
    case WM_LBUTTONDBLCLK:
        SetFocus(window);
        // The change of focus runs handlers of other windows, and one of them may destroy this
        // one.
        if (!IsWindow(window))
            return 0;
        // Moves outside the window now arrive here as well. The capture is also the sign that a
        // drag is on: without it, moves and releases are ignored.
        SetCapture(window);
        // Moving the window brings no WM_SIZE, so the editor's place may be out of date.
        applyPlace();
        editor_->mouse(message == WM_LBUTTONDOWN ? Editor::Mouse::Press : Editor::Mouse::DoubleClick, pointIn(lParam),
                       modifiersNow());
        settle();
        return 0;
    case WM_MOUSEMOVE:
        if (GetCapture() == window) {
            editor_->mouse(Editor::Mouse::Move, pointIn(lParam), modifiersNow());
            settle();
        }
        return 0;
    case WM_LBUTTONUP:
        if (GetCapture() == window) {
            ReleaseCapture();
            editor_->mouse(Editor::Mouse::Release, pointIn(lParam), modifiersNow());
            settle();
        }
        return 0;
    case WM_RBUTTONDOWN:
        SetFocus(window);
        return 0;
    case WM_RBUTTONUP:
        showMenu(pointIn(lParam));
        return 0;
    }
    return handleOthers(message, wParam, lParam);
}

}

}

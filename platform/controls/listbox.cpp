// Lists of texts, or of things that the program draws. Also the list of a combo
// box, which hangs over other windows and gets its keys from there.

#include "platform/inner/control.h"
#include "platform/inner/look.h"

#include "platform/input.h"
#include "platform/letters.h"
#include "platform/text.h"
#include "platform/typedbeginning.h"

#include <cstring>
#include <utility>
#include <vector>

namespace platform {
namespace {

// A list box control that keeps its own items, selection, caret and scroll position, and serves
// both as a window of its own and as the popup of a combo box. Messages enter through handle(),
// which first offers them to handleList() for the LB_ messages and then deals with painting, keys,
// mouse and size itself. Changes to items or sizes go through layoutChanged(), which brings the
// scroll bar and the first shown item back into range. Mouse and keyboard change the selection and
// then move the caret, and that scrolls the item into view. Programs that draw the items
// themselves are asked by message for heights, order and pictures, so their code can run in the
// middle of many of these methods.
constexpr size_t mostItems = 0xFFFF;  // scroll bars tell their place in 16 bits
constexpr uintptr_t scrollTimer = 1;
constexpr uint32_t scrollInterval = 60;
// Doubles as an index and as a mark: add() reads it as "find the place yourself", selectOnly() as
// "select nothing", and an anchor of this value is not set.
constexpr int noItem = -1;

struct Item {
    std::string text;
    // The program's own value. In lists without texts it is the item itself, which find() and
    // getText() then use in place of a text.
    uintptr_t data = 0;
    int height = 0;  // of its own, in lists that vary
    bool selected = false;
};

// The indices top_, caret_ and anchor_ point into items_ and must be put right whenever items come
// or go. Of the three, top_ is corrected by scrollTo(), the others by add(), remove() and reset().
class ListBox final : public Control {
public:
    using Control::Control;

    LRESULT handle(uint32_t message, WPARAM wParam, LPARAM lParam) override;

protected:
    // The popup of a combo box sends its questions about drawing, measuring and comparing to the
    // combo box.
    HWND listener() const override { return combo_ ? combo_ : Control::listener(); }

private:
    bool isDrawnByParent() const { return style() & (LBS_OWNERDRAWFIXED | LBS_OWNERDRAWVARIABLE); }
    // Lists drawn by the program hold bare values unless LBS_HASSTRINGS asks for texts as well.
    // Lists that draw themselves have texts in any case.
    bool hasTexts() const { return !isDrawnByParent() || has(LBS_HASSTRINGS); }
    bool selectsOne() const { return !(style() & (LBS_MULTIPLESEL | LBS_EXTENDEDSEL)); }
    bool hasColumns() const { return has(LBS_MULTICOLUMN); }
    int count() const { return int(items_.size()); }
    bool holds(int index) const { return index >= 0 && index < count(); }
    bool looksFocused() const { return GetFocus() == window; }
    // An ordinary list reports to its parent only if LBS_NOTIFY was asked for, while a combo box
    // hears everything told here.
    void tell(int code) const
    {
        if (combo_ || has(LBS_NOTIFY))
            notify(code);
    }

    void create(const CREATESTRUCT& made);
    void measure();
    int measureItem(int index) const;

    // Where items lie.
    int heightOf(int index) const { return has(LBS_OWNERDRAWVARIABLE) ? items_[size_t(index)].height : lineHeight_; }
    // At least 1, even in a window lower than one line, since other methods divide by it.
    int linesPerColumn() const { return std::max(1, client().bottom / lineHeight_); }
    // Until the program sets a width, a column is 15 average characters wide: 90 pixels where
    // unitX_ is 6.
    int columnWidth() const { return columnWidth_ ? columnWidth_ : 15 * unitX_; }
    RECT rectOf(int index) const;
    int itemAt(POINT at) const;  // noItem where none lies
    int nearestItem(POINT at) const;
    int lastTop() const;
    void scrollTo(int top);
    void show(int index);
    void layoutChanged();
    void scrollBar(WPARAM how);
    int height() const;  // of the window
    void fitHeight();

    int add(const char* text, int index);
    int sortedPlace(const Item& item) const;
    bool comesBefore(const Item& a, const Item& b, uint32_t indexOfB) const;
    void remove(int index);
    void forget(const Item& item, int index) const;
    void reset();
    int find(int after, const char* text, bool whole) const;
    LRESULT getText(int index, char* buffer) const;

    int current() const;
    void selectOnly(int index);
    void setSelected(int index, bool selected);
    void selectRange(int from, int to, bool selected);
    void redraw(int index) const;
    void moveCaret(int index);

    void press(POINT at, bool twice);
    void drag(POINT at);
    void release();
    void trackPopup(uint32_t message, POINT at);
    bool workKey(WPARAM key);
    void goTo(int index);  // by keyboard
    void workCharacter(char c);

    void paint() const;
    void paintItem(HDC dc, int index, RECT r) const;
    LRESULT handleList(uint32_t message, WPARAM wParam, LPARAM lParam, bool& done);

    std::vector<Item> items_;
    // top_ is the first item shown, and with columns scrollTo() makes it the head of a column.
    // caret_ stays 0 in an empty list, so test it with holds() before using it as an index.
    // anchor_ is the fixed end of a range selection.
    int top_ = 0, caret_ = 0, anchor_ = noItem;
    TypedBeginning typed_;
    int lineHeight_ = 13, unitX_ = 6, columnWidth_ = 0;
    // The two heights differ when fitHeight() has cut off a partial line. Keeping the given one
    // lets a later fit start from what the program wanted.
    int givenHeight_ = 0, fittedHeight_ = 0;  // of the window, by the program and by itself
    std::vector<int> tabs_;
    // wantsBar_ remembers the scroll bar style from creation, because the style bit itself changes
    // as the bar is shown and hidden. laysOut_ is set while the list resizes itself or moves its
    // bar, so that the WM_SIZE this causes does not start another layout.
    bool wantsBar_ = false, laysOut_ = false, redraws_ = true;
    HWND combo_ = 0;

    // While the mouse is held:
    bool pressed_ = false, dragSelects_ = true;
    // Taken at the press. release() compares with it to learn whether the selection changed, and
    // drag() restores from it the items that the range leaves again.
    std::vector<bool> before_;  // what was selected
    // Last place of a drag in client coordinates, kept for the timer, which brings no position of
    // its own.
    POINT pointer_;
};

// Both window classes run the same code, and create() tells them apart by the class name. The
// popup has CS_SAVEBITS, which suits a window that covers others briefly.
const ATOM registered = controlClass<ListBox>("ListBox", IDC_ARROW);
const ATOM registeredForCombo = controlClass<ListBox>("ComboLBox", IDC_ARROW, CS_SAVEBITS);

void ListBox::create(const CREATESTRUCT& made)
{
    // The combo box hands over its window handle as the creation parameter. From here on combo_
    // being set is what marks the list as a popup.
    if (GetClassName(window) == "ComboLBox")
        combo_ = HWND(reinterpret_cast<uintptr_t>(made.lpCreateParams));
    // Must be known before layoutChanged(), which can end in fitHeight() and would resize the
    // window to this height.
    givenHeight_ = height();
    if (hasColumns())  // they scroll sideways only
        SetWindowLong(window, GWL_STYLE, style() & ~WS_VSCROLL);
    // Read after the vertical bar was taken from lists with columns, and before layoutChanged()
    // may hide the bar and clear the style bit.
    wantsBar_ = has(hasColumns() ? WS_HSCROLL : WS_VSCROLL);
    measure();
    // With a fixed height the program is asked once, here, while the list is still empty, so the
    // question carries no item data.
    if (has(LBS_OWNERDRAWFIXED))
        lineHeight_ = measureItem(0);
    layoutChanged();
}

// Takes the line height from the font only where the list draws its own texts. Lists drawn by the
// program keep the height that it gave, even after a change of font.
void ListBox::measure()
{
    const ControlContext dc(window, font, WM_CTLCOLORLISTBOX, ControlContext::For::Drawing);
    TEXTMETRIC metrics;
    GetTextMetrics(dc, &metrics);
    unitX_ = metrics.tmAveCharWidth;
    if (!isDrawnByParent())
        lineHeight_ = metrics.tmHeight + (combo_ ? 5 : 1);
}

int ListBox::measureItem(int index) const
{
    // The current line height goes along as the preset answer and stands if the program leaves the
    // field alone.
    MEASUREITEMSTRUCT item{ODT_LISTBOX,           number(),
                           uint32_t(index),       uint32_t(client().right),
                           uint32_t(lineHeight_), holds(index) ? items_[size_t(index)].data : 0};
    SendMessage(listener(), WM_MEASUREITEM, number(), reinterpret_cast<LPARAM>(&item));
    // Never 0, because line heights serve as divisors. A huge unsigned answer that turns negative
    // in the cast also ends as 1.
    return std::clamp(int(item.itemHeight), 1, 0x7FFF);
}

// Client coordinates relative to top_, also for items scrolled out of view, whose rectangles then
// lie outside the client area.
RECT ListBox::rectOf(int index) const
{
    const RECT area = client();
    if (hasColumns()) {
        const int lines = linesPerColumn(), width = columnWidth();
        const int x = (index / lines - top_ / lines) * width, y = index % lines * lineHeight_;
        return {x, y, x + width, y + lineHeight_};
    }
    int y = 0;
    if (has(LBS_OWNERDRAWVARIABLE)) {
        // Heights differ, so those between top_ and the item are added up, or subtracted when the
        // item lies above. For items 5 and 6 high before top_ at 2, item 0 starts at -11.
        for (int i = std::min(index, top_); i < std::max(index, top_) && i < count(); i++)
            y += index < top_ ? -heightOf(i) : heightOf(i);
    } else {
        y = (index - top_) * lineHeight_;
    }
    // An index that holds no item still gets a rectangle, one ordinary line high.
    return {0, y, area.right, y + (holds(index) ? heightOf(index) : lineHeight_)};
}

int ListBox::itemAt(POINT at) const
{
    const RECT area = client();
    if (PtInRect(&area, at))
        for (int i = top_; i < count(); i++) {
            const RECT r = rectOf(i);
            if (PtInRect(&r, at))
                return i;
            // Items follow each other in order, so once one begins beyond the point no later one
            // can contain it.
            if (hasColumns() ? r.left > at.x : r.top > at.y)
                break;
        }
    return noItem;
}

// Also outside of the list: where a drag goes on.
int ListBox::nearestItem(POINT at) const
{
    if (items_.empty())
        return noItem;
    const RECT area = client();
    if (hasColumns()) {
        const int lines = linesPerColumn(), width = columnWidth();
        // Left of the window counts as the column before the first shown one, and right of it as
        // the column at the edge. A drag held there thus moves on by columns.
        const int column = top_ / lines + (at.x < 0 ? -1 : std::min(at.x, area.right) / width);
        return std::clamp(column * lines + std::clamp(at.y / lineHeight_, 0, lines - 1), 0, count() - 1);
    }
    // One item above the first shown, so that each step of a drag held there scrolls by a single
    // line.
    if (at.y < 0)
        return std::max(0, top_ - 1);
    int i = top_;
    // Stops at the first item that is not fully visible. With 13 pixel lines, a client height of
    // 39 and top_ at 2, a point far below gives item 5, whose bottom would be at 52.
    while (i < count() - 1 && rectOf(i).bottom <= at.y && rectOf(i).bottom <= area.bottom)
        i++;
    return i;
}

// The last item that may stand first: behind it no room is left empty.
int ListBox::lastTop() const
{
    const RECT area = client();
    if (hasColumns()) {
        const int lines = linesPerColumn(), width = columnWidth();
        // Ten items at 4 lines make 3 columns, the last one partly filled. If 2 fit side by side,
        // the list may start at column 1, which is item 4.
        const int columns = (count() + lines - 1) / lines, shown = std::max(1, area.right / width);
        return std::max(0, columns - shown) * lines;
    }
    int top = count(), room = area.bottom;
    // Fills the window from the last item upwards. Ten items of 13 pixels in a height of 39 leave
    // 7 as the result, showing items 7, 8 and 9.
    while (top > 0 && room >= heightOf(top - 1))
        room -= heightOf(--top);
    // If the last item alone is higher than the window, the loop does not move, and that item
    // itself may still stand first. An empty list gives 0.
    return std::min(top, std::max(0, count() - 1));
}

void ListBox::scrollTo(int top)
{
    // Callers may pass values out of range, as scrollBar() does with top_ minus a page, and rely
    // on this clamp.
    top = std::clamp(top, 0, lastTop());
    // Rounds down to the head of a column, which also repairs a top_ that no longer fits after the
    // number of lines changed.
    if (hasColumns())
        top -= top % linesPerColumn();
    if (top == top_)
        return;
    top_ = top;
    repaint();
    // With columns the bar counts columns rather than items, here and wherever its range or place
    // is set or read.
    if (wantsBar_)
        SetScrollPos(window, hasColumns() ? SB_HORZ : SB_VERT, hasColumns() ? top_ / linesPerColumn() : top_, true);
}

// Scrolls as little as possible to bring the item fully into view, and not at all if it is there
// already.
void ListBox::show(int index)
{
    if (!holds(index))
        return;
    const RECT area = client();
    if (hasColumns()) {
        if (index < top_)
            scrollTo(index);
        // The test on the left edge ends the loop once the item's column stands first, even if
        // that column is wider than the window.
        while (rectOf(index).right > area.right && rectOf(index).left > 0 && top_ < lastTop())
            scrollTo(top_ + linesPerColumn());
        return;
    }
    if (index < top_) {
        scrollTo(index);
        return;
    }
    // Looks for the smallest top at which the item still fits at the bottom. For item 5, 13 pixel
    // lines and a height of 39 that is 3. If top_ is already beyond it, the item is visible and
    // the larger value keeps the list still.
    int top = index, room = area.bottom - heightOf(index);
    while (top > 0 && room >= heightOf(top - 1))
        room -= heightOf(--top);
    scrollTo(std::max(top_, top));
}

// The bar comes and goes with the need for it.
void ListBox::layoutChanged()
{
    if (laysOut_)
        return;
    laysOut_ = true;
    bool barMoved = false;
    const int which = hasColumns() ? SB_HORZ : SB_VERT;
    // Computed anew at each use, since showing or hiding the bar changes the client area and with
    // it the last top.
    const auto last = [&] { return hasColumns() ? lastTop() / linesPerColumn() : lastTop(); };
    // While redrawing is switched off the bar is left as it is. WM_SETREDRAW calls this method
    // again when it is switched on.
    if (wantsBar_ && redraws_) {
        const bool shown = has(hasColumns() ? WS_HSCROLL : WS_VSCROLL);
        const bool needed = last() > 0 || has(LBS_DISABLENOSCROLL);
        barMoved = needed != shown;
        if (barMoved)
            ShowScrollBar(window, which, needed);
        if (needed) {
            int least, most;
            GetScrollRange(window, which, &least, &most);
            if (most != last())
                SetScrollRange(window, which, 0, last(), true);
            SetScrollPage(window, which, hasColumns() ? 1 : client().bottom / lineHeight_);
        }
    }
    laysOut_ = false;
    // Runs after laysOut_ is cleared, or fitHeight() would return at once. A vertical bar takes
    // width only and leaves the line count alone.
    if (barMoved && hasColumns())
        fitHeight();  // it takes room from the lines
    // Looks as if it did nothing, but it clamps top_ to the new last top, for example after items
    // at the end were removed.
    scrollTo(top_);
    repaint();
}

int ListBox::height() const
{
    RECT r;
    GetWindowRect(window, &r);
    return r.bottom - r.top;
}

// No line is shown half, unless the program wants its size kept.
void ListBox::fitHeight()
{
    if (laysOut_ || has(LBS_NOINTEGRALHEIGHT) || has(LBS_OWNERDRAWVARIABLE))
        return;
    laysOut_ = true;
    const auto resize = [&](int height) {
        RECT r;
        GetWindowRect(window, &r);
        if (r.bottom - r.top != height)
            SetWindowPos(window, 0, 0, 0, r.right - r.left, height, SWP_NOMOVE | SWP_NOZORDER | SWP_NOACTIVATE);
    };
    // Starts from the given height each time. Fitting the already fitted height would let the list
    // shrink a little with every change of font.
    resize(givenHeight_);
    const int inside = client().bottom;
    // If 96 pixels are inside and a line takes 13, the remaining 5 are cut off and 7 whole lines
    // stay. A window lower than one line keeps its height.
    if (inside >= lineHeight_)
        resize(givenHeight_ - inside % lineHeight_);
    // WM_SIZE compares with this to tell a size the list chose itself from one set by the program.
    fittedHeight_ = height();
    laysOut_ = false;
}

void ListBox::scrollBar(WPARAM how)
{
    const int line = hasColumns() ? linesPerColumn() : 1;
    // With columns a page is as many columns as fit, at least one. Otherwise it is one line less
    // than fits, so that a line of the old page stays in sight.
    const int page = hasColumns() ? line * std::max(1, client().right / std::max(1, rectOf(0).right - rectOf(0).left))
                                  : std::max(1, client().bottom / lineHeight_ - 1);
    switch (LOWORD(how)) {
    case SB_LINEUP:
        scrollTo(top_ - line);
        break;
    case SB_LINEDOWN:
        scrollTo(top_ + line);
        break;
    case SB_PAGEUP:
        scrollTo(top_ - page);
        break;
    case SB_PAGEDOWN:
        scrollTo(top_ + page);
        break;
    case SB_THUMBPOSITION:
    case SB_THUMBTRACK:
        // The position comes in the upper 16 bits of the message and counts columns in lists that
        // have them, so it is multiplied back into an item index.
        scrollTo(HIWORD(how) * line);
        break;
    case SB_TOP:
        scrollTo(0);
        break;
    case SB_BOTTOM:
        scrollTo(lastTop());
        break;
    }
}

bool ListBox::comesBefore(const Item& a, const Item& b, uint32_t indexOfB) const
{
    if (hasTexts())
        return lstrcmpi(a.text, b.text) < 0;
    // The new item is not in the list yet, so its index is given as 0xFFFFFFFF.
    const COMPAREITEMSTRUCT items{ODT_LISTBOX, number(), window, 0xFFFFFFFF, a.data, indexOfB, b.data};
    return SendMessage(listener(), WM_COMPAREITEM, number(), reinterpret_cast<LPARAM>(&items)) < 0;
}

// Binary search that puts an item behind those equal to it: adding "b" to a, b, b, c gives place
// 3. It relies on the list being in order, which items inserted at a given index can upset.
int ListBox::sortedPlace(const Item& item) const
{
    int first = 0, last = count();
    while (first < last) {
        const int middle = (first + last) / 2;
        if (comesBefore(item, items_[size_t(middle)], uint32_t(middle)))
            last = middle;
        else
            first = middle + 1;
    }
    return first;
}

int ListBox::add(const char* text, int index)
{
    if (items_.size() >= mostItems)
        return LB_ERRSPACE;
    Item item;
    if (hasTexts())
        item.text = text ? text : "";
    else
        item.data = reinterpret_cast<uintptr_t>(text);
    // Here noItem means a sorted place if the list sorts, and -2 the end even if it does. Other
    // negative values and places beyond the end are refused, while the count itself is allowed and
    // appends.
    if (index == noItem)
        index = has(LBS_SORT) ? sortedPlace(item) : count();
    else if (index == -2)
        index = count();
    else if (index < 0 || index > count())
        return LB_ERR;
    // The caret follows its item only if that item is selected. Otherwise it keeps its index and
    // so comes to stand on another item.
    const bool movesCaret = holds(caret_) && items_[size_t(caret_)].selected && index <= caret_;
    items_.insert(items_.begin() + index, std::move(item));
    if (has(LBS_OWNERDRAWVARIABLE)) {
        // Asked after the insertion, so that measureItem() finds the item and passes its data
        // along. Its height is 0 until the answer is in.
        const int height = measureItem(index);
        items_[size_t(index)].height = height;
    }
    caret_ += movesCaret;
    // An unset anchor of -1 is below any valid index and stays unset.
    anchor_ += anchor_ >= index;
    layoutChanged();
    return index;
}

// Tells the program that an item is gone, so that it can free what belongs to it. Lists that draw
// themselves do so only for items with data.
void ListBox::forget(const Item& item, int index) const
{
    if (!isDrawnByParent() && !item.data)
        return;
    const DELETEITEMSTRUCT gone{ODT_LISTBOX, number(), uint32_t(index), window, item.data};
    SendMessage(listener(), WM_DELETEITEM, number(), reinterpret_cast<LPARAM>(&gone));
}

void ListBox::remove(int index)
{
    const Item item = std::move(items_[size_t(index)]);
    items_.erase(items_.begin() + index);
    // The caret follows its item up, or steps back when the last item went: with 3 items and the
    // caret at 2, removing item 2 leaves it at 1.
    if (caret_ > index || caret_ >= count())
        caret_ = std::max(0, caret_ - 1);
    // If the anchored item itself goes, the anchor falls to the one before. For item 0 that gives
    // -1, which is noItem.
    if (anchor_ >= index)
        anchor_--;
    layoutChanged();
    // Told last, when the indices are right again, because the program may query or change the
    // list as it answers.
    forget(item, index);
}

void ListBox::reset()
{
    // The items are moved out first, so a program that looks at the list during the notices below
    // finds it empty.
    const std::vector<Item> gone = std::exchange(items_, {});
    top_ = caret_ = 0;
    anchor_ = noItem;
    if (wantsBar_)
        SetScrollPos(window, hasColumns() ? SB_HORZ : SB_VERT, 0, false);
    layoutChanged();
    // From last to first. The index is lowered within the test, since an unsigned counter could
    // never fall below 0.
    for (size_t i = gone.size(); i-- > 0;)
        forget(gone[i], int(i));
}

// Starts behind the given item and wraps around, so that item is tried last. Without texts the
// pointer value is compared with the items' data, and the starting place plays no part.
int ListBox::find(int after, const char* text, bool whole) const
{
    if (!hasTexts()) {
        for (int i = 0; i < count(); i++)
            if (items_[size_t(i)].data == reinterpret_cast<uintptr_t>(text))
                return i;
        return LB_ERR;
    }
    const std::string_view wanted = text ? text : "";
    for (int i = 0; i < count(); i++) {
        // In a list of 5, a start after 3 tries 4, 0, 1, 2, 3. The sum is taken in 64 bits, as the
        // program may pass an index near the largest int.
        const int index = int((int64_t(std::max(after, noItem)) + 1 + i) % count());
        const std::string_view own = items_[size_t(index)].text;
        if (IsSameText(whole ? own : own.substr(0, wanted.size()), wanted))
            return index;
    }
    return LB_ERR;
}

// The buffer must have room for the length that LB_GETTEXTLEN reports and a closing zero. Without
// texts just the bytes of the data value are copied, with no zero behind them.
LRESULT ListBox::getText(int index, char* buffer) const
{
    if (!holds(index))
        return LB_ERR;
    const Item& item = items_[size_t(index)];
    if (!hasTexts()) {
        std::memcpy(buffer, &item.data, sizeof item.data);
        return sizeof item.data;
    }
    std::memcpy(buffer, item.text.c_str(), item.text.size() + 1);
    return LRESULT(item.text.size());
}

// In lists with several selected items this is the caret, whether or not its item is selected.
int ListBox::current() const
{
    if (!selectsOne())
        return items_.empty() ? noItem : caret_;
    for (int i = 0; i < count(); i++)
        if (items_[size_t(i)].selected)
            return i;
    return noItem;
}

void ListBox::redraw(int index) const
{
    if (!holds(index) || !redraws_)
        return;
    const RECT r = rectOf(index);
    InvalidateRect(window, &r, false);
}

// Expects a valid index. An unchanged item is not redrawn, which lets callers run over the whole
// list without flicker.
void ListBox::setSelected(int index, bool selected)
{
    if (items_[size_t(index)].selected == selected)
        return;
    items_[size_t(index)].selected = selected;
    redraw(index);
}

// With noItem no index matches, so everything is deselected.
void ListBox::selectOnly(int index)
{
    for (int i = 0; i < count(); i++)
        setSelected(i, i == index);
}

// Takes its ends in either order and cuts them to the items there are.
void ListBox::selectRange(int from, int to, bool selected)
{
    if (from > to)
        std::swap(from, to);
    for (int i = std::max(0, from); i <= to && i < count(); i++)
        setSelected(i, selected);
}

void ListBox::moveCaret(int index)
{
    if (!holds(index))
        return;
    // Both the old and the new place are redrawn, as the focus rectangle leaves one and appears on
    // the other.
    redraw(caret_);
    caret_ = index;
    redraw(caret_);
    show(index);
}

void ListBox::press(POINT at, bool twice)
{
    if (!combo_)
        SetFocus(window);
    // SetFocus sends messages to the program, which may destroy this window while it answers them.
    if (!IsWindow(window))
        return;
    const int index = itemAt(at);
    if (index == noItem)
        return;
    SetCapture(window);
    pressed_ = true;
    before_.clear();
    for (const Item& item : items_)
        before_.push_back(item.selected);
    // A click on the line that is selected chooses it anew: an edit beside the list may say something else by now.
    if (selectsOne() && !twice)
        before_[size_t(index)] = false;
    const bool shift = GetKeyState(VK_SHIFT) < 0, control = GetKeyState(VK_CONTROL) < 0;
    const bool toggles = has(LBS_MULTIPLESEL) || control;
    // Decides what the press and a following drag do to items. Pressing a selected item with
    // Control held makes this false, and dragging on from 3 to 6 then deselects 3 to 6.
    dragSelects_ = selectsOne() || !toggles || !items_[size_t(index)].selected;
    if (selectsOne()) {
        selectOnly(index);
    } else if (has(LBS_EXTENDEDSEL) && shift && anchor_ != noItem) {
        // Shift alone replaces the selection by the range, while Shift with Control adds the
        // range. The anchor stays put, so a further Shift click starts from the same end.
        if (!control)
            selectOnly(noItem);
        selectRange(anchor_, index, true);
    } else {
        if (!toggles)
            selectOnly(noItem);
        setSelected(index, dragSelects_);
        anchor_ = index;
    }
    moveCaret(index);
    SetTimer(window, scrollTimer, scrollInterval, nullptr);
    if (twice) {
        // The drag is over before the program hears of the double click, as it may well close the
        // window in response.
        release();
        tell(LBN_DBLCLK);
    }
}

void ListBox::drag(POINT at)
{
    pointer_ = at;
    const int index = nearestItem(at);
    // With LBS_MULTIPLESEL each click toggles one item and dragging does nothing.
    if (index == noItem || index == caret_ || has(LBS_MULTIPLESEL))
        return;
    if (selectsOne()) {
        selectOnly(index);
    } else {
        const bool adds = GetKeyState(VK_CONTROL) < 0;
        for (int i = 0; i < count(); i++) {
            const bool inside = i >= std::min(anchor_, index) && i <= std::max(anchor_, index);
            // Each item is worked out afresh from the anchor, the pointer and the state at the
            // press, so a range that shrinks gives items back. The size is checked because the
            // list may have grown since the press.
            setSelected(i, inside ? dragSelects_ : adds && size_t(i) < before_.size() && before_[size_t(i)]);
        }
    }
    moveCaret(index);
}

void ListBox::release()
{
    KillTimer(window, scrollTimer);
    pressed_ = false;
    if (GetCapture() == window)
        ReleaseCapture();
    // The sizes are compared first. If they differ, the loop does not run and before_ is not read
    // past its end.
    bool changed = before_.size() != items_.size();
    for (size_t i = 0; !changed && i < items_.size(); i++)
        changed = items_[i].selected != before_[i];
    if (changed)
        tell(LBN_SELCHANGE);
}

// The whole mouse belongs to a popped-up list: a press elsewhere closes it.
void ListBox::trackPopup(uint32_t message, POINT at)
{
    const RECT area = client();
    const int index = itemAt(at);
    switch (message) {
    case WM_MOUSEMOVE:
        // Moving over the popup only highlights. The combo box hears of a choice when the button
        // is let go over an item.
        if (index != noItem && index != current()) {
            selectOnly(index);
            moveCaret(index);
        }
        break;
    case WM_LBUTTONDOWN:
    case WM_LBUTTONDBLCLK: {
        POINT screen = at;
        ClientToScreen(window, &screen);
        const LPARAM place = LPARAM(MAKELONG(uintptr_t(screen.x), uintptr_t(screen.y)));
        if (PtInRect(&area, at))
            break;
        // With the mouse captured, presses on the list's own scroll bar arrive here as well, with
        // places outside the client area. Asking for the hit test tells them from presses
        // elsewhere.
        if (SendMessage(window, WM_NCHITTEST, 0, place) != HTVSCROLL) {
            notify(LBN_SELCANCEL);
            break;
        }
        SendMessage(window, WM_NCLBUTTONDOWN, HTVSCROLL, place);
        // Working the scroll bar takes the capture away from the list, so it is fetched back,
        // unless the popup was closed meanwhile.
        if (IsWindowVisible(window))
            SetCapture(window);
        break;
    }
    case WM_LBUTTONUP:
        if (index != noItem)
            notify(LBN_SELCHANGE);
        break;
    }
}

// Accepts any index and clamps it, so the key handling can add and subtract without checks.
void ListBox::goTo(int index)
{
    if (items_.empty())
        return;
    index = std::clamp(index, 0, count() - 1);
    const bool shift = GetKeyState(VK_SHIFT) < 0, control = GetKeyState(VK_CONTROL) < 0;
    // The caret walks alone here, and Space then selects or deselects where it stands.
    if (has(LBS_MULTIPLESEL) || (has(LBS_EXTENDEDSEL) && control && !shift)) {
        moveCaret(index);
        return;
    }
    if (has(LBS_EXTENDEDSEL) && shift && anchor_ != noItem) {
        selectOnly(noItem);
        selectRange(anchor_, index, true);
    } else {
        // At the end of the list, or on a key that leads nowhere, a list with one selection stays
        // silent instead of reporting a change.
        if (selectsOne() && current() == index)
            return;
        selectOnly(index);
        anchor_ = index;
    }
    moveCaret(index);
    tell(LBN_SELCHANGE);
}

bool ListBox::workKey(WPARAM key)
{
    // Nothing chosen yet: the first key chooses where the list stands.
    const bool fresh = selectsOne() && current() == noItem;
    const int from = fresh ? top_ : selectsOne() ? current() : caret_;
    // A step of 0 makes Up or Down choose the first shown item itself rather than its neighbour.
    const int line = fresh ? 0 : 1, page = std::max(1, client().bottom / lineHeight_ - 1);
    const int column = hasColumns() ? linesPerColumn() : line;
    switch (key) {
    case VK_UP:
        goTo(from - line);
        return true;
    case VK_DOWN:
        goTo(from + line);
        return true;
    case VK_LEFT:
        goTo(from - column);
        return true;
    case VK_RIGHT:
        goTo(from + column);
        return true;
    case VK_PRIOR:
        goTo(from - page);
        return true;
    case VK_NEXT:
        goTo(from + page);
        return true;
    case VK_HOME:
        goTo(0);
        return true;
    case VK_END:
        goTo(count() - 1);
        return true;
    case VK_SPACE:
        // False passes the key on, so in a list with one selection the space can still arrive as a
        // character and be part of a typed text.
        if (!holds(caret_) || selectsOne())
            return false;
        typed_ = {};
        // In an extended list Space alone selects just this item. With Control, or in a multiple
        // list, it toggles the item and leaves the others.
        if (has(LBS_EXTENDEDSEL) && GetKeyState(VK_CONTROL) >= 0)
            selectOnly(caret_);
        else
            setSelected(caret_, !items_[size_t(caret_)].selected);
        anchor_ = caret_;
        tell(LBN_SELCHANGE);
        return true;
    }
    return false;
}

void ListBox::workCharacter(char c)
{
    // The cast keeps letters above 127, which are negative where char is signed, from being taken
    // for control characters.
    if (uint8_t(c) < ' ' || !hasTexts())
        return;
    const auto textOf = [&](int item) -> const std::string& { return items_[size_t(item)].text; };
    const int found = typed_.find(c, count(), selectsOne() ? current() : caret_, textOf);
    if (found >= 0)
        goTo(found);
}

void ListBox::paintItem(HDC dc, int index, RECT r) const
{
    const Item item = items_[size_t(index)];  // the program may change the list while it draws
    const bool focused = looksFocused() && index == caret_;
    if (isDrawnByParent()) {
        DRAWITEMSTRUCT drawn{ODT_LISTBOX, number(), uint32_t(index), ODA_DRAWENTIRE, 0, window, dc, r, item.data};
        drawn.itemState = (item.selected ? ODS_SELECTED : 0) | (isEnabled() ? 0 : ODS_DISABLED);
        SendMessage(listener(), WM_DRAWITEM, number(), reinterpret_cast<LPARAM>(&drawn));
        if (!focused)
            return;
        drawn.itemAction = ODA_FOCUS;
        drawn.itemState |= ODS_FOCUS;
        // An answer of 0 counts as not drawn, and the list adds the usual rectangle itself.
        if (!SendMessage(listener(), WM_DRAWITEM, number(), reinterpret_cast<LPARAM>(&drawn)))
            DrawFocusRect(dc, &r);
        return;
    }
    const COLORREF before = GetTextColor(dc);
    if (item.selected) {
        fill(dc, r, isEnabled() ? COLOR_HIGHLIGHT : COLOR_BTNSHADOW);
        SetTextColor(dc, GetSysColor(COLOR_HIGHLIGHTTEXT));
    } else if (!isEnabled()) {
        SetTextColor(dc, GetSysColor(COLOR_GRAYTEXT));
    }
    const int mode = SetBkMode(dc, TRANSPARENT);
    RECT place = {r.left + (combo_ ? 6 : 2), r.top + (combo_ ? 2 : 0), r.right, r.bottom};
    // Tab stops are counted from the start of the text, hence the same x is passed again as their
    // origin.
    if (has(LBS_USETABSTOPS))
        TabbedTextOut(dc, r.left + 2, r.top, item.text.data(), int(item.text.size()), int(tabs_.size()), tabs_.data(),
                      r.left + 2);
    else
        DrawText(dc, item.text.data(), int(item.text.size()), &place, DT_SINGLELINE | DT_NOPREFIX);
    // Restored because one device context serves all items of a paint run, and the next one would
    // inherit the colour of a selected line.
    SetBkMode(dc, mode);
    SetTextColor(dc, before);
    if (focused && !(item.selected && desktopColour(COLOR_HIGHLIGHT)))
        DrawFocusRect(dc, &r);
}

void ListBox::paint() const
{
    const ControlContext dc(window, font, WM_CTLCOLORLISTBOX);
    const RECT area = client();
    dc.erase(area);
    RECT due;
    GetClipBox(dc, &due);
    for (int i = top_; i < count(); i++) {
        const RECT r = rectOf(i);
        // Items come in order, by lines and then by columns, so the first one beyond the edge ends
        // the work.
        if (r.left >= area.right || r.top >= area.bottom)
            break;
        RECT both;
        if (IntersectRect(&both, &r, &due))
            paintItem(dc, i, r);
    }
    // An empty list has no caret item to mark, so the focus is shown on the empty first line.
    if (items_.empty() && looksFocused()) {
        const RECT first = {0, 0, area.right, lineHeight_};
        DrawFocusRect(dc, &first);
    }
}

// Sets done to false for messages it does not know. The result alone could not say so, since 0 is
// a regular answer.
LRESULT ListBox::handleList(uint32_t message, WPARAM wParam, LPARAM lParam, bool& done)
{
    done = true;
    const int index = int(wParam);
    switch (message) {
    case LB_ADDSTRING:
        return add(at<const char>(lParam), noItem);
    case LB_INSERTSTRING:
        // Inserting at -1 means the end, even in a sorted list. add() would take -1 as a wish for
        // the sorted place, hence -2.
        return add(at<const char>(lParam), index == -1 ? -2 : index);
    case LB_DELETESTRING:
        if (!holds(index))
            return LB_ERR;
        remove(index);
        return count();
    case LB_RESETCONTENT:
        reset();
        return 0;
    case LB_GETCOUNT:
        return count();
    case LB_GETTEXT:
        return getText(index, at<char>(lParam));
    case LB_GETTEXTLEN:
        return !holds(index) ? LB_ERR
            : hasTexts()     ? LRESULT(items_[size_t(index)].text.size())
                             : LRESULT(sizeof(uintptr_t));
    case LB_GETITEMDATA:
        return holds(index) ? LRESULT(items_[size_t(index)].data) : LB_ERR;
    case LB_SETITEMDATA:
        if (!holds(index))
            return LB_ERR;
        items_[size_t(index)].data = uintptr_t(lParam);
        // A program's drawing may depend on the data, while a list that draws itself shows only
        // the text.
        if (isDrawnByParent())
            redraw(index);
        return 0;
    case LB_FINDSTRING:
        return find(index, at<const char>(lParam), false);
    case LB_FINDSTRINGEXACT:
        return find(index, at<const char>(lParam), true);
    case LB_SELECTSTRING: {
        const int found = find(index, at<const char>(lParam), false);
        if (found != LB_ERR)
            SendMessage(window, LB_SETCURSEL, WPARAM(found), 0);
        return found;
    }

    case LB_GETCURSEL:
        return current();
    case LB_SETCURSEL:
        // An index of -1 clears the selection and leaves the caret where it is. The program is not
        // notified of a selection it sets itself.
        if (!selectsOne() || (index != noItem && !holds(index)))
            return LB_ERR;
        selectOnly(index);
        moveCaret(index);
        return index;
    case LB_GETSEL:
        return holds(index) ? items_[size_t(index)].selected : LB_ERR;
    case LB_SETSEL:
        // Here the item is in lParam and the new state in wParam. An item of -1 stands for the
        // whole list.
        if (selectsOne() || (int(lParam) != -1 && !holds(int(lParam))))
            return LB_ERR;
        if (int(lParam) == -1) {
            selectRange(0, count() - 1, wParam != 0);
        } else {
            setSelected(int(lParam), wParam != 0);
            anchor_ = int(lParam);
            if (wParam)
                moveCaret(int(lParam));
        }
        return 0;
    case LB_SELITEMRANGE:
        if (selectsOne())
            return LB_ERR;
        selectRange(LOWORD(uintptr_t(lParam)), HIWORD(uintptr_t(lParam)), wParam != 0);
        return 0;
    case LB_SELITEMRANGEEX:  // from a later to an earlier one: deselects
        if (selectsOne())
            return LB_ERR;
        selectRange(index, int(lParam), index <= int(lParam));
        return 0;
    case LB_GETSELCOUNT:
    case LB_GETSELITEMS: {
        if (selectsOne())
            return LB_ERR;
        int found = 0;
        // For LB_GETSELITEMS wParam is the room in the program's array, and the search ends when
        // that many are found. The count ignores it.
        for (int i = 0; i < count() && (message == LB_GETSELCOUNT || found < index); i++)
            if (items_[size_t(i)].selected && found++ >= 0 && message == LB_GETSELITEMS)
                at<int32_t>(lParam)[found - 1] = i;
        return found;
    }
    case LB_SETANCHORINDEX:
        anchor_ = holds(index) ? index : noItem;
        return 0;
    case LB_GETANCHORINDEX:
        return anchor_;
    case LB_SETCARETINDEX:
        if (!holds(index))
            return LB_ERR;
        moveCaret(index);
        return 0;
    case LB_GETCARETINDEX:
        return caret_;

    case LB_GETTOPINDEX:
        return top_;
    case LB_SETTOPINDEX:
        if (!holds(index))
            return LB_ERR;
        scrollTo(index);
        return 0;
    case LB_GETITEMRECT:
        *at<RECT>(lParam) = rectOf(index);
        return holds(index) ? 0 : LB_ERR;
    case LB_ITEMFROMPOINT: {
        const int found = itemAt(pointIn(lParam));
        // A high word of 1 says that the point lies on no item, and the low word then names the
        // nearest one, or 0 in an empty list.
        return found != noItem ? found : LRESULT(MAKELONG(uintptr_t(std::max(0, nearestItem(pointIn(lParam)))), 1));
    }
    case LB_GETITEMHEIGHT:
        return has(LBS_OWNERDRAWVARIABLE) && holds(index) ? heightOf(index) : lineHeight_;
    case LB_SETITEMHEIGHT:
        // Zero is refused because the line height is a divisor, as in linesPerColumn().
        if (lParam < 1 || lParam > 0x7FFF)
            return LB_ERR;
        if (has(LBS_OWNERDRAWVARIABLE) && holds(index))
            items_[size_t(index)].height = int(lParam);
        else
            lineHeight_ = int(lParam);
        layoutChanged();
        return 0;
    case LB_SETCOLUMNWIDTH:
        columnWidth_ = std::clamp(index, 1, 0x7FFF);
        layoutChanged();
        return 0;
    case LB_SETTABSTOPS:
        tabs_.clear();
        // Tab stops arrive in quarters of the average character width: 32 at a width of 6 becomes
        // 48 pixels.
        for (int i = 0; i < index; i++)
            tabs_.push_back(MulDiv(at<const int32_t>(lParam)[i], unitX_, 4));
        repaint();
        return 1;
    }
    done = false;
    return 0;
}

LRESULT ListBox::handle(uint32_t message, WPARAM wParam, LPARAM lParam)
{
    bool done;
    if (const LRESULT result = handleList(message, wParam, lParam, done); done)
        return result;
    switch (message) {
    case WM_CREATE:
        create(*at<CREATESTRUCT>(lParam));
        return 0;
    case WM_DESTROY:
        // Done while the window still exists, so that the program gets its notices about each item
        // before the list goes.
        reset();
        break;
    case WM_PAINT:
        paint();
        return 0;
    case WM_SETREDRAW:
        redraws_ = wParam != 0;
        if (redraws_)
            layoutChanged();
        return 0;
    case WM_SETFONT:
        font = HFONT(wParam);
        // The order matters: the new line height decides the window's height, and the client area
        // that results decides the scroll range.
        measure();
        fitHeight();
        layoutChanged();
        return 0;
    case WM_SIZE:
        // A size that comes from fitHeight() or from the bar is not the program's wish and must
        // not replace the given height.
        if (!laysOut_ && height() != fittedHeight_)
            givenHeight_ = height();
        fitHeight();
        layoutChanged();
        return 0;
    case WM_VSCROLL:
    case WM_HSCROLL:
        scrollBar(wParam);
        return 0;

    case WM_GETDLGCODE:
        // Keeps a dialog from using arrows and characters for its own navigation before the list
        // sees them.
        return DLGC_WANTARROWS | DLGC_WANTCHARS;
    case WM_SETFOCUS:
        repaint();
        tell(LBN_SETFOCUS);
        return 0;
    case WM_KILLFOCUS:
        repaint();
        tell(LBN_KILLFOCUS);
        return 0;
    case WM_KEYDOWN:
        if (workKey(wParam))
            return 0;
        break;
    case WM_CHAR:
        workCharacter(char(wParam));
        return 0;

    case WM_LBUTTONDOWN:
    case WM_LBUTTONDBLCLK:
    case WM_MOUSEMOVE:
    case WM_LBUTTONUP:
        if (combo_)
            trackPopup(message, pointIn(lParam));
        else if (message == WM_LBUTTONDOWN || message == WM_LBUTTONDBLCLK)
            press(pointIn(lParam), message == WM_LBUTTONDBLCLK);
        else if (pressed_ && message == WM_MOUSEMOVE)
            drag(pointIn(lParam));
        else if (pressed_)
            release();
        return 0;
    case WM_TIMER:
        // The pointer waits outside: the list goes on scrolling.
        if (wParam == scrollTimer) {
            const RECT area = client();
            // The timer also ends itself when the button or the capture was lost some other way.
            // While the pointer is inside, mouse moves do the work and the tick does nothing.
            if (!pressed_ || GetCapture() != window)
                KillTimer(window, scrollTimer);
            else if (!PtInRect(&area, pointer_))
                drag(pointer_);
            return 0;
        }
        break;
    case WM_CANCELMODE:
        // Ends a drag that the system breaks off, and still reports what had changed until then.
        if (pressed_)
            release();
        break;
    }
    return handleOthers(message, wParam, lParam);
}

}

}

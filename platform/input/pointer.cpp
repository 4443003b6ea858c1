// What the user sees of the mouse and the keyboard: cursor shapes, the caret, a
// picture that is dragged.

#include "platform/inner/handle.h"
#include "platform/inner/image.h"
#include "platform/inner/native.h"
#include "platform/module.h"

#include <QApplication>
#include <QBitmap>
#include <QPainter>
#include <QRasterWindow>

namespace platform {
namespace {

// Keeps what the user sees of the input: one cursor for all windows, a caret for each thread's
// queue and at most one dragged picture. SetCursor stores the handle, and on the UI thread
// applyCursorTo turns it into a Qt cursor for each native window. Nothing here paints the caret:
// caretOn works out from the time whether and where it shows, and blinkCaret has the queue look
// again at the next change. MoveDragPicture and HideDragPicture fail unless ShowDragPicture came
// first.
struct Shape {
    HCURSOR cursor;
    Qt::CursorShape shape;
};

// The handle of a system cursor is its resource id itself, so LoadCursor returns the id as it is
// and SetCursor accepts it without asking KindOf.
constexpr Shape shapes[] = {
    {IDC_ARROW, Qt::ArrowCursor},        {IDC_IBEAM, Qt::IBeamCursor},     {IDC_WAIT, Qt::WaitCursor},
    {IDC_CROSS, Qt::CrossCursor},        {IDC_UPARROW, Qt::UpArrowCursor}, {IDC_SIZENWSE, Qt::SizeFDiagCursor},
    {IDC_SIZENESW, Qt::SizeBDiagCursor}, {IDC_SIZEWE, Qt::SizeHorCursor},  {IDC_SIZENS, Qt::SizeVerCursor},
    {IDC_SIZEALL, Qt::SizeAllCursor},    {IDC_NO, Qt::ForbiddenCursor},    {IDC_HAND, Qt::PointingHandCursor},
    {IDC_APPSTARTING, Qt::BusyCursor},   {IDC_HELP, Qt::WhatsThisCursor},
};

const Shape* findShape(HCURSOR cursor)
{
    for (const Shape& s : shapes)
        if (s.cursor == cursor)
            return &s;
    return nullptr;
}

HCURSOR cursorSet = IDC_ARROW;

void applyCursor()
{
    for (Native* native : natives())
        applyCursorTo(*native);
}

constexpr uint32_t blinkTime = 500;

// A window of its own that lets clicks through: nothing below it must be painted
// again.
class DragPicture : public QRasterWindow {
public:
    explicit DragPicture(const QImage& image) : image_(image)
    {
        setFlags(Qt::ToolTip | Qt::FramelessWindowHint | Qt::WindowDoesNotAcceptFocus);
        resize(image.size());
    }

protected:
    void paintEvent(QPaintEvent*) override { QPainter(this).drawImage(0, 0, image_); }

private:
    QImage image_;
};
std::unique_ptr<DragPicture> dragPicture;

}

void applyCursorTo(Native& native)
{
    if (cursorSet == 0)
        native.setCursor(Qt::BlankCursor);
    else if (const Shape* s = findShape(cursorSet))
        native.setCursor(s->shape);
    else
        native.setCursor(ShapeOf(cursorSet));
}

// Returns 0 when it refuses a handle, but also when the cursor was hidden before. From another
// thread it only stores the value, which a window shows when applyCursorTo next runs for it.
HCURSOR SetCursor(HCURSOR cursor)
{
    if (cursor && !findShape(cursor) && KindOf(cursor) != Kind::Icon) {
        SetLastError(ERROR_INVALID_HANDLE);
        return 0;
    }
    const HCURSOR before = std::exchange(cursorSet, cursor);
    if (before != cursor && isUiThread())
        applyCursor();
    return before;
}

HCURSOR LoadCursor(HMODULE module, uint32_t id)
{
    // Only without a module does the id mean a system cursor: a module's own resource may bear the
    // same number.
    if (!module && findShape(id))
        return id;
    return iconOfResource(module, FindResource(module, int(id), RT_GROUP_CURSOR));
}

bool GetCursorPos(POINT* screen)
{
    if (desktopFrames() && isUiThread()) {
        const QPoint at = QCursor::pos();
        *screen = {at.x(), at.y()};
    } else {
        *screen = lastPointer();
    }
    return true;
}

bool SetCursorPos(int x, int y)
{
    if (!isUiThread())
        return false;
    if (desktopFrames())
        QCursor::setPos(x, y);
    else
        PostInput({.message = WM_MOUSEMOVE, .characters = {}, .screen = {x, y}});
    return true;
}

QRect caretOn(const Native& native)
{
    const Caret& caret = queueOfThread().caret;
    Window* const w = ownWindow(caret.window);
    // Lit and dark halves take turns from since on: after 700 ms, 700 / 500 = 1 is odd, so nothing
    // shows; at 1000 ms it is lit again.
    if (!w || caret.hidden > 0 || (milliseconds() - caret.since) / blinkTime % 2)
        return {};
    if (topOf(*w).native.get() != &native)
        return {};
    const POINT corner = clientOnSurface(*w);
    const QRect place(corner.x + caret.place.x, corner.y + caret.place.y, caret.width, caret.height);
    return (drawable(*w, true) & place).boundingRect();
}

void blinkCaret(Queue& queue)
{
    const Caret& caret = queue.caret;
    // 700 ms after since this asks for 500 - 200 = 300 ms, just up to the next change. On a change
    // it asks for the full 500, not for 0.
    if (caret.window && caret.hidden <= 0)
        queue.lookAgainIn(blinkTime - (milliseconds() - caret.since) % blinkTime);
}

bool CreateCaret(HWND window, HBITMAP, int width, int height)
{
    if (!ownWindow(window)) {
        SetLastError(ERROR_INVALID_WINDOW_HANDLE);
        return false;
    }
    queueOfThread().caret = {.window = window, .width = std::max(1, width), .height = std::max(1, height), .place = {}};
    return true;
}

bool SetCaretPos(int x, int y)
{
    Caret& caret = queueOfThread().caret;
    if (!caret.window)
        return false;
    // Setting the same place again must not restart the blinking, or a program that repeats the
    // call would keep the caret lit.
    if (caret.place != POINT{x, y}) {
        caret.place = {x, y};
        caret.since = milliseconds();  // seen while it moves
    }
    return true;
}

bool ShowCaret(HWND window)
{
    Caret& caret = queueOfThread().caret;
    if (!caret.window || (window && window != caret.window))
        return false;
    // Each HideCaret needs its own ShowCaret: from 2 the first call leaves 1, the second reaches 0
    // and starts with the lit half. Calls beyond that are not saved up.
    if (caret.hidden > 0 && --caret.hidden == 0)
        caret.since = milliseconds();
    return true;
}

bool HideCaret(HWND window)
{
    Caret& caret = queueOfThread().caret;
    if (!caret.window || (window && window != caret.window))
        return false;
    caret.hidden++;
    return true;
}

bool DestroyCaret() { return std::exchange(queueOfThread().caret, {}).window != 0; }

bool ShowDragPicture(HBITMAP picture, HRGN shape, POINT screen)
{
    const std::shared_ptr<Bitmap> bitmap = BitmapOf(picture);
    if (!bitmap || !isUiThread())
        return false;
    // A deep copy, so painting on the bitmap later leaves the dragged picture as it was.
    dragPicture = std::make_unique<DragPicture>(bitmap->surface->image.copy());
    dragPicture->setPosition(screen.x, screen.y);
    if (shape)
        dragPicture->setMask(RegionOf(shape));
    dragPicture->show();
    // What is below gets the mouse. Asked for earlier, Qt forgets it.
    dragPicture->setFlag(Qt::WindowTransparentForInput);
    return true;
}

bool MoveDragPicture(POINT screen)
{
    if (!dragPicture)
        return false;
    dragPicture->setPosition(screen.x, screen.y);
    return true;
}

bool HideDragPicture() { return std::exchange(dragPicture, nullptr) != nullptr; }

bool MessageBeep(uint32_t)
{
    // A loop that beeps must not block the desktop.
    constexpr uint32_t leastPause = 100;
    static uint32_t last = 0;
    // A call that comes too soon succeeds silently and leaves last alone: after a beep at 1000,
    // one at 1060 is silent and one at 1100 sounds.
    if (!isUiThread() || (last && milliseconds() - last < leastPause))
        return isUiThread();
    last = milliseconds();
    QApplication::beep();
    return true;
}

}

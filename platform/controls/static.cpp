// Texts, pictures and lines that a dialog only shows.

#include "platform/inner/control.h"
#include "platform/inner/image.h"

#include "platform/image.h"
#include "platform/input.h"

#include <QPainter>

#include <cstdlib>
#include <utility>

namespace platform {
namespace {

// Shows the texts, pictures, frames and lines of dialogs as the window class "Static". The type
// bits of the style say what a control is, and paint goes by them: first the shapes in the table,
// then text, then an icon or bitmap. On WM_CREATE, load takes the window's text as the name of a
// picture, while later pictures come by message. Both ways lead through setPicture, which fits the
// control to the picture and redraws it.
constexpr double iconSide = 32;

// Frames let what lies inside show.
constexpr struct {
    uint32_t kind;
    decltype(FrameRect)* draw;
    int colour;
} shapes[] = {{SS_BLACKRECT, FillRect, COLOR_3DDKSHADOW},  {SS_GRAYRECT, FillRect, COLOR_BTNSHADOW},
              {SS_WHITERECT, FillRect, COLOR_WINDOW},      {SS_BLACKFRAME, FrameRect, COLOR_3DDKSHADOW},
              {SS_GRAYFRAME, FrameRect, COLOR_BTNSHADOW},  {SS_WHITEFRAME, FrameRect, COLOR_WINDOW},
              {SS_ETCHEDHORZ, FillRect, COLOR_BTNSHADOW},  {SS_ETCHEDVERT, FillRect, COLOR_BTNSHADOW},
              {SS_ETCHEDFRAME, FrameRect, COLOR_BTNSHADOW}};

class Static final : public Control {
public:
    using Control::Control;
    ~Static() override
    {
        // Just a bitmap from load is deleted here. Pictures handed in by messages go to picture_
        // alone, and their owner has to delete them.
        if (own_)
            DeleteObject(own_);
    }

    LRESULT handle(uint32_t message, WPARAM wParam, LPARAM lParam) override;

private:
    uint32_t kind() const { return style() & SS_TYPEMASK; }
    void load();
    HANDLE setPicture(HANDLE picture);
    QImage image() const;
    void paint() const;
    void paintText(HDC dc, RECT r) const;

    HANDLE picture_ = 0;  // an icon or a bitmap
    HBITMAP own_ = 0;     // one that the control has loaded itself
};

const ATOM registered = controlClass<Static>("Static", IDC_ARROW);

QImage Static::image() const
{
    if (kind() == SS_ICON) {
        QImage icon = PictureOf(picture_);
        // An icon 64 pixels wide gets the ratio 2 and shows 32 wide. One of 16 keeps the ratio 1
        // and its own size.
        icon.setDevicePixelRatio(std::max(1.0, icon.width() / iconSide));  // a larger one is a finer one
        return icon;
    }
    const std::shared_ptr<Bitmap> bitmap = BitmapOf(picture_);
    return bitmap ? bitmap->surface->image.copy() : QImage();
}

// The control takes the picture's size, unless it shall stay in the middle.
HANDLE Static::setPicture(HANDLE picture)
{
    const HANDLE before = std::exchange(picture_, picture);
    // A null image has an empty size, and the control then stays as large as it is.
    const QSize now = image().deviceIndependentSize().toSize();
    if (!now.isEmpty() && !has(SS_CENTERIMAGE))
        SetWindowPos(window, 0, 0, 0, now.width(), now.height(), SWP_NOMOVE | SWP_NOZORDER | SWP_NOACTIVATE);
    repaint();
    return before;
}

// The text names a resource of the module that made the control: "name" or "#40".
void Static::load()
{
    const std::string name = GetWindowText(window);
    if (name.empty() || (kind() != SS_ICON && kind() != SS_BITMAP))
        return;
    const HMODULE module = HMODULE(GetWindowLong(window, GWL_HINSTANCE));
    // "#40" gives 40. With no number after the sign atoi gives 0, and the whole text is then
    // looked up as a name.
    const uint32_t id = name[0] == '#' ? uint32_t(std::atoi(name.c_str() + 1)) : 0;
    if (kind() == SS_ICON) {
        setPicture(id ? LoadIcon(module, id) : LoadIcon(module, name.c_str()));
    } else {
        own_ = id ? LoadBitmap(module, id) : LoadBitmap(module, name.c_str());
        setPicture(own_);
    }
}

void Static::paintText(HDC dc, RECT r) const
{
    constexpr uint32_t leftWrapped = DT_LEFT | DT_WORDBREAK | DT_EXPANDTABS;
    uint32_t format = leftWrapped;
    switch (kind()) {
    case SS_CENTER:
        format = DT_CENTER | DT_WORDBREAK | DT_EXPANDTABS;
        break;
    case SS_RIGHT:
        format = DT_RIGHT | DT_WORDBREAK | DT_EXPANDTABS;
        break;
    case SS_SIMPLE:
        format = DT_LEFT | DT_SINGLELINE;
        break;
    case SS_LEFTNOWORDWRAP:
        format = DT_LEFT | DT_EXPANDTABS;
        break;
    }
    // DT_VCENTER works for single lines only, so the wrapping has to go and the text becomes one
    // line.
    if (has(SS_CENTERIMAGE))
        format = (format & ~DT_WORDBREAK) | DT_VCENTER | DT_SINGLELINE;
    if (has(SS_NOPREFIX))
        format |= DT_NOPREFIX;
    drawLabel(dc, r, GetWindowText(window), format, isEnabled());
}

void Static::paint() const
{
    const ControlContext dc(window, font, WM_CTLCOLORSTATIC);
    RECT r = client();
    // An etched line is one pixel thick, at the top or left edge, however large the control is.
    if (kind() == SS_ETCHEDHORZ)
        r.bottom = r.top + 1;
    if (kind() == SS_ETCHEDVERT)
        r.right = r.left + 1;
    for (const auto& [shape, draw, colour] : shapes)
        if (shape == kind()) {
            draw(dc, &r, GetSysColorBrush(colour));
            return;
        }
    dc.erase(r);
    if (kind() != SS_ICON && kind() != SS_BITMAP) {
        paintText(dc, r);
        return;
    }
    const QImage now = image();
    const std::shared_ptr<Context> context = ContextOf(dc);
    if (now.isNull() || !context)
        return;
    const QSize size = now.deviceIndependentSize().toSize();
    // Worked out while r still starts at 0, 0, before the offset to the surface. A picture 32 wide
    // starts at 34 in a control 100 wide, and at -6 in one 20 wide, so that it overhangs alike on
    // both sides.
    const QPoint at =
        has(SS_CENTERIMAGE) ? QPoint((r.right - size.width()) / 2, (r.bottom - size.height()) / 2) : QPoint();
    OffsetRect(&r, context->origin.x, context->origin.y);
    context->paint(r, [&](QPainter& painter) {
        painter.setRenderHint(QPainter::SmoothPixmapTransform);
        painter.drawImage(at + QPoint(r.left, r.top), now);
    });
}

LRESULT Static::handle(uint32_t message, WPARAM wParam, LPARAM lParam)
{
    switch (message) {
    case WM_CREATE:
        load();
        break;
    case WM_PAINT:
        paint();
        return 0;
    case WM_GETDLGCODE:
        return DLGC_STATIC;
    case WM_NCHITTEST:
        // HTTRANSPARENT passes the mouse on to the window beneath, so without SS_NOTIFY the clicks
        // below don't get here.
        if (!has(SS_NOTIFY))
            return HTTRANSPARENT;
        break;
    case WM_LBUTTONDOWN:
        notify(STN_CLICKED);
        return 0;
    case WM_LBUTTONDBLCLK:
        notify(STN_DBLCLK);
        return 0;
    case WM_SETTEXT: {
        // The text has to be stored before the repaint, as paintText reads it back from the
        // window. No picture is loaded anew: load runs at WM_CREATE.
        const LRESULT result = DefWindowProc(window, message, wParam, lParam);
        repaint();
        return result;
    }
    case STM_SETICON:
        return setPicture(HANDLE(wParam));
    case STM_SETIMAGE:
        return setPicture(HANDLE(lParam));
    case STM_GETICON:
    case STM_GETIMAGE:
        return picture_;
    }
    return handleOthers(message, wParam, lParam);
}

}

}

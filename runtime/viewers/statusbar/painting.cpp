// How a status bar and its buttons look. All colours are the system's for buttons.

#include "runtime/viewers/inner/statusbar.h"

#include "platform/control.h"
#include "platform/font.h"
#include "runtime/shared/messagebox.h"

namespace runtime {
namespace {

// The figures on the buttons, in the order of those, on a face of 15 by 17 pixels.
const std::vector<POINT> figures[] = {
    {{9, 4}, {9, 12}, {5, 8}},
    {{6, 4}, {6, 12}, {10, 8}},
    {{3, 4}, {4, 4}, {7, 7}, {10, 4}, {11, 4}, {7, 8}, {11, 12}, {10, 12}, {7, 9}, {4, 12}, {3, 12}, {7, 8}},
    {{3, 8}, {4, 8}, {6, 10}, {11, 4}, {12, 4}, {6, 12}},
};
// drawStatusButton uses a control's id as the index here, so each id below PageEdit needs its
// figure.
static_assert(std::size(figures) == PageEdit);

void fill(HDC context, RECT area, int colour) { FillRect(context, &area, GetSysColorBrush(colour)); }

void drawText(HDC context, RECT area, const std::string& text, uint32_t alignment)
{
    // The area is a copy, so the caller's rectangle stays as it was. The margins can use up a
    // narrow one, and then nothing is drawn.
    InflateRect(&area, -statusTextMargin, 0);
    if (!IsRectEmpty(&area))
        DrawText(context, text.c_str(), int(text.size()), &area, alignment | DT_VCENTER | DT_SINGLELINE | DT_NOPREFIX);
}

void drawPane(HDC context, const RECT& pane, const std::string& text, uint32_t alignment)
{
    // The dividing line lies just outside the pane: one that ends at 100 and reaches from 2 to 17
    // gets it in column 100, from 4 to 15.
    if (!IsRectEmpty(&pane))
        fill(context, {pane.right, pane.top + 2, pane.right + 1, pane.bottom - 2}, COLOR_3DLIGHT);
    drawText(context, pane, text, alignment);
}

// The layout's empty rectangles keep absent parts out, so the pane switches aren't asked again
// here.
void drawParts(HDC context, const StatusBar& bar)
{
    const StatusBarState& set = bar.viewer.statusBar;
    // A script's text comes first; once it is empty, the ordinary one shows again.
    drawPane(context, bar.layout.text, set.paneTextOverride.empty() ? set.paneText : set.paneTextOverride, DT_LEFT);
    drawPane(context, bar.layout.position, bar.positionText, DT_CENTER);
    drawText(context, bar.layout.pageNumber, bar.pageText, DT_CENTER);
    if (bar.editing)
        drawText(context, bar.layout.goToLabel, runtimeText(RuntimeText::GoToPage), DT_CENTER);
}

}

void paintStatusBar(const StatusBar& bar)
{
    PAINTSTRUCT paint;
    const HDC context = BeginPaint(bar.window, &paint);
    RECT all;
    GetClientRect(bar.window, &all);
    const HGDIOBJ before = SelectObject(context, bar.font);
    SetTextColor(context, GetSysColor(COLOR_BTNTEXT));
    SetBkMode(context, TRANSPARENT);
    // The layout is empty while such a text is set, so no control lies over it.
    if (bar.wholeText)
        drawText(context, all, *bar.wholeText, DT_LEFT);
    else
        drawParts(context, bar);
    // The font belongs to the bar, which deletes it at its end; the context must let go of it
    // first.
    SelectObject(context, before);
    EndPaint(bar.window, &paint);
}

void drawStatusButton(const DRAWITEMSTRUCT& button)
{
    // Changes of the focus alone are skipped, since the drawing doesn't depend on it.
    if (button.CtlID >= std::size(figures) || !(button.itemAction & (ODA_DRAWENTIRE | ODA_SELECT)))
        return;
    const HDC context = button.hDC;
    const bool pressed = button.itemState & ODS_SELECTED;
    const RECT face{0, 0, statusButtonSize.cx, statusButtonSize.cy};
    fill(context, face, pressed ? COLOR_3DLIGHT : COLOR_BTNFACE);

    const int bevel = 2;
    const std::vector<POINT>& figure = figures[button.CtlID];
    const int saved = SaveDC(context);
    // Shifts the figure by two pixels both ways: its point 9, 4 lands on 11, 6.
    SetWindowOrgEx(context, -bevel, -bevel, nullptr);
    SelectObject(context, GetStockObject(NULL_PEN));
    SelectObject(context, GetSysColorBrush(COLOR_BTNTEXT));
    Polygon(context, figure.data(), int(figure.size()));
    // Puts back origin, pen and brush together.
    RestoreDC(context, saved);
}

}

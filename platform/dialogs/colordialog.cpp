// The dialog for choosing a colour. The boxes for red, green and blue decide; the areas
// only write into them.

#include "platform/inner/commondialog.h"
#include "platform/inner/control.h"
#include "platform/module.h"

namespace platform {
namespace {

// Lets the user choose a colour and returns it in the caller's request. colour_ holds the present
// choice. A click in a colour list goes through choose(), which sets colour_ and writes the three
// number boxes; a change in one of these comes back through command() to partTyped(), which
// replaces that part of colour_. The cells and the sample are painted when handle() is asked for
// them. OK copies colour_ into the request, while custom colours go straight into the caller's
// array and so remain there after Cancel.
constexpr const char* layout = R"(dialog 0 0 234 160 "Color" style=0x80C800C0 font=8,"MS Shell Dlg"
static  -1     7   7 140   8 "&Basic Colors:"
listbox 720    7  17 140  86 "" style=0x10311
static  -1     7 110 140   8 "&Custom Colors:"
listbox 721    7 120 140  33 "" style=0x10311
static  709  157  17  70  30 "" exstyle=0x200
static  -1   157  55  30   8 "&Red:"
edit    706  195  53  32  12 "" style=0x12080
static  -1   157  70  30   8 "&Green:"
edit    707  195  68  32  12 "" style=0x12080
static  -1   157  85  30   8 "Bl&ue:"
edit    708  195  83  32  12 "" style=0x12080
button  712  157 100  70  14 "&Add to Custom" style=0x10000
button  1    157 122  70  14 "OK" style=0x10001
button  2    157 139  70  14 "Cancel" style=0x10000
)";

constexpr int columns = 8, basicRows = 6, customRows = 2;

// A column for each hue, from light to dark; the last one is grey.
COLORREF basicColour(int index)
{
    constexpr COLORREF hues[] = {RGB(255, 0, 0),   RGB(255, 128, 0), RGB(255, 255, 0), RGB(0, 255, 0),
                                 RGB(0, 255, 255), RGB(0, 0, 255),   RGB(255, 0, 255)};
    constexpr int greys[] = {255, 224, 192, 128, 64, 0};
    constexpr struct {
        int least, most;
    } shades[] = {{192, 255}, {128, 255}, {0, 255}, {0, 192}, {0, 128}, {0, 64}};
    // Numbers run down the columns: 8 is column 1, row 2, the pure orange, and 42 to 47 are the
    // greys.
    const int column = index / basicRows, row = index % basicRows;
    if (column == std::ssize(hues))
        return RGB(greys[row], greys[row], greys[row]);
    // Scales a part from 0..255 into the range of its row. Orange in row 0, with 192 to 255,
    // becomes 255, 224, 192; in row 4, with 0 to 128, it becomes 128, 64, 0.
    const auto shaded = [&](int part) {
        return shades[row].least + MulDiv(part, shades[row].most - shades[row].least, 255);
    };
    return RGB(shaded(GetRValue(hues[column])), shaded(GetGValue(hues[column])), shaded(GetBValue(hues[column])));
}

class ColorDialog final : public CommonDialog {
public:
    explicit ColorDialog(CHOOSECOLOR& request)
        : CommonDialog(&request, request.Flags & CC_ENABLEHOOK, request.lpfnHook), request_(request)
    {
    }
    ~ColorDialog() override { DeleteObject(brush_); }

private:
    void fill() override;
    void command(int id, int code, LPARAM lParam) override;
    intptr_t handle(uint32_t message, WPARAM wParam, LPARAM lParam) override;

    // For the custom area the index goes straight into the caller's array, which must hold 16
    // colours.
    COLORREF colourAt(int area, int index) const
    {
        return area == IDC_BASICCOLORS ? basicColour(index) : request_.lpCustColors[index];
    }
    void fillArea(int area, int rows) const;
    void choose(COLORREF colour);
    void partTyped(int id);
    void addToCustom();
    void drawCell(const DRAWITEMSTRUCT& cell) const;

    CHOOSECOLOR& request_;
    COLORREF colour_ = 0;
    HBRUSH brush_ = 0;
    int nextCustom_ = 0;
};

void ColorDialog::fillArea(int area, int rows) const
{
    RECT room;
    GetClientRect(item(area), &room);
    // The division rounds down: 130 pixels for 6 rows make cells of 21 and leave 4 over.
    ask(area, LB_SETITEMHEIGHT, 0, room.bottom / rows);
    ask(area, LB_SETCOLUMNWIDTH, WPARAM(room.right / columns));
    // The entries matter by their number alone, from which drawCell() gets the colour.
    for (int index = 0; index < rows * columns; index++)
        ask(area, LB_ADDSTRING);
}

void ColorDialog::fill()
{
    fillArea(IDC_BASICCOLORS, basicRows);
    fillArea(IDC_CUSTOMCOLORS, customRows);
    // The top byte is cut off so that the comparison below can match. Without CC_RGBINIT the
    // choice starts as black, which is basic colour 47.
    choose(request_.Flags & CC_RGBINIT ? request_.rgbResult & 0xFFFFFF : 0);
    for (int index = 0; index < basicRows * columns; index++)
        if (basicColour(index) == colour_)
            ask(IDC_BASICCOLORS, LB_SETCURSEL, WPARAM(index));
    if (!(request_.Flags & CC_SHOWHELP))
        hide(IDC_DIALOGHELP);
}

void ColorDialog::choose(COLORREF colour)
{
    // colour_ is set here and not left to the boxes: during fill() their EN_CHANGE doesn't reach
    // command() yet. Later it does, and partTyped() puts the same part in again.
    colour_ = colour;
    SetDlgItemInt(window, IDC_RED, GetRValue(colour), false);
    SetDlgItemInt(window, IDC_GREEN, GetGValue(colour), false);
    SetDlgItemInt(window, IDC_BLUE, GetBValue(colour), false);
    InvalidateRect(item(IDC_PRESENTCOLOR), nullptr, true);
}

void ColorDialog::partTyped(int id)
{
    bool isNumber;
    // An empty box gives 0 and counts as such, so the user can clear it and type anew. 300, or
    // text that isn't a number, is replaced by 255.
    const uint32_t part = GetDlgItemInt(window, id, &isNumber, false);
    if (part > UINT8_MAX || (!isNumber && !GetDlgItemText(window, id).empty())) {
        SetDlgItemInt(window, id, UINT8_MAX, false);  // which comes here again
        return;
    }
    // The three ids must follow one another as red, green, blue, with red in the lowest byte. For
    // green the shift is 8: 128 typed into 0x0000FF gives 0x0080FF.
    const int shift = 8 * (id - IDC_RED);
    colour_ = (colour_ & ~(0xFFu << shift)) | part << shift;
    InvalidateRect(item(IDC_PRESENTCOLOR), nullptr, true);
}

// Into the place that was clicked last, then into those behind it.
void ColorDialog::addToCustom()
{
    request_.lpCustColors[nextCustom_] = colour_;
    // LB_SETCURSEL sends no LBN_SELCHANGE, so this doesn't come back to command().
    ask(IDC_CUSTOMCOLORS, LB_SETCURSEL, WPARAM(nextCustom_));
    InvalidateRect(item(IDC_CUSTOMCOLORS), nullptr, true);
    // After place 15 it starts again at 0 and writes over what is there.
    nextCustom_ = (nextCustom_ + 1) % (customRows * columns);
}

void ColorDialog::command(int id, int code, LPARAM)
{
    if (id == IDOK) {
        request_.rgbResult = colour_;
        EndDialog(window, 1);
    } else if (id == IDC_ADDCOLOR) {
        addToCustom();
    } else if (id >= IDC_RED && id <= IDC_BLUE && code == EN_CHANGE) {
        partTyped(id);
    } else if ((id == IDC_BASICCOLORS || id == IDC_CUSTOMCOLORS) && code == LBN_SELCHANGE) {
        const int index = int(ask(id, LB_GETCURSEL));
        if (index == LB_ERR)
            return;
        // Taking the mark from the other list leaves a single cell marked in the two areas.
        ask(id == IDC_BASICCOLORS ? IDC_CUSTOMCOLORS : IDC_BASICCOLORS, LB_SETCURSEL, WPARAM(-1));
        if (id == IDC_CUSTOMCOLORS)
            nextCustom_ = index;
        choose(colourAt(id, index));
    }
}

void ColorDialog::drawCell(const DRAWITEMSTRUCT& cell) const
{
    // A mere change of focus draws nothing; the selection is what marks a cell.
    if ((cell.CtlID != IDC_BASICCOLORS && cell.CtlID != IDC_CUSTOMCOLORS) || cell.itemAction == ODA_FOCUS)
        return;
    RECT r = cell.rcItem;
    // The whole cell is filled first, so a margin of 3 pixels around the colour shows whether it
    // is selected.
    platform::fill(cell.hDC, r, cell.itemState & ODS_SELECTED ? COLOR_HIGHLIGHT : COLOR_WINDOW);
    InflateRect(&r, -3, -3);
    const HBRUSH brush = CreateSolidBrush(colourAt(int(cell.CtlID), int(cell.itemID)));
    FillRect(cell.hDC, &r, brush);
    FrameRect(cell.hDC, &r, GetSysColorBrush(COLOR_BTNSHADOW));
    DeleteObject(brush);
}

intptr_t ColorDialog::handle(uint32_t message, WPARAM, LPARAM lParam)
{
    if (message == WM_DRAWITEM)
        drawCell(*at<DRAWITEMSTRUCT>(lParam));
    // Other controls get 0, which leaves their colours to the default.
    if (message != WM_CTLCOLORSTATIC || HWND(lParam) != item(IDC_PRESENTCOLOR))
        return 0;
    // The brush is used after this returns, so it can't be deleted here. It is kept until the next
    // request or the destructor.
    DeleteObject(std::exchange(brush_, CreateSolidBrush(colour_)));
    return brush_;
}

}

bool ChooseColor(CHOOSECOLOR* request)
{
    // Cells are painted from this array and new colours are written to it, so without it no dialog
    // is opened.
    if (!request->lpCustColors)
        return refuseDialog(CDERR_INITIALIZATION);
    // With this flag hInstance is the template itself and not a module. If it can't be locked,
    // run() refuses the null text.
    const void* const text = request->Flags & CC_ENABLETEMPLATEHANDLE ? LockResource(request->hInstance) : layout;
    return ColorDialog(*request).run(0, text, request->hwndOwner);
}

}

// The dialog with one list to choose from. The first line is proposed; a double click is OK.

#include "platform/listdialog.h"

#include "platform/inner/commondialog.h"
#include "platform/input.h"

namespace platform {
namespace {

// The layout below has the same number on its static text, and fill writes the label through it;
// the two must agree.
constexpr int labelId = 2102;

constexpr const char* layout = R"(dialog 0 0 246 122 "" style=0x80C800C0 font=8,"MS Shell Dlg"
static  2102   7   7 172   8 ""
listbox 2100   7  18 172  97 "" style=0x210101
button  1    188   7  51  14 "OK" style=0x10001
button  2    188  24  51  14 "Cancel" style=0x10000
button  2101 188  84  51  14 "&Browse..." style=0x10000
button  1038 188 101  51  14 "&Help" style=0x10000
)";

// Fills the list, then ends itself as soon as a command sets chosen to something other than
// CL_NOTHING. The request is kept by reference, so it has to outlive the dialog.
class ListDialog final : public CommonDialog {
public:
    explicit ListDialog(CHOOSELIST& request)
        : CommonDialog(&request, request.lpfnHook != nullptr, request.lpfnHook), request_(request)
    {
    }

    int chosen = CL_NOTHING;

private:
    void fill() override
    {
        const bool inserts = request_.purpose == CHOOSELIST::Purpose::InsertObject;
        SetWindowText(window, inserts ? "Insert Object" : "Paste Special");
        SetDlgItemText(window, labelId, inserts ? "Object &Type:" : "&As:");
        if (!inserts)
            hide(IDC_FROMFILE);
        for (const std::string& line : request_.lines)
            askWithText(IDC_CHOICES, LB_ADDSTRING, line);
        ask(IDC_CHOICES, LB_SETCURSEL, 0);
        // In an empty list the selection above finds no line, so OK is off then. For InsertObject
        // the file button still works.
        EnableWindow(item(IDOK), !request_.lines.empty());
    }

    void command(int id, int code, LPARAM) override
    {
        if (id == IDC_FROMFILE)
            chosen = CL_FILE;
        else if (id == IDOK || (id == IDC_CHOICES && code == LBN_DBLCLK))
            chosen = std::max(int(ask(IDC_CHOICES, LB_GETCURSEL)), CL_NOTHING);
        // A notice that chooses nothing, such as a single click in the list, leaves the dialog
        // open.
        if (chosen != CL_NOTHING)
            EndDialog(window, 1);
    }

    const CHOOSELIST& request_;
};

}

int ChooseFromList(const CHOOSELIST* request)
{
    // The dialog takes a request that can be written to. It gets this copy, which is declared
    // first so that it lives longer, and the caller's request stays as it was.
    CHOOSELIST forHook = *request;
    ListDialog dialog(forHook);
    return dialog.run(0, layout, request->hwndOwner) ? dialog.chosen : CL_NOTHING;
}

}

// The dialog for choosing a folder. A double click or the right arrow opens one.

#include "platform/file.h"
#include "platform/inner/commondialog.h"
#include "platform/input.h"

namespace platform {
namespace {

constexpr int titleId = 14146, treeId = 14145;

constexpr const char* layout = R"(dialog 0 0 212 188 "Browse for Folder" style=0x80C800C0 font=8,"MS Shell Dlg"
static        14146   7   7 198  18 "" style=0x80
SysTreeView32 14145   7  27 198 134 "" style=0x210151 exstyle=0x200
button        1     101 167  50  14 "OK" style=0x10001
button        2     155 167  50  14 "Cancel" style=0x10000
)";

WNDPROC listProcedure = nullptr;

LRESULT treeProcedure(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    if (message == WM_KEYDOWN && wParam == VK_RIGHT)
        return SendMessage(GetParent(window), WM_COMMAND, MAKELONG(treeId, LBN_DBLCLK), window);
    return CallWindowProc(listProcedure, window, message, wParam, lParam);
}

void ensureTreeClass()
{
    if (listProcedure)
        return;
    WNDCLASS tree;
    GetClassInfo(0, "ListBox", &tree);
    listProcedure = tree.lpfnWndProc;
    tree.lpfnWndProc = treeProcedure;
    tree.lpszClassName = "SysTreeView32";
    RegisterClass(&tree);
}

class FolderBrowser final : public CommonDialog {
public:
    explicit FolderBrowser(const BROWSEINFO& request) : CommonDialog(nullptr, false, nullptr), request_(request) {}

    std::string chosen;

private:
    void fill() override
    {
        SetDlgItemText(window, titleId, request_.lpszTitle ? request_.lpszTitle : "");
        open(GetCurrentDirectory());
    }

    void ready() override { tell(BFFM_INITIALIZED, 0); }

    void command(int id, int code, LPARAM) override
    {
        if (id == IDOK)
            EndDialog(window, 1);
        else if (id == treeId && code == LBN_DBLCLK)
            open(folders_.selected());
        else if (id == treeId && code == LBN_SELCHANGE)
            noteSelection();
    }

    intptr_t handle(uint32_t message, WPARAM, LPARAM lParam) override
    {
        if (message == WM_DRAWITEM)
            folders_.draw(*reinterpret_cast<const DRAWITEMSTRUCT*>(lParam));
        else if (message == BFFM_ENABLEOK)
            EnableWindow(item(IDOK), lParam != 0);
        else if (message == BFFM_SETSELECTION && lParam)
            open(reinterpret_cast<const char*>(lParam));
        return 0;
    }

    void open(const std::string& folder)
    {
        if (folder.empty() || !isFolder(folder))
            return;
        folders_.show(item(treeId), GetLongPathName(GetFullPathName(folder)), FolderList::Drives::All);
        noteSelection();
    }

    void noteSelection()
    {
        chosen = folders_.selected();
        tell(BFFM_SELCHANGED, reinterpret_cast<LPARAM>(chosen.c_str()));
    }

    void tell(uint32_t notice, LPARAM argument) const
    {
        if (request_.lpfn)
            request_.lpfn(window, notice, argument, request_.lParam);
    }

    const BROWSEINFO& request_;
    FolderList folders_;
};

}

std::string SHBrowseForFolder(const BROWSEINFO* request)
{
    ensureTreeClass();
    FolderBrowser browser(*request);
    return browser.run(0, layout, request->hwndOwner) ? browser.chosen : "";
}

}

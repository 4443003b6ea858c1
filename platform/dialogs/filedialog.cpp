// The dialogs for opening and saving a file.
//
// While one is open:
// - The folder on show is the current folder of the process.
// - The name box decides; the lists only write into it.

#include "platform/file.h"
#include "platform/inner/commondialog.h"
#include "platform/inner/control.h"
#include "platform/inner/dialog.h"
#include "platform/inner/file.h"
#include "platform/inner/filenames.h"
#include "platform/inner/path.h"
#include "platform/input.h"
#include "platform/module.h"

#include "common/guards.h"
#include "platform/separators.h"

#include <QMimeDatabase>
#include <QStandardPaths>

#include <ranges>

namespace platform {
namespace {

// The style of the list of files is filled in.
constexpr const char* layout = R"(dialog 0 0 340 174 "" style=0x80C800C0 font=8,"MS Shell Dlg"
static   1090   7   7 130   8 "File &Name:"
edit     1152   7  17 130  13 "" style=0x10080
listbox  1120   7  33 130 106 "" style=0x%x
static   -1   145   7 130   8 "&Directories:"
static   1088 145  20 130   8 "" style=0x8C
listbox  1121 145  33 130 106 "" style=0x210151
static   1089   7 144 130   8 "List Files of &Type:"
combobox 1136   7 154 130  13 "" style=0x210003
static   -1   145 144 130   8 "Dri&ves:"
combobox 1137 145 154 130  13 "" style=0x210003
button   1    283  17  50  14 "OK" style=0x30001
button   2    283  34  50  14 "Cancel" style=0x10000
button   1038 283  55  50  14 "&Help" style=0x10000
button   1040 283  75  52  10 "&Read Only" style=0x10003
)";
constexpr uint32_t fileListStyle = WS_VSCROLL | WS_TABSTOP | LBS_NOTIFY | LBS_NOINTEGRALHEIGHT;

enum class Purpose { Open, Save };

bool hasWildcards(std::string_view name) { return name.find_first_of("*?") != name.npos; }
bool exists(std::string_view path) { return GetFileAttributes(path) != INVALID_FILE_ATTRIBUTES; }
size_t nameOffset(std::string_view path) { return FindLastSeparator(path) + 1; }

// Of its dot; npos without one.
size_t extensionOffset(std::string_view path)
{
    const size_t dot = path.rfind('.');
    return dot != path.npos && dot >= nameOffset(path) ? dot : path.npos;
}

// Parts without the blanks around them; empty ones are left out.
std::vector<std::string> split(std::string_view text, char separator)
{
    std::vector<std::string> parts;
    for (const auto range : std::views::split(text, separator)) {
        const std::string_view part(range.begin(), range.end());
        if (const size_t first = part.find_first_not_of(' '); first != part.npos)
            parts.emplace_back(part.substr(first, part.find_last_not_of(' ') + 1 - first));
    }
    return parts;
}

// ".vlk" of "*.vlk;*.sbk", nothing of "*.*".
std::string extensionOfPatterns(std::string_view patterns)
{
    const std::string_view first = patterns.substr(0, patterns.find(';'));
    return first.starts_with("*.") && !hasWildcards(first.substr(1)) ? std::string(first.substr(1)) : "";
}

// Its end, behind three dots when the whole is too wide.
std::string fittedTo(HWND label, const std::string& path)
{
    RECT room;
    GetClientRect(label, &room);
    const ControlContext dc(label, HFONT(SendMessage(label, WM_GETFONT, 0, 0)), WM_CTLCOLORSTATIC,
                            ControlContext::For::Drawing);
    std::string shown = path;
    for (size_t cut = 1; cut < path.size() && textSize(dc, shown, DT_SINGLELINE | DT_NOPREFIX).cx > room.right; cut++)
        shown = "..." + path.substr(cut);
    return shown;
}

class FileDialog final : public CommonDialog {
public:
    FileDialog(OPENFILENAME& request, Purpose purpose)
        : CommonDialog(&request, request.Flags & OFN_ENABLEHOOK, request.lpfnHook), request_(request), purpose_(purpose)
    {
    }

private:
    struct Place {
        HWND control;
        RECT rect;
    };

    void fill() override;
    void ready() override { notify(CDN_INITDONE); }
    void command(int id, int code, LPARAM lParam) override;
    intptr_t handle(uint32_t message, WPARAM wParam, LPARAM lParam) override;

    bool has(uint32_t flag) const { return request_.Flags & flag; }
    intptr_t notify(int code) const;
    std::string typed() const { return GetDlgItemText(window, IDC_FILENAME); }
    void type(const std::string& text) const;
    size_t typeIndex() const { return size_t(ask(IDC_FILETYPE, CB_GETCURSEL)); }

    void fillTypes();
    void showFolder();
    void showFiles() const;
    void enter(const std::string& folder);
    void typeChanged();
    void filesSelected();

    void workOk();
    bool asksForExtension() const { return request_.lpstrDefExt && *request_.lpstrDefExt; }
    bool hasExtension(std::string_view path) const;
    std::string withExtension(std::string path) const;
    std::optional<std::string> checked(const std::string& name) const;
    bool mayReplace(const std::string& path) const;
    void answer(const std::vector<std::string>& paths);

    void allowSizing();
    void layOut() const;

    OPENFILENAME& request_;
    const Purpose purpose_;
    std::vector<std::string> patternsOfTypes_;
    std::string patterns_ = "*.*";  // of the files on show
    std::string fileName_;          // the last in the name box that was no folder
    FolderList folders_;
    // As the template has them; none: the dialog keeps its size.
    std::vector<Place> places_;
    RECT firstWindow_, firstClient_;
};

void FileDialog::fill()
{
    if (request_.lpstrTitle && *request_.lpstrTitle)
        SetWindowText(window, request_.lpstrTitle);
    else if (purpose_ == Purpose::Save || GetWindowText(window).empty())
        SetWindowText(window, purpose_ == Purpose::Open ? "Open" : "Save As");
    if (!has(OFN_SHOWHELP))
        hide(IDC_DIALOGHELP);
    if (has(OFN_HIDEREADONLY))
        hide(IDC_READONLY);
    fillTypes();
    for (const std::string& root : driveRoots())
        askWithText(IDC_DRIVE, CB_ADDSTRING, root.substr(0, 2));

    const std::string proposed = request_.lpstrFile, folder = proposed.substr(0, nameOffset(proposed));
    if ((folder.empty() || !SetCurrentDirectory(folder)) && request_.lpstrInitialDir && *request_.lpstrInitialDir)
        SetCurrentDirectory(request_.lpstrInitialDir);
    if (purpose_ == Purpose::Save && !TakesNewFiles(GetCurrentDirectory()))
        SetCurrentDirectory(OwnFolder());
    fileName_ = proposed.substr(folder.size());
    type(fileName_);
    showFolder();
    if (has(OFN_ENABLESIZING))
        allowSizing();
}

void FileDialog::fillTypes()
{
    for (const char* name = request_.lpstrFilter; name && *name;) {
        const std::string_view patterns = name + std::string_view(name).size() + 1;
        if (patterns.empty())
            break;
        const LRESULT index = askWithText(IDC_FILETYPE, CB_ADDSTRING, name);
        ask(IDC_FILETYPE, CB_SETITEMDATA, WPARAM(index), LPARAM(patternsOfTypes_.size()));
        patternsOfTypes_.emplace_back(patterns);
        name = patterns.data() + patterns.size() + 1;
    }
    if (patternsOfTypes_.empty())
        return;
    const size_t index = request_.nFilterIndex - 1 < patternsOfTypes_.size() ? request_.nFilterIndex - 1 : 0;
    ask(IDC_FILETYPE, CB_SETCURSEL, index);
    patterns_ = patternsOfTypes_[index];
}

intptr_t FileDialog::notify(int code) const
{
    const OFNOTIFY notice{{window, 0, code}, &request_};
    return has(OFN_EXPLORER) ? tellHook(WM_NOTIFY, 0, reinterpret_cast<LPARAM>(&notice)) : 0;
}

void FileDialog::type(const std::string& text) const
{
    SetDlgItemText(window, IDC_FILENAME, text.c_str());
    ask(IDC_FILENAME, EM_SETSEL, 0, -1);
}

void FileDialog::showFolder()
{
    const std::string folder = GetCurrentDirectory();
    if (const HWND label = item(IDC_FOLDERNAME))
        SetWindowText(label, fittedTo(label, folder).c_str());
    ask(IDC_DRIVE, CB_SETCURSEL, WPARAM(askWithText(IDC_DRIVE, CB_FINDSTRING, folder.substr(0, 2))));
    folders_.show(item(IDC_FOLDERLIST), folder, FolderList::Drives::Own);
    showFiles();
}

void FileDialog::showFiles() const
{
    std::vector<std::string> names;
    for (const std::string& pattern : split(patterns_, ';'))
        std::ranges::move(namesIn(GetCurrentDirectory(), pattern, Entries::Files), std::back_inserter(names));
    std::ranges::sort(names, [](const std::string& a, const std::string& b) { return lstrcmp(a, b) < 0; });
    names.erase(std::unique(names.begin(), names.end()), names.end());
    ask(IDC_FILELIST, LB_RESETCONTENT);
    for (const std::string& name : names)
        askWithText(IDC_FILELIST, LB_ADDSTRING, name);
}

void FileDialog::enter(const std::string& folder)
{
    if (!SetCurrentDirectory(folder))
        complain(IDC_FOLDERLIST, folder + "\nThis folder cannot be opened.");
    showFolder();
    notify(CDN_FOLDERCHANGE);
}

// A name follows the type, unless the user has given it an extension of his own.
void FileDialog::typeChanged()
{
    if (typeIndex() >= patternsOfTypes_.size())
        return;
    const std::string before = extensionOfPatterns(patterns_), name = typed();
    patterns_ = patternsOfTypes_[typeIndex()];
    const std::string now = extensionOfPatterns(patterns_);
    if (hasWildcards(name))
        type(fileName_ = patterns_);
    else if (purpose_ == Purpose::Save && !before.empty() && !now.empty()
             && AsciiLower(name).ends_with(AsciiLower(before)))
        type(fileName_ = name.substr(0, name.size() - before.size()) + now);
    showFiles();
    notify(CDN_TYPECHANGE);
}

void FileDialog::filesSelected()
{
    std::vector<std::string> names;
    for (int i = 0, count = int(ask(IDC_FILELIST, LB_GETCOUNT)); i < count; i++)
        if (ask(IDC_FILELIST, LB_GETSEL, WPARAM(i)) > 0)
            names.push_back(listText(item(IDC_FILELIST), i));
    std::string quoted;
    for (const std::string& name : names)
        quoted += (quoted.empty() ? "\"" : " \"") + name + '"';
    type(fileName_ = names.size() == 1 ? names.front() : quoted);
    notify(CDN_SELCHANGE);
}

void FileDialog::command(int id, int code, LPARAM lParam)
{
    if (id == IDOK && GetDlgCtrlID(GetFocus()) == IDC_FOLDERLIST)
        enter(folders_.selected());
    else if (id == IDOK)
        workOk();
    else if (id == IDC_FILELIST && code == LBN_DBLCLK)
        SendMessage(window, WM_COMMAND, IDOK, item(IDOK));  // the hook hears of it too
    else if (id == IDABORT)
        EndDialog(window, lParam != 0);
    else if (id == IDC_DIALOGHELP)
        notify(CDN_HELP);
    else if (id == IDC_FILELIST && code == LBN_SELCHANGE)
        filesSelected();
    else if (id == IDC_FOLDERLIST && code == LBN_DBLCLK)
        enter(folders_.selected());
    else if (id == IDC_FILETYPE && code == CBN_SELCHANGE)
        typeChanged();
    else if (id == IDC_DRIVE && code == CBN_SELCHANGE)
        enter(GetDlgItemText(window, IDC_DRIVE) + '\\');
}

// A pattern or a folder changes what is shown; names end the dialog.
void FileDialog::workOk()
{
    const std::string text = typed();
    const std::vector<std::string> names = text.starts_with('"') ? split(text, '"') : std::vector{text};
    if (text.empty() || names.empty())
        return;
    if (names.size() > 1 && !has(OFN_ALLOWMULTISELECT))
        return complain(IDC_FILENAME, text + "\nThe file name is not valid.");

    const std::string& first = names.front();
    if (const size_t name = nameOffset(first); hasWildcards(first.substr(name))) {
        type(fileName_ = patterns_ = first.substr(name));
        return enter(name > 0 ? first.substr(0, name) : GetCurrentDirectory());
    }
    if (isFolder(first)) {
        type(fileName_);
        return enter(first);
    }
    std::vector<std::string> paths;
    for (const std::string& name : names) {
        const std::optional<std::string> path = checked(name);
        if (!path)
            return;
        paths.push_back(*path);
    }
    answer(paths);
}

// One that a type on offer or the desktop knows: "diary 29.12.2026", "diary v1.2b" and "St. John" have none. The
// desktop also knows programs by a single letter, but "class 7.c" is like "class 7.b".
bool FileDialog::hasExtension(std::string_view path) const
{
    const size_t dot = extensionOffset(path);
    if (dot == path.npos)
        return false;
    const std::string pattern = '*' + AsciiLower(path.substr(dot));
    const auto holdsIt = [&](const std::string& type) {
        return std::ranges::count(split(AsciiLower(type), ';'), pattern);
    };
    return pattern == "*." + AsciiLower(request_.lpstrDefExt) || std::ranges::any_of(patternsOfTypes_, holdsIt)
        || (pattern.size() > 3 && !QMimeDatabase().suffixForFileName(QString::fromStdString(pattern)).isEmpty());
}

// That of the type on show, or the caller's. A dot at the end asks for none.
std::string FileDialog::withExtension(std::string path) const
{
    if (path.ends_with('.'))
        return path.substr(0, path.size() - 1);
    if (!asksForExtension() || hasExtension(path))
        return path;
    const std::string ofType = has(OFN_EXPLORER) ? extensionOfPatterns(patterns_) : "";
    const std::string longer = path + (ofType.empty() ? std::string(".") + request_.lpstrDefExt : ofType);
    return purpose_ == Purpose::Open && !exists(longer) && exists(path) ? path : longer;
}

// The full path. Nothing: the user has been told why not.
std::optional<std::string> FileDialog::checked(const std::string& name) const
{
    const auto refuse = [&](const char* reason) {
        complain(IDC_FILENAME, name + '\n' + reason);
        return std::nullopt;
    };
    const std::string path = GetFullPathName(withExtension(name));
    if (path.empty() || FindSeparator(name, 0, notInPaths) != name.npos || name.find(':', 2) != name.npos
        || isFolder(path))
        return refuse("The file name is not valid.");
    if (has(OFN_PATHMUSTEXIST | OFN_FILEMUSTEXIST) && !isFolder(path.substr(0, nameOffset(path))))
        return refuse("Path does not exist.\nPlease verify that the correct path was given.");
    const bool isThere = exists(path);
    if (!isThere) {
        const bool isHidden = GetLastError() == ERROR_ACCESS_DENIED;  // behind another user's link
        if (has(OFN_FILEMUSTEXIST))
            return refuse("File not found.\nPlease verify that the correct file name was given.");
        if (purpose_ == Purpose::Save && (isHidden || !TakesNewFiles(path.substr(0, nameOffset(path)))))
            return refuse("You cannot save anything in this folder.\nPlease choose another one.");
    } else if (has(OFN_NOREADONLYRETURN) && GetFileAttributes(path) & FILE_ATTRIBUTE_READONLY) {
        return refuse("This file is read-only.\nPlease use a different file name.");
    }
    if (!mayReplace(path)) {
        focusByKeyboard(item(IDC_FILENAME));
        return std::nullopt;
    }
    return isThere ? GetLongPathName(path) : path;
}

// Whoever asks for no extension may add that of the type on show by himself, and write over that file.
bool FileDialog::mayReplace(const std::string& path) const
{
    if (purpose_ != Purpose::Save || !has(OFN_OVERWRITEPROMPT))
        return true;
    std::vector<std::string> written = {path};
    if (const std::string ofType = extensionOfPatterns(patterns_); !asksForExtension() && !ofType.empty())
        written.push_back(path + ofType);
    return std::ranges::all_of(written, [&](const std::string& file) {
        if (!exists(file))
            return true;
        // A stranger's game may have him click on and on where the answers will be.
        if (!originOfDialogs().empty())
            return complain(IDC_FILENAME, file + " already exists.\nPlease use a different file name."), false;
        const std::string question = file + " already exists.\nDo you want to replace it?";
        return MessageBox(window, question.c_str(), GetWindowText(window).c_str(),
                          MB_YESNO | MB_DEFBUTTON2 | MB_ICONEXCLAMATION)
            == IDYES;
    });
}

// One path, or the folder of the first and the names, each with its NUL.
void FileDialog::answer(const std::vector<std::string>& paths)
{
    const std::string& first = paths.front();
    const std::string folder = GetFullPathName(first.substr(0, nameOffset(first)));
    std::string text = first;
    size_t name = nameOffset(first);
    if (paths.size() > 1) {
        text = folder.size() > 3 && EndsInSeparator(folder) ? folder.substr(0, folder.size() - 1) : folder;
        name = text.size() + 1;
        for (const std::string& path : paths)
            text += '\0' + path.substr(nameOffset(path));
    }
    text.append(has(OFN_ALLOWMULTISELECT) ? 2 : 1, '\0');
    if (text.size() > request_.nMaxFile)
        return fail(FNERR_BUFFERTOOSMALL);

    std::ranges::copy(text, request_.lpstrFile);
    request_.nFileOffset = uint16_t(name);
    const size_t dot = extensionOffset(first);
    request_.nFileExtension = uint16_t(paths.size() > 1 ? 0 : dot == first.npos ? first.size() : dot + 1);
    if (request_.lpstrFileTitle)
        CopyText(request_.lpstrFileTitle, request_.nMaxFileTitle, first.substr(nameOffset(first)));
    if (item(IDC_FILETYPE))
        request_.nFilterIndex = uint32_t(typeIndex() + 1);
    if (notify(CDN_FILEOK))
        return;
    SetCurrentDirectory(folder);
    EndDialog(window, 1);
}

void FileDialog::allowSizing()
{
    if (!item(IDC_FILELIST) || !item(IDC_FOLDERLIST))
        return;
    GetClientRect(window, &firstClient_);
    SetWindowLong(window, GWL_STYLE, GetWindowLong(window, GWL_STYLE) | WS_THICKFRAME);
    SetWindowLong(window, GWL_EXSTYLE, GetWindowLong(window, GWL_EXSTYLE) & ~intptr_t{WS_EX_DLGMODALFRAME});
    SetWindowPos(window, 0, 0, 0, 0, 0, SWP_FRAMECHANGED | SWP_NOMOVE | SWP_NOSIZE | SWP_NOZORDER | SWP_NOACTIVATE);
    // The new frame takes its room from the inside.
    RECT client;
    GetClientRect(window, &client);
    GetWindowRect(window, &firstWindow_);
    firstWindow_.right += firstClient_.right - client.right;
    firstWindow_.bottom += firstClient_.bottom - client.bottom;
    SetWindowPos(window, 0, 0, 0, firstWindow_.right - firstWindow_.left, firstWindow_.bottom - firstWindow_.top,
                 SWP_NOMOVE | SWP_NOZORDER | SWP_NOACTIVATE);
    for (HWND control = GetWindow(window, GW_CHILD); control; control = GetWindow(control, GW_HWNDNEXT)) {
        Place& place = places_.emplace_back(Place{control, {}});
        GetWindowRect(control, &place.rect);
        MapWindowPoints(0, window, reinterpret_cast<POINT*>(&place.rect), 2);
    }
}

// The two lists take the new room, and every edge behind theirs moves with them.
void FileDialog::layOut() const
{
    const RECT files = std::ranges::find(places_, item(IDC_FILELIST), &Place::control)->rect,
               folders = std::ranges::find(places_, item(IDC_FOLDERLIST), &Place::control)->rect;
    RECT client;
    GetClientRect(window, &client);
    const int half = std::max(0, client.right - firstClient_.right) / 2,
              higher = std::max(0, client.bottom - firstClient_.bottom);
    const auto x = [&](int at) { return at + half * (at >= files.right) + half * (at >= folders.right); };
    const auto y = [&](int at) { return at + higher * (at >= files.bottom); };
    for (const auto& [control, r] : places_)
        MoveWindow(control, x(r.left), y(r.top), x(r.right) - x(r.left), y(r.bottom) - y(r.top), false);
    if (const HWND label = item(IDC_FOLDERNAME))
        SetWindowText(label, fittedTo(label, GetCurrentDirectory()).c_str());
    InvalidateRect(window, nullptr, true);
}

intptr_t FileDialog::handle(uint32_t message, WPARAM, LPARAM lParam)
{
    if (message == WM_DRAWITEM)
        folders_.draw(*at<DRAWITEMSTRUCT>(lParam));
    else if (message == WM_SIZE && !places_.empty())
        layOut();
    else if (message == WM_GETMINMAXINFO && !places_.empty())
        at<MINMAXINFO>(lParam)->ptMinTrackSize = {firstWindow_.right - firstWindow_.left,
                                                  firstWindow_.bottom - firstWindow_.top};
    return 0;
}

bool chooseFile(OPENFILENAME& request, Purpose purpose)
{
    if (!request.lpstrFile || request.nMaxFile == 0)
        return refuseDialog(FNERR_BUFFERTOOSMALL);
    if (FindSeparator(request.lpstrFile, 0, notInPatterns) != std::string_view::npos)
        return refuseDialog(FNERR_INVALIDFILENAME);
    const std::string own =
        Format(layout, fileListStyle | (request.Flags & OFN_ALLOWMULTISELECT ? LBS_EXTENDEDSEL : 0));
    const void* text = own.c_str();
    if (request.Flags & OFN_ENABLETEMPLATE)
        text = request.lpTemplateName ? LockResource(
                   LoadResource(request.hInstance, FindResource(request.hInstance, request.lpTemplateName, RT_DIALOG)))
                                      : nullptr;

    const Replaced typesNames(openFileDialogs, openFileDialogs + 1);
    AtExit goBack([before = GetCurrentDirectory()] { SetCurrentDirectory(before); });
    const bool chosen = FileDialog(request, purpose).run(request.hInstance, text, request.hwndOwner);
    if (chosen && !(request.Flags & OFN_NOCHANGEDIR))
        goBack.cancel();
    return chosen;
}

}

bool GetOpenFileName(OPENFILENAME* request) { return chooseFile(*request, Purpose::Open); }

bool GetSaveFileName(OPENFILENAME* request) { return chooseFile(*request, Purpose::Save); }

std::string OwnFolder()
{
    for (const auto place : {QStandardPaths::DocumentsLocation, QStandardPaths::HomeLocation}) {
        const std::string folder = DrivePath(QStandardPaths::writableLocation(place).toStdString());
        if (TakesNewFiles(folder))
            return folder;
    }
    return "";
}

}

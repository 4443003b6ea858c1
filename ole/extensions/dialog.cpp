// The two lists of the dialog "Extensions". A line carries the number of its extension, which is in one of them.

#include "ole/extensionsdialog.h"

#include "base/model/client.h"
#include "base/tables/notice.h"
#include "ole/inner/extensions.h"
#include "platform/choose.h"
#include "platform/control.h"
#include "platform/draw.h"
#include "platform/font.h"
#include "platform/input.h"
#include "platform/text.h"
#include "util/clientrequests.h"
#include "util/ellipsis.h"
#include "util/help.h"
#include "util/language.h"

#include <ranges>

using namespace ole;

namespace {

// Lets the user move extensions between a list of available ones and a list of added ones, and
// writes the outcome to the caller's SourceList. OLEAddExtensionsDialogBox keeps a Dialog on its
// stack and passes its address to the dialog procedure, which sends WM_INITDIALOG to begin and
// WM_COMMAND to command. The number that a line carries is an index into all_, so entries are
// added to all_ but not removed while the dialog is open. The SourceList changes in accept alone,
// so cancelling leaves it as it was.
constexpr uint16_t extensionsDialog = 5007, detailsDialog = 5008;
constexpr int browseButton = 2000, addedList = 2001, availableList = 2002, addButton = 2003, removeButton = 2004,
              helpButton = 2010, typeText = 2011, locationText = 2012, propertiesGroup = 2013, referencesText = 2014,
              detailsButton = 2015;
constexpr int detailsList = 2000;
constexpr uint16_t propertiesOf = 1125, firstTypeName = 1126, controlsOf = 1133, tooMany = 1137, stillSelected = 1138,
                   stillSelectedCaption = 1139;
// addSelected checks this; begin does not, so a book that already has more still shows them all.
constexpr size_t mostExtensions = 50;
// DialogBoxParam itself also answers -1 when it cannot open a dialog, so the caller sees both
// failures alike.
constexpr int failed = -1;  // as the dialog's end

struct Details {
    std::string name;
    SourceUse use;
};

class List {
public:
    List(HWND dialog, int id) : window(GetDlgItem(dialog, id)) {}

    LRESULT send(uint32_t message, Argument first = {}, Argument second = {}) const
    {
        return SendMessage(window, message, WPARAM(first.word), second.word);
    }
    int count() const { return int(send(LB_GETCOUNT)); }
    int caret() const { return int(send(LB_GETCARETINDEX)); }
    size_t numberAt(int line) const { return size_t(send(LB_GETITEMDATA, line)); }
    // The search covers the whole list and ignores case, so names that differ only in case count
    // as the same.
    bool has(const std::string& name) const { return send(LB_FINDSTRINGEXACT, -1, name.c_str()) >= 0; }

    std::vector<int> selection() const
    {
        // LB_GETSELCOUNT can answer a negative error, which must not become a huge vector size.
        std::vector<int> lines(size_t(std::max<LRESULT>(send(LB_GETSELCOUNT), 0)));
        send(LB_GETSELITEMS, lines.size(), lines.data());
        return lines;
    }
    void selectAlone(int line) const
    {
        send(LB_SETSEL, false, -1);
        if (line < count())
            send(LB_SETSEL, true, line);
        send(LB_SETCARETINDEX, line);
    }
    int add(const std::string& name, size_t number) const
    {
        const LRESULT line = send(LB_ADDSTRING, 0, name.c_str());
        send(LB_SETITEMDATA, line, number);
        // SendMessage to a null window answers 0, which would look like a good first line.
        return window ? int(line) : LB_ERR;
    }

    const HWND window;
};

// Measures with the label's own font, because a fresh device context has another one and the
// widths would be wrong. The old font goes back before the context is released. When shortenedPath
// gives nothing, the full path is used.
std::string fitted(const std::string& path, HWND label)
{
    RECT room;
    GetClientRect(label, &room);
    const HDC context = GetDC(label);
    const HGDIOBJ before = SelectObject(context, HFONT(SendMessage(label, WM_GETFONT, 0, 0)));
    const auto shortened = util::shortenedPath(path, size_t(room.right), {true, true}, [&](std::string_view text) {
        SIZE size;
        GetTextExtentPoint(context, text.data(), int(text.size()), &size);
        return size_t(size.cx);
    });
    SelectObject(context, before);
    ReleaseDC(label, context);
    return shortened.value_or(path);
}

class Dialog {
public:
    Dialog(HWND owner, SourceList& sources) : owner_(owner), sources_(sources) {}

    // The added list is filled first, because enter refuses a name that either list has; this
    // keeps what the book uses out of the available list. Sources below SourceKind::Library are
    // not shown, and accept leaves them alone.
    void begin(HWND window)
    {
        window_ = window;
        for (const SourceRecord& source : sources_) {
            if (source.kind < SourceKind::Library)
                continue;
            if (const Extension extension = describeExtension(source); enter(added(), extension) < 0)
                namesakes_.push_back(extension);
        }
        fillAvailable();
        // Reached with hasFailed_ set when a list took no further line; a name that is merely
        // repeated does not set it.
        if (hasFailed_)
            EndDialog(window_, failed);
    }

    void command(int item, int notice)
    {
        const bool isList = item == availableList || item == addedList;
        // In this branch isList tells a double click from the button, and addSelected chooses by
        // it which list to show afterwards.
        if (item == addButton || (item == availableList && notice == LBN_DBLCLK))
            addSelected(isList);
        else if (item == removeButton || (item == addedList && notice == LBN_DBLCLK))
            removeSelected();
        else if (const List list(window_, item); isList && notice == LBN_SELCHANGE)
            followCaret(list, item == addedList ? addedAnchor_ : availableAnchor_);
        else if (item == browseButton)
            browse();
        else if (item == detailsButton)
            DialogBoxParam(GetRuntimeLocalizedDLL(), detailsDialog, window_, DetailsDialogProc, toArg(&shown_));
        else if (item == helpButton)
            CxtHelpShowHelp(owner_);
        else if (item == IDOK)
            accept();
        else if (item == IDCANCEL)
            EndDialog(window_, IDCANCEL);
    }

private:
    List available() const { return {window_, availableList}; }
    List added() const { return {window_, addedList}; }

    // Its line; below 0 when a list has the name, or has no room.
    int enter(const List& list, const Extension& extension)
    {
        if (available().has(extension.name) || added().has(extension.name))
            return -1;
        // The extension is stored before its line is made, so that its index, the size less 1, is
        // valid at once.
        all_.push_back(extension);
        const int line = list.add(extension.name, all_.size() - 1);
        hasFailed_ |= line < 0;
        return line;
    }

    // Also called again after browse has registered a file. The entries that earlier lines used
    // stay in all_, since the added list may still point at them. Registered extensions come
    // before listed ones, so on a clash of names the registered one gets the line.
    void fillAvailable()
    {
        available().send(LB_RESETCONTENT);
        std::vector<std::string> names;
        for (int line = 0; line < added().count(); ++line)
            names.push_back(all_[added().numberAt(line)].name);
        for (const Extension& extension : registeredExtensions())
            enter(available(), extension);
        for (const Extension& extension : listedExtensions(window_, names))
            enter(available(), extension);
        show(available(), 0);
    }

    // Asks the owner window through a callback message. The request holds addresses of local
    // variables, which works because SendMessage returns only after the owner has dealt with it.
    // If the owner does not fill use in, it goes back as it was constructed.
    SourceUse useOf(const SourceRecord& source) const
    {
        SourceUse use;
        const NoticeBlock block = {.second = toArg(&use)};
        const CallBackRequest request = {toArg(&block), toArg(&source), uint16_t(Notice::GetClassSourceUse)};
        SendMessage(owner_, callBackMessage, WPARAM(CallBackKind::Store), toArg(&request));
        return use;
    }

    void show(const List& list, int line)
    {
        // A line out of range, such as 0 in an empty list, gives null: the texts are then cleared
        // and the details button is disabled.
        const Extension* const extension = line >= 0 && line < list.count() ? &all_[list.numberAt(line)] : nullptr;
        std::string location, type, references;
        shown_ = {};
        if (extension) {
            shown_ = {extension->name, useOf(extension->source)};
            uint32_t objects = 0;
            for (const SourceUse::Class& each : shown_.use.classes)
                objects += each.objects;
            location = fitted(extension->file, GetDlgItem(window_, locationText));
            // The type names follow the order of SourceKind: Library takes text 1126, the next
            // kind 1127.
            type = localizedString(firstTypeName + uint32_t(extension->source.kind) - uint32_t(SourceKind::Library));
            references = std::to_string(objects);
        }
        SetDlgItemText(window_, propertiesGroup, (localizedString(propertiesOf) + shown_.name).c_str());
        SetDlgItemText(window_, locationText, location.c_str());
        SetDlgItemText(window_, typeText, type.c_str());
        SetDlgItemText(window_, referencesText, references.c_str());
        // Details open for a library only, and only while one line alone is selected, since shown_
        // describes a single extension.
        EnableWindow(GetDlgItem(window_, detailsButton),
                     extension && extension->source.kind == SourceKind::Library && list.selection().size() == 1);
    }

    // Each list has its own anchor, the line from which a Shift selection extends. With Control
    // only the anchor moves, and the selection stays as the list box has made it. With neither key
    // the caret line is selected alone and becomes the anchor.
    void followCaret(const List& list, int& anchor)
    {
        const int caret = list.caret();
        if (GetKeyState(VK_CONTROL) < 0) {
            anchor = caret;
        } else if (GetKeyState(VK_SHIFT) < 0) {
            // Lines may have been moved away since the anchor was set. An anchor of 7 in a list
            // that now has 4 lines becomes 3, and with the caret on 1 the range is 1 to 3.
            anchor = std::min(anchor, list.count() - 1);
            list.send(LB_SELITEMRANGE, true, MAKELONG(std::min(anchor, caret), std::max(anchor, caret)));
        } else {
            list.selectAlone(anchor = caret);
        }
        show(list, caret);
    }

    void move(const List& from, std::span<const int> lines, const List& to)
    {
        for (const int line : lines)
            to.add(all_[from.numberAt(line)].name, from.numberAt(line));
        for (const int line : lines | std::views::reverse)
            from.send(LB_DELETESTRING, line);
    }

    // False: there would be too many.
    bool addSelected(bool byDoubleClick)
    {
        const std::vector<int> lines = available().selection();
        // With 48 added, 2 more reach 50 and pass, while 3 more are refused as a whole; no part of
        // the selection is moved.
        if (size_t(added().count()) + lines.size() > mostExtensions)
            return warn(window_, tooMany, MB_OK), false;
        if (lines.empty())
            return true;
        move(available(), lines, added());
        // The caret goes to the line above the first one taken, or stays at 0. It selects nothing,
        // so the details button is off until the user picks a line.
        const int caret = std::max(lines.front() - 1, 0);
        available().send(LB_SETCARETINDEX, caret);
        if (byDoubleClick) {
            added().selectAlone(0);
            show(added(), 0);
        } else {
            show(available(), caret);
            SetFocus(available().window);
        }
        return true;
    }

    void removeSelected()
    {
        move(added(), added().selection(), available());
        available().selectAlone(0);
        show(available(), 0);
    }

    void browse()
    {
        const Browsed browsed = browseForExtension(window_);
        // A newly registered file has no library to enter; its classes turn up when the registry
        // is read again.
        if (browsed.isRegistered)
            fillAvailable();
        // A library whose name is already in a list gives -1, and both lists stay as they are.
        if (const int line = browsed.library ? enter(available(), *browsed.library) : -1; line >= 0) {
            available().selectAlone(line);
            show(available(), line);
        }
    }

    void accept()
    {
        const auto userWantsThem = [&] {
            return MessageBox(window_, localizedString(stillSelected).c_str(),
                              localizedString(stillSelectedCaption).c_str(), MB_OKCANCEL | MB_ICONEXCLAMATION)
                == IDOK;
        };
        // Asks only when nothing has been added but something is still selected. OK adds the
        // selection, and the dialog stays open if that would be too many. Cancel goes on and saves
        // without it.
        if (added().count() == 0 && !available().selection().empty() && userWantsThem() && !addSelected(false))
            return;
        // The kinds shown here are taken out and built anew from the added list, so the kinds
        // below Library stay, in front of them.
        std::erase_if(sources_, [](const SourceRecord& source) { return source.kind >= SourceKind::Library; });
        for (int line = 0; line < added().count(); ++line)
            sources_.push_back(all_[added().numberAt(line)].source);
        // These had no line of their own, so they are kept by name, as long as that name is still
        // in the added list.
        for (const Extension& extension : namesakes_)
            if (added().has(extension.name))
                sources_.push_back(extension.source);
        EndDialog(window_, IDOK);
    }

    const HWND owner_;
    SourceList& sources_;
    HWND window_ = 0;
    std::vector<Extension> all_;
    // Those of the book that share a line with another one. They stay or go with it.
    std::vector<Extension> namesakes_;
    Details shown_;
    int availableAnchor_ = 0, addedAnchor_ = 0;
    bool hasFailed_ = false;
};

}

int OLEAddExtensionsDialogBox(HWND owner, SourceList* sources)
{
    const HelpContextKept help;
    CxtHelpDialogDll(extensionsDialog);
    Dialog dialog(owner, *sources);
    return int(
        DialogBoxParam(GetRuntimeLocalizedDLL(), extensionsDialog, owner, OLEAddExtensionsDialogProc, toArg(&dialog)));
}

intptr_t OLEAddExtensionsDialogProc(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    if (message == WM_INITDIALOG) {
        // Stored before begin, which can open message boxes and so let further messages in. Until
        // then the pointer is null and a WM_COMMAND is passed over.
        SetWindowLong(window, DWL_USER, lParam);
        pointerIn<Dialog>(lParam)->begin(window);
    } else if (Dialog* const dialog = pointerIn<Dialog>(GetWindowLong(window, DWL_USER));
               dialog && message == WM_COMMAND) {
        dialog->command(LOWORD(wParam), HIWORD(wParam));
    }
    return message == WM_INITDIALOG || message == WM_COMMAND;
}

intptr_t DetailsDialogProc(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    constexpr int tabStop = 135;
    constexpr size_t longestName = 20;
    if (message == WM_INITDIALOG) {
        // Points at shown_ in the Dialog, which outlives this modal window.
        const Details& details = *pointerIn<const Details>(lParam);
        const List list(window, detailsList);
        SetWindowText(window, (localizedString(controlsOf) + details.name).c_str());
        list.send(LB_SETTABSTOPS, 1, &tabStop);
        // A name is cut to 20 characters to leave room for the count after the tab. The lines
        // carry 0, as nothing reads their number.
        for (const SourceUse::Class& each : details.use.classes)
            list.add(Format("%s\t%lu", each.name.substr(0, longestName), each.objects), 0);
    } else if (message == WM_COMMAND && (LOWORD(wParam) == IDOK || LOWORD(wParam) == IDCANCEL)) {
        EndDialog(window, IDOK);
    }
    return message == WM_INITDIALOG || message == WM_COMMAND;
}

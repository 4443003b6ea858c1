// The dialogs about scripts that have failed. They only tell and ask: what follows is their callers' business.

#include "runtime/shared/needs.h"

#include "platform/font.h"
#include "runtime/dialogs/procedures.h"
#include "runtime/viewers/modaldialogs.h"
#include "runtime/viewers/viewerwindows.h"

namespace runtime {
namespace {

// Shows texts in two dialogs run by runDialog, each with a pointer to its texts as the parameter
// that its procedure reads in WM_INITDIALOG. A procedure closes its dialog with the id of the
// pressed button. The first dialog's id is dropped; the second's becomes the answer whether the
// script is to be removed.
constexpr uint16_t expandedErrorTemplate = 900, deadScriptTemplate = 903;
constexpr int whyLabel = 5000, whereLabel = 5001, cancelButton = 5004, closeButton = 5005;
constexpr int removeButton = 5006, continueButton = 5007, deadScriptLabel = 5008;

struct ExpandedError {
    std::string why, where;
};

// With dots, before the quote that closes the name of an object.
std::string shortenedFor(HWND label, const std::string& text)
{
    RECT room;
    GetClientRect(label, &room);
    const HDC context = GetDC(label);
    // GetDC hands out a context with the default font, so the label's own font has to go in before
    // measuring. The old object goes back before ReleaseDC.
    const HGDIOBJ before = SelectObject(context, HGDIOBJ(SendMessage(label, WM_GETFONT, 0, 0)));
    const std::string ending = text.ends_with('"') ? "...\"" : "...";
    std::string shown = text;
    // Tries the whole text first, then drops one more character at a time: button "Save" becomes
    // button "Save..." and then button "Sav...". An empty text skips the loop; if nothing fits,
    // the ending alone remains.
    for (size_t kept = text.size(); kept > 0; shown = text.substr(0, --kept) + ending)
        if (SIZE extent;
            GetTextExtentPoint32(context, shown.data(), int(shown.size()), &extent) && extent.cx <= room.right)
            break;
    SelectObject(context, before);
    ReleaseDC(label, context);
    return shown;
}

intptr_t ExpandedErrorProc(HWND dialog, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    if (message == WM_INITDIALOG) {
        const ExpandedError& error = *pointerIn<const ExpandedError>(lParam);
        SetDlgItemText(dialog, whyLabel, error.why.c_str());
        SetDlgItemText(dialog, whereLabel, shortenedFor(GetDlgItem(dialog, whereLabel), error.where).c_str());
        return 1;
    }
    const int id = message == WM_COMMAND ? LOWORD(wParam) : 0;
    // Other messages give id 0, which matches no button, so they return 0 as unhandled.
    return (id == cancelButton || id == closeButton || id == IDCANCEL) && EndDialog(dialog, id);
}

}

void runExpandedErrorDialog(const std::string& why, const std::string& where)
{
    ExpandedError error{why, where};
    runDialog(GetDialogOwnerWindow(), ExpandedErrorProc, expandedErrorTemplate, &error);
}

bool runDeadScriptDialog(const std::string& why)
{
    std::string text = why;
    // Continue and IDCANCEL both count as no.
    return runDialog(GetDialogOwnerWindow(), HandleRemoveScriptProc, deadScriptTemplate, &text) == removeButton;
}

intptr_t HandleRemoveScriptProc(HWND dialog, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    if (message == WM_INITDIALOG) {
        SetDlgItemText(dialog, deadScriptLabel, pointerIn<const std::string>(lParam)->c_str());
        return 1;
    }
    const int id = message == WM_COMMAND ? LOWORD(wParam) : 0;
    return (id == removeButton || id == continueButton || id == IDCANCEL) && EndDialog(dialog, id);
}

}

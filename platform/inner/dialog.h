// Dialogs, for the files that make and work them.
#pragma once

#include "common/guards.h"
#include "platform/control.h"

#include <optional>
#include <string_view>
#include <vector>

namespace platform {

// A line of a dialog template.
struct TemplateLine {
    std::string className;  // "dialog" on the first line
    int id = 0;
    int x = 0, y = 0, width = 0, height = 0;
    std::string text;
    uint32_t style = 0;
    std::optional<uint32_t> exStyle;
    int points = 0;  // of the dialog's font; 0: the system font
    std::string face;
};

// The dialog first. Nothing when a line can't be read.
std::optional<std::vector<TemplateLine>> readTemplate(std::string_view text);

// What the user types on into a question that comes by itself. He answers nothing by that, after a pause, too, nor by
// the Return that ends his line.
class TypedOn {
public:
    TypedOn();
    // Else it works the dialog as ever.
    bool takes(HWND dialog, const MSG& m);

private:
    uint32_t quietSince_;  // he hasn't typed, or moved on to another button
};

// Lives from before the user's windows are disabled for a dialog until that has gone. Nobody holds the mouse any more
// then. False: it may not take his keys now.
class [[nodiscard]] ComingUp {
public:
    explicit ComingUp(bool isByItself);
    explicit operator bool() const { return may_; }
    std::optional<TypedOn> typedOn;

private:
    const std::string origin_;
    const bool may_;
    const Replaced<std::optional<std::string>> inFront_;
};

// DialogBoxIndirectParam for who has asked already whether it may come up.
intptr_t runDialogBox(ComingUp& comesUp, HMODULE module, const void* text, HWND owner, DLGPROC procedure,
                      LPARAM parameter);

// Of one that came up now (SetDialogsOrigin).
std::string originOfDialogs();

bool isDialog(HWND window);
// What WM_GETDLGCODE answers without a key.
int dialogCode(HWND control);
// By keyboard: an edit has all its text selected.
void focusByKeyboard(HWND control);
// 0: none.
HWND defaultButton(HWND dialog);
// Whatever the user presses in it only closes it.
void leaveNoChoice(HWND dialog);

}

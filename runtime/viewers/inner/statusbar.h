// The inside of a status bar's window. What scripts have set is in its viewer, where it
// waits while there is no window.
#pragma once

#include "runtime/shared/viewer.h"

#include <array>

namespace platform {
struct DRAWITEMSTRUCT;
}

namespace runtime {

// The numbers of the bar's children.
enum StatusControl : uint16_t { PreviousButton, NextButton, CancelButton, GoButton, PageEdit, statusControlCount };

constexpr int statusBarHeight = 21;
constexpr SIZE statusButtonSize{20, 21};
// Between the side of a pane and its text.
constexpr int statusTextMargin = 4;

// Where the parts lie; those that don't show are empty.
struct StatusLayout {
    RECT text, position, pageNumber, goToLabel;
    std::array<RECT, statusControlCount> controls;
};

struct StatusBar {
    StatusBar(VIEWER& viewer, HWND window) : viewer(viewer), window(window) {}

    VIEWER& viewer;
    HWND window;
    std::array<HWND, statusControlCount> controls{};
    HFONT font = 0, editFont = 0;

    bool editing = false;                  // the number of a page
    std::optional<std::string> wholeText;  // shows instead of all else
    std::string positionText, pageText;
    StatusLayout layout;
};

// Null while the viewer has none.
StatusBar* statusBarOf(const VIEWER& viewer);

// Places the parts for what the bar shows now, and has it painted anew.
void StatusBarLayout(StatusBar& bar);
void paintStatusBar(const StatusBar& bar);
void drawStatusButton(const DRAWITEMSTRUCT& button);

}

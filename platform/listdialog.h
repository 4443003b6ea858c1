// The dialogs that offer a list: what to insert, and what to paste.
#pragma once

#include "platform/commondialogs.h"

#include <span>

namespace platform {

constexpr int IDC_CHOICES = 2100, IDC_FROMFILE = 2101;

struct CHOOSELIST {
    // Only the first has the button for a file.
    enum class Purpose { InsertObject, PasteSpecial };

    HWND hwndOwner = 0;
    Purpose purpose = Purpose::InsertObject;
    std::span<const std::string> lines;  // shown in this order
    DLGPROC lpfnHook = nullptr;          // answers the Help button
};

// What ChooseFromList answers in place of the number of a line. The caller asks which file it is.
constexpr int CL_NOTHING = -1, CL_FILE = -2;

}

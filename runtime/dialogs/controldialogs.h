// The dialogs through which the objects of other programs come into a book.
#pragma once

#include "common/types.h"

#include <span>
#include <string>

namespace runtime {

struct VIEWER;

struct PasteOffer {
    uint16_t format;
    std::string name;
};

#pragma GCC visibility push(default)

// Lists those of the formats that the clipboard has, in this order. 0: the user has chosen none.
uint16_t runPasteSpecialDialog(HWND owner, std::span<const PasteOffer> offers);

// Lets the user choose a class, links it to the viewer's book, and makes an object of it on the page. False: he has
// chosen none, or see the script error.
bool runInsertObjectDialog(VIEWER& viewer);
// The same without asking: the object shows this file.
bool InsertObjectFromFile(VIEWER& viewer, const char* path);

#pragma GCC visibility pop

}

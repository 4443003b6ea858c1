// The dialogs in which the user chooses among the resources of a book.
#pragma once

#include "base/display/resources.h"

#include <span>
#include <string>

struct PREPAREDRESOURCE {
    ResourceType type{};
    std::string name;
    HGLOBAL data = 0;
};

#pragma GCC visibility push(default)

// The picture that he chooses takes the place of the selection in the text that has the focus.
bool ChooseGraphicOfFocus(HWND owner, VALUE book);
// Among those of a list of types. A new value; emptyValue when he chooses none.
VALUE ChooseResource(HWND owner, VALUE book, VALUE types);
// Of both.
intptr_t ResChooseDlgProc(HWND dialog, uint32_t message, WPARAM wParam, LPARAM lParam);

// Frees all the data. False: a script error has ended it.
bool ImportResourceBatch(uint16_t book, std::span<const PREPAREDRESOURCE> resources);

#pragma GCC visibility pop

// The dialogs in which the user chooses among the resources of a book.
#pragma once

#include "base/model/resources.h"

namespace runtime {

#pragma GCC visibility push(default)

// The picture that he chooses takes the place of the selection in the text that has the focus.
bool chooseGraphicOfFocus(HWND owner, VALUE book);
// Among those of a list of types. A new value; emptyValue when he chooses none.
VALUE ChooseResource(HWND owner, VALUE book, VALUE types);
// Of both.
intptr_t ResChooseDlgProc(HWND dialog, uint32_t message, WPARAM wParam, LPARAM lParam);

#pragma GCC visibility pop

}

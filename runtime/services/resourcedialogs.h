// The dialogs in which the user chooses among the resources of a book.
#pragma once

#include "common/types.h"

#pragma GCC visibility push(default)

// The picture that he chooses takes the place of the selection in the text that has the focus.
bool ChooseGraphicOfFocus(HWND owner, VALUE book);
// Among those of the types in a list. emptyValue when he cancels.
VALUE ChooseResource(HWND owner, VALUE book, VALUE types);

#pragma GCC visibility pop

// Hooks of the file dialogs. The request's custom data is the caller's Dialog16.
#pragma once

#include "thunk/dialogs16.h"

namespace thunk {

intptr_t kindHook(HWND dialog, uint32_t message, WPARAM wParam, LPARAM lParam);
intptr_t previewHook(HWND dialog, uint32_t message, WPARAM wParam, LPARAM lParam);

}

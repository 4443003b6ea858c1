// The print preview, which takes over the main viewer's windows, and the editor of headers and footers.
#pragma once

#include "base/model/client.h"

#include <optional>

namespace runtime {

// What the user has switched on in the preview; its menus show it.
struct PreviewState {
    bool draft = false, zoomed = false, border = false, clipText = false;
    bool adjustsMargins = false;
    bool marginsFixed = false;  // the layout has none that could be adjusted
};

#pragma GCC visibility push(default)

inline PreviewState PrintPreviewState;

// Nothing: the frame answers as it always does.
std::optional<LRESULT> PreviewFrameMessage(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam);
LRESULT PreviewClientWndProc(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam);

// The call-backs of their instances of the store.
ARG PreviewNotifyProc(Notice notice, ARG argument, const NoticeBlock* block);
ARG HeaderNotifyProc(Notice notice, ARG argument, const NoticeBlock* block);

#pragma GCC visibility pop

}

// What the whole library shares.
#pragma once

#include "common/types.h"

namespace activex {

// Known once a class is registered.
struct ClipboardFormats {
    uint16_t objectDescriptor, linkSourceDescriptor, embedSource, embeddedObject, linkSource, ownerLink, fileName;
};
const ClipboardFormats& clipboardFormats();

// The window and all inside it get SubClassProc, unless it has it already.
void deferFocusLoss(HWND window);

// A null source is the one named last. The user may end the program here.
void reportInternalError(const char* source, int line, bool show = true);

}

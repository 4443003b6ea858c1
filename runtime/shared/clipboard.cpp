// What the book on show can paste: scripts of a book that isn't trusted are no part of it.

#include "runtime/shared/clipboard.h"

#include "base/store/trust.h"
#include "platform/clipboard.h"
#include "runtime/shared/viewer.h"

namespace runtime {

uint32_t formatOnClipboard(uint32_t format) { return base::formatOnClipboard(format, currentViewer().bookRef); }

bool isOnClipboard(uint32_t format) { return IsClipboardFormatAvailable(formatOnClipboard(format)); }

}

// Functions that others call and that have no body: each fails when it is called.

#include "common/missing.h"

#include "platform/clipboard.h"

namespace platform {
MISSING(EnumClipboardFormats)
MISSING(GetClipboardFormatName)
MISSING(IsClipboardFormatAvailable)
}

// Which of the formats that a book can paste are on the clipboard.

#include "pcode/routinecalls.h"
#include "platform/attention.h"
#include "platform/clipboard.h"
#include "runtime/language/subject.h"
#include "runtime/shared/messagebox.h"
#include "runtime/shared/reach.h"
#include "runtime/shared/state.h"

namespace runtime {
namespace {

VALUE clipboardFormats()
{
    const ClipboardFormats& own = state.formats;
    const std::pair<uint32_t, RuntimeText> known[] = {
        // clang-format off
        {own.object, RuntimeText::ObjectFormat},     {own.pageAndBackground, RuntimeText::PageAndBackgroundFormat},
        {own.page, RuntimeText::PageFormat},         {own.text, RuntimeText::TextFormat},
        {own.richText, RuntimeText::RichTextFormat}, {own.window, RuntimeText::WindowFormat},
        {CF_TEXT, RuntimeText::PlainTextFormat},     {CF_BITMAP, RuntimeText::BitmapFormat},
        {CF_METAFILEPICT, RuntimeText::PictureFormat}, {CF_DIB, RuntimeText::DibFormat},
        // clang-format on
    };
    std::vector<VALUE> names;
    // What he copies in other programs, and when, is no business of a book that he doesn't trust.
    if (isScriptUntrusted() && IsUserElsewhere())
        return listValue(names);
    if (const OpenedClipboard clipboard(state.mainFrame); clipboard)
        for (uint32_t format = 0; (format = EnumClipboardFormats(format));)
            for (const auto& [number, name] : known)
                if (format == number)
                    names.push_back(textValue(runtimeText(name)));
    return listValue(names);
}

}

BUILTIN(ClipboardFormats, clipboardFormats)

}

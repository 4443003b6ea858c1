// Paste: the best that the clipboard has takes the place of the selection. Its data may
// come from any program, and the selection is lost only when they have gone in whole.

#include "base/text/inner/editing.h"

#include "base/model/context.h"
#include "base/model/instance.h"
#include "base/model/streams.h"
#include "base/store/screen.h"
#include "base/text/inner/clippictures.h"
#include "base/text/inner/formats.h"
#include "base/text/inner/hotwords.h"
#include "base/text/inner/inlinegraphics.h"
#include "base/text/inner/richtext.h"
#include "base/text/inner/snapshots.h"
#include "common/globalblock.h"
#include "common/guards.h"
#include "platform/clipboard.h"
#include "platform/codepage.h"
#include "platform/input.h"
#include "platform/symbolfont.h"
#include "platform/text.h"

namespace base {
namespace {

// 0 when the clipboard has none that a text can take, or not the one that is asked for.
uint32_t chooseFormat(uint32_t wanted)
{
    for (const uint32_t format :
         {storeFormats.text, storeFormats.richText, CF_TEXT, CF_DIB, CF_BITMAP, CF_METAFILEPICT})
        if ((wanted == 0 || wanted == format) && IsClipboardFormatAvailable(format))
            return format;
    return 0;
}

std::string_view bytesOf(const LockedGlobal& block)
{
    return {reinterpret_cast<const char*>(block.bytes().data()), block.bytes().size()};
}

// The font is that of the character before.
Result<int> insertPlainText(StoredText& text, TextRange range, std::string_view bytes)
{
    bytes = bytes.substr(0, bytes.find('\0'));
    RunFormat format = range.from > 0 ? formatForRange(text, {range.from, range.from}) : RunFormat();
    format.color.reset();
    format.hotword = hotwordInPlaceOf(text, range);
    TRY(replaceFormatted(text, range, bytes, format));
    return int(bytes.size());
}

Result<int> streamToText(StoredText& text, TextRange range, HGLOBAL data)
{
    XFERSTREAM stream;
    if (!XferOpenRead(&stream, data))
        return Status::EndOfStream;
    const AtExit close([&] { XferCloseRead(&stream); });
    TRY_SET(const uint16_t count, XferReadWord(&stream));
    std::string bytes(count, '\0');
    if (count > longestText || !XferRead(&stream, bytes.data(), count))
        return Status::EndOfStream;
    const std::string inOwnLetters = InCodePage(stream.codePage, bytes);
    if (text.field().dropDown)
        return insertPlainText(text, range, inOwnLetters);
    if (inOwnLetters.size() != count) {
        // The places of its formats are others now. Rich text has them beside their words.
        const HANDLE richText = GetClipboardData(storeFormats.richText);
        return richText ? rtfToField(text, range, bytesOf(LockedGlobal(richText)))
                        : insertPlainText(text, range, inOwnLetters);
    }
    if (text.textLength() - range.length() + count > longestText)
        return Status::TextTooLong;

    return allOrNothing(text, [&]() -> Result<int> {
        const uint16_t surrounding = hotwordInPlaceOf(text, range);
        TRY(text.deleteRange(range.from, range.to));
        TRY(text.textInsert(inOwnLetters, range.from));
        if (const Status read = XferReadItemTable(text, &stream, range.from, count, surrounding); read != Status::Ok) {
            text.textDelete(count, range.from);
            return read;
        }
        return count;
    });
}

// The number of bytes that have come.
Result<int> paste(StoredText& text, TextRange range, uint32_t format, HANDLE data)
{
    if (format == storeFormats.text)
        return streamToText(text, range, data);
    if (format == storeFormats.richText)
        return rtfToField(text, range, bytesOf(LockedGlobal(data)));
    if (format == CF_TEXT)
        return insertPlainText(text, range, bytesOf(LockedGlobal(data)));

    TRY_SET(const RESREF picture, importTextPicture(format, data));
    if (const Status inserted = insertGraphicAt(text, range, picture); inserted != Status::Ok) {
        (void)ask(ResMgrDelete, &picture);
        return inserted;
    }
    return 1;
}

// A single line takes no Enter either. What stayed behind one would be in the text, and nobody could see it.
Result<int> cutToFirstLine(StoredText& text, int from, int count)
{
    const size_t length = text.text().substr(size_t(from), size_t(count)).find_first_of("\r\n");
    if (length == std::string_view::npos)
        return count;
    TRY(text.deleteRange(from + int(length), from + count));
    return int(length);
}

// It mostly belongs to a form, which has a look of its own: of what comes it takes letters, hotwords and pictures.
Result<int> pasteIntoLine(StoredText& text, TextRange range, uint32_t format, HANDLE data)
{
    const PARAGRAPHFORMAT paragraphs = getParaFormat(text);
    TRY_SET(int count, paste(text, range, format, data));
    TRY_SET(count, cutToFirstLine(text, range.from, count));
    setParaFormat(text, paragraphs);
    if (count > 0 && text.hasRuns()) {
        const FDESC own = text.getFontDesc(text.runFormat(text.findRun(range.from).before).font);
        TRY(changeRangeFonts(text, range.from, range.from + count, [&](FDESC& font) {
            // Ohms would be watts without their font, and m² would be m2.
            const FDESC given = std::exchange(font, own);
            if (lstrcmpi(given.face(), symbolFace) == 0)
                font.setFace(symbolFace);
            font.style = uint8_t((font.style & ~FDESC::ScriptPosition) | (given.style & FDESC::ScriptPosition));
        }));
        TRY_SET(const std::span<TextRun> runs, text.splitRunsForRange(range.from, range.from + count));
        for (TextRun& run : runs)
            run.hasColor = false;
    }
    return count;
}

}

Status pasteCommand(CurrentText& text, const PASTEINFO* request)
{
    const OpenedClipboard clipboard(storeContext.instance->window);
    if (!clipboard)
        return Status::ClipboardFailed;
    const TextRange selected = replacedSelection(text);
    const uint32_t format = chooseFormat(request ? request->format : 0);
    const HANDLE data = GetClipboardData(format);
    const AtExit repaint([&] { text.damageAll(); });
    if (!data)
        return showCaretAt(text, selected.from);

    endTyping(text);
    const AtExit restoreCursor([before = SetCursor(LoadCursor(0, IDC_WAIT))] { SetCursor(before); });
    // Words that are moved within a line stay as they are.
    const bool isForLine = text.field().singleLine && data != copiedFromFocus;
    const Result<int> inserted = undoOnceDone(text, TextStep::Paste, [&] {
        return isForLine ? pasteIntoLine(text, selected, format, data) : paste(text, selected, format, data);
    });
    text.mergeRuns();
    text.markLayoutStale();
    // What is typed next looks like what has come.
    endTyping(text);
    return inserted ? showCaretAt(text, selected.from + *inserted) : inserted.status();
}

}

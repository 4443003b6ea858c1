// Copy, cut and clear: the selection leaves the field.

#include "base/text/inner/editing.h"

#include "base/model/context.h"
#include "base/model/instance.h"
#include "base/model/streams.h"
#include "base/store/screen.h"
#include "base/store/trust.h"
#include "base/tables/notice.h"
#include "base/text/inner/clippictures.h"
#include "base/text/inner/richtext.h"
#include "base/text/inner/snapshots.h"
#include "common/globalblock.h"
#include "platform/clipboard.h"

namespace base {
namespace {

// The number of its bytes, the bytes, and their runs. 0 on failure.
HGLOBAL selectionAsStream(const StoredText& text, TextRange range)
{
    XFERSTREAM stream;
    if (!XferOpenWrite(&stream))
        return 0;
    const auto count = uint16_t(range.length());
    // Room for all the bytes is reserved first, which is why XferPut below has no result to check.
    bool written = XferWriteWord(&stream, count) && XferReserve(&stream, count);
    if (written) {
        XferPut(&stream, textOf(text, range).data(), count);
        written = XferWriteItemTable(text, &stream, range.from, range.to) == Status::Ok;
    }
    // The stream is closed after a failure too; its block is then freed here instead of returned.
    GlobalBlock block(XferCloseWrite(&stream));
    return written ? block.release() : 0;
}

ENVPACKET* clientsPacket()
{
    return pointerIn<ENVPACKET>(InstNotifyClient(storeContext.instance, Notice::GetEnvPacket));
}

Status copyToClipboard(const StoredText& text, TextRange range)
{
    ClipFormats formats;
    const HGLOBAL stream = range.isEmpty() || !mayCopyScripts() ? 0 : selectionAsStream(text, range);
    // Where scripts may not be copied, our own format is left out and the rest goes on. Where they
    // may, a stream that fails stops the copy, as does missing plain text. Rich text, HTML and
    // pictures can be absent without harm.
    if (range.isEmpty() || (mayCopyScripts() && !formats.add(storeFormats.text, stream))
        || !formats.addBytes(CF_TEXT, textOf(text, range)))
        return Status::CopyFailed;
    if (const Result<std::string> richText = fieldToRtf(text, clientsPacket(), range, PictureData::Included);
        richText && !richText->empty())
        formats.addBytes(storeFormats.richText, *richText);
    formats.addBytes(RegisterClipboardFormat("HTML"), fieldToHtml(text, range));
    if (const RESSLOT* const graphic = range.length() == 1 ? text.runGraphic(text.findRun(range.from).run()) : nullptr)
        wwSelectionPictures(formats, *graphic);
    // Everything is built before this, so an earlier failure leaves the clipboard as it was.
    TRY(formats.handOver(storeContext.instance->window));
    copiedFromFocus = stream;
    return Status::Ok;
}

Status removeAsStep(CurrentText& text, TextRange range, TextStep step)
{
    // Closes the group of typing first, so that this removal is undone by itself.
    wwUndoEndGroup();
    TRY(undoSnapshot(text, step));
    return clearRange(text, range);
}

}

// Only compared, never read through: the block belongs to the clipboard. pasteCommand knows by it
// that the data came from here.
HANDLE copiedFromFocus = 0;

TextRange widenedSelection(const CurrentText& text)
{
    const TextRange selected = selectionRange(text);
    // A selection that ends between '\r' and '\n' takes in the '\n': in "ab\r\ncd", 0 to 3 becomes
    // 0 to 4. replacedSelection goes the other way and leaves the '\r' out.
    if (selected.isEmpty() || textOf(text, {selected.to - 1, selected.to + 1}) != "\r\n")
        return selected;
    TEXTSELSTATE& state = text.selection();
    // The later end grows, be it the caret or the anchor.
    ++(state.caret > state.anchor ? state.caret : state.anchor);
    text.damageChars(selected.to - 1, selected.to + 1);
    return selectionRange(text);
}

Status copySelection(const CurrentText& text) { return copyToClipboard(text, widenedSelection(text)); }

Status cutSelection(CurrentText& text)
{
    const TextRange selected = widenedSelection(text);
    if (selected.isEmpty())
        return Status::Ok;
    // Nothing is removed unless the copy has succeeded.
    TRY(copyToClipboard(text, selected));
    return removeAsStep(text, selected, TextStep::Cut);
}

Status clearSelection(CurrentText& text)
{
    const TextRange selected = widenedSelection(text);
    // With nothing selected this deletes the next character, as the Delete key does.
    return selected.isEmpty() ? deleteAtCaret(text, Towards::Right, Step::Character)
                              : removeAsStep(text, selected, TextStep::Clear);
}

}

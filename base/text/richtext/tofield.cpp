// Puts rich text into a text. It is read whole first, and its pictures are fetched; only then does the
// text change.

#include "base/text/inner/richtext.h"

#include "base/display/view.h"
#include "base/model/instance.h"
#include "base/model/undo.h"
#include "base/text/inner/field.h"
#include "base/text/inner/hotwords.h"
#include "base/text/inner/richdocument.h"
#include "base/text/inner/snapshots.h"
#include "common/guards.h"
#include "platform/text.h"

#include <map>

namespace base {
namespace {

// By the number of their piece. One that can't be had is missing.
using Pictures = std::map<size_t, FetchedPicture>;

// A picture that can't be fetched just leaves its number out of the map, and insertDocument then
// passes over that piece; it doesn't make the whole insertion fail.
Pictures fetchPictures(const StoredText& text, const RichDocument& document)
{
    Pictures pictures;
    // Any will do for a page that isn't on show.
    const CDBINSTANCE* const shown = ViewFindByLayerRef(fileOfRecord(text.holder()), text.holder());
    // The view that shows the text's own layer comes first, then the first instance there is, and
    // 0 when there are none.
    const CDBID view = shown ? shown->handle : allInstances().empty() ? 0 : allInstances().front()->handle;
    OtherBooks others;
    for (size_t i = 0; i < document.pieces.size(); i++)
        if (const std::optional<RtfPicture>& picture = document.pieces[i].picture)
            if (const Result<FetchedPicture> fetched = fetchPicture(*picture, view, others))
                pictures[i] = *fetched;
    return pictures;
}

// The font from which the document is read. In a script position its size is halved, so 24 becomes
// 12, while the style bits stay.
FDESC baseFont(const StoredText& text)
{
    FDESC font = text.getFontDesc(defaultFont);
    if (font.style & FDESC::ScriptPosition)
        font.size /= 2;
    return font;
}

// Rich text tells only the family of a face; the rest is that of the field's own, or of the installed font.
FDESC completed(const StoredText& text, FDESC font)
{
    FDESC known = text.getFontDesc(defaultFont);
    // The field's own face needs no lookup. For another one, a lookup that fails or finds nothing
    // leaves the font as the rich text gave it.
    if (lstrcmpi(font.face(), known.face()) != 0) {
        const Result<int> installed = ask(wwFontFaceLookup, &known, font.faceName, 0);
        if (!installed || !*installed)
            return font;
    }
    known.size = font.size;
    // Style and size are those of the rich text, but whether the font is scalable is a matter of
    // the known one: bold over an italic, scalable font gives bold and scalable.
    known.style = uint8_t((font.style & ~FDESC::Scalable) | (known.style & FDESC::Scalable));
    return known;
}

Status insertPiece(StoredText& text, const RichPiece& piece, const RESREF* picture, int position, uint16_t hotword)
{
    const FDESC description = completed(text, piece.format.font);
    TRY_SET(const FontId font, ask(BookFontAddRef, &description));
    // The reference taken above is given back on every way out, also when the graphic can't be
    // made.
    const AtExit release([&] { releaseFont(font); });
    RunFormat format;
    // A run in the field's own font or colour doesn't name it: the font becomes defaultFont and
    // the colour stays unset, which fieldToHtml reads as the field's stroke.
    format.font = font == text.field().font ? defaultFont : font;
    format.hotword = hotword;
    if (picture) {
        TRY_SET(format.graphic, wwNewInlineGraphic(text.holder(), *picture));
    } else if (piece.format.color != text.field().stroke()) {
        format.color = piece.format.color;
    }
    return replaceFormatted(text, {position, position}, picture ? std::string_view(&graphicCharacter, 1) : piece.text,
                            format);
}

Status makeHotword(StoredText& text, TextRange range, std::string_view properties)
{
    // Nothing is left to mark when all the pieces of a hotword were pictures that couldn't be had.
    if (range.isEmpty())
        return Status::Ok;
    TRY(makeHotword(text, range));
    std::string unfinished;
    return wwApplyHotwordProps(text.runHotword(text.findRun(range.from).run()), properties, unfinished);
}

// There are no hotwords inside another one, the surrounding.
Result<int> insertDocument(StoredText& text, const RichDocument& document, const Pictures& pictures, int position,
                           uint16_t surrounding)
{
    const WithoutUndo partOfTheText;
    // Where each piece begins, with one entry more for the end of the last, so that a hotword's
    // endPiece may be the number of pieces. From 10, pieces of 5 characters, a missing picture and
    // 3 characters give 10, 15, 15, 18.
    std::vector<int> starts{position};
    for (size_t i = 0; i < document.pieces.size(); i++) {
        const int before = text.textLength();
        if (const auto picture = pictures.find(i); picture != pictures.end())
            TRY(insertPiece(text, document.pieces[i], &picture->second.resource, starts.back(), surrounding));
        else if (!document.pieces[i].picture)
            TRY(insertPiece(text, document.pieces[i], nullptr, starts.back(), surrounding));
        // Measured by the growth of the text, so that a skipped piece counts as 0 and its
        // neighbours still meet.
        starts.push_back(starts.back() + text.textLength() - before);
    }
    for (const RichHotword& hotword : document.hotwords)
        if (!surrounding)
            TRY(makeHotword(text, {starts[hotword.firstPiece], starts[hotword.endPiece]}, hotword.properties));
    return starts.back() - position;
}

void takeParagraphFormat(StoredText& text, const RtfParagraph& paragraph)
{
    // Clamped before it is narrowed: an indent of -200 becomes 0.
    const auto distance = [](int twips) { return int16_t(std::clamp<int>(twips, 0, longestDistance)); };
    PARAGRAPHFORMAT format = getParaFormat(text);
    // The field counts from 0 and RtfParagraph from 1: Left becomes 0, Justified 3. The lower
    // bound keeps a 0 from wrapping round to 255.
    format.alignment = uint8_t(std::max(paragraph.alignment - RtfParagraph::Left, 0));
    format.spacing =
        paragraph.lineSpacing >= lineSpacingOf(text, 2) ? 2 : paragraph.lineSpacing >= lineSpacingOf(text, 1);
    format.firstIndent = distance(paragraph.firstIndent);
    format.leftIndent = distance(paragraph.leftIndent);
    format.rightIndent = distance(paragraph.rightIndent);
    // The field has a single tab spacing, so only the first tab counts: tabs at 720 and 2000 give
    // 720. Without tabs the field keeps its own.
    if (!paragraph.tabs.empty()) {
        format.decimalTabs = paragraph.tabs.front().kind == RtfTab::Decimal;
        format.tabSpacing = uint16_t(distance(paragraph.tabs.front().position));
    }
    setParaFormat(text, format);
}

}

Result<int> rtfToField(StoredText& text, TextRange range, std::string_view richText)
{
    // What is to be replaced counts as gone already, so its length may be filled again.
    const int room = longestText - (text.textLength() - range.length());
    TRY_SET(const RichDocument document, readRichDocument(richText, baseFont(text), room));
    const Pictures pictures = fetchPictures(text, document);

    const Result<int> inserted = allOrNothing(text, [&]() -> Result<int> {
        // Must be asked before the range is deleted, while the hotword can still be found there.
        const uint16_t surrounding = hotwordInPlaceOf(text, range);
        TRY(text.deleteRange(range.from, range.to));
        return insertDocument(text, document, pictures, std::min(range.from, text.textLength()), surrounding);
    });
    text.markLayoutStale();
    // The format holds for the whole field, so only text put at its very start may change it.
    if (inserted && range.from == 0 && document.paragraph)
        takeParagraphFormat(text, *document.paragraph);
    // After a failure the book loses the pictures that were added for this text, but not those it
    // had before. The caller gets the error of the insertion, not that of the deletion.
    for (const auto& [piece, picture] : pictures)
        if (!inserted && picture.isNew)
            (void)ask(ResMgrDelete, &picture.resource);
    return inserted;
}

}

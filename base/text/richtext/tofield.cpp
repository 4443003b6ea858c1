// Puts rich text into the current text. It is read whole first, and its pictures are fetched; only then does the
// text change.

#include "base/text/inner/richtext.h"

#include "base/display/view.h"
#include "base/store/instance.h"
#include "base/store/undo.h"
#include "base/text/inner/blocks.h"
#include "base/text/inner/formats.h"
#include "base/text/inner/hotwords.h"
#include "base/text/inner/lines.h"
#include "base/text/inner/richdocument.h"
#include "base/text/inner/snapshots.h"
#include "common/guards.h"
#include "platform/text.h"

#include <map>

namespace text {

namespace {

// By the number of their piece. One that can't be had is missing.
using Pictures = std::map<size_t, FetchedPicture>;

Pictures fetchPictures(const RichDocument& document)
{
    Pictures pictures;
    const CDBINSTANCE* const shown = ViewFindByLayerRef(fileOfRecord(wwHolder()), wwHolder());
    const CDBID view = shown ? shown->handle : 0;
    const TextReleased released;
    for (size_t i = 0; i < document.pieces.size(); i++)
        if (const std::optional<RtfPicture>& picture = document.pieces[i].picture)
            if (const Result<FetchedPicture> fetched = fetchPicture(*picture, view))
                pictures[i] = *fetched;
    return pictures;
}

FDESC baseFont()
{
    FDESC font = wwGetFontDesc(defaultFont);
    if (font.style & FDESC::ScriptPosition)
        font.size /= 2;
    return font;
}

// Rich text tells only the family of a face; the rest is that of the field's own, or of the installed font.
FDESC completed(FDESC font)
{
    FDESC known = wwGetFontDesc(defaultFont);
    if (lstrcmpi(font.face(), known.face()) != 0) {
        const Result<int> installed = ask(wwFontFaceLookup, &known, font.faceName, 0);
        if (!installed || !*installed)
            return font;
    }
    known.size = font.size;
    known.style = uint8_t((font.style & ~FDESC::Scalable) | (known.style & FDESC::Scalable));
    return known;
}

Status insertPiece(const RichPiece& piece, const RESREF* picture, int position, uint16_t hotword)
{
    const FDESC description = completed(piece.format.font);
    TRY_SET(const FontId font, ask(BookFontAddRef, &description));
    const AtExit release([&] { releaseFont(font); });
    RunFormat format;
    format.font = font == wwField().font ? defaultFont : font;
    format.hotword = hotword;
    if (picture) {
        TRY_SET(format.graphic, wwNewInlineGraphic(wwHolder(), *picture));
    } else if (piece.format.color != wwField().stroke()) {
        format.color = piece.format.color;
    }
    return wwReplaceFormatted({position, position}, picture ? std::string_view(&graphicCharacter, 1) : piece.text,
                              format);
}

Status makeHotword(TextRange range, std::string_view properties)
{
    if (range.isEmpty())
        return Status::Ok;
    TRY(wwMakeHotword(range));
    std::string unfinished;
    return wwApplyHotwordProps(wwRunHotword(wwFindRun(range.from).run()), properties, unfinished);
}

// What is put inside a hotword, or behind one that ends the text, becomes a part of it.
uint16_t hotwordAround(int position)
{
    const auto [before, after] = wwFindRun(position);
    const uint16_t hotword = wwRunFormat(before).hotword;
    return after < 0 || wwRunFormat(after).hotword == hotword ? hotword : 0;
}

Result<int> insertDocument(const RichDocument& document, const Pictures& pictures, int position)
{
    const WithoutUndo partOfTheText;
    const uint16_t surrounding = hotwordAround(position);
    std::vector<int> starts{position};
    for (size_t i = 0; i < document.pieces.size(); i++) {
        const int before = wwTextLength();
        if (const auto picture = pictures.find(i); picture != pictures.end())
            TRY(insertPiece(document.pieces[i], &picture->second.resource, starts.back(), surrounding));
        else if (!document.pieces[i].picture)
            TRY(insertPiece(document.pieces[i], nullptr, starts.back(), surrounding));
        starts.push_back(starts.back() + wwTextLength() - before);
    }
    for (const RichHotword& hotword : document.hotwords)
        if (!surrounding)
            TRY(makeHotword({starts[hotword.firstPiece], starts[hotword.endPiece]}, hotword.properties));
    return starts.back() - position;
}

void takeParagraphFormat(const RtfParagraph& paragraph)
{
    // The check of a book allows no more.
    const auto distance = [](int twips) { return int16_t(std::clamp(twips, 0, 32000)); };
    PARAGRAPHFORMAT format = wwGetParaFormat();
    format.alignment = uint8_t(std::max(paragraph.alignment - RtfParagraph::Left, 0));
    format.spacing = paragraph.lineSpacing >= lineSpacingOf(2) ? 2 : paragraph.lineSpacing >= lineSpacingOf(1);
    format.firstIndent = distance(paragraph.firstIndent);
    format.leftIndent = distance(paragraph.leftIndent);
    format.rightIndent = distance(paragraph.rightIndent);
    if (!paragraph.tabs.empty()) {
        format.decimalTabs = paragraph.tabs.front().kind == RtfTab::Decimal;
        format.tabSpacing = uint16_t(distance(paragraph.tabs.front().position));
    }
    wwSetParaFormat(format);
}

}

Result<int> wwRtfToField(TextRange range, std::string_view richText)
{
    const int room = longestText - (wwTextLength() - range.length());
    TRY_SET(const RichDocument document, readRichDocument(richText, baseFont(), room));
    const Pictures pictures = fetchPictures(document);

    const Result<int> inserted = wwAllOrNothing([&]() -> Result<int> {
        TRY(wwDeleteRange(range.from, range.to));
        return insertDocument(document, pictures, std::min(range.from, wwTextLength()));
    });
    wwMarkLayoutStale();
    if (inserted && range.from == 0 && document.paragraph)
        takeParagraphFormat(*document.paragraph);
    for (const auto& [piece, picture] : pictures)
        if (!inserted && picture.isNew)
            (void)ask(ResMgrDelete, &picture.resource);
    return inserted;
}

}

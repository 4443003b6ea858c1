// Follows the units of a rich text with its tables and its stack of formats, and collects the pieces.

#include "base/text/inner/richdocument.h"

#include "platform/symbolfont.h"

#include <algorithm>
#include <map>

namespace base {
namespace {

// The Collector receives the units that rtfReadText delivers one by one and builds a RichDocument
// of pieces, each with a single look, and of hotwords that are ranges of piece indexes. It keeps
// the current format, a stack of the formats saved when groups opened, and the font and colour
// tables that character changes refer to. Text passes through takeText and withBreaks, which
// settle line ends and table cells, and then, like pictures, through add, which merges pieces,
// finds hotwords and watches the room left.
constexpr size_t deepestNesting = 1000;
constexpr std::string_view lineEnd = "\r\n";
// The largest size is 32767 / 20 = 1638 points, or 32760 units, which still fits the int16_t of a
// font's size.
constexpr int unitsPerPoint = 20, largestPoints = INT16_MAX / unitsPerPoint;

// Leaves out hidden and double underline, which add deals with itself: hidden text never becomes a
// piece, and an underline that starts forces a new one.
bool haveSameLook(const RichFormat& a, const RichFormat& b)
{
    return a.font.face() == b.font.face() && a.font.size == b.font.size && a.font.style == b.font.style
        && a.color == b.color;
}

class Collector {
public:
    Collector(const FDESC& baseFont, int room) : base_{baseFont}, format_(base_), room_(room) {}

    Status take(RtfUnit unit, RTFCTX& context)
    {
        if (saved_.size() + size_t(context.groupsOpened) > deepestNesting)
            return Status::BadValue;
        // The format is saved before the unit can change it, once for each group opened, so that
        // the end of a group brings back what held outside it.
        saved_.insert(saved_.end(), size_t(context.groupsOpened), format_);
        switch (unit) {
        case RtfUnit::Font:
            addFont(context.font, context.header.defaultFont);
            return Status::Ok;
        case RtfUnit::Color:
            addColor(context.color);
            return Status::Ok;
        case RtfUnit::Character:
            changeFormat(context.character, context.resets);
            return Status::Ok;
        case RtfUnit::Picture:
            // The last piece will now be a picture, so withBreaks must no longer take a line end
            // off it.
            paragraphEndsInCell_ = false;
            return add({.format = format_, .picture = std::move(context.picture)});
        case RtfUnit::Text:
            return takeText(context);
        default:
            return Status::Ok;
        }
    }

    RichDocument document;

private:
    // Size and style of the font stay as they are.
    static void takeFace(FDESC& font, const RtfFont& entry)
    {
        font.setFace(entry.name);
        font.pitchAndFamily = entry.family;
    }

    void addFont(const RtfFont& entry, int defaultNumber)
    {
        // The first entry for a number wins, and one without a name is ignored. Only the default
        // font goes on to change the base format, and the current one with it, since that was
        // copied from the base earlier.
        if (entry.name.empty() || !fonts_.try_emplace(entry.number, entry).second || entry.number != defaultNumber)
            return;
        takeFace(base_.font, entry);
        takeFace(format_.font, entry);
    }

    void addColor(const RtfColor& entry)
    {
        // An entry without components still takes a place, as later references count by position;
        // it means that no colour is set.
        colors_.push_back(entry.given ? std::optional(RGB(entry.red, entry.green, entry.blue)) : std::nullopt);
    }

    void changeFormat(const RtfCharacter& change, uint32_t resets)
    {
        // The reset comes first, so that changes arriving in the same unit apply on top of the
        // base format.
        if (resets & RTFCTX::ResetCharacter)
            format_ = base_;
        FDESC& font = format_.font;
        const auto setStyle = [&](uint32_t given, uint8_t bits, int value) {
            if (change.given & given)
                font.style = uint8_t((font.style & ~bits) | value);
        };
        // Only the sign counts: up 6 gives 6 and superscript, down 6 gives -6 and subscript, and 0
        // returns to the normal position.
        const int raised = change.up - change.down + change.script;
        // A double underline isn't kept as a font style but in a flag of its own, because it may
        // mark a hotword.
        const bool isDouble = change.underline == RtfCharacter::Double;
        setStyle(RtfCharacter::Bold, FDESC::Bold, change.bold ? FDESC::Bold : 0);
        setStyle(RtfCharacter::Italic, FDESC::Italic, change.italic ? FDESC::Italic : 0);
        setStyle(RtfCharacter::Strike, FDESC::Strikeout, change.strike ? FDESC::Strikeout : 0);
        setStyle(RtfCharacter::Underline, FDESC::Underline, change.underline && !isDouble ? FDESC::Underline : 0);
        setStyle(RtfCharacter::Up | RtfCharacter::Down | RtfCharacter::Script, FDESC::ScriptPosition,
                 raised > 0       ? FDESC::Superscript
                     : raised < 0 ? FDESC::Subscript
                                  : 0);

        // A number that isn't in the table leaves the current face in place.
        if (const auto entry = fonts_.find(change.font); change.given & RtfCharacter::Font && entry != fonts_.end())
            takeFace(font, entry->second);
        // Half points are halved, limited and stored as negative units: 25 becomes 12 points and
        // so -240.
        if (change.given & RtfCharacter::Size)
            font.size = int16_t(-std::clamp(change.halfPoints / 2, 1, largestPoints) * unitsPerPoint);
        if (change.given & RtfCharacter::Underline)
            format_.doubleUnderline = isDouble;
        // A negative index becomes a huge one through the cast, so it ends up without a colour
        // like any other that is out of range.
        if (change.given & RtfCharacter::Color)
            format_.color = size_t(change.color) < colors_.size() ? colors_[size_t(change.color)] : std::nullopt;
        if (change.given & RtfCharacter::Hidden)
            format_.hidden = change.hidden;
    }

    bool isAtLineStart() const { return document.pieces.empty() || document.pieces.back().text.ends_with('\n'); }

    // The cells of a row are parted by tabs, and a row ends like a paragraph.
    std::string withBreaks(const RTFCTX& context)
    {
        // The paragraph just collected was the last of its cell, so its line end comes off again:
        // the cell's end is to give a tab instead. The flag guarantees that the last piece exists
        // and ends with a line end.
        if (context.breaks & RTFCTX::Cell && context.text.empty() && paragraphEndsInCell_)
            document.pieces.back().text.erase(document.pieces.back().text.size() - lineEnd.size());
        // A unit that merely closes a group leaves the flag alone, as the cell's end may still
        // follow.
        if (!context.text.empty() || context.breaks != RTFCTX::GroupEnd)
            paragraphEndsInCell_ = context.breaks & RTFCTX::Par && context.paragraph.inTable && !format_.hidden;
        // The tab is held back until something follows in the row. Cells "a" and "b" and then the
        // row's end give "a", "\tb" and "\r\n", with no tab behind the last cell.
        const bool goesOn = !context.text.empty() || context.breaks & (RTFCTX::Cell | RTFCTX::Par);
        std::string text = goesOn && std::exchange(cellEnded_, false) ? "\t" + context.text : context.text;
        // Paragraphs and rows always end the line, so empty ones survive. Section, page and column
        // breaks do so only if the line has something on it.
        if (context.breaks & (RTFCTX::Par | RTFCTX::Row)
            || (context.breaks & (RTFCTX::Sect | RTFCTX::Page | RTFCTX::Column) && !(text.empty() && isAtLineStart())))
            text += lineEnd;
        if (context.breaks & (RTFCTX::Cell | RTFCTX::Row))
            cellEnded_ = context.breaks & RTFCTX::Cell;
        return text;
    }

    Status takeText(const RTFCTX& context)
    {
        std::string text = withBreaks(context);
        // Properties of hotwords have no fonts.
        if (context.isSymbol && format_.hidden)
            text.assign(text.size(), '?');
        // Fields part their lines with both.
        for (size_t end = text.find('\n'); end != text.npos && !format_.hidden; end = text.find('\n', end + 1))
            if (end == 0 || text[end - 1] != '\r')
                text.insert(end++, 1, '\r');
        if (!text.empty()) {
            // The paragraph format in force at the first text that isn't empty becomes that of the
            // whole document.
            if (!document.paragraph)
                document.paragraph = context.paragraph;
            // A copy, so that the symbol face applies to this text and not to what follows.
            RichFormat format = format_;
            if (context.isSymbol)
                takeFace(format.font, {.name = symbolFace});
            TRY(add({std::move(format), std::move(text)}));
        }
        // Done after the text was added, which still belongs to the group. A group end without a
        // saved format is ignored.
        if (context.breaks & RTFCTX::GroupEnd && !saved_.empty()) {
            format_ = saved_.back();
            saved_.pop_back();
        }
        return Status::Ok;
    }

    Status add(RichPiece piece)
    {
        std::vector<RichPiece>& pieces = document.pieces;
        // True while no piece has been added since the last hotword ended, so several hidden texts
        // in a row all add to its properties.
        const bool followsHotword = !document.hotwords.empty() && document.hotwords.back().endPiece == pieces.size();
        // Behind a hotword, hidden text tells about that. Any other is no part of what a reader sees.
        if (piece.format.hidden && !piece.picture) {
            // Hidden text behind a double underline is what makes a hotword. After "see " and a
            // double underlined "here", underlinedFrom_ is 1 and two pieces exist, so the hotword
            // covers pieces 1 up to but not including 2.
            if (underlinedFrom_)
                document.hotwords.push_back({*underlinedFrom_, pieces.size()});
            if (std::exchange(underlinedFrom_, std::nullopt) || followsHotword)
                document.hotwords.back().properties += piece.text;
            return Status::Ok;
        }

        // A picture takes the room of one character; text counts in bytes, with its added tabs and
        // line ends. Hidden text has returned above and costs nothing.
        if ((room_ -= piece.picture ? 1 : int(piece.text.size())) < 0)
            return Status::TextTooLong;
        const bool beginsUnderline = piece.format.doubleUnderline && !underlinedFrom_;
        if (beginsUnderline)
            underlinedFrom_ = pieces.size();
        else if (!piece.format.doubleUnderline)
            underlinedFrom_.reset();

        // A hotword must begin and end at the border of a piece, since it is stored as indexes. So
        // neither the start of an underline nor what follows a hotword is merged, even if the look
        // is the same.
        if (!pieces.empty() && !beginsUnderline && !followsHotword && !piece.picture && !pieces.back().picture
            && haveSameLook(pieces.back().format, piece.format))
            pieces.back().text += piece.text;
        else
            pieces.push_back(std::move(piece));
        return Status::Ok;
    }

    std::map<int, RtfFont> fonts_;
    std::vector<std::optional<COLORREF>> colors_;
    // The order matters: the constructor initializes format_ from base_, so base_ has to be
    // declared first.
    RichFormat base_, format_;
    std::vector<RichFormat> saved_;
    // A cell has ended and its tab hasn't been written yet.
    bool cellEnded_ = false;
    bool paragraphEndsInCell_ = false;      // converters of web pages end the last one of a cell, too
    std::optional<size_t> underlinedFrom_;  // the first of the pieces that may become a hotword
    // What may still be added; add fails once it would fall below zero.
    int room_;
};

}

Result<RichDocument> readRichDocument(std::string_view richText, const FDESC& baseFont, int room)
{
    RTFCTX context;
    // The lambda keeps its own position in the text. Bytes pass through uint8_t, so those above
    // 127 don't turn into negative numbers.
    context.getChar = [richText, at = size_t{0}]() mutable {
        return at < richText.size() ? int{uint8_t(richText[at++])} : RTFCTX::endOfInput;
    };
    Collector collector(baseFont, room);
    for (RtfUnit unit = RtfUnit::Header;
         (unit = rtfReadText(unit, &context)) != RtfUnit::End && unit != RtfUnit::Stopped;)
        TRY(collector.take(unit, context));
    // Input that broke off gives an error, not the part collected so far.
    if (context.cutShort)
        return Status::BadValue;
    // A member of a local object isn't moved on return by itself, hence the explicit move.
    return std::move(collector.document);
}

}

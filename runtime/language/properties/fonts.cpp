// Fonts as scripts name them, and the font, colour and picture of a part of a field's text.

#include "runtime/language/subject.h"

#include "base/model/resources.h"
#include "base/text/selection.h"
#include "base/value/convert.h"
#include "pcode/property.h"
#include "pcode/routinecalls.h"
#include "platform/text.h"
#include "runtime/language/values.h"
#include "runtime/shared/needs.h"
#include "runtime/shared/state.h"
#include "runtime/shared/storecalls.h"
#include "util/units.h"

namespace runtime {
namespace {

// In the order in which they are listed.
constexpr struct StyleWord {
    // Ties the number of a style keyword to its bit in FDESC. listOfFontStyle goes from bit to
    // word and fontStyleFromList from word to bit, so both follow a change made here.
    uint16_t word;
    uint8_t bit;
} styleWords[] = {{3, FDESC::Strikeout}, {4, FDESC::Underline}, {2, FDESC::Italic},
                  {1, FDESC::Bold},      {7, FDESC::Subscript}, {8, FDESC::Superscript}};
// Kept out of the table because it has no bit: it stands for the absence of all the others.
constexpr uint16_t regularWord = 5;

Subject fieldOf(const ChunkRecord& chunk) { return Subject({chunk.source}); }
// The length goes in the high half and the start in the low half: 3 characters from 5 on give
// 0x00030005.
uint32_t rangeOf(const ChunkRecord& chunk) { return uint32_t{chunk.length} << 16 | chunk.start; }

// The given field names the part of the font that is asked for, and the field object fills in
// format.font. Nothing when it can't answer.
std::optional<FDESC> fontOf(const ChunkRecord& chunk, Property property, uint8_t wanted)
{
    RangeFormat format{.given = wanted};
    return fieldOf(chunk).get(property, rangeOf(chunk), &format) ? std::optional(format.font) : std::nullopt;
}

bool setFont(const ChunkRecord& chunk, Property property, const RangeFormat& format)
{
    return fieldOf(chunk).set(property, rangeOf(chunk), &format);
}

VALUE ChunkFontFaceGet(uint16_t, ChunkRecord chunk)
{
    const auto font = fontOf(chunk, Property::RangeFontFace, RangeFormat::Face);
    return font ? textValue(font->face()) : emptyValue;
}

uint16_t ChunkFontSizeGet(uint16_t, ChunkRecord chunk)
{
    // On failure this falls back to the size of a default FDESC, since a plain number can't be
    // empty.
    return pointsOf(fontOf(chunk, Property::RangeFontSize, RangeFormat::Size).value_or(FDESC()));
}

VALUE ChunkFontStyleGet(uint16_t, ChunkRecord chunk)
{
    const auto font = fontOf(chunk, Property::RangeFontStyle, RangeFormat::Style);
    return font ? listOfFontStyle(font->style) : emptyValue;
}

uint32_t ChunkRangeNumberGet(uint16_t, ChunkRecord chunk)
{
    // A failed question gives 0, which can't be told from a color of 0.
    return uint32_t(fieldOf(chunk).get(Property::RangeColor, rangeOf(chunk)).value_or(0));
}

void ChunkFontFaceSet(uint16_t, const char* face, ChunkRecord chunk)
{
    RangeFormat format{.given = RangeFormat::Face};
    format.font.setFace(face ? face : "");
    // Both the length and the lookup must succeed before the field is changed. A missing face is
    // looked up as "".
    if (isShortEnough(face, longestFace)
        && succeeded(ask(wwFontFaceLookup, &format.font, face ? face : "", state.mainFrame).status()))
        setFont(chunk, Property::RangeFontFace, format);
}

void ChunkFontSizeSet(uint16_t, uint16_t points, ChunkRecord chunk)
{
    constexpr uint16_t mostPoints = 1024;
    if (points < 1 || points > mostPoints)
        raiseError(SeverityValue, ScriptError::ValueOutOfRange, integerValue(points));
    else
        setFont(chunk, Property::RangeFontSize, {RangeFormat::Size, {.size = fontSizeOfPoints(points)}});
}

void ChunkFontStyleSet(uint16_t, VALUE list, ChunkRecord chunk)
{
    RangeFormat format{.given = RangeFormat::Style};
    // The format starts fresh and not from the text's present font, so the styles sent are those
    // of the list. blameFontStyle is called only if the field refused them; a bad list has failed
    // before that.
    if (fontStyleFromList(&format.font.style, list) && !setFont(chunk, Property::RangeFontStyle, format))
        blameFontStyle(list);
}

void ChunkRangeNumberSet(uint16_t, uint32_t color, ChunkRecord chunk)
{
    fieldOf(chunk).set(Property::RangeColor, rangeOf(chunk), color);
}

// Its text when it is one character of two bytes, "" when it is one of one byte; else a script error.
std::optional<std::string> asOneCharacter(const ChunkRecord& chunk)
{
    if (chunk.length == 1)
        return "";
    // Two bytes make one character only if the first is a lead byte. Otherwise they are two
    // characters, and the request fails.
    if (chunk.length == 2) {
        const std::string text(textOf(&environment, FieldChunkTextGet(&chunk)));
        if (!text.empty() && IsDBCSLeadByte(uint8_t(text[0])))
            return text;
        // Clears what reading the text may have left, so that the error below is the one reported.
        ResetScriptError();
    }
    raiseError(SeverityNumber, ScriptError::GraphicNeedsOneCharacter);
    return {};
}

VALUE ChunkGraphicGet(uint16_t property, ChunkRecord chunk)
{
    RESREF picture;
    // An empty range is no error. The comparison with "" also fails when there is no text at all,
    // so it covers both the error case and a two-byte character, which can't be holding a picture.
    if (chunk.length == 0 || asOneCharacter(chunk) != "")
        return emptyValue;
    return fieldOf(chunk).get(Property(property), &picture, chunk.start).value_or(0) ? resourceValue(picture)
                                                                                     : emptyValue;
}

// A resource, or the name of a file that holds one.
std::optional<RESREF> pictureFor(const Subject& field, VALUE value)
{
    VALUE resource;
    RESREF picture;
    if (value != emptyValue && !VALUEas(&environment, KindResource, &resource, value)) {
        // That the value is no resource is not yet a failure: it may be a file name, so the error
        // of the conversion is cleared first. The picture is then imported into the book that the
        // field belongs to.
        ResetScriptError();
        const auto book = askReference(CdbBookOfVALUE, field.reference);
        const auto path = asText(value);
        if (path && succeeded(book.status()) && importPicture(&picture, **book, ResourceType::Bitmap, path->c_str()))
            return picture;
        return {};
    }
    // The test for emptyValue must stay in front, because resource is set only when a conversion
    // took place. Accepting types up to Icon relies on the order of ResourceType.
    if (value != emptyValue && (picture = resourceOfValue(&environment, resource)).type <= ResourceType::Icon)
        return picture;
    raiseError(SeverityValue, ScriptError::NotAPictureResource, value);
    return {};
}

void ChunkGraphicSet(uint16_t property, VALUE value, ChunkRecord chunk)
{
    const Subject field = fieldOf(chunk);
    const auto wide = asOneCharacter(chunk);
    // The picture is found before the text is touched, so a bad value leaves the field as it was.
    const auto picture = wide ? pictureFor(field, value) : std::nullopt;
    // A picture takes the place of one byte.
    if (!picture || (!wide->empty() && !field.set(Property::TextRange, rangeOf(chunk), " ")))
        return;
    // If the picture can't be set, a two-byte character has already given way to a blank and must
    // be put back.
    if (!field.set(Property(property), &*picture, chunk.start) && !wide->empty()) {
        // The blank is one byte where the character had two. With the old length the range would
        // also replace the byte after it.
        chunk.length = 1;
        (void)setProperty(environment.instance, field.reference, Property::TextRange, rangeOf(chunk), wide->c_str());
    }
}

}

VALUE listOfFontStyle(uint8_t style)
{
    std::vector<VALUE> words;
    // When both script positions are set, only superscript is listed.
    for (const auto [word, bit] : styleWords)
        if (style & bit && !(bit == FDESC::Subscript && style & FDESC::Superscript))
            words.push_back(makeKeyword(TypeCode::FontStyle, word));
    if (words.empty())
        words.push_back(makeKeyword(TypeCode::FontStyle, regularWord));
    // Each is pushed in front of those before it.
    std::ranges::reverse(words);
    return listValue(words);
}

bool fontStyleFromList(uint8_t* held, VALUE list)
{
    const auto elements = elementsOf(list);
    if (!elements)
        return false;
    // Clears the styles that a list can name and keeps the other bits. The work is done on a copy,
    // and *held changes only at the end, so a bad list leaves it alone.
    uint8_t style = *held & ~(FDESC::Emphasis | FDESC::ScriptPosition);
    for (const VALUE element : *elements) {
        if (isEmpty(element))
            continue;
        const auto word = datumOf(TypeCode::FontStyle, element);
        if (!word)
            return false;
        // Adds nothing, but doesn't clear what came before either: regular together with bold
        // gives bold.
        if (word->number == regularWord)
            continue;
        const auto* const row = std::ranges::find(styleWords, word->number, &StyleWord::word);
        // Unknown words are refused, and so is a second script position, even the same one twice.
        // Repeating bold does no harm.
        if (row == std::end(styleWords) || (row->bit & FDESC::ScriptPosition && style & FDESC::ScriptPosition))
            return raiseError(SeverityValue, ScriptError::ValueNotValidHere, list), false;
        style |= row->bit;
    }
    *held = style;
    return true;
}

// The sign is dropped because fontSizeOfPoints stores sizes as negative numbers.
uint16_t pointsOf(const FDESC& font) { return uint16_t(std::abs(CYTtoTYT(PYTtoCYT(font.size)))); }

int16_t fontSizeOfPoints(uint16_t points) { return int16_t(-CYTtoPYT(TYTtoCYT(points))); }

void blameFontStyle(VALUE list)
{
    // Replaces only these two general errors. Any other already says more exactly what went wrong
    // and is kept.
    if (environment.code != ScriptError::CannotSetProperty && environment.code != uint16_t(Status::BadValue))
        return;
    ResetScriptError();
    raiseError(SeverityValue, ScriptError::NotAFontStyle, list);
}

BUILTIN(ChunkFontFaceGet, ChunkFontFaceGet)
BUILTIN(ChunkFontFaceSet, ChunkFontFaceSet)
BUILTIN(ChunkFontSizeGet, ChunkFontSizeGet)
BUILTIN(ChunkFontSizeSet, ChunkFontSizeSet)
BUILTIN(ChunkFontStyleGet, ChunkFontStyleGet)
BUILTIN(ChunkFontStyleSet, ChunkFontStyleSet)
BUILTIN(ChunkRangeNumberGet, ChunkRangeNumberGet)
BUILTIN(ChunkRangeNumberSet, ChunkRangeNumberSet)
BUILTIN(ChunkGraphicGet, ChunkGraphicGet)
BUILTIN(ChunkGraphicSet, ChunkGraphicSet)

}

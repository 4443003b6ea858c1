// Named constants, and words of a fixed vocabulary.

#include "base/store/keywords.h"

#include "base/store/classfacts.h"
#include "base/value/keywords.h"
#include "base/value/kinds.h"
#include "base/value/numbers.h"
#include "base/value/textcompare.h"
#include "base/value/typecodes.h"
#include "generated/scripterror.h"
#include "util/names.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <string>
#include <vector>

namespace base {
namespace {

// Size of the name buffers in this file, passed on as the limit to the functions that fill them.
constexpr size_t longestName = 261;

// A vocabulary: the numbers that books keep and the words that scripts use. Of
// several words with one number the first is shown. Without a list the words
// are all names of a table, and their numbers the ones there.
struct VocabularyRow {
    // Its distance from firstKeywordType is the index in the array that vocabulary builds, so it
    // must lie in the keyword range.
    uint16_t type;
    ScriptError error;
    // Pairs of a number and a word, parted by single spaces. A double space would look like the
    // end of the list.
    std::string_view words = "";
    SymSelector names = SYM_VALUES;
};

// One row for each type, as a second one would replace the first. The order of words with the same
// number matters: 1 is shown as true and not as on, 5 as regular and not as plain.
constexpr VocabularyRow rows[] = {
    {TypeCode::Logical, ScriptError::NotALogical, "1 true 0 false 1 on 0 off"},
    {TypeCode::RecordType, ScriptError::NotFixedOrDelimited},
    {TypeCode::Alignment, ScriptError::NotAnAlignment, "0 left 1 right 2 top 3 bottom 4 horizontal 5 vertical"},
    {TypeCode::FontStyle, ScriptError::NotAFontStyle,
     "1 bold 2 italic 3 strikeout 4 underline 5 regular 5 plain 7 subscript 8 superscript"},
    {TypeCode::BorderStyle, ScriptError::NotABorderStyle,
     "0 rectangle 1 none 2 scrolling 3 shadowed 4 raised 5 inset 6 verticalscroll 7 horizontalscroll "
     "8 BothScroll 9 rounded 10 checkBox 11 radioButton 12 pushButton 13 checkBox3d 14 radioButton3d "
     "17 AutoVScroll 18 AutoHScroll 19 AutoBothScroll 20 thickframe 21 thinframe 22 dialogframe "
     "24 commandButton 23 label 25 toolbarButton"},
    {TypeCode::FieldStyle, ScriptError::NotAFieldStyle,
     "1902 wordWrap 1903 noWrap 1904 singleLineWrap 1905 singleSelect 1906 multiSelect"},
    {TypeCode::LineStyle, ScriptError::NotALineStyle, "1 none 2 dotted 3 dashed"},
    {TypeCode::Pattern, ScriptError::NotAPattern, "253 none 255 solidStroke 254 solidFill"},
    {TypeCode::ObjectType, ScriptError::NotAnObjectType, "", SYM_CLASSES},
    {TypeCode::LineSpacing, ScriptError::NotALineSpacing, "0 1 1 1.5 2 2"},
    {TypeCode::TabType, ScriptError::NotATabStyle, "0 left 1 decimal"},
    {TypeCode::ParagraphAlignment, ScriptError::NotAParagraphAlignment, "0 left 1 right 2 center 3 justify"},
    {TypeCode::PrintStyle, ScriptError::NotAPrintStyle, "1 pages 2 columns 3 groups"},
    {TypeCode::Level, ScriptError::NotALevel, "0 author 1 reader"},
    {TypeCode::Units, ScriptError::NotAUnit, "1 english 0 metric"},
    {TypeCode::Cursor, ScriptError::NotACursor, "0 none 1 default"},
    {TypeCode::SystemWindow, ScriptError::NotAWindow,
     "20 commandWindow 4 toolPalette 1 linePalette 2 polygonPalette 3 patternPalette 9 lineEndsPalette "
     "0 colorTray 6 queryBuilder 7 schemaBuilder 10 toolbar 29 statusbar 30 statusBox 31 statusControls "
     "32 statusIndicators"},
    {TypeCode::MenuLevel, ScriptError::NotAMenuLevel, "1 author 2 reader 3 both"},
    {TypeCode::KeyState, ScriptError::NotAKeyState, "1 down 0 up"},
    {TypeCode::HotwordStyle, ScriptError::NotAHotwordStyle,
     "0 BookDefault 1 none 2 frame 3 color 4 underline 5 dotted"},
    {TypeCode::ValueType, ScriptError::NotAValueType, "", SYM_TYPES},
    {TypeCode::Effect, ScriptError::NotAnEffect,
     "1 wipe 2 dissolve 3 zoom 4 split 5 iris 6 spiral 7 rain 8 blinds 9 turnpage"},
    {TypeCode::Direction, ScriptError::NotADirection, "7 top 8 bottom 5 left 6 right 75 in 76 out"},
    {TypeCode::Speed, ScriptError::NotASpeed, "72 slow 73 normal 74 fast"},
    {TypeCode::FillType, ScriptError::NotAFillQualifier, "2 textline 1 item 3 word 4 tab 0 character"},
    {TypeCode::ChartStyle, ScriptError::NotAChartStyle},
    {TypeCode::WindowStyle, ScriptError::NotAWindowStyle,
     "8 sysmenu 2 minbox 4 maxbox 16 scrolling 64 captions 128 graphics"},
    {TypeCode::WindowType, ScriptError::NotAWindowType, "0 popup 1 child"},
    {TypeCode::WindowState, ScriptError::NotAWindowState, "0 normal 1 maximized 2 minimized 3 lockminimized 4 none"},
    {TypeCode::SaveOnClose, ScriptError::NotASaveChoice, "1 Yes 2 No 3 Ask 0 System"},
    {TypeCode::UpdateType, ScriptError::NotAnUpdateType},
    {TypeCode::ResourceType, ScriptError::NotAResourceType, "", SYM_RESOURCES},
    {TypeCode::Tool, ScriptError::NotATool, "", SYM_TOOLS},
    {TypeCode::ButtonDrawStyle, ScriptError::NotAButtonDrawStyle},
    {TypeCode::ButtonBorderStyle, ScriptError::NotAButtonBorderStyle},
    {TypeCode::CaptionPosition, ScriptError::NotACaptionPosition, "0 auto 2 bottom 1 top 4 right 3 left 5 center"},
    {TypeCode::SeekOrigin, ScriptError::NotASeekOrigin, "0 beginning 1 current 2 end"},
    {TypeCode::SystemMetric, ScriptError::NotASystemMetric,
     "1 hcachehits 2 hcachehitsnone 3 hcachemisses 4 hcachemissesnone 5 hcachepurge 6 hcachesize "
     "7 hcacheused 8 ocachehits 9 ocachemisses 10 ocachedeleted 11 ocachesize 12 ocacheused 13 pgcachehits "
     "14 pgcachemisses 15 pgcachedeleted 16 pgcachesize 17 pgcacheused 18 bkcachehits 19 bkcachemisses "
     "20 bkcachedeleted 21 bkcachesize 22 bkcacheused 23 lrucachehits 24 lrucachemisses 25 lrucachediscards"},
    {TypeCode::LineEndStyle, ScriptError::NotALineEndStyle,
     "0 none 14 openHead 12 filledHead 16 solidHead 15 openTail 13 filledTail 17 solidTail"},
    {TypeCode::CaretWord, ScriptError::NotACaretLocation, "0 home 65535 end"},
    {TypeCode::Tiling, ScriptError::NotATileType, "0 none 2 left 4 right 1 top 3 bottom"},
    {TypeCode::SizeLimitWord, ScriptError::NotASizeLimit, "0 false 1 none"},
    {TypeCode::DefaultPositionWord, ScriptError::NotADefaultPosition, "0 false 1 none 2 center"},
    {TypeCode::DefaultClientSizeWord, ScriptError::NotADefaultClientSize, "0 false 1 none 3 sizetopage"},
    {TypeCode::StageSizing, ScriptError::NotATerm, "0 stretchMedia 1 clipMedia 2 centerMedia 3 stretchStage"},
    {TypeCode::StageAnchor, ScriptError::NotATerm, "0 center 1 topLeft 2 topRight 3 bottomLeft 4 bottomRight"},
    {TypeCode::PrinterScaling, ScriptError::NotAPrinterScaling, "0 custom 1 actual 2 printer"},
    {TypeCode::CaptionBar, ScriptError::NotACaptionBar, "1 none 2 normal 3 thin"},
    {TypeCode::MediaCommand, ScriptError::NotATerm,
     "1 mmOpen 2 mmClose 3 mmCue 4 mmSeek 5 mmPlay 6 mmResume 7 mmRewind 8 mmStop 9 mmPause 31 mmStep "
     "15 mmShow 16 mmHide"},
    {TypeCode::MediaResult, ScriptError::NotATerm,
     "0 unknown 1 working 2 waiting 3 blocked 4 superseded 5 failure 6 aborted 7 successful 8 unblocked"},
    {TypeCode::BuildCacheFile, ScriptError::NotATerm, "0 never 1 temporary 2 permanent"},
    {TypeCode::CacheFileType, ScriptError::NotATerm, "0 minimal 1 preferred 2 extended"},
    {TypeCode::ControlStyle, ScriptError::NotAControlStyle, "0 OSDefault 1 Win3 2 Win95"},
    {TypeCode::TileStyle, ScriptError::NotATilingStyle,
     "0 none 1 center 2 stretch 3 tiled 4 tilecenter 5 checkeredOne 6 checkeredTwo 7 checkeredThree "
     "8 checkeredFour"},
};

// An empty result means that the number has no name. For classes and tools the answer also depends
// on the table of the current context.
std::string nameOfSymbol(SymSelector names, uint16_t number)
{
    char name[longestName];
    return CdbLookupName(names, number, name, sizeof name) ? name : "";
}

struct Word {
    // The number in a value of this type, as opposed to the number that the word has in the table
    // of names.
    uint16_t number;
    uint16_t symbol;  // several spellings share one
    std::string name;
};

// A row in the form used for lookups, with the words split up and tied to their symbols. The
// initial values serve types that have no row.
struct Vocabulary {
    ScriptError error = ScriptError::NotATerm;
    SymSelector names = SYM_VALUES;
    std::vector<Word> words;

    Vocabulary() = default;
    explicit Vocabulary(const VocabularyRow& row) : error(row.error), names(row.names)
    {
        std::string_view rest = row.words;
        // Cuts the next part off the front and gives an empty one at the end. For the last part
        // there is no space to skip: with "up" left, the minimum of 3 and 2 keeps the cut inside
        // the text.
        const auto next = [&] {
            const std::string_view part = rest.substr(0, rest.find(' '));
            rest.remove_prefix(std::min(part.size() + 1, rest.size()));
            return part;
        };
        // Each turn takes two parts, the number in the loop head and the word in the body.
        for (std::string_view part = next(); !part.empty(); part = next()) {
            Word word{};
            std::from_chars(part.data(), part.data() + part.size(), word.number);
            word.symbol = uint16_t(SymLookupNumber(SYM_VALUES, std::string(next()).c_str()));
            // The shown spelling comes from the table of names and not from the row, so spellings
            // that share a symbol are shown alike.
            word.name = nameOfSymbol(SYM_VALUES, word.symbol);
            words.push_back(std::move(word));
        }
    }

    std::string nameOf(uint16_t number) const
    {
        if (words.empty())
            return nameOfSymbol(names, number);
        // Finds the first pair with the number, which is what makes the first of several words the
        // shown one.
        const auto word = std::ranges::find(words, number, &Word::number);
        return word == words.end() ? "" : word->name;
    }

    std::optional<uint16_t> numberOf(const char* name) const
    {
        // Kept at full width, because the flag SYM_FOUND is tested separately from the number in
        // the lower 16 bits.
        const uint32_t symbol = SymLookupNumber(names, name);
        // Only a vocabulary without a list asks the book, so a class name cannot get in among
        // listed words such as alignments.
        if (const uint16_t ofBook = words.empty() ? CdbLookupNumber(names, name) : SYM_MISSING; ofBook != SYM_MISSING)
            return ofBook;
        if (!(symbol & SYM_FOUND))
            return {};
        // Reached without a list when the name is found but its number equals SYM_MISSING; the
        // flag tells this from a name that does not exist.
        if (words.empty())
            return uint16_t(symbol);
        // Goes from word to symbol to stored number, so any spelling of the symbol will do. A word
        // from another list, such as bold for a line style, has a symbol but no match here.
        const auto word = std::ranges::find(words, uint16_t(symbol), &Word::symbol);
        return word == words.end() ? std::nullopt : std::optional(word->number);
    }
};

const Vocabulary& vocabulary(uint16_t type)
{
    // Built on the first call and kept from then on, so the lists are parsed once. Types in the
    // range without a row keep an empty Vocabulary.
    static const auto all = [] {
        std::array<Vocabulary, lastKeywordType - firstKeywordType + 1> made;
        for (const VocabularyRow& row : rows)
            made[row.type - firstKeywordType] = Vocabulary(row);
        return made;
    }();
    // For types outside the range. Its error is NotATerm, but its nameOf would still look in
    // SYM_VALUES, so callers that want names check isKeywordType first.
    static const Vocabulary none;
    return isKeywordType(type) ? all[type - firstKeywordType] : none;
}

// Some vocabularies go on with numbers: line widths, patterns and cursors
// without a name.

constexpr struct {
    // Width 0 shares keyword 1 with the word none. Keywords 2 and 3 are missing because dotted and
    // dashed have no width.
    uint16_t width, keyword;
} lineWidths[] = {{0, 1}, {1, 4}, {2, 5}, {3, 6}, {4, 7}, {6, 8}, {8, 9}};

// The numbers 253 to 255 also have words in the list, while 1 to 128 can only be given as numbers.
constexpr bool isPattern(double number) { return (number >= 1 && number <= 128) || (number >= 253 && number <= 255); }
constexpr bool isCursor(double number) { return number >= 0 && number <= 44; }
// Two kinds of push buttons may be given by number, too.
constexpr bool isButtonFace(double number) { return number == 24 || number == 25; }

// Used when a text is no word of its vocabulary but can be read as a number. An empty result means
// that the type does not take this number.
std::optional<uint16_t> keywordOfNumber(uint16_t type, double number)
{
    // Stands before the test for whole numbers, which would refuse 1.5. The spacings 1, 1.5 and 2
    // become keywords 0, 1 and 2.
    if (type == TypeCode::LineSpacing) {
        if (number == 1 || number == 1.5 || number == 2)
            return uint16_t(2 * (number - 1));
        return {};
    }
    // Written as a negation so that a NaN is refused too. The range is tested first, as turning a
    // huge number into an int is undefined.
    if (!(number >= 0 && number <= 255) || number != int(number))
        return {};
    if (type == TypeCode::LineStyle) {
        // Width 6 gives keyword 8. Width 5 is not in the table and so has no keyword, with no
        // rounding to a neighbour.
        for (const auto& line : lineWidths)
            if (line.width == number)
                return line.keyword;
        return {};
    }
    return (type == TypeCode::Pattern && isPattern(number)) || (type == TypeCode::Cursor && isCursor(number))
            || (type == TypeCode::BorderStyle && isButtonFace(number))
        ? std::optional(uint16_t(number))
        : std::nullopt;
}

// The number that a keyword without a name stands for.
std::optional<uint16_t> numberOfKeyword(uint16_t type, uint16_t keyword)
{
    // The way back for line widths: keyword 8 gives 6. Keywords 2 and 3 give nothing, and their
    // words are used instead.
    if (type == TypeCode::LineStyle) {
        for (const auto& line : lineWidths)
            if (line.keyword == keyword)
                return line.width;
        return {};
    }
    // Line spacings and the two button faces are left out, since their keywords have entries in
    // the word lists.
    return (type == TypeCode::Pattern && isPattern(keyword)) || (type == TypeCode::Cursor && isCursor(keyword))
        ? std::optional(keyword)
        : std::nullopt;
}

bool isKeyword(uint16_t type, uint16_t number)
{
    // The type is tested first because vocabulary answers for a type outside the range as well.
    // After that either a number or a name is enough.
    return isKeywordType(type) && (numberOfKeyword(type, number) || !vocabulary(type).nameOf(number).empty());
}

// Keywords

int keywordToString(ENVPACKET* packet, VALUE* out, VALUE value)
{
    const uint16_t type = keywordType(value), number = keywordNumber(value);
    std::string text;
    // Cursor 1 is written as a number although its list has a word for it: the text stays empty
    // and the next step makes it "1". Cursor 0 is still shown as none.
    if (isKeywordType(type) && !(type == TypeCode::Cursor && number == 1))
        text = vocabulary(type).nameOf(number);
    if (text.empty()) {
        const auto shown = numberOfKeyword(type, number);
        // Neither a word nor a number exists for this keyword, so the error carries the raw number
        // as an integer.
        if (!shown)
            return CDBsetPLErr(packet, SeverityValue, ScriptError::ValueNotValidHere, makeValue(KindInteger, number)),
                   0;
        text = std::to_string(*shown);
    }
    return newString(packet, out, text);
}

// Gives the bare number of the keyword in out, which is written only on success. The type is not
// part of it, so keywordFromString has to add it again.
int keywordToC(ENVPACKET* packet, CDatum* out, VALUE text, uint16_t type)
{
    if (!isKeywordType(type))
        return CDBsetPLErr(packet, SeverityValue, ScriptError::KeywordNotValidHere, text), 0;
    // Starts out empty, so that an empty text is looked up as an empty name.
    char name[longestName] = "";
    if (const std::string_view given = textOf(packet, text); !given.empty())
        VALUEcleanSTRING(name, sizeof name, given.data(), uint32_t(given.size()));
    const Vocabulary& words = vocabulary(type);
    auto number = words.numberOf(name);
    // Words go before numbers. A line style of "4" that matches no word is read as width 4 and
    // becomes keyword 7.
    if (!number)
        if (const auto written = numberIn(packet, name))
            number = keywordOfNumber(type, *written);
    if (!number)
        return CDBsetPLErr(packet, SeverityValue, words.error, text), 0;
    out->number = *number;
    return 1;
}

int keywordFromString(ENVPACKET* packet, VALUE* out, VALUE text, uint16_t type)
{
    CDatum datum;
    if (!keywordToC(packet, &datum, text, type))
        return 0;
    *out = makeKeyword(type, uint16_t(datum.number));
    return 1;
}

int validKeyword(ENVPACKET*, VALUE value) { return isKeyword(keywordType(value), keywordNumber(value)); }

// Serves both kinds, since constants and keywords alike have their number in the lower 16 bits of
// the word.
int numberData(ENVPACKET*, CDatum* out, VALUE value)
{
    out->number = uint16_t(value.word);
    return 1;
}

// Constants

int constantToString(ENVPACKET* packet, VALUE* out, VALUE value)
{
    const auto number = uint16_t(value.word);
    // The empty value stands for itself and is passed on as it is, without a look in the table of
    // names.
    if (value == emptyValue) {
        *out = emptyValue;
        return 1;
    }
    const std::string name = nameOfSymbol(SYM_SPECIAL, number);
    if (name.empty())
        return CDBsetPLErr(packet, SeverityValue, ScriptError::NotATerm, makeValue(KindInteger, number)), 0;
    return newString(packet, out, name);
}

int constantToC(ENVPACKET* packet, CDatum* out, VALUE text, uint16_t)
{
    const std::string_view name = textOf(packet, text);
    // An empty text counts as constant 1 without being looked up. The flag is added by hand so
    // that it passes the test below like a name that was found.
    const uint32_t found = name.empty() ? SYM_FOUND | 1 : SymLookupNumber(SYM_SPECIAL, name.data());
    // Number 0 is refused even when the name is found, so a constant made from text never has that
    // number.
    if (!(found & SYM_FOUND) || uint16_t(found) == 0)
        return CDBsetPLErr(packet, SeverityValue, ScriptError::NotATerm, text), 0;
    out->number = uint16_t(found);
    return 1;
}

// ValuenewCONST cannot fail, so the outcome is that of constantToC, which also sets the error.
int constantFromString(ENVPACKET* packet, VALUE* out, VALUE text, uint16_t)
{
    CDatum datum;
    return constantToC(packet, &datum, text, 0) && ValuenewCONST(packet, out, uint16_t(datum.number));
}

// The empty value is valid without a name; other constants need one in SYM_SPECIAL.
int validConstant(ENVPACKET*, VALUE value)
{
    return value == emptyValue || !nameOfSymbol(SYM_SPECIAL, uint16_t(value.word)).empty();
}

}

// For a type outside the keyword range or without a row this is NotATerm.
ScriptError keywordError(uint16_t keywordType) { return vocabulary(keywordType).error; }

// Ties the functions above to the kind. Constants and keywords differ in text and validation but
// are copied, loaded and stored by the same word functions.
const Kind constant = {.toString = constantToString,
                       .fromString = constantFromString,
                       .data = numberData,
                       .toC = constantToC,
                       .copy = copyWord,
                       .validate = validConstant,
                       .streamSize = wordStreamSize,
                       .load = loadWord,
                       .store = storeWord};
const Kind keyword = {.toString = keywordToString,
                      .fromString = keywordFromString,
                      .data = numberData,
                      .toC = keywordToC,
                      .copy = copyWord,
                      .validate = validKeyword,
                      .streamSize = wordStreamSize,
                      .load = loadWord,
                      .store = storeWord};

// Does not check the number; a constant without a name is made all the same and is refused only by
// validConstant.
int ValuenewCONST(ENVPACKET*, VALUE* out, uint16_t number)
{
    *out = makeValue(KindConst, number);
    return 1;
}

// Sets out to noValue first, so a refused number leaves no old value behind. Unlike ValuenewCONST
// it checks the number, and for classes and tools the current context decides whether it has a
// name.
int VALUEnewKEYWORD(ENVPACKET* packet, VALUE* out, uint16_t type, uint16_t number)
{
    *out = noValue;
    if (!isKeyword(type, number))
        return CDBsetPLErr(packet, SeverityValue, keywordError(type), makeValue(KindInteger, number)), 0;
    *out = makeKeyword(type, number);
    return 1;
}

}

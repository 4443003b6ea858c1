// The control words that the reader and the writer of rich text share, in the order in which they are written.
// The reader passes over all others.
#pragma once

#include "base/text/rtf.h"

#include <algorithm>
#include <string_view>

namespace base::rtf {

// How a row's number, which lies in an int member, goes with its control word. A bare word counts
// as 1, since Token::parameter starts there, and so Switch and OnlyRead rows get a sensible value
// from \b or \intbl without a number.
enum class Form : uint8_t {
    Number,    // \li720
    // For words that must be understood in foreign files but that aren't written: \intbl,
    // \linestart, \pngblip and \jpegblip.
    OnlyRead,  // the same
    // The number tells on from off: \b gives 1 and \b0 gives 0. Off can be said outright, which a
    // text needs when the format around it is on.
    Switch,    // \b, \b0
    // Unlike a Switch it has no spelling for off: leaving out \landscape is what says it.
    Flag,      // written only when it is on
    // The word itself picks the value, and the row's last field holds it. Rows that share a member
    // exclude each other: after \ql and then \qc, alignment is Centered.
    Choice,    // stands for one value
};

// One row serves both directions: the reader finds it by name and stores through the member
// pointer, the writer goes from the member back to the word. The tables fill the fields by
// position, so their order can't change without changing every row.
template<class Format> struct FormatWord {
    // Without the backslash and in lower case, as Token::word has it; the comparison is exact.
    std::string_view name;
    // Rows may share a bit. Then it tells that one of them was there, but not which: after \margl
    // alone the bit Margins is set, though the three other margins were never named.
    uint32_t bit;  // in Format::given
    // Always an int, also for what is only on or off, so that one type of row fits all members of
    // a format.
    int Format::*member;
    // The default lets a row of three fields, such as that of \li, be a plain number.
    Form form = Form::Number;
    // Only Choice rows give one; for the others the number comes from the text or the member.
    int value = 0;
};

// For words that stand for one fixed thing and fill no member of a format. The type of the value
// differs from table to table.
template<class Value> struct Word {
    std::string_view name;
    Value value;
};

// Like FormatWord, but the member's type varies. A pointer to a member has one fixed type, so
// texts, numbers and times need a table each.
template<class Value> struct InformationWord {
    std::string_view name;
    uint32_t bit;
    Value RtfInformation::*member;
};

// Null when the table doesn't have it.
template<class Row, size_t count> const Row* findWord(const Row (&table)[count], std::string_view name)
{
    // Goes through the rows from the top, so the first of two equal names would win. A name may
    // stand in several tables: \line is in breakWords and in symbols, \rtf in destinations and in
    // headerWords. Which table is asked first then decides what the word means.
    const Row* const found = std::ranges::find(table, name, &Row::name);
    // The end of the table is no row and must not be read, hence null. Callers have to test for
    // it, as unknown words are common in rich text.
    return found == std::end(table) ? nullptr : found;
}

// Of the first row with that value; empty without one.
template<class Value, size_t count> std::string_view nameOf(const Word<Value> (&table)[count], Value value)
{
    // Both arguments must yield the same Value, or the template doesn't match: a family has to be
    // passed as uint8_t, not as a plain int. Where rows share a value their order counts: 0 in
    // families gives "ftech", as "fnil" stands behind it.
    const Word<Value>* const found = std::ranges::find(table, value, &Word<Value>::value);
    // The view points to the literal in the table, so it stays valid after the call.
    return found == std::end(table) ? "" : found->name;
}

// clang-format off
enum class Destination : uint8_t {
    // What the contents of a group are, as told by the word at its beginning.
    Document, Fonts, Colors, Information, Picture, Entered,
    // Both groups of such a pair hold the same picture or shape. Whoever took both would have it
    // twice.
    Better, Spare,  // the same for readers of today, and for others
    // \sn names a property of a shape and \sv holds its value, which may itself be a group with
    // \pict. That is why the value has a kind of its own while the name is skipped.
    Value,          // of something that is drawn; a picture is one
    Skipped, Unreadable,
};

// For \rtf this row only names the group; its number, the version, belongs to the row in
// headerWords. A word that is missing here makes findWord answer null, so a new kind of group
// whose text must not reach the field needs a row.
inline constexpr Word<Destination> destinations[] = {
    {"rtf", Destination::Document},       {"fonttbl", Destination::Fonts},    {"colortbl", Destination::Colors},
    {"info", Destination::Information},   {"pict", Destination::Picture},     {"hotword", Destination::Unreadable},
    {"field", Destination::Entered},      {"xe", Destination::Entered},       {"tc", Destination::Entered},
    {"shppict", Destination::Better},     {"nonshppict", Destination::Spare},
    {"shpinst", Destination::Better},     {"shprslt", Destination::Spare},
    {"sn", Destination::Skipped},         {"sv", Destination::Value},
    {"stylesheet", Destination::Skipped}, {"annotation", Destination::Skipped},
    {"header", Destination::Skipped},     {"headerl", Destination::Skipped},  {"headerr", Destination::Skipped},
    {"headerf", Destination::Skipped},    {"footer", Destination::Skipped},   {"footerl", Destination::Skipped},
    {"footerr", Destination::Skipped},    {"footerf", Destination::Skipped},  {"bkmkstrt", Destination::Skipped},
    {"bkmkend", Destination::Skipped},    {"footnote", Destination::Skipped}, {"brisres", Destination::Skipped},
};

// Multiples of 16, so the low four bits stay clear: 80 is 5 << 4. Two names share 0, and the first
// is the one that nameOf finds.
inline constexpr Word<uint8_t> families[] = {
    {"froman", 16}, {"fdecor", 80}, {"fswiss", 32}, {"fmodern", 48}, {"fscript", 64}, {"ftech", 0}, {"fnil", 0},
};

// Formats add up in rich text: \qc holds for the following paragraphs, too, until \pard. So a
// reset has to stand before the words of the new format; behind them it would wipe them out.
inline constexpr Word<uint32_t> resetWords[] = {
    {"pard", RTFCTX::ResetParagraph}, {"sectd", RTFCTX::ResetSection}, {"plain", RTFCTX::ResetCharacter},
};

// In a text that is read, \line is the symbol.
inline constexpr Word<uint32_t> breakWords[] = {
    {"par", RTFCTX::Par},   {"sect", RTFCTX::Sect}, {"page", RTFCTX::Page}, {"column", RTFCTX::Column},
    {"line", RTFCTX::Line}, {"cell", RTFCTX::Cell}, {"row", RTFCTX::Row},
};

// 0: no character. \kpcr is our own, for a CR that ends no paragraph.
inline constexpr Word<char> symbols[] = {
    {"tab", '\t'}, {"line", '\n'}, {"kpcr", '\r'}, {"~", ' '}, {"_", '-'}, {"-", 0}, {"|", 0}, {":", 0},
};

// Our own, too: up to the same word with 0 the text is in a font like "Symbol", and what stands behind \u is the character
// there that shows the letter.
inline constexpr std::string_view symbolWord = "kpsym";

// Only read. Where they lie depends on the code page.
inline constexpr Word<char16_t> marks[] = {
    {"lquote", 0x2018}, {"rquote", 0x2019}, {"ldblquote", 0x201C}, {"rdblquote", 0x201D},
    {"bullet", 0x2022}, {"endash", 0x2013}, {"emdash", 0x2014},
};

// The word stands before the \tx whose stop it describes. A left tab has no word in rich text, and
// nameOf answers an empty name for a value without a row.
inline constexpr Word<int> tabKinds[] = {{"tqr", RtfTab::Right}, {"tqc", RtfTab::Center}, {"tqdec", RtfTab::Decimal}};

// The place in the table, not the bit, sets the order: \ansicpg has bit 8 but stands before \deff
// with 4, as in \rtf1\ansi\ansicpg1252\deff0. The four character sets share bit 2 and one member,
// so the last one read holds.
inline constexpr FormatWord<RtfHeader> headerWords[] = {
    {"rtf",  1, &RtfHeader::version},
    {"ansi", 2, &RtfHeader::characterSet, Form::Choice, RtfHeader::Ansi},
    {"mac",  2, &RtfHeader::characterSet, Form::Choice, RtfHeader::Mac},
    {"pc",   2, &RtfHeader::characterSet, Form::Choice, RtfHeader::Pc},
    {"pca",  2, &RtfHeader::characterSet, Form::Choice, RtfHeader::Pca},
    {"ansicpg", 8, &RtfHeader::codePage},
    {"deff", 4, &RtfHeader::defaultFont},
};

// With a bit for each part, an empty entry of the color table, which stands for the default color,
// differs from black: its given is 0, while \red0\green0\blue0 sets all three.
inline constexpr FormatWord<RtfColor> colorWords[] = {
    {"red",   RtfColor::Red,   &RtfColor::red},
    {"green", RtfColor::Green, &RtfColor::green},
    {"blue",  RtfColor::Blue,  &RtfColor::blue},
};

inline constexpr FormatWord<RtfCharacter> characterWords[] = {
    {"b",      RtfCharacter::Bold,       &RtfCharacter::bold,      Form::Switch},
    {"i",      RtfCharacter::Italic,     &RtfCharacter::italic,    Form::Switch},
    {"strike", RtfCharacter::Strike,     &RtfCharacter::strike,    Form::Switch},
    {"caps",   RtfCharacter::Caps,       &RtfCharacter::caps,      Form::Switch},
    {"f",      RtfCharacter::Font,       &RtfCharacter::font},
    {"fs",     RtfCharacter::Size,       &RtfCharacter::halfPoints},
    {"ul",     RtfCharacter::Underline,  &RtfCharacter::underline, Form::Choice, RtfCharacter::Single},
    {"ulw",    RtfCharacter::Underline,  &RtfCharacter::underline, Form::Choice, RtfCharacter::Single},
    {"uld",    RtfCharacter::Underline,  &RtfCharacter::underline, Form::Choice, RtfCharacter::Single},
    {"uldb",   RtfCharacter::Underline,  &RtfCharacter::underline, Form::Choice, RtfCharacter::Double},
    {"ulnone", RtfCharacter::Underline,  &RtfCharacter::underline, Form::Choice, RtfCharacter::None},
    {"up",     RtfCharacter::Up,         &RtfCharacter::up},
    {"dn",     RtfCharacter::Down,       &RtfCharacter::down},
    {"super",  RtfCharacter::Script,     &RtfCharacter::script,    Form::Choice, RtfCharacter::Superscript},
    {"sub",    RtfCharacter::Script,     &RtfCharacter::script,    Form::Choice, RtfCharacter::Subscript},
    {"nosupersub", RtfCharacter::Script, &RtfCharacter::script,    Form::Choice, RtfCharacter::OnLine},
    {"cf",     RtfCharacter::Color,      &RtfCharacter::color},
    {"cb",     RtfCharacter::Background, &RtfCharacter::background},
    {"v",      RtfCharacter::Hidden,     &RtfCharacter::hidden,    Form::Switch},
};

// Tab stops are written between these two.
inline constexpr FormatWord<RtfParagraph> paragraphWords[] = {
    {"s",      RtfParagraph::Style,       &RtfParagraph::style},
    {"ql",     RtfParagraph::Alignment,   &RtfParagraph::alignment, Form::Choice, RtfParagraph::Left},
    {"qr",     RtfParagraph::Alignment,   &RtfParagraph::alignment, Form::Choice, RtfParagraph::Right},
    {"qc",     RtfParagraph::Alignment,   &RtfParagraph::alignment, Form::Choice, RtfParagraph::Centered},
    {"qj",     RtfParagraph::Alignment,   &RtfParagraph::alignment, Form::Choice, RtfParagraph::Justified},
    {"fi",     RtfParagraph::FirstIndent, &RtfParagraph::firstIndent},
    {"li",     RtfParagraph::LeftIndent,  &RtfParagraph::leftIndent},
    {"ri",     RtfParagraph::RightIndent, &RtfParagraph::rightIndent},
    {"sb",     RtfParagraph::SpaceBefore, &RtfParagraph::spaceBefore},
    {"sa",     RtfParagraph::SpaceAfter,  &RtfParagraph::spaceAfter},
    {"sl",     RtfParagraph::LineSpacing, &RtfParagraph::lineSpacing},
    {"keep",   RtfParagraph::Keep,        &RtfParagraph::keep,      Form::Choice, RtfParagraph::Together},
    {"keepn",  RtfParagraph::Keep,        &RtfParagraph::keep,      Form::Choice, RtfParagraph::WithNext},
    {"pagebb", RtfParagraph::Keep,        &RtfParagraph::keep,      Form::Choice, RtfParagraph::OnNewPage},
    {"intbl",  RtfParagraph::InTable,     &RtfParagraph::inTable,   Form::OnlyRead},
};
// The four sides share a bit but have a member each, so only the members tell which sides have a
// border. \box has its own bit and is independent of them.
inline constexpr FormatWord<RtfParagraph> borderWords[] = {
    {"brdrl", RtfParagraph::Borders, &RtfParagraph::borderLeft},
    {"brdrt", RtfParagraph::Borders, &RtfParagraph::borderTop},
    {"brdrr", RtfParagraph::Borders, &RtfParagraph::borderRight},
    {"brdrb", RtfParagraph::Borders, &RtfParagraph::borderBottom},
    {"box",   RtfParagraph::Box,     &RtfParagraph::box, Form::Flag},
};

// The breaks and the number formats both count from 1. That does no harm, since they fill
// different members: \sbkpage sets breakKind to 3, \pgnlcrm sets numberFormat to 3.
inline constexpr FormatWord<RtfSection> sectionWords[] = {
    {"sbknone",   RtfSection::Break,         &RtfSection::breakKind,    Form::Choice, 1},
    {"sbkcol",    RtfSection::Break,         &RtfSection::breakKind,    Form::Choice, 2},
    {"sbkpage",   RtfSection::Break,         &RtfSection::breakKind,    Form::Choice, 3},
    {"sbkeven",   RtfSection::Break,         &RtfSection::breakKind,    Form::Choice, 4},
    {"sbkodd",    RtfSection::Break,         &RtfSection::breakKind,    Form::Choice, 5},
    {"pgnstarts", RtfSection::FirstPage,     &RtfSection::firstPage},
    {"pgndec",    RtfSection::NumberFormat,  &RtfSection::numberFormat, Form::Choice, 1},
    {"pgnucrm",   RtfSection::NumberFormat,  &RtfSection::numberFormat, Form::Choice, 2},
    {"pgnlcrm",   RtfSection::NumberFormat,  &RtfSection::numberFormat, Form::Choice, 3},
    {"pgnucltr",  RtfSection::NumberFormat,  &RtfSection::numberFormat, Form::Choice, 4},
    {"pgnlcltr",  RtfSection::NumberFormat,  &RtfSection::numberFormat, Form::Choice, 5},
    {"pgnx",      RtfSection::NumberPlace,   &RtfSection::numberX},
    {"pgny",      RtfSection::NumberPlace,   &RtfSection::numberY},
    {"headery",   RtfSection::Header,        &RtfSection::headerDistance},
    {"footery",   RtfSection::Footer,        &RtfSection::footerDistance},
    {"cols",      RtfSection::Columns,       &RtfSection::columns},
    {"colsx",     RtfSection::ColumnSpacing, &RtfSection::columnSpacing},
};

// Lengths are twips, 1440 to the inch: \paperw12240 is a page 8.5 inches wide.
inline constexpr FormatWord<RtfDocument> documentWords[] = {
    {"paperw",     RtfDocument::Width,         &RtfDocument::width},
    {"paperh",     RtfDocument::Height,        &RtfDocument::height},
    {"margl",      RtfDocument::Margins,       &RtfDocument::marginLeft},
    {"margt",      RtfDocument::Margins,       &RtfDocument::marginTop},
    {"margr",      RtfDocument::Margins,       &RtfDocument::marginRight},
    {"margb",      RtfDocument::Margins,       &RtfDocument::marginBottom},
    {"facingp",    RtfDocument::FacingPages,   &RtfDocument::facingPages,  Form::Flag},
    {"gutter",     RtfDocument::Gutter,        &RtfDocument::gutter},
    {"widowctrl",  RtfDocument::WidowControl,  &RtfDocument::widowControl, Form::Flag},
    {"landscape",  RtfDocument::Landscape,     &RtfDocument::landscape,    Form::Flag},
    {"ftnsep",     RtfDocument::Footnotes,     &RtfDocument::footnotes,    Form::Choice, 1},
    {"ftnsepc",    RtfDocument::Footnotes,     &RtfDocument::footnotes,    Form::Choice, 2},
    {"ftncn",      RtfDocument::Footnotes,     &RtfDocument::footnotes,    Form::Choice, 3},
    {"endnotes",   RtfDocument::Footnotes,     &RtfDocument::footnotes,    Form::Choice, 4},
    {"enddoc",     RtfDocument::Footnotes,     &RtfDocument::footnotes,    Form::Choice, 5},
    {"ftntj",      RtfDocument::Footnotes,     &RtfDocument::footnotes,    Form::Choice, 6},
    {"ftnbj",      RtfDocument::Footnotes,     &RtfDocument::footnotes,    Form::Choice, 7},
    {"ftnrestart", RtfDocument::Footnotes,     &RtfDocument::footnotes,    Form::Choice, 9},
    {"pgnstart",   RtfDocument::FirstPage,     &RtfDocument::firstPage},
    {"linestart",  RtfDocument::FirstLine,     &RtfDocument::firstLine,    Form::OnlyRead},
    {"ftnstart",   RtfDocument::FirstFootnote, &RtfDocument::firstFootnote},
};

// \bin must stay the last word that is written, because the raw bytes of the picture follow right
// behind its number; the two rows after it are only read. Those bytes may contain braces and
// backslashes, so their count alone tells where they end. \pngblip and \jpegblip fill the same
// member, which therefore can't tell the one format from the other.
inline constexpr FormatWord<RtfPicture> pictureWords[] = {
    {"wmetafile", RtfPicture::Metafile,   &RtfPicture::mapMode},
    {"picw",      RtfPicture::Width,      &RtfPicture::width},
    {"pich",      RtfPicture::Height,     &RtfPicture::height},
    {"picwgoal",  RtfPicture::GoalWidth,  &RtfPicture::goalWidth},
    {"pichgoal",  RtfPicture::GoalHeight, &RtfPicture::goalHeight},
    {"picscalex", RtfPicture::ScaleX,     &RtfPicture::scaleX},
    {"picscaley", RtfPicture::ScaleY,     &RtfPicture::scaleY},
    {"piccropt",  RtfPicture::CropTop,    &RtfPicture::cropTop},
    {"piccropb",  RtfPicture::CropBottom, &RtfPicture::cropBottom},
    {"piccropl",  RtfPicture::CropLeft,   &RtfPicture::cropLeft},
    {"piccropr",  RtfPicture::CropRight,  &RtfPicture::cropRight},
    {"bin",       RtfPicture::Binary,     &RtfPicture::binaryLength},
    {"pngblip",   RtfPicture::File,       &RtfPicture::isFile, Form::OnlyRead},
    {"jpegblip",  RtfPicture::File,       &RtfPicture::isFile, Form::OnlyRead},
};

// How a picture names the resource that it shows. Type and id have a bit each, so a picture with
// only one of them can be told from one with both.
inline constexpr FormatWord<RtfResource> resourceWords[] = {
    {"restype", RtfResource::Type, &RtfResource::type},
    {"resid",   RtfResource::Id,   &RtfResource::id},
};

// Their text is what stands in the group behind the word, as in {\title ...}, not a parameter.
// \operator goes to the member editor, since operator is a keyword of C++. \comment and \doccomm
// are two different texts.
inline constexpr InformationWord<std::string> informationTexts[] = {
    {"title",    RtfInformation::Title,           &RtfInformation::title},
    {"subject",  RtfInformation::Subject,         &RtfInformation::subject},
    {"author",   RtfInformation::Author,          &RtfInformation::author},
    {"operator", RtfInformation::Operator,        &RtfInformation::editor},
    {"keywords", RtfInformation::Keywords,        &RtfInformation::keywords},
    {"comment",  RtfInformation::Comment,         &RtfInformation::comment},
    {"doccomm",  RtfInformation::DocumentComment, &RtfInformation::documentComment},
};
// Here the value is the word's own number: \nofpages3 sets pages to 3. This \version is that of
// the document's information, not that of the format, which \rtf has.
inline constexpr InformationWord<int> informationNumbers[] = {
    {"version",  RtfInformation::Version,    &RtfInformation::version},
    {"nofpages", RtfInformation::Pages,      &RtfInformation::pages},
    {"nofwords", RtfInformation::Words,      &RtfInformation::words},
    {"nofchars", RtfInformation::Characters, &RtfInformation::characters},
};
// These words have no number of their own. The time is put together from the words of dateWords in
// the same group, as in {\creatim\yr1999\mo5\dy12}.
inline constexpr InformationWord<std::time_t> informationTimes[] = {
    {"creatim", RtfInformation::Created, &RtfInformation::created},
    {"revtim",  RtfInformation::Revised, &RtfInformation::revised},
};

// Turns the number of a date word into a member of std::tm and back: reading subtracts the origin,
// writing adds it.
struct DateWord {
    std::string_view name;
    int std::tm::*member;
    int origin;  // what the member's 0 stands for
};
// \yr1999 becomes 99 and \mo5 becomes 4, as std::tm counts years from 1900 and months from 0. Its
// days count from 1 like those of \dy, so their origin is 0. There is no row for tm_sec: times are
// exact to the minute.
inline constexpr DateWord dateWords[] = {
    {"yr", &std::tm::tm_year, 1900}, {"mo", &std::tm::tm_mon, 1}, {"dy", &std::tm::tm_mday, 0},
    {"hr", &std::tm::tm_hour, 0},    {"min", &std::tm::tm_min, 0},
};
// clang-format on

}

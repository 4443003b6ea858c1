// The two forms of records in a text file. A record ends with CR; only the LF right behind that is no character. In a
// file of this platform, which has no CR, it ends with LF.

#include "runtime/exchange/inner/textrecords.h"

#include "platform/codepage.h"
#include "platform/text.h"
#include "runtime/exchange/textfiles.h"
#include "runtime/shared/environment.h"

#include <charconv>
#include <ranges>

namespace runtime {
namespace {

// Turns the text of a file into records of fields, and fields back into lines. parseLayout checks
// the delimiter or the widths and raises the script error itself; its layout then steers both
// RecordReader and formatRecord. The reader looks one unit ahead, in unit_: each next() reads
// fields up to the line end, converts them to the code page and then passes the line end, so that
// the following call starts at the next record.
constexpr char quote = '"';
constexpr size_t longestDelimiter = 3;
constexpr int widestToRead = 32000;

// An empty delimiter is refused, because readDelimited takes its first unit unasked. Two bytes
// other than ^t are refused too, and longer texts are cut to three.
std::optional<RecordLayout> parseDelimiter(std::string_view text)
{
    if (AsciiLower(text) == "^t")
        return RecordLayout{"\t", {}};
    if (!text.empty() && text.front() != quote && text.size() != 2)
        return RecordLayout{std::string(text.substr(0, longestDelimiter)), {}};
    raiseError(SeverityText, Status::BadDelimiter, std::string(text).c_str());
    return std::nullopt;
}

std::optional<int64_t> parseWidth(std::string_view text)
{
    text.remove_prefix(std::min(text.find_first_not_of(' '), text.size()));
    text = text.substr(0, text.find_last_not_of(' ') + 1);
    int64_t width = 0;
    const auto [end, error] = std::from_chars(text.begin(), text.end(), width);
    return error == std::errc() && end == text.end() ? std::optional(width) : std::nullopt;
}

std::optional<RecordLayout> parseWidths(std::string_view text, TextTransfer direction)
{
    if (text.empty())
        return raiseError(SeverityNumber, ScriptError::NullString), std::nullopt;
    RecordLayout layout;
    for (const auto part : std::views::split(text, ',')) {
        const std::optional<int64_t> width = parseWidth({part.begin(), part.end()});
        if (!width)
            return raiseError(SeverityText, ScriptError::ValueNotValidHere, std::string(text).c_str()), std::nullopt;
        // Export takes whatever an int16_t holds except 0: -8 is a field set flush right in eight
        // places, but 40000 is refused.
        const bool fits = direction == TextTransfer::Import ? *width >= 1 && *width <= widestToRead
                                                            : *width != 0 && *width == int16_t(*width);
        if (!fits)
            return raiseError(SeverityNumber, ScriptError::NumberOutOfRange, *width), std::nullopt;
        layout.widths.push_back(int16_t(*width));
    }
    return layout;
}

// The second half of a character, or an accent.
bool belongsToLast(char16_t unit) { return (unit & 0xFC00) == 0xDC00 || (unit >= 0x0300 && unit < 0x0370); }

std::string fitted(std::string_view text, int width)
{
    // The width counts characters, so a double-byte one fills one place with two bytes. From
    // "abc", width 2 makes "ab", and -5 puts two blanks before it.
    size_t end = 0, missing = size_t(std::abs(width));
    for (; missing > 0 && end < text.size(); missing--)
        end += IsDBCSLeadByte(uint8_t(text[end])) ? 2 : 1;
    std::string result(text.substr(0, end));
    // A line end would end the record.
    std::ranges::replace_if(
        result, [](char c) { return c == '\r' || c == '\n'; }, ' ');
    return result.insert(width < 0 ? 0 : result.size(), missing, ' ');
}

}

std::optional<RecordLayout> parseLayout(RecordForm form, std::string_view text, TextTransfer direction)
{
    return form == RecordForm::Fixed ? parseWidths(text, direction) : parseDelimiter(text);
}

// The line end is chosen once for the whole text: one CR anywhere makes CR end the records.
RecordReader::RecordReader(const RecordLayout& layout, std::u16string_view text)
    : layout_(layout),
      delimiter_(TextOfFile(layout.delimiter)),
      text_(text),
      lineEnd_(text.find(u'\r') != text.npos ? u'\r' : u'\n')
{
    advance();
}

std::optional<TextRecord> RecordReader::next()
{
    if (!unit_)
        return std::nullopt;
    TextRecord record;
    for (const std::u16string& field : layout_.isFixed() ? readFixed() : readDelimited())
        record.push_back(InCodePage(field));
    if (unit_)
        advance();
    if (lineEnd_ == '\r' && unit_ == '\n')
        advance();
    return record;
}

// Takes a unit together with the low surrogate or accents behind it, so that a fixed width counts
// them as one. unit_ must hold something.
void RecordReader::takeCharacter(std::u16string& field)
{
    // Fields part their lines with both. Spreadsheets write LF within a cell, whatever ends their records.
    if (unit_ == '\n' && !field.ends_with(u'\r'))
        field += '\r';
    do {
        field += *unit_;
        advance();
    } while (unit_ && belongsToLast(*unit_));
}

// Entered on the opening quote. A second quote right behind another falls through to takeCharacter
// and is added once; anything else there ends the quoted part, so "a""b" gives a"b. Line ends
// inside are text, and without a closing quote everything up to the end of the text is taken.
void RecordReader::takeQuoted(std::u16string& field)
{
    for (advance(); unit_; takeCharacter(field)) {
        if (unit_ != quote)
            continue;
        advance();
        if (unit_ != quote)
            return;
    }
}

RecordReader::Fields RecordReader::readDelimited()
{
    Fields record(1);
    const std::u16string_view restOfDelimiter = std::u16string_view(delimiter_).substr(1);
    while (!atLineEnd()) {
        // Elsewhere it is one, as an inch mark.
        const bool begins = record.back().empty() || record.back() == restOfDelimiter;
        // Only the delimiter's first unit parts fields. The rest of a longer one lands at the head
        // of the next field, where a quote may still follow it.
        if (begins && unit_ == quote) {
            takeQuoted(record.back());
        } else if (unit_ == delimiter_.front()) {
            record.emplace_back();
            advance();
        } else {
            takeCharacter(record.back());
        }
    }
    return record;
}

// Widths 3 and 2 take "abc" and "de" from "abcdefg"; the last loop skips "fg". A line that ends
// early gives fewer fields, not empty ones.
RecordReader::Fields RecordReader::readFixed()
{
    Fields record;
    for (const int width : layout_.widths) {
        record.emplace_back();
        for (int count = 0; count < width && !atLineEnd(); count++)
            takeCharacter(record.back());
        if (atLineEnd())
            break;
    }
    while (!atLineEnd())
        advance();
    return record;
}

// In the fixed form, fields beyond the last width are left out.
std::string formatRecord(const RecordLayout& layout, std::span<const std::string> fields)
{
    std::string line;
    for (size_t i = 0; i < fields.size(); i++) {
        if (!layout.isFixed())
            line += (i > 0 ? layout.delimiter : "") + inQuotes(fields[i]);
        else if (i < layout.widths.size())
            line += fitted(fields[i], layout.widths[i]);
    }
    return line + "\r\n";
}

}

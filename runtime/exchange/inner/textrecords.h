// Records in a text file, one to a line: their fields are parted by a delimiter, or have fixed widths.
#pragma once

#include "runtime/dialogs/commanddialogs.h"

#include <optional>
#include <span>
#include <string>
#include <vector>

namespace runtime {

// The numbers are those of the words in scripts.
enum class RecordForm : uint16_t { Fixed = 53, Delimited = 54 };

struct RecordLayout {
    std::string delimiter;        // a reader looks at its first character only
    std::vector<int16_t> widths;  // in characters; negative: padded on the left. None: delimited

    bool isFixed() const { return !widths.empty(); }
};

using TextRecord = std::vector<std::string>;

// Of a delimiter or a list of widths, as the user writes them. Nothing: see the script error.
std::optional<RecordLayout> parseLayout(RecordForm form, std::string_view text, TextTransfer direction);

class RecordReader {
public:
    // The text is all of the file. It is kept as long as the reader.
    RecordReader(const RecordLayout& layout, std::u16string_view text);

    // At least one field; nothing behind the last record.
    std::optional<TextRecord> next();

private:
    using Fields = std::vector<std::u16string>;

    void advance() { unit_ = next_ < text_.size() ? std::optional(text_[next_++]) : std::nullopt; }
    bool atLineEnd() const { return !unit_ || unit_ == lineEnd_; }
    void takeCharacter(std::u16string& field);
    void takeQuoted(std::u16string& field);
    Fields readDelimited();
    Fields readFixed();

    const RecordLayout& layout_;
    const std::u16string delimiter_;
    const std::u16string_view text_;
    const char16_t lineEnd_;
    size_t next_ = 0;
    std::optional<char16_t> unit_;
};

// With its line end. Fields beyond the widths are left out.
std::string formatRecord(const RecordLayout& layout, std::span<const std::string> fields);

// Between a file and the record fields of the current viewer's background. Failures are script errors,
// but for those of the file, which fileResult tells.
// An import that succeeds with a script error has lost letters that the book can't hold.
bool TextFileImport(const std::string& file, const RecordLayout& layout);
bool TextFileExport(const std::string& file, const RecordLayout& layout);
// Either, with the file's failure reported too.
bool transferRecords(const std::string& file, const RecordLayout& layout, TextTransfer direction);

}

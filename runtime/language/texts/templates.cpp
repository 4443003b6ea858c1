// Texts with places for others in them ("%2 of %1"), and the version of the system that wrote a book.

#include "base/objfile/objfile.h"
#include "base/store/trust.h"
#include "base/value/array.h"
#include "base/value/chunks.h"
#include "base/value/convert.h"
#include "pcode/routinecalls.h"
#include "runtime/language/inner/arrays.h"
#include "runtime/machine/plainvalues.h"
#include "runtime/shared/environment.h"
#include "util/paths.h"

#include <algorithm>

namespace runtime {
namespace {

// Fills templates with numbered texts, and names the version of a book by the number in its file.
// expandString sorts the arguments into array, template and texts; expand then builds the result
// from left to right and tells Places of each text just before adding it. A result of this many
// bytes or more is an error, so 65534 is the longest.
constexpr size_t tooLong = 65535;

// Versions by the number in the file.
constexpr struct {
    uint32_t number;
    const char* version;
} versions[] = {
    {0x1C421371, "1.0"}, {0x1C421372, "1.5"}, {0x02000003, "3.0"}, {0x03000001, "3.0 MM"}, {0x04000001, "4.0"},
    {0x04100001, "5.0"}, {0x05000001, "6.0"}, {0x07000001, "7.0"}, {0x07000071, "7.1"},    {0x07000072, "7.2"},
    {0x08000001, "8.0"}, {0x08500001, "8.5"}, {0x08900001, "8.9"}, {0x09000001, "9.0"},
};

// A path that is empty, leads to no file or may not be named gives the empty value without an
// error, and so does a number that the table lacks.
VALUE bookVersion(const char* path)
{
    if (!path || !*path || !isFileThere(path) || !bookTrust.mayBeNamed(path))
        return emptyValue;
    STATUS status = 0;
    const uint32_t number = ObjBookVersion(&status, path);
    const auto* const version = std::ranges::find(versions, number, [](const auto& v) { return v.number; });
    return status || version == std::end(versions) ? emptyValue : textValue(version->version);
}

// Where the texts went: a row for each, with its number, first and last character.
class Places {
public:
    explicit Places(VALUE array) : array_(array) {}

    bool note(size_t number, std::string_view before, std::string_view text)
    {
        // Without an array there is nothing to note, which is no failure.
        if (array_ == noValue)
            return true;
        // Counts characters, not bytes. When "%2 of %1" gets "ten" and "3", the rows are 2, 1, 1
        // and then 1, 6, 8. An empty text has 0 as its last character.
        const int start = chunkCount(ChunkCharacter, before) + 1, length = chunkCount(ChunkCharacter, text);
        const int columns[] = {int(number), start, length ? start + length - 1 : 0};
        row_++;
        for (uint16_t column = 1; column <= std::size(columns); column++) {
            const uint16_t indexes[] = {row_, column};
            // The number is first made into an element that fits the array's type, which may fail.
            const auto element = TypedElement::of(array_, integerValue(columns[column - 1]));
            if (!element || !ValueArraySet(&environment, array_, 2, indexes, element->data()))
                return false;
        }
        return true;
    }

private:
    VALUE array_;
    uint16_t row_ = 0;
};

// "%" and a number: that text. "%%": a percent sign. Any other "%" goes.
VALUE expand(std::string_view shape, std::span<const std::string> texts, Places places)
{
    std::string result;
    while (!shape.empty() && result.size() < tooLong) {
        // Without another percent sign this is the rest of the template, and the loop ends after
        // it.
        const size_t percent = std::min(shape.find('%'), shape.size());
        result += shape.substr(0, percent);
        shape.remove_prefix(std::min(percent + 1, shape.size()));
        if (shape.starts_with('%')) {
            result += '%';
            shape.remove_prefix(1);
            continue;
        }
        size_t number = 0;
        // Held at the limit, so a long row of digits cannot overflow.
        for (; !shape.empty() && shape[0] >= '0' && shape[0] <= '9'; shape.remove_prefix(1))
            number = std::min<size_t>(number * 10 + size_t(shape[0] - '0'), tooLong);
        // A number without a text vanishes along with its percent sign.
        if (number == 0 || number > texts.size())
            continue;
        const std::string& text = texts[number - 1];
        // Must come before the text is added, as the length of the result so far gives its first
        // character.
        if (!places.note(number, result, text))
            return emptyValue;
        result += text;
    }
    if (result.size() >= tooLong) {
        raiseError(SeverityNumber, ScriptError::StringTooLong);
        return emptyValue;
    }
    return textValue(result);
}

// An array for the places may come first, then the template, then the texts.
VALUE expandString(const uint32_t* words)
{
    // The first word is the number of arguments that follow it.
    const auto count = uint16_t(*words++);
    std::span<const uint32_t> arguments(words, count);
    VALUE places = noValue;
    // An array that stands alone is taken as the template.
    if (count > 1 && kindOf({arguments[0]}) == KindArray) {
        ArrayInfo info;
        places = {arguments[0]};
        if (!ValueArrayInfo(&environment, places, &info))
            return emptyValue;
        // Rows and columns are both needed, so the array must have two dimensions, neither of them
        // empty.
        if (info.sizes.size() != 2 || info.sizes[0] == 0 || info.sizes[1] == 0) {
            raiseError(SeverityNumber, ScriptError::ArrayDoesNotMatch);
            return emptyValue;
        }
        arguments = arguments.subspan(1);
    }
    std::vector<std::string> texts;
    for (const uint32_t argument : arguments) {
        VALUE text;
        if (!VALUEas(&environment, KindString, &text, {argument}))
            return emptyValue;
        texts.emplace_back(textOf(&environment, text));
    }
    return texts.empty() ? emptyValue : expand(texts[0], std::span(texts).subspan(1), Places(places));
}

}

BUILTIN(BookVersion, bookVersion)
BUILTIN(ExpandString, expandString)

}

// The texts that describe dialogs.

#include "platform/inner/dialog.h"

#include <charconv>

namespace platform {
namespace {

// Takes one line apart from left to right. Once something doesn't fit, good is
// false for the rest of the line.
struct LineReader {
    // What hasn't been read yet. It is a view, so the text has to outlive the reader.
    std::string_view rest;
    bool good = true;

    void skipBlanks()
    {
        while (!rest.empty() && (rest.front() == ' ' || rest.front() == '\t'))
            rest.remove_prefix(1);
    }

    // A miss leaves good alone, so a caller can try one word after another.
    bool take(std::string_view word)
    {
        skipBlanks();
        if (!rest.starts_with(word))
            return false;
        rest.remove_prefix(word.size());
        return true;
    }

    std::string_view word()
    {
        skipBlanks();
        const std::string_view found = rest.substr(0, rest.find_first_of(" \t"));
        rest.remove_prefix(found.size());
        good = good && !found.empty();
        return found;
    }

    // Decimal or 0x...
    template<class T> T number()
    {
        skipBlanks();
        const bool hex = rest.starts_with("0x");
        T value = 0;
        // from_chars doesn't take the 0x, so it is stepped over here. A number that is missing or
        // too large for T clears good and leaves rest where it was.
        const char* const begin = rest.data() + (hex ? 2 : 0);
        const char* const end = rest.data() + rest.size();
        const auto [behind, error] = std::from_chars(begin, end, value, hex ? 16 : 10);
        good = good && error == std::errc();
        if (good)
            rest.remove_prefix(size_t(behind - rest.data()));
        return value;
    }

    std::string quoted()
    {
        std::string text;
        if (!take("\"")) {
            good = false;
            return text;
        }
        for (; !rest.empty() && rest.front() != '"'; rest.remove_prefix(1)) {
            char c = rest.front();
            // The character after the backslash is taken at once, so an escaped quote doesn't end
            // the text. Other than n, r and t, it stands for itself.
            if (c == '\\' && rest.size() > 1) {
                rest.remove_prefix(1);
                c = rest.front();
                c = c == 'n' ? '\n' : c == 'r' ? '\r' : c == 't' ? '\t' : c;
            }
            text += c;
        }
        good = take("\"") && good;
        return text;
    }
};

std::optional<TemplateLine> readLine(std::string_view text, bool isDialog)
{
    LineReader in{text};
    TemplateLine line;
    line.className = in.word();
    // The first line has to be the dialog, and no later one may be.
    if (isDialog != (line.className == "dialog"))
        return std::nullopt;
    if (!isDialog)
        line.id = in.number<int>();
    for (int* value : {&line.x, &line.y, &line.width, &line.height}) {
        *value = in.number<int>();
        // Positions and sizes have to fit a signed number of 16 bits.
        in.good = in.good && *value >= -0x8000 && *value <= 0x7FFF;
    }
    line.text = in.quoted();
    // These entries may come in any order, and a later one replaces an earlier one of its kind.
    // Something unknown clears good, which ends the loop and refuses the line.
    for (in.skipBlanks(); in.good && !in.rest.empty(); in.skipBlanks()) {
        if (in.take("style=")) {
            line.style = in.number<uint32_t>();
        } else if (in.take("exstyle=")) {
            line.exStyle = in.number<uint32_t>();
        } else if (isDialog && in.take("font=")) {
            line.points = in.number<int>();
            in.good = in.take(",") && in.good && line.points > 0 && line.points < 1000;
            line.face = in.quoted();
        } else {
            in.good = false;
        }
    }
    return in.good ? std::optional(std::move(line)) : std::nullopt;
}

}

std::optional<std::vector<TemplateLine>> readTemplate(std::string_view text)
{
    std::vector<TemplateLine> lines;
    while (!text.empty()) {
        // Without a line break find gives npos, and the length becomes that of all that is left.
        // The removal below is capped for the same reason: a last line has no break to skip.
        const size_t length = std::min(text.find('\n'), text.size());
        std::string_view line = text.substr(0, length);
        text.remove_prefix(std::min(length + 1, text.size()));
        if (line.ends_with('\r'))
            line.remove_suffix(1);
        const size_t begin = line.find_first_not_of(" \t");
        if (begin == line.npos || line[begin] == '#')
            continue;
        // The dialog is due as long as no line has been kept, so notes and blank lines may stand
        // before it. One bad line refuses the whole text.
        std::optional<TemplateLine> read = readLine(line, lines.empty());
        if (!read)
            return std::nullopt;
        lines.push_back(std::move(*read));
    }
    return lines.empty() ? std::nullopt : std::optional(std::move(lines));
}

}

// resources <output> <input>...
//
// Turns the texts of resources/*.txt into the resources of a library. A text
// holds blocks; "#" begins a comment line, "end" closes a block:
//
//     strings                      the library's string table: number "text"
//     12 "Ready"
//     end
//     messages 8                   a table of messages: number "text"
//     8000 "Internal error: Unknown PL error code"
//     end
//     symbols 103                  a symbol table: number "name"
//     1 "true"
//     end
//     months 1001                  names of months: number "name"
//     1 "January"
//     end
//     dialog 2921                  (or a name) taken as it stands, line by line
//     dialog 0 0 210 90 "Find"
//     controls of 2920             the lines of a dialog above, but for its first
//     end
//     menu 803                     caption, command and what else there is, a "-" for
//     "&File" file                 a line; what is indented belongs to the menu above
//         "&Open...\tCtrl+O" open key=Ctrl+O help="Opens a book."
//         -
//         "E&xit\tAlt+F4" exit key=Alt+F4
//     end
//     bytes 301 4                  type and number, then hexadecimal bytes
//     01 02 ff
//     end
//     file 10 7001 picture.bmp     type, number, a file beside this text
//
// A row may have a name between its number and its text; cmake/Names.cmake makes an
// enumeration of those. Rows of one table may stand in several blocks and files.
//
// Inside quotes \\ \" \r \n \t and \xNN stand for one character. The texts are
// UTF-8 and become the system's code page.

#include "common/characters.h"

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <set>
#include <sstream>
#include <string>
#include <vector>

namespace {

// The types whose data this program builds itself. "bytes" and "file" blocks give their type as a
// plain number, so others occur too.
enum ResourceType { Dialog = 5, Strings = 6, Months = 10, Symbols = 100, Messages = 213, MenuBar = 700 };

// The text has its escapes resolved and is in the code page already. It has no NUL at its end; the
// table builders add that.
struct Row {
    int number;
    std::string text;
};

// With a name, the id stays 0. A table's data stays empty until main has the rows of all files;
// the other kinds have theirs once their block is read.
struct Resource {
    int type = 0, id = 0;
    std::string name;  // instead of the id
    std::string data;
    std::string text;       // of a dialog, as it was written
    std::vector<Row> rows;  // of a table, until all files are read
};

// readFile sets it before each line and main before each table, so that helpers deep below can
// complain without being told where they are.
std::string place;  // file:line, for complaints

// As it never returns, callers such as controlLines need no value for their failing path. The
// output isn't open yet at any complaint, so a failed run leaves it as it was.
[[noreturn]] void complain(const std::string& what)
{
    std::fprintf(stderr, "%s: %s\n", place.c_str(), what.c_str());
    std::exit(1);
}

// Characters 0x80 to 0x9F of the code page.
constexpr uint16_t upperCharacters[32] = {0x20AC, 0x81,   0x201A, 0x0192, 0x201E, 0x2026, 0x2020, 0x2021,
                                          0x02C6, 0x2030, 0x0160, 0x2039, 0x0152, 0x8D,   0x017D, 0x8F,
                                          0x90,   0x2018, 0x2019, 0x201C, 0x201D, 0x2022, 0x2013, 0x2014,
                                          0x02DC, 0x2122, 0x0161, 0x203A, 0x0153, 0x9D,   0x017E, 0x0178};

// The table comes first, since most of its characters lie above 0xFF and would be refused below.
// 0x2019 stands at index 18 and becomes 0x92; 0xE9 isn't in it and stays 0xE9.
char codePageByte(uint32_t character)
{
    const auto* const upper = std::find(std::begin(upperCharacters), std::end(upperCharacters), character);
    if (upper != std::end(upperCharacters))
        return char(0x80 + (upper - upperCharacters));
    if (character > 0xFF)
        complain("a character that the code page lacks");
    return char(character);
}

std::string codePageText(const std::string& utf8)
{
    std::string out;
    for (size_t i = 0; i < utf8.size();) {
        const uint8_t lead = uint8_t(utf8[i]);
        // The lead byte tells the length, and the mask keeps its payload bits. E2 82 AC has length
        // 3: E2 & 0x0F is 2, then six bits from each of the others give 0x20AC, which becomes the
        // byte 0x80.
        const int length = lead < 0x80 ? 1 : lead < 0xE0 ? 2 : lead < 0xF0 ? 3 : 4;
        uint32_t character = length == 1 ? lead : lead & (0x7F >> length);
        for (int k = 1; k < length && i + k < utf8.size(); k++)
            character = character << 6 | (uint8_t(utf8[i + k]) & 0x3F);
        out += codePageByte(character);
        i += length;
    }
    return out;
}

// Takes all from the first quote at or behind `from` to the last one of the line. Where a line
// holds several texts, the caller must cut out one first, as MenuText::quoted does.
std::string unquoted(const std::string& line, size_t from)
{
    const size_t begin = line.find('"', from);
    const size_t end = line.rfind('"');
    if (begin == std::string::npos || end == begin)
        complain("a text in quotes is expected");
    std::string out;
    for (size_t i = begin + 1; i < end; i++) {
        if (line[i] != '\\') {
            out += line[i];
            continue;
        }
        switch (line[++i]) {
        case 'r':
            out += '\r';
            break;
        case 'n':
            out += '\n';
            break;
        case 't':
            out += '\t';
            break;
        case 'x': {
            // Written as a character, since the whole text is converted later.
            const int code = std::stoi(line.substr(i + 1, 2), nullptr, 16);
            if (code >= 0x80)
                complain("write characters from 80 on as themselves");
            out += char(code);
            // `i` stood on the x and now stands on the second digit; the loop's own step goes past
            // it. So \x41 gives one "A".
            i += 2;
            break;
        }
        default:
            out += line[i];
        }
    }
    return codePageText(out);
}

// Low byte first: 0x1234 becomes 34 12. A negative number turns into a huge size_t and is refused
// here as well.
void putWord(std::string& out, size_t value)
{
    if (value > 0xFFFF)
        complain("the table is too large: its places have 16 bits");
    out += char(value);
    out += char(value >> 8);
}

// Three words (count, lowest and highest number), then three for each row (number, length without
// the NUL, place), then the texts. Places count from the first text, not from the start of the
// table. Rows 1 "ab" and 2 "c" give 2 1 2, 1 2 0, 2 1 3.
std::string textTable(std::vector<Row> rows)
{
    // Rows come in the order of blocks and files. Sorting makes the first and last the bounds
    // written below, and puts equal numbers side by side, where the loop finds them.
    std::ranges::stable_sort(rows, {}, &Row::number);
    std::string head, texts;
    putWord(head, rows.size());
    putWord(head, rows.empty() ? 0 : rows.front().number);
    putWord(head, rows.empty() ? 0 : rows.back().number);
    for (size_t i = 0; i < rows.size(); i++) {
        if (i > 0 && rows[i].number == rows[i - 1].number)
            complain("number " + std::to_string(rows[i].number) + " stands here twice");
        putWord(head, rows[i].number);
        putWord(head, rows[i].text.size());
        putWord(head, texts.size());
        texts += rows[i].text + '\0';
    }
    return head + texts;
}

// A count, then hash, place and number for each row in the order of the hashes, then the names.
// Here places count from the start of the table: with two rows the names begin at 2 + 6 * 2 = 14,
// and behind a first name of 4 characters the second is at 19.
std::string symbolTable(std::vector<Row> rows)
{
    // Both the sorting and the stored word use these 16 bits. Sorting by the uncut hash could
    // leave the stored ones out of order.
    const auto hash = [](const Row& row) { return uint16_t(nameHash(row.text)); };
    std::ranges::stable_sort(rows, {}, hash);
    std::string head, names;
    putWord(head, rows.size());
    for (const Row& row : rows) {
        putWord(head, hash(row));
        putWord(head, 2 + 6 * rows.size() + names.size());
        putWord(head, row.number);
        names += row.text + '\0';
    }
    return head + names;
}

// The first entry only tells the count.
std::string monthTable(std::vector<Row> rows)
{
    // By the bytes of the names, not by the calendar: April comes before January, and the number
    // behind each name tells the month.
    std::ranges::sort(rows, {}, &Row::text);
    std::string names = std::string("SIZE") + '\0';
    // The count includes this entry itself, so twelve names give 13.
    putWord(names, rows.size() + 1);
    for (const Row& row : rows) {
        names += row.text + '\0';
        putWord(names, row.number);
    }
    return names;
}

// A menu bar as books and libraries hold it. Readers put 8 bytes in front and
// count the places of the texts from there.
class MenuText {
public:
    // Rows must be read in order, because read() compares the indentation with that of the row
    // before. Blank lines make no row.
    explicit MenuText(const std::string& lines)
    {
        std::istringstream in(lines);
        for (std::string line; std::getline(in, line);)
            if (line.find_first_not_of(' ') != line.npos)
                rows_.push_back(read(line));
    }

    // Four words, then five words for each row, an entry of zeros, and the texts. A place of 0
    // means no text; no real place can be 0, as the texts lie behind all that.
    std::string data() const
    {
        std::string entries, texts;
        // 8 bytes in front, 8 of the four words below and 10 for each entry with the closing one.
        // Three rows put the first text at 8 + 8 + 40 = 56, which is byte 48 of the string
        // returned here.
        const size_t textsAt = inFront + 8 + 10 * (rows_.size() + 1);
        // The place must be written before the text is added, since the size of `texts` so far is
        // where this text begins.
        const auto put = [&](const std::string& text) {
            putWord(entries, text.empty() ? 0 : textsAt + texts.size());
            texts += text.empty() ? "" : text + '\0';
        };
        for (size_t i = 0; i < rows_.size(); i++) {
            const Row& row = rows_[i];
            put(row.caption);
            put(row.command);
            put(row.help);
            putWord(entries, row.flags | (isPopup(i) ? popup : 0) | (isLast(i) ? last : 0));
            putWord(entries, row.key);
        }
        std::string out;
        // The last word counts the rows alone, without the closing entry of zeros that textsAt
        // allows for.
        for (const size_t word : {size_t{1}, size_t{3}, size_t{1}, rows_.size()})
            putWord(out, word);
        return out + entries + std::string(10, '\0') + texts;
    }

private:
    static constexpr size_t inFront = 8, popup = 0x10, last = 0x80, separator = 0x800;

    // The rows are a flat list in the order of the lines; the levels alone tell which menu a row
    // belongs to.
    struct Row {
        size_t level;
        std::string caption, command, help;
        size_t flags = 0, key = 0;
    };

    bool isPopup(size_t i) const { return i + 1 < rows_.size() && rows_[i + 1].level > rows_[i].level; }
    // Steps over what is indented below the row, then looks for a neighbour on its own level. With
    // levels 0 1 1 0, row 0 isn't last, as row 3 follows it; rows 2 and 3 are.
    bool isLast(size_t i) const
    {
        size_t next = i + 1;
        while (next < rows_.size() && rows_[next].level > rows_[i].level)
            next++;
        return next == rows_.size() || rows_[next].level < rows_[i].level;
    }

    Row read(const std::string& line) const
    {
        // Four spaces make a level. With 6 the level is 1 and column 4 still holds a space, which
        // quoted() refuses, so only multiples of four pass.
        Row row{line.find_first_not_of(' ') / 4, {}, {}, {}};
        // A row may be one level deeper than the row before, but not more, and the first must
        // stand at the margin. Otherwise a level would have no menu above it.
        if (row.level > (rows_.empty() ? 0 : rows_.back().level + 1))
            complain("indented too far");
        size_t at = row.level * 4;
        if (line[at] == '-') {
            // Not empty, so that data() stores a text and its place for the line too.
            row.caption = " ";
            row.flags = separator;
            return row;
        }
        row.caption = quoted(line, at);
        // What follows the caption may come in any order. If a command, key or help is given
        // twice, the later one holds.
        while ((at = line.find_first_not_of(' ', at)) != line.npos) {
            if (line.compare(at, 5, "help=") == 0) {
                // `at` is passed by reference: it first moves behind "help=", and quoted() then
                // moves it behind the closing quote.
                row.help = quoted(line, at += 5);
                continue;
            }
            // At the end of the line find gives npos, and substr cuts the huge length down to what
            // is left.
            const std::string word = line.substr(at, line.find(' ', at) - at);
            at += word.size();
            if (word.starts_with("key="))
                row.key = keyOf(word.substr(4));
            else
                row.command = word;
        }
        return row;
    }

    // `at` must be on the opening quote and is left just behind the closing one, where the caller
    // reads on.
    static std::string quoted(const std::string& line, size_t& at)
    {
        const size_t begin = at;
        if (begin >= line.size() || line[begin] != '"')
            complain("a text in quotes is expected");
        // A backslash takes the next character with it, so that \" doesn't end the text.
        for (at++; at < line.size() && line[at] != '"'; at++)
            at += line[at] == '\\';
        return unquoted(line.substr(begin, ++at - begin), 0);
    }

    // The virtual key, and above it Alt, Shift and Ctrl.
    static size_t keyOf(std::string_view text)
    {
        // Each prefix is tried once, in this order: "Alt+Ctrl+X" still has "Ctrl+X" left after the
        // loop and is refused. Ctrl+O becomes 0x400 | 0x4F = 0x44F, and so does Ctrl+o.
        size_t key = 0;
        for (const auto& [name, bit] :
             {std::pair<std::string_view, size_t>{"Ctrl+", 0x400}, {"Shift+", 0x200}, {"Alt+", 0x100}})
            if (text.starts_with(name)) {
                key |= bit;
                text.remove_prefix(name.size());
            }
        if (text.size() == 1 && isalnum(uint8_t(text[0])))
            return key | size_t(toupper(text[0]));
        if (text == "Esc")
            return key | 0x1B;
        int number = 0;
        // The digits must reach the end of the text, so "F4x" fails. A bare "F" leaves number at
        // 0, which the range refuses.
        if (!text.starts_with('F')
            || std::from_chars(text.data() + 1, text.data() + text.size(), number).ptr != text.data() + text.size()
            || number < 1 || number > 24)
            complain("a letter, a digit, Esc or F1 to F24 is expected, with Ctrl+, Shift+ and Alt+ in this order");
        // F1 is 0x70 and F24 0x87; Alt+F4 becomes 0x173.
        return key | size_t(0x6F + number);
    }

    std::vector<Row> rows_;
};

// Any white space parts the bytes, so the breaks between lines don't count.
std::string bytesOf(const std::string& lines)
{
    std::string out;
    std::istringstream in(lines);
    for (std::string byte; in >> byte;)
        out += char(std::stoi(byte, nullptr, 16));
    return out;
}

std::string contents(const std::filesystem::path& path)
{
    std::ifstream in(path, std::ios::binary);
    if (!in)
        complain("cannot read " + path.string());
    return {std::istreambuf_iterator<char>(in), {}};
}

constexpr std::string_view controlsOf = "controls of ";

// Looks through all that was read so far, files named earlier on the command line included. It
// takes the text and not the data, because the block that gets these lines converts them again. An
// empty dialog gives nothing: npos + 1 is 0.
std::string controlLines(const std::vector<Resource>& resources, const std::string& id)
{
    for (const Resource& r : resources)
        if (r.type == Dialog && id == (r.name.empty() ? std::to_string(r.id) : r.name))
            return r.text.substr(r.text.find('\n') + 1);
    complain("no dialog " + id + " stands above");
}

// `out` is shared by all input files. That lets a table go on in another file and "controls of"
// reach a dialog there.
void readFile(const std::filesystem::path& path, std::vector<Resource>& out)
{
    std::ifstream in(path);
    std::string line;
    int number = 0;
    const auto next = [&] {
        place = path.string() + ':' + std::to_string(++number);
        return bool(std::getline(in, line));
    };
    while (next()) {
        std::istringstream words(line);
        std::string kind;
        if (!(words >> kind) || kind[0] == '#')
            continue;
        Resource resource;
        if (kind == "file") {
            std::string name;
            // This kind is a single line without an "end". The name counts from the folder of the
            // text, not from the current one.
            words >> resource.type >> resource.id >> name;
            resource.data = contents(path.parent_path() / name);
            out.push_back(std::move(resource));
            continue;
        }
        const bool isTable = kind == "strings" || kind == "messages" || kind == "symbols" || kind == "months";
        // Only here does a type stand before the number, so it must be taken from `words` first.
        if (kind == "bytes")
            words >> resource.type;
        else if (!isTable && kind != "dialog" && kind != "menu")
            complain("unknown kind of block: " + kind);
        // Stays if the line ends behind the kind: a plain "strings" is table 1. A first digit
        // makes it a number, anything else a name.
        std::string id = "1";
        words >> id;
        if (isdigit(uint8_t(id[0])))
            resource.id = std::stoi(id);
        else
            resource.name = id;

        std::vector<Row>& rows = resource.rows;
        std::string lines;
        while (next() && line != "end") {
            if (kind == "dialog" && line.starts_with(controlsOf)) {
                lines += controlLines(out, line.substr(controlsOf.size()));
            } else if (!isTable) {
                // getline took the line break away. MenuText and controlLines part the lines by
                // it.
                lines += line + '\n';
            } else if (!line.empty() && line[0] != '#') {
                size_t behind = 0;
                // Base 0 takes C notation: 0x10 is 16, but 010 is 8.
                rows.push_back({std::stoi(line, &behind, 0), ""});
                // Skips a name between number and text. Without a quote this is the end of the
                // line, and unquoted() then complains.
                behind = std::min(line.find('"'), line.size());
                rows.back().text = unquoted(line, behind);
            }
        }
        // The loop also stops at the end of the file, and then `line` can't be "end".
        if (line != "end")
            complain("the last block has no end");
        if (kind == "dialog")
            resource.type = Dialog, resource.text = lines, resource.data = codePageText(lines);
        else if (kind == "menu")
            resource.type = MenuBar, resource.data = MenuText(lines).data();
        else if (kind == "bytes")
            resource.data = bytesOf(lines);
        else
            resource.type = kind == "symbols" ? Symbols
                : kind == "months"            ? Months
                : kind == "strings"           ? Strings
                                              : Messages;
        // Only tables grow together. Other blocks of the same type and number stay apart, and main
        // complains about them.
        const auto sameTable = [&](const Resource& r) {
            return isTable && r.type == resource.type && r.id == resource.id && r.name == resource.name;
        };
        if (const auto table = std::ranges::find_if(out, sameTable); table != out.end())
            table->rows.insert(table->rows.end(), rows.begin(), rows.end());
        else
            out.push_back(std::move(resource));
    }
}

void writeSource(const char* path, const std::vector<Resource>& resources)
{
    std::ofstream out(path);
    for (size_t i = 0; i < resources.size(); i++) {
        out << "static const unsigned char resource" << i << "[] = {";
        // Through uint8_t, so that bytes from 80 on are written as 128 to 255 and not as negative
        // numbers, which would not fit the braces.
        for (size_t k = 0; k < resources[i].data.size(); k++)
            out << (k % 32 ? "" : "\n") << int(uint8_t(resources[i].data[k])) << ',';
        // It also keeps the array of an empty resource from having no elements. The size written
        // below leaves it out.
        out << "0};\n";  // a NUL behind each: texts may be read in place
    }
    out << "static const std::vector<platform::ResourceItem> moduleResources = {\n";
    for (size_t i = 0; i < resources.size(); i++) {
        const Resource& r = resources[i];
        const std::string name = r.name.empty() ? "nullptr" : '"' + r.name + '"';
        out << "{" << r.type << ", " << r.id << ", " << name << ", resource" << i << ", " << r.data.size() << "},\n";
    }
    out << "};\n";
}

}

int main(int argc, char** argv)
{
    if (argc < 2) {
        // Wrong use ends with 2, a complaint about the texts with 1.
        std::fputs("resources <output> <input>...\n", stderr);
        return 2;
    }
    std::vector<Resource> resources;
    for (int i = 2; i < argc; i++)
        readFile(argv[i], resources);
    // Only now are the rows of all files together; sorting, counts and places need them all. Lines
    // are no longer known, so complaints name the output and the table.
    for (Resource& r : resources) {
        place = argv[1] + (", table " + std::to_string(r.id));
        // Type 10 also comes from "file" lines, which have data but no rows. The test for rows
        // below keeps that data from being replaced.
        if (r.type == Symbols)
            r.data = symbolTable(std::move(r.rows));
        else if (r.type == Months && !r.rows.empty())
            r.data = monthTable(std::move(r.rows));
        else if (r.type == Strings || r.type == Messages)
            r.data = textTable(std::move(r.rows));
    }
    std::set<std::tuple<int, int, std::string>> seen;
    for (const Resource& r : resources)
        if (!seen.insert({r.type, r.id, r.name}).second)
            complain("type " + std::to_string(r.type) + " number " + std::to_string(r.id) + " is made twice");
    writeSource(argv[1], resources);
}

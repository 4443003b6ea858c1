// The pages are read as they are, row by row.

#include "tools/driving/reference.h"

#include "common/types.h"
#include "platform/text.h"
#include "tools/driving/scriptwords.h"

#include <algorithm>
#include <map>
#include <vector>

namespace driving {
namespace {

// The pages come as string literals from the generated file, so the views stay valid for the whole
// run and no text has to be copied.
constexpr std::string_view pages[] = {
#include "generated/reference.inc"
};
// The names go by position: the generated file must keep this order, or each question is put to
// the wrong page.
constexpr std::string_view namesElsewhere = pages[0], errors = pages[1], commands = pages[2], functions = pages[3],
                           properties = pages[4], systemProperties = pages[5];

// The cells of a row, or what stands between commas in one of them. No mark in backticks counts.
std::vector<std::string> partsOf(std::string_view text, std::string_view mark)
{
    // There is at least one part, so row[0] can be read even for an empty text.
    std::vector<std::string> parts(1);
    bool isCode = false;
    for (size_t at = 0; at < text.size(); at++) {
        // This flips before the mark is looked for, so with ", " the text "`round(number [,
        // places])`, `x`" gives two parts, not three.
        isCode ^= text[at] == '`';
        if (!isCode && text.substr(at).starts_with(mark)) {
            parts.emplace_back();
            at += mark.size() - 1;
        } else {
            parts.back() += text[at];
        }
    }
    return parts;
}

// "a `hotword`" for "a [`hotword`](recipes.md#links)", and quotes for backticks.
std::string withoutMarks(std::string_view text)
{
    std::string plain;
    bool isCode = false;
    for (size_t at = 0; at < text.size(); at++) {
        isCode ^= text[at] == '`';
        // The brackets of a link are dropped outside code only; those in "`move [object] to
        // place`" tell what can be left out and stay.
        const bool isLinkEnd = !isCode && text.substr(at).starts_with("](");
        if (isLinkEnd)
            at = text.find(')', at);
        else if (isCode || text[at] != '[')
            plain += text[at] == '`' ? '\'' : text[at];
    }
    return plain;
}

using Row = std::vector<std::string>;  // its cells

std::vector<Row> rowsOf(std::string_view page)
{
    std::vector<Row> rows;
    for (size_t at = 0; (at = page.find("\n| ", at)) != page.npos;) {
        // This skips the newline, bar and space. The newline that ends a row is left, as the
        // search for the next row needs it.
        at += 3;
        // Rows of a single cell are dropped. Callers rely on it when they read row[1] or the last
        // cell but one without asking.
        if (Row row = partsOf(page.substr(at, page.find(" |\n", at) - at), " | "); row.size() > 1)
            rows.push_back(std::move(row));
    }
    return rows;
}

// "move" of "`move [object] to place`", "round" of "`round(number [, places])`".
std::string nameIn(const std::string& form)
{
    // For "`move [object] to place`" the space is at 5, so 4 letters are taken from 1. The closing
    // backtick ends a name that stands alone.
    return form.starts_with('`') ? AsciiLower(form.substr(1, form.find_first_of(" (`", 1) - 1)) : "";
}

// "if", "else" and "end" of "`if condition [then]` ... `else` ... `end`".
std::vector<std::string> namesIn(const std::string& form)
{
    std::vector<std::string> names;
    for (size_t at = form.find('`'); at != form.npos; at = form.find('`', form.find('`', at + 1) + 1))
        names.push_back(nameIn(form.substr(at)));
    return names;
}

// By their names, all forms of each.
std::map<std::string, std::string> formsIn(std::string_view page)
{
    std::map<std::string, std::string> all;
    for (const Row& row : rowsOf(page))
        for (const std::string& form : partsOf(row[0], ", "))
            for (const std::string& name : namesIn(form))
                if (std::string& forms = all[name]; forms.find(withoutMarks(form)) == forms.npos)
                    forms += (forms.empty() ? "" : ", ") + withoutMarks(form);
    // Blocks of several kinds close with it, so its forms would explain nothing.
    all.erase("end");
    return all;
}

// By the names that they are about: the first row of each.
std::map<std::string, Row> rowsByName(std::string_view page)
{
    std::map<std::string, Row> all;
    for (const Row& row : rowsOf(page))
        for (const std::string& name : namesIn(row[0]))
            all.emplace(name, row);
    return all;
}

// As many sentences as are read at a glance.
std::string beginningOf(const std::string& text)
{
    constexpr size_t most = 180;
    // Of a longer text, the last sentence that ends within the limit is the last one kept. If the
    // first is longer by itself, it is taken whole. The full stop at the cut goes, since callers
    // put their own.
    const size_t end = text.size() <= most ? text.npos : text.rfind(". ", most);
    return end == text.npos && text.size() > most ? text.substr(0, text.find(". ")) : text.substr(0, end);
}

std::map<std::string, std::string> namesHere()
{
    std::map<std::string, std::string> all;
    for (const Row& row : rowsOf(namesElsewhere))
        for (std::string name : partsOf(row[0], ", ")) {
            std::erase(name, '`');
            // The first row with a name wins. A name listed with "(...)" keeps it as part of its
            // key.
            all.emplace(AsciiLower(name), "Here it is " + withoutMarks(row[1]) + '.');
        }
    return all;
}

std::string foundIn(const std::map<std::string, std::string>& all, const std::string& name)
{
    // An empty name finds nothing, whatever the table has.
    const auto found = name.empty() ? all.end() : all.find(name);
    return found == all.end() ? "" : found->second;
}

}

std::string calledHere(const std::string& name, bool isCall)
{
    // Built at the first question and kept, like the other static tables below.
    static const auto all = namesHere();
    // A call asks for its own row first, then falls back to the one without brackets.
    const std::string here = isCall ? foundIn(all, name + "(...)") : "";
    return here.empty() ? foundIn(all, name) : here;
}

std::string calledInParts(const std::string& word)
{
    constexpr size_t shortest = 3;  // "box" can be anything
    const std::vector<std::string> parts = partsOfName(word);
    // From the last part back, so "insertPicture" tries "picture" before "insert". A word of one
    // part is left to calledHere, and parts of three letters or fewer are passed over.
    for (size_t left = parts.size(); parts.size() > 1 && left > 0; left--)
        if (const std::string& part = parts[left - 1]; part.size() > shortest && !calledHere(part).empty())
            return calledHere(part);
    return "";
}

std::string formsOfCommand(const std::string& name)
{
    static const auto all = formsIn(commands);
    return foundIn(all, name);
}

std::string formsOfFunction(const std::string& name)
{
    static const auto all = formsIn(functions);
    return foundIn(all, name.ends_with("32") ? name.substr(0, name.size() - 2) : name);
}

std::string howToWrite(const std::string& name)
{
    static const auto ofCommands = rowsByName(commands), ofFunctions = rowsByName(functions);
    // A name on both pages is explained as a command.
    const bool isCommand = ofCommands.contains(name);
    const std::string forms = isCommand ? formsOfCommand(name) : formsOfFunction(name);
    const auto& all = isCommand ? ofCommands : ofFunctions;
    const auto row = all.find(name);
    return forms.empty() ? ""
                         : "It is written " + forms
            + (row == all.end() ? "" : ": " + beginningOf(withoutMarks(row->second.back()))) + '.';
}

PropertyRow propertyCalled(const std::string& name)
{
    static const auto all = rowsByName(properties), ofSystem = rowsByName(systemProperties);
    const auto row = all.find(name), systemRow = ofSystem.find(name);
    // The number of cells tells the tables apart: four with owners, three for system properties.
    // Rows of another size count as not found, which keeps cells[2] within bounds.
    const bool isOfObjects = row != all.end() && row->second.size() == 4;
    if (!isOfObjects && (systemRow == ofSystem.end() || systemRow->second.size() != 3))
        return {};
    const Row& cells = isOfObjects ? row->second : systemRow->second;
    // Values in backticks are listed without a description. A single word gets an article, so
    // "number" becomes "a number: ...", while "two numbers" stays as it is.
    const bool isListed = cells[1].starts_with('`'), isOne = !isListed && cells[1].find(' ') == std::string::npos;
    if (cells[1].empty())
        return {beginningOf(withoutMarks(cells.back())), isOfObjects ? withoutMarks(cells[2]) : ""};
    return {(isOne ? "a " : "") + withoutMarks(cells[1])
                + (isListed ? "" : ": " + beginningOf(withoutMarks(cells.back()))),
            isOfObjects ? withoutMarks(cells[2]) : ""};
}

bool onlyAnswers(const std::string& name)
{
    // What counts is the place on the page: functions above this heading change nothing. If the
    // heading were renamed, the whole page would be taken and every function on it would pass.
    static const auto all = formsIn(functions.substr(0, functions.find("\n## Pages and objects")));
    return all.contains(name);
}

std::string causeOf(const std::string& text)
{
    const auto isIt = [&text](const Row& row) {
        size_t end = 0;
        // "…" stands for what varies in a message. The fixed pieces must come in their order
        // without overlapping, but other text may stand before and after them.
        for (const std::string& part : partsOf(row[row.size() - 2], "…")) {
            const size_t at = text.find(part, end);
            if (at == text.npos)
                return false;
            end = at + part.size();
        }
        return true;
    };
    const std::vector<Row> rows = rowsOf(errors);
    // The first match wins, so a narrow message has to stand above a wider one that fits it too.
    auto row = std::ranges::find_if(rows, isIt);
    if (row == rows.end())
        return "";
    // Such a cell refers to the row above, so this climbs to the one that spells the cause out,
    // across several if need be.
    while (row != rows.begin() && row->back().starts_with("the same"))
        --row;
    return "Usually " + withoutMarks(row->back()) + '.';
}

}

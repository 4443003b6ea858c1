// docs/reference/ has an entry for each word of the language, and none for others. What tables and reader know of a
// word is filled in beside its sentence, the arguments of functions are as many as the compiler takes, and examples
// with an arrow come out.
//
// An entry is what stands in backticks in the first column of a table, or alone in a paragraph.

#include "tests/sweeps/sweep.h"

#include "pcode/routines.h"
#include "platform/text.h"

#include <algorithm>
#include <cstring>
#include <fstream>
#include <functional>
#include <ranges>
#include <set>
#include <sstream>

namespace sweeps {
namespace {

namespace type = pcode::type;
using Words = std::set<std::string>;
using Texts = std::vector<std::string>;

std::string lower(std::string_view text) { return AsciiLower(text); }

// --- The words of the language

// The words of each.
std::vector<Texts> functions()
{
    // Keyed by routine, so that further words for a function join the name it has in the table.
    // That name comes first, as the table is read before the words are added, and failures are
    // reported under it.
    std::map<pcode::Routine, Texts> all;
    for (const pcode::Cfun& routine : pcode::routines)
        if (routine.flags & pcode::CFUN_BY_NAME)
            all[pcode::Routine(routine.id)] = {routine.name};
// The list of words expands to whatever these macros make of it. All kinds but function words
// become nothing here.
#define NOISEWORD(...)
#define KEYNAME(...)
#define DLLTYPE(...)
#define VARIABLETYPE(...)
#define FUNCTIONWORD(routine, word) all[pcode::Routine::routine].push_back(word);
#define ESCAPEDWORDS(...)
#include "compiler/words.def"
    const auto words = std::views::values(all);
    return {words.begin(), words.end()};
}

// Commands, and all that belongs to them.
Words keywords()
{
    Words words;
// A command may have several words, and each of them counts as a word of the language.
#define COMMAND(token, ...) \
    for (const char* const word : {__VA_ARGS__}) \
        words.insert(lower(word));
#define OPERATOR(...)
#define CONSTANTWORD(token, word, ...) words.insert(lower(word));
#include "compiler/tokens.def"
    return words;
}

const struct {
    int number;
    const char* name;
} keys[] = {
#define NOISEWORD(...)
#define KEYNAME(number, name) {number, name},
#define DLLTYPE(...)
#define VARIABLETYPE(...)
#define FUNCTIONWORD(...)
#define ESCAPEDWORDS(...)
#include "compiler/words.def"
};

Words types()
{
    return {
#define NOISEWORD(...)
#define KEYNAME(...)
#define DLLTYPE(number, name) lower(name),
#define VARIABLETYPE(number, name) lower(name),
#define FUNCTIONWORD(...)
#define ESCAPEDWORDS(...)
#include "compiler/words.def"
    };
}

Words messages()
{
    // If the file can't be read the set stays empty, and then each entry in the table of messages
    // is reported as no word of the language.
    std::ifstream file(SOURCE_FOLDER "/util/resources/symbols.txt");
    Words words;
    std::string line;
    // Other lists come before this one in the file. Reading goes on from the line behind its
    // heading to the next "end".
    while (std::getline(file, line) && line != "symbols 101")
        ;
    while (std::getline(file, line) && line != "end")
        words.insert(lower(line.substr(line.find('"') + 1, line.rfind('"') - line.find('"') - 1)));
    return words;
}

Words wordsOf(const std::vector<PropertyRow>& properties)
{
    Words words;
    for (const PropertyRow& property : properties)
        words.insert(lower(property.word));
    return words;
}

// --- The pages

std::string pathOf(const std::string& page) { return SOURCE_FOLDER "/docs/reference/" + page + ".md"; }

// A page that can't be read has no lines, so its words are all reported as missing.
Texts linesOf(const std::string& page)
{
    std::ifstream file(pathOf(page));
    Texts lines;
    for (std::string line; std::getline(file, line);)
        lines.push_back(line);
    return lines;
}

// Gives what stands between pairs of backticks, in order. A last backtick without a partner is
// ignored.
Texts inBackticks(const std::string& text)
{
    Texts found;
    for (size_t open = text.find('`'); open != text.npos;) {
        const size_t close = text.find('`', open + 1);
        if (close == text.npos)
            break;
        found.push_back(text.substr(open + 1, close - open - 1));
        open = text.find('`', close + 1);
    }
    return found;
}

// The cast matters: isalnum() and isdigit() are undefined for negative values, which the bytes of
// "…" are where char is signed.
bool isOfName(char c) { return isalnum(uint8_t(c)) || c == '_'; }
bool beginsName(char c) { return isOfName(c) && !isdigit(uint8_t(c)); }

// Names come out in lower case, as the sets of words have them, and brackets, commas and blanks
// only separate them: "round(number [, places])" gives round, number and places. A digit can be
// within a name but not begin one.
Texts namesIn(const std::string& text)
{
    Texts found;
    for (auto at = std::ranges::find_if(text, beginsName); at != text.end();) {
        const auto end = std::find_if_not(at, text.end(), isOfName);
        found.push_back(lower({at, end}));
        at = std::find_if(end, text.end(), beginsName);
    }
    return found;
}

// The backtick keeps out the heading of a table and the line of dashes below it.
bool isRow(const std::string& line) { return line.starts_with("| `"); }
// Keeps the "| " at the front, so that filledIn() can begin the new row with it: "| `ask` | text
// |" gives "| `ask`".
std::string firstColumn(const std::string& line) { return line.substr(0, line.find(" |", 2)); }

// The texts in inTables are as written, with their arguments. The names in the two sets are in
// lower case.
struct Entries {
    Texts inTables;
    Words heads, all;  // the first name of each entry, and every name in them
};

// In a table each text in backticks of the first column is an entry, with its parameters.
// Elsewhere a text counts only if it is one single name, so `ask` is an entry, but an example with
// arguments isn't.
Entries entriesOf(const std::string& page)
{
    Entries entries;
    const auto add = [&](const std::string& entry) {
        const Texts names = namesIn(entry);
        if (!names.empty())
            entries.heads.insert(names[0]);
        entries.all.insert(names.begin(), names.end());
    };
    for (const std::string& line : linesOf(page)) {
        for (const std::string& code : inBackticks(isRow(line) ? firstColumn(line) : line)) {
            if (isRow(line))
                entries.inTables.push_back(code);
            if (isRow(line) || namesIn(code) == Texts{lower(code)})
                add(code);
        }
    }
    return entries;
}

// Both sets must be in lower case already, as they are compared letter by letter.
void expectEach(const Words& words, const Words& entries, const std::string& page)
{
    for (const std::string& word : words)
        if (!entries.contains(word))
            fail("docs/reference/" + page + ".md has no entry for " + word);
}

// Looks only at tables, since running text may put other things in backticks. An entry without any
// name, such as a sign, passes.
void expectNoOthers(const Entries& entries, const Words& words, const std::string& page)
{
    for (const std::string& entry : entries.inTables)
        if (const Texts names = namesIn(entry); !names.empty() && !words.contains(names[0]))
            fail("docs/reference/" + page + ".md explains " + entry + ", which is no word of the language");
}

// --- Functions

bool takes(const std::string& function, size_t count)
{
    std::string arguments;
    for (size_t n = 0; n < count; n++)
        arguments += n ? ",x" : "x";
    // The call stands behind "if false", so it is compiled but never carried out. Whether
    // execute() succeeds thus tells if the compiler takes that many arguments, and functions with
    // side effects can be tried as well.
    return execute("x = null; if false; get " + function + '(' + arguments + "); end");
}

// "round(number [, places])": 1 to 2.
void expectArguments(const std::string& entry)
{
    // Without a bracket the optional part begins at the end of the entry, and the fewest arguments
    // are also the most.
    const size_t open = entry.find('('), optional = std::min(entry.find('['), entry.size());
    // Without a parenthesis there is nothing to count, and "..." stands for any number of
    // arguments.
    if (open == entry.npos || entry.find("...") != entry.npos)
        return;
    // Counts commas between the parenthesis and the given end, plus one. For "round(number [,
    // places])" the part up to the bracket has none, which makes 1, and the whole has one, which
    // makes 2. Without a name in it, as in "()", it is 0.
    const auto countIn = [&](size_t end) {
        const std::string given = entry.substr(open + 1, end - open - 1);
        return namesIn(given).empty() ? 0 : size_t(std::ranges::count(given, ',')) + 1;
    };
    const std::string name = entry.substr(0, open);
    const size_t fewest = countIn(optional), most = countIn(entry.size());
    // Both limits must be taken, and one fewer or one more refused: for round that is 1 and 2, but
    // not 0 or 3. With fewest at 0 there is no count below, and the unsigned subtraction would
    // wrap round.
    if (!takes(name, fewest) || !takes(name, most) || (fewest && takes(name, fewest - 1)) || takes(name, most + 1))
        fail("docs/reference/functions.md: the compiler takes other arguments than " + entry);
}

// A handler can be written as "buttonClick place, isShift" has it: none of the names means something else.
void expectParameters(const std::string& entry)
{
    const size_t behind = entry.find(' ');
    if (behind == entry.npos)
        return;
    // For "buttonClick place, isShift" the values sent are "1,2", the handler puts together "place
    // & isshift", and the result must be "12".
    std::string sent, got;
    const Texts names = namesIn(entry.substr(behind));
    for (size_t n = 1; n <= names.size(); n++) {
        sent += (n > 1 ? "," : "") + std::to_string(n);
        got += (n > 1 ? " & " : "") + names[n - 1];
    }
    std::string given = sent;
    std::erase(given, ',');
    // The handler is called trial, not by the name of the message, so only its parameters are put
    // to the test. A parameter that is a word with another meaning either keeps the script from
    // compiling or gives another value than the one sent.
    const bool isUnderstood =
        execute("script of this page = \"to handle trial" + entry.substr(behind) + "; received of self = " + got
                + "; end\"; send trial " + sent + " to this page");
    if (!isUnderstood || evaluate("received of this page") != given)
        fail("docs/reference/messages.md: no handler can be written as " + entry);
}

// `upperCase("Mars") --> MARS`
void checkExamples(const std::string& page)
{
    for (const std::string& line : linesOf(page)) {
        for (const std::string& code : inBackticks(line)) {
            const size_t arrow = code.find(" --> ");
            if (arrow == code.npos)
                continue;
            // When the expression fails, the text of the error takes the place of the value, so an
            // example can show an error behind its arrow.
            const std::string value = evaluate(code.substr(0, arrow)).value_or(lastErrorText());
            // The comparison is exact, with blanks and capitals. The arrow with its two blanks is
            // 5 characters long.
            if (value != code.substr(arrow + 5))
                fail("docs/reference/" + page + ".md says " + code + ", and it is " + value);
        }
    }
}

void checkFunctions()
{
    const Entries entries = entriesOf("functions");
    // One set has the words of functions alone, the other adds the keywords, which the page may
    // explain too.
    Words all, allButSpecial;
    for (const Texts& words : functions()) {
        for (const std::string& word : words)
            allButSpecial.insert(lower(word));
        // A function with several words needs an entry for only one of them.
        if (std::ranges::none_of(words, [&](auto& word) { return entries.heads.contains(lower(word)); }))
            fail("docs/reference/functions.md has no entry for " + words[0]);
    }
    all = keywords();
    all.insert(allButSpecial.begin(), allButSpecial.end());
    expectNoOthers(entries, all, "functions");
    // Entries that begin with a keyword are left out, as their arguments aren't those of a
    // function.
    for (const std::string& entry : entries.inTables)
        if (const Texts names = namesIn(entry); !names.empty() && allButSpecial.contains(names[0]))
            expectArguments(entry);
}

// --- What is filled in

// What a script writes for a value of the type. Nothing: its sentence says it.
std::string nameOf(int valueType)
{
    using namespace pcode::type;
    // Types that aren't in this list are shown as "word". The empty text for Value leaves the
    // column blank.
    static const std::pair<std::vector<int>, const char*> names[] = {
        {{Bool}, "`true`, `false`"},
        {{Int, PlusInt, Word, Dword, Number}, "number"},
        {{String}, "text"},
        {{Stack, ColorTable, Style}, "list"},
        {{Point, LineEndSizes, MinimumOrMaximumSize, DefaultClientSize, DefaultPosition, CaretLocation}, "two numbers"},
        {{Color, RgbColor}, "three numbers"},
        {{Rect}, "four numbers"},
        {{LineEndStyles}, "two words"},
        {{Date}, "date"},
        {{Time}, "time"},
        {{Page}, "page"},
        {{PropObject}, "object"},
        {{SelectableObjects}, "objects"},
        {{type::Window, ParentWindow}, "viewer"},
        {{Value}, ""},
    };
    // Only the size of the number counts: a type and its negative have the same name.
    const auto found = std::ranges::find_if(
        names, [&](const auto& row) { return std::ranges::count(row.first, std::abs(valueType)) != 0; });
    return found == std::end(names) ? "word" : found->second;
}

std::string joined(const Texts& texts)
{
    std::string all;
    for (const std::string& text : texts)
        all += (all.empty() ? "" : ", ") + text;
    return all;
}

// Both ends belong to the range, which goes by the order of the constants in ClassKind.
Texts classesOf(ClassKind first, ClassKind last)
{
    Texts words;
    for (const auto& [word, facts] : drawnClasses())
        if (facts.kind >= first && facts.kind <= last)
            words.push_back(word);
    return words;
}

// As few words as name these classes.
std::string namesOf(Texts classes)
{
    using enum ClassKind;
    // Wider groups must come before those within them. Once "drawn" has taken its classes away,
    // "shapes" no longer finds all of its members and isn't named as well.
    static const std::pair<const char*, Texts> groups[] = {
        {"drawn", classesOf(Shape, Extension)},
        {"shapes", classesOf(Shape, Line)},
        {"filled shapes", classesOf(Shape, Shape)},
        {"lines", classesOf(Line, Line)},
        {"resources", {"bitmap", "icon", "palette", "sharedScript", "clip"}}};
    Texts names;
    for (const auto& [name, members] : groups) {
        const auto isHere = [&](const std::string& member) { return std::ranges::count(classes, member) != 0; };
        // A group is named only if each of its members is there. Otherwise those that are there
        // stay in the list and are named one by one.
        if (!std::ranges::all_of(members, isHere))
            continue;
        names.push_back(name);
        std::erase_if(classes, [&](const std::string& one) { return std::ranges::count(members, one) != 0; });
    }
    // Comes after the groups, which compare classes by their own words.
    std::ranges::replace(classes, "gauge", "control");
    names.insert(names.end(), classes.begin(), classes.end());
    return joined(names);
}

// A settable property keeps its text as it is. Otherwise "number" becomes "number; only read", and
// an empty text just "only read".
std::string withAccess(const std::string& values, const PropertyRow& property)
{
    const bool isSettable = property.isSettable || property.word == "graphic";  // of a character, but not of an object
    return isSettable ? values : values + (values.empty() ? "only read" : "; only read");
}

// What it can be, and who has it.
Texts columnsOf(const PropertyRow& property)
{
    Texts classes, choices;
    // Asks the running program instead of a table: the property is read from one object of each
    // class, and those that give a value are its owners. So the result depends on what exists and
    // is open at that moment.
    Texts objects(objectOfEachClass().begin(), objectOfEachClass().end());
    objects.push_back("this window");
    for (const std::string& object : objects) {
        // No value means that this object doesn't have the property. An empty value still counts
        // as having it.
        if (!evaluate(property.word + " of " + object))
            continue;
        // The first word of a reference is the class. Only "this" says nothing, so it is replaced
        // by viewer for the window and book otherwise.
        std::string objectClass = object.substr(0, object.find(' '));
        if (objectClass == "this")
            objectClass = object.substr(5) == "window" ? "viewer" : "book";
        if (!std::ranges::count(classes, objectClass))
            classes.push_back(objectClass);
        // Joins the choices of all owners, since they can differ by class. Where there is no list,
        // the empty text adds none.
        std::istringstream words(
            evaluate("propertyEnumString(" + object + ", \"" + property.word + "\")").value_or(""));
        for (std::string choice; std::getline(words, choice, ',');)
            if (choice = '`' + choice + '`'; !std::ranges::count(choices, choice))
                choices.push_back(choice);
    }
    // Choices tell more than the name of the type and take its place. Bool keeps its fixed text,
    // whatever the list of choices has.
    const bool isChoice = !choices.empty() && std::abs(property.type) != type::Bool;
    return {withAccess(isChoice ? joined(choices) : nameOf(property.type), property), namesOf(classes)};
}

// The columns between a word and its sentence.
std::string filledIn(const std::string& line, const Texts& columns)
{
    // Of the old row only the first column and the sentence stay. "| `x` | old | Sentence. |" with
    // the column "number" becomes "| `x` | number | Sentence. |", and a row that had no such
    // column gets one.
    std::string row = firstColumn(line) + " |";
    for (const std::string& column : columns)
        row += ' ' + column + (column.empty() ? "|" : " |");
    // The sentence begins at the last " | ", so it can't have that in it. The bar at the end of
    // the line has no blank behind it and isn't found.
    return row + line.substr(line.rfind(" | ") + 2);
}

void fillInProperty(std::string& line, const std::vector<PropertyRow>& properties, bool isOfObjects)
{
    if (!isRow(line))
        return;
    const std::string word = namesIn(firstColumn(line))[0];
    const auto property =
        std::ranges::find_if(properties, [&](const PropertyRow& row) { return lower(row.word) == word; });
    // Properties of objects get two columns, values and owners, and those of the system only
    // values. A row for an unknown word stays as it is, as expectNoOthers() reports it.
    if (property != properties.end())
        line =
            filledIn(line, isOfObjects ? columnsOf(*property) : Texts{withAccess(nameOf(property->type), *property)});
}

// As the reader sees it, with "…" for a value.
std::string shownText(std::string_view text)
{
    std::string shown;
    for (size_t at = 0; at < text.size(); at++) {
        if (text[at] == '%') {
            shown += "…";
            // Skips width, precision and length, and stops at the letter that ends the
            // placeholder, which the loop then steps over. "number %ld." becomes "number ….".
            at = text.find_first_not_of(".0123456789l", at + 1);
        } else if (text[at] == '\\') {
            // Takes the character behind the backslash as it is, so \" becomes a plain quotation
            // mark. Only \n turns into a blank, as a row of a table can't have a line break.
            at++;
            shown += text[at] == 'n' ? ' ' : text[at];
        } else {
            shown += text[at];
        }
    }
    return shown;
}

// 8011 NoPageNumber "Cannot find page number %ld."
std::map<int, std::string> textsOfErrors()
{
    std::map<int, std::string> texts;
    for (const char* const name : {"script-errors.txt", "store-errors.txt"}) {
        std::ifstream file(std::string(SOURCE_FOLDER "/lang/enu/resources/") + name);
        for (std::string line; std::getline(file, line);) {
            const size_t open = line.find('"');
            // Only lines that begin with a number and have a quoted text count. Searching for the
            // last quotation mark keeps those within the text.
            if (isdigit(uint8_t(line[0])) && open != line.npos)
                texts[std::stoi(line)] = shownText(std::string_view(line).substr(open + 1, line.rfind('"') - open - 1));
        }
    }
    return texts;
}

// "Not a number: Field id …." where the text is "Not a number: ….": the value looks like that, too.
bool tellsMore(const std::string& row, std::string_view text)
{
    // This character has several bytes, so the rest of the text begins value.size() behind it, not
    // one.
    constexpr std::string_view value = "…";
    // The text of the row begins behind the first column and " | ". "| 8011 | Cannot find page
    // number 7. | cause |" has the same beginning and end as "Cannot find page number ….", so it
    // tells more. A text without a value never does.
    const size_t begin = firstColumn(row).size() + 3, at = text.find(value);
    const std::string_view told = std::string_view(row).substr(begin, row.rfind(" | ") - begin);
    return at != text.npos && told.starts_with(text.substr(0, at)) && told.ends_with(text.substr(at + value.size()));
}

// | 8011 | text | cause |
void fillInError(std::string& line)
{
    // Kept from the first call on, as this is called for each line of the page and would read both
    // files every time.
    static const std::map<int, std::string> texts = textsOfErrors();
    if (!line.starts_with("| ") || !isdigit(uint8_t(line[2])))
        return;
    const auto text = texts.find(std::stoi(line.substr(2)));
    if (text == texts.end())
        return fail("docs/reference/errors.md explains what is no error: " + line);
    // A row that already shows what the value looks like is left alone, or the next writing would
    // replace it by the plain text.
    if (!tellsMore(line, text->second))
        line = filledIn(line, {text->second});
}

// The anchor of a heading in a link.
std::string anchorOf(const std::string& heading)
{
    // Drops the signs up to the first blank, turns other blanks into hyphens and leaves out
    // punctuation: "## All words" gives "all-words".
    std::string anchor;
    for (const char c : lower(heading.substr(heading.find(' ') + 1)))
        if (isalnum(uint8_t(c)) || c == ' ')
            anchor += c == ' ' ? '-' : c;
    return anchor;
}

// Where each word is explained, a line for each. A word that has no row of its own may stand in a list.
Texts indexOfWords()
{
    // The order decides which link is the main one: a word found on several pages leads to the
    // first of them, and the others follow in parentheses.
    static const std::pair<const char*, const char*> pages[] = {
        {"commands", "command"},       {"functions", "function"}, {"properties", "property"},
        {"system", "system property"}, {"words", "word"},         {"messages", "message"}};
    std::map<std::string, std::string> links;
    // All rows of all pages come before any list, so a list only supplies words that still have no
    // link.
    for (const bool inRows : {true, false}) {
        for (const auto& [page, kind] : pages) {
            std::string section;
            Words seen;
            for (const std::string& line : linesOf(page)) {
                if (line.starts_with('#'))
                    section = anchorOf(line);
                if (inRows ? !isRow(line) : !line.starts_with('`'))
                    continue;
                for (const std::string& code : inBackticks(inRows ? firstColumn(line) : line)) {
                    const std::string name(code.begin(), std::ranges::find_if_not(code, isOfName));
                    const std::string rest = code.substr(name.size());
                    // In a row the name may have arguments behind a blank or a parenthesis. In a
                    // list the text must be the name alone, which leaves out examples.
                    if (!beginsName(code[0]) || (!rest.empty() && (!inRows || !strchr(" (", rest[0]))))
                        continue;
                    const std::string target = std::string("](") + page + ".md#" + section + ')';
                    std::string& link = links[lower(name)];
                    // A word in the tables of both functions and properties gives
                    // "[word](functions.md#…) ([property](properties.md#…))". What was seen on
                    // this page keeps a second row for the same word from adding another link.
                    if (link.empty())
                        link = '[' + name + target;
                    else if (inRows && !seen.contains(lower(name)))
                        link += std::string(" ([") + kind + target + ')';
                    seen.insert(lower(name));
                }
            }
        }
    }
    Texts lines;
    char letter = 0;
    for (const auto& [word, link] : links) {
        // The map is sorted by the words in lower case, so those with the same first letter stand
        // together and each letter gets one heading, with an empty line before it.
        if (word[0] != letter)
            lines.insert(lines.end(), {"", std::string("**") + char(toupper(letter = word[0])) + "**"});
        lines.push_back(link);
    }
    return lines;
}

// Nothing is written when nothing has changed.
void keep(const std::string& page, const Texts& lines, bool writes)
{
    // Compares with the file as it is now. When checking, a difference is a failure, and only when
    // writing is the file replaced.
    if (lines == linesOf(page))
        return;
    if (!writes)
        return fail(pathOf(page) + " isn't up to date: bin/sweeps write-reference");
    std::ofstream file(pathOf(page));
    for (const std::string& line : lines)
        file << line << '\n';
}

// The function gets every line of the page, also headings and running text, and must leave alone
// those it has nothing to fill in for.
void fillIn(const std::string& page, bool writes, const std::function<void(std::string&)>& fillLine)
{
    Texts lines = linesOf(page);
    std::ranges::for_each(lines, fillLine);
    keep(page, lines, writes);
}

// All checks run in both modes. Writing only changes what happens to pages whose filled in parts
// or index are out of date.
void goThrough(bool writes)
{
    checkFunctions();
    // Must come before columnsOf() reads the properties, or the clip would be missing among the
    // owners of some.
    run("mmOpen clip \"o\"");  // some properties are only those of an open one
    const struct {
        const char* page;
        Words words;
    } ownPages[] = {
        {"properties", wordsOf(objectProperties())}, {"system", wordsOf(systemProperties())}, {"messages", messages()}};
    for (const auto& [page, words] : ownPages) {
        const Entries entries = entriesOf(page);
        expectEach(words, entries.heads, page);
        expectNoOthers(entries, words, page);
    }

    std::ranges::for_each(entriesOf("messages").inTables, expectParameters);

    const Words commands = keywords();
    expectNoOthers(entriesOf("commands"), commands, "commands");
    // Types and classes must be on the page of words itself, so they are checked before the names
    // from other pages are merged in. For keywords, an entry on any of the three pages will do.
    Words explained = entriesOf("words").all;
    expectEach(types(), explained, "words");
    for (const std::string& word : classesOf(ClassKind::Shape, ClassKind::ComboBox))
        expectEach({lower(word)}, explained, "words");
    for (const char* const page : {"commands", "functions"})
        explained.merge(entriesOf(page).all);
    expectEach(commands, explained, "commands");

    for (const char* const page : {"commands", "functions", "messages", "properties", "system", "words"})
        checkExamples(page);

    // Only the columns between word and sentence are made here. The words and sentences themselves
    // are written by hand, and missing ones were reported above.
    fillIn("properties", writes, [](std::string& line) { fillInProperty(line, objectProperties(), true); });
    fillIn("system", writes, [](std::string& line) { fillInProperty(line, systemProperties(), false); });
    fillIn("errors", writes, fillInError);

    Texts overview = linesOf("README");
    // The page must have this heading. All that follows it is replaced by the new index, so text
    // written by hand belongs above it.
    overview.erase(std::ranges::find(overview, "## All words") + 1, overview.end());
    std::ranges::copy(indexOfWords(), std::back_inserter(overview));
    keep("README", overview, writes);
}

}

void checkReference() { goThrough(false); }
void writeReference() { goThrough(true); }

}

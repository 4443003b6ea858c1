// makebook BOOK TEXT...: makes a book from script text (docs/books.md).
//
// The real reader opens an empty book, off the screen and with settings of its own, and runs the statements one after
// the other. Names of files count from the folder of the text. BOOK is replaced only when all have run. Its texts are
// in the code page that the reader would give a new book of this user. Ctrl+C tells what was running.

#include "tools/driving/advice.h"
#include "tools/driving/complaints.h"
#include "tools/driving/doubtfulnames.h"
#include "tools/driving/driving.h"
#include "tools/driving/reference.h"
#include "tools/driving/scriptwords.h"

#include "common/guards.h"
#include "common/locator/locator.h"
#include "common/records.h"
#include "platform/codepage.h"
#include "platform/file.h"
#include "platform/input.h"
#include "platform/letters.h"
#include "platform/test.h"
#include "platform/text.h"
#include "platform/window.h"
#include "runtime/machine/errors.h"
#include "runtime/machine/routines.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/errorbox.h"
#include "tools/sanitizers.h"
#include "util/late.h"

#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <csignal>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <map>
#include <ranges>
#include <regex>
#include <set>
#include <sstream>
#include <thread>

using namespace runtime;
using namespace driving;
namespace fs = std::filesystem;

namespace {

struct Text {
    fs::path path;
    fs::path folder;                 // from which names of files count
    std::vector<std::string> lines;  // read once: what comes through a pipe isn't there a second time

    explicit Text(const char* name) : path(fs::absolute(name))
    {
        const bool isPipe = path.string().starts_with("/dev/") || path.string().starts_with("/proc/");
        folder = isPipe ? fs::current_path() : path.parent_path();
    }
};
std::vector<Text> texts;
fs::path file, folder;  // under way
size_t line = 0;        // in it, from 1: where the statement under way begins

// Once: what is compiled again would be warned of again.
void tell(size_t where, const std::string& what, const fs::path& in = file)
{
    static std::set<std::string> told;
    const std::string words = in.string() + ':' + std::to_string(where) + ": " + what + '\n';
    if (told.insert(words).second)
        std::cerr << words;
}

[[noreturn]] void fail(size_t where, const std::string& reason)
{
    tell(where, reason);
    _exit(EXIT_FAILURE);
}

// Names of files that the line imports as shared scripts.
std::vector<std::string> sharedScriptsIn(const std::string& text)
{
    static const std::regex import(R"(\bimport\s+sharedScript\s+resource\s+"([^"]+)\")", std::regex::icase);
    std::vector<std::string> names;
    for (std::sregex_iterator found(text.begin(), text.end(), import), end; found != end; ++found)
        names.push_back((*found)[1]);
    return names;
}

// The quoted texts of all files so far, most of them scripts.
using Script = std::pair<fs::path, Source>;
std::vector<Script> scripts;

// Null: a handler has made it, or changed it since.
const Script* findScript(const std::string& text)
{
    const auto newest = scripts | std::views::reverse;
    const auto found =
        std::ranges::find_if(newest, [&](const Script& one) { return fromUtf8(one.second.joined()) == text + "\r\n"; });
    return found == newest.end() ? nullptr : &*found;
}

// A line for each handler that is running, as "    37 - showRoute in Page 3, walks.txt:90".
std::string runningHandlers()
{
    std::string all;
    for (const ScriptPlace& place : placesOfScripts()) {
        all += "\n    " + toUtf8(place.words);
        if (const Script* const script = findScript(place.script); script && place.line <= script->second.lines.size())
            all +=
                ", " + script->first.filename().string() + ':' + std::to_string(script->second.numbers[place.line - 1]);
    }
    return all;
}

OwnNames ownNames;

std::optional<Complaint> mistakeIn(const Source& source, TextKind kind)
{
    const Compiled compiled = compile(source, kind, ownNames);
    if (const std::optional<Complaint>& hidden = compiled.warning)
        tell(hidden->line, "warning: " + hidden->text);
    return compiled.mistake;
}

struct Variable {
    std::string name;
    std::string declaration;  // with type and dimensions
};

// What statements give a value, outside handlers, lives until the last text ends: as system variables, which are
// declared before every later statement.
std::vector<Variable> variables;

// What is found points into the text.
std::vector<std::smatch> matches(const std::string& text, const std::regex& pattern)
{
    return {std::sregex_iterator(text.begin(), text.end(), pattern), std::sregex_iterator()};
}
std::vector<std::smatch> matches(std::string&&, const std::regex&) = delete;

auto named(std::vector<Variable>& some, const std::string& name)
{
    return std::ranges::find_if(some, [&](const Variable& one) { return IsSameName(one.name, name); });
}

// Curly quotes end a text as straight ones do.
std::string withStraightQuotes(std::string text)
{
    for (const std::string_view quote : {"“", "”"})
        for (size_t at = 0; (at = text.find(quote, at)) != text.npos;)
            text.replace(at, quote.size(), "\"");
    return text;
}

// On one line, without comments and what is quoted.
std::string codeOf(const Source& statement)
{
    std::string code;
    for (const std::string& line : statement.lines) {
        if (code.ends_with('\\'))
            code.back() = ' ';
        else if (!code.empty())
            code += ';';
        const std::string text = withStraightQuotes(line);
        bool isQuoted = false;
        for (size_t at = 0; at < text.size() && (isQuoted || text.compare(at, 2, "--") != 0); at++) {
            isQuoted ^= text[at] == '"';
            if (!isQuoted || text[at] == '"')
                code += text[at];
        }
    }
    return code;
}

// The statement with the variables that it needs. What it declares as "local" is its own, unless that is all it does.
Source withVariables(const Source& statement)
{
    static const std::regex declaration(R"((?:^|;)\s*(local|system)\s([^;]*))", std::regex::icase);
    static const std::regex declared(R"(([^\s,\[]+)\s*((?:\[[^\]]*\])*)\s*(?:,|$))");
    // "item 2 of " and the like, and a name.
    static const std::string assigned =
        R"((?:[^;=]{0,99}\b(?:char|character|word|item|textline)s?\b[^;=]{0,99}\bof\s+)?([^\s=;()\["]+)\s*)";
    static const std::regex given(R"((?:^|;)\s*)" + assigned + R"(=|\b(?:set|step|into|after|before|onto)\s+)"
                                      + assigned + R"((?:to\s|from\s|;|$))",
                                  std::regex::icase);

    const std::string code = codeOf(statement);
    const bool isAlone = code.find(';') == code.npos;
    std::vector<Variable> own;
    for (const std::smatch& part : matches(code, declaration)) {
        const std::string list = part[2];
        const std::vector<std::smatch> all = matches(list, declared);
        for (const std::smatch& each : all) {
            const Variable variable{each[1], all.front().prefix().str() + each[1].str() + each[2].str()};
            const auto known = named(variables, variable.name);
            const bool isSystem = IsSameName(part[1].str(), "system");
            if (known != variables.end() && isAlone && !isSystem)
                continue;  // the compiler tells that it is declared twice
            own.push_back(variable);
            if (known != variables.end() && isSystem)
                *known = variable;
            else if (isSystem || isAlone)
                variables.push_back(variable);
        }
    }
    for (const std::smatch& part : matches(code, given)) {
        const std::string name = part[1].str() + part[2].str();
        if (named(own, name) != own.end() || named(variables, name) != variables.end())
            continue;
        // A type, like "date", is declared behind an "@".
        for (const std::string& declared : {name, '@' + name})
            if (!mistakeIn({{"system " + declared}, {1}}, TextKind::Statements)) {
                variables.push_back({name, declared});
                break;
            }
    }

    Source whole;
    for (const Variable& variable : variables)
        if (named(own, variable.name) == own.end())
            whole.add("system " + variable.declaration, statement.numbers.front());
    for (size_t at = 0; at < statement.lines.size(); at++)
        whole.add(statement.lines[at], statement.numbers[at]);
    return whole;
}

// The texts between quotation marks, with the lines on which they stand.
Source quotedIn(const Source& statement)
{
    Source texts;
    for (size_t n = 0; n < statement.lines.size(); n++) {
        const std::string line = withStraightQuotes(statement.lines[n]);
        for (size_t at = line.find('"'); at != line.npos; at = line.find('"', at)) {
            std::string text;
            for (at++; at < line.size() && (line[at] != '"' || line.compare(at, 2, "\"\"") == 0); at++) {
                at += line[at] == '"';
                text += line[at];
            }
            texts.add(text, statement.numbers[n]);
            at = std::min(at + 1, line.size());
        }
    }
    return texts;
}

Source scriptIn(const fs::path& path)
{
    Source script;
    std::ifstream in(path);
    for (std::string each; std::getline(in, each);)
        script.add(toUtf8(InCodePage(each.substr(0, each.find('\r')))), script.lines.size() + 1);
    return script;
}

[[noreturn]] void failForPicture(const Source& statement)
{
    static const std::regex picture(R"(.*\.(bmp|dib|gif|jpe?g|png|pcx|wmf))", std::regex::icase);
    const Source texts = quotedIn(statement);
    for (const std::string& name : texts.lines) {
        if (!fs::path(name).has_extension() && texts.lines.size() > 1)
            continue;
        if (!fs::exists(folder / name))
            fail(line, '\'' + name + "' isn't there. Names of files count from the folder of this text.");
        fail(line,
             '\'' + name
                 + (std::regex_match(name, picture)
                        ? "' is damaged, or too large a picture for a book."
                        : "' is no picture that a book takes: BMP, GIF, JPEG, PNG or WMF."));
    }
    fail(line, "A picture isn't there, or can't be read.");
}

std::atomic<bool> isStopped = false;
constexpr const char* stoppedText = "Ctrl+C has stopped this.";

// It does what both Shift keys do in a reader. Who presses it again doesn't wait for what else the program is at.
void stopByCtrlC()
{
    std::signal(SIGINT, [](int) {
        std::signal(SIGINT, SIG_DFL);
        isStopped = true;
    });
    std::thread([] {
        while (!isStopped)
            std::this_thread::sleep_for(std::chrono::milliseconds(50));
        TestKey(VK_LSHIFT, true);
        TestKey(VK_RSHIFT, true);
    }).detach();
}

// `where`: the line that was running. `places`: what has called it.
std::string withCause(const std::string& reason, const std::string& where, const std::string& places = "")
{
    std::string all = reason + places;
    for (const std::string& advice : adviceForError(reason, where))
        all += "\n    " + advice;
    return all;
}

std::string lineOfRunningHandler()
{
    const std::vector<ScriptPlace> places = placesOfScripts();
    std::istringstream script(places.empty() ? "" : toUtf8(places.front().script));
    std::string text;
    for (uint32_t at = 0; !places.empty() && at < places.front().line; at++)
        std::getline(script, text);
    return text;
}

// What a statement that asks for the last error finds there. All others begin without one.
uint16_t lastFailure = 0;
bool asksForErrors = false;  // some text does

// What a value is just now. "" where it is none, and nobody hears of the error.
std::string probe(const std::string& expression)
{
    const Replaced suspend(environment.suspend, 0u);
    const Replaced error(environment.sysError, environment.sysError);
    const Replaced number(environment.sysErrorNumber, environment.sysErrorNumber);
    return evaluate(expression).value_or("");
}

// The object that gets the script, as the statement names it. "": it does something else, or more.
std::string ownerIn(const Source& statement, const std::vector<Source>& quoted)
{
    static const std::regex setting(R"((?:^|\n)\s*script\s+of\s+([^="]+?)\s*=)", std::regex::icase);
    const std::string text = statement.joined();
    std::smatch found;
    return quoted.size() == 1 && std::regex_search(text, found, setting) ? found[1].str() : "";
}

// One that the same text has given to the same object, and that goes now: two recipes often want the book's.
const Script* scriptThatGoes(const std::string& owner, const std::vector<Source>& quoted)
{
    const std::string old = owner.empty() ? "" : probe("script of " + owner);
    return old.empty() || quoted.front().joined().starts_with(old) ? nullptr : findScript(fromUtf8(old));
}

// Messages that only pages, and what is above them, are sent.
void warnOfUnheardMessages(const std::string& owner, const Source& script)
{
    static const std::regex ofPages(R"(\s*to\s+handle\s+((enter|leave)(page|background|book)|idle|firstidle)\b.*)",
                                    std::regex::icase);
    constexpr std::string_view hearing = " page background book viewer ";
    const std::string kind = AsciiLower(probe("object of " + owner));
    if (kind.empty() || hearing.find(' ' + kind + ' ') != hearing.npos)
        return;
    for (size_t at = 0; at < script.lines.size(); at++)
        if (std::smatch found; std::regex_match(script.lines[at], found, ofPages))
            tell(script.numbers[at],
                 "warning: only pages hear of '" + found[1].str() + "'. Here it is 'notifyAfter " + found[1].str()
                     + "'.");
}

// Of names that are probably misspelt, by their places. They wait until what stands there has compiled: a mistake, or a
// word of another language, often makes names of what was none.
std::multimap<std::pair<fs::path, size_t>, std::string> warnings;

void tellWarnings(const fs::path& in, size_t lastLine)
{
    const auto begin = warnings.lower_bound({in, 0}), end = warnings.upper_bound({in, lastLine});
    for (auto warning = begin; warning != end; ++warning)
        tell(warning->first.second, warning->second, in);
    warnings.erase(begin, end);
}

std::set<std::string> functionsOfPages;  // those that stand in no script

// A function that isn't found answers null, and no error tells.
void warnOfFunctionsElsewhere(const Source& statement)
{
    const auto isHere = [](const std::string& name) {
        std::istringstream scripts(
            probe("script of this page & LF & script of this background & LF & script of this book"));
        for (std::string each; std::getline(scripts, each);)
            if (const std::vector<Word> words = wordsIn(each); words.size() > 2 && words[2].name == name)
                return true;
        return false;
    };
    const std::string code = codeOf(statement);
    for (const Word& word : wordsIn(code))
        if (word.isCall && functionsOfPages.contains(word.name) && code.find(") of ") == code.npos
            && !isHere(word.name))
            tell(
                line,
                "warning: '" + word.text
                    + "' stands in the script of another page, and answers null here. All pages find what the script of"
                      " the book has.");
}

// 'timerStart("tick", 1000, 1, null)': its text runs as script. One that is put together can't be tried.
void warnOfMistakesInTexts(const Source& source)
{
    static const std::regex running(R"re(\b(?:timerStart\(|execute )\s*"((?:[^"]|"")*)"\s*(?:[,;)]|--|$))re",
                                    std::regex::icase),
        doubled("\"\"");
    constexpr size_t longest = 400;  // patterns need stack for each character
    for (size_t n = 0; n < source.lines.size(); n++) {
        const std::string& text = source.lines[n];
        std::smatch found;
        if ((text.find("imerStart") == text.npos && text.find("xecute") == text.npos) || text.size() > longest
            || !std::regex_search(text, found, running))
            continue;
        if (const auto mistake =
                mistakeIn({{std::regex_replace(found[1].str(), doubled, "\"")}, {1}}, TextKind::Statements))
            tell(source.numbers[n], "warning: this text is run as script, and has a mistake " + mistake->text);
    }
}

void warnOfFilledLines(const Source& statement)
{
    static const std::regex filling(R"(^\s*(?:fillColor|rgbFill) of ([^=;&]+)=)", std::regex::icase);
    std::smatch found;
    if (const std::string& text = statement.lines.back(); text.find("ill") != text.npos
        && std::regex_search(text, found, filling) && AsciiLower(probe("object of " + found[1].str())) == "line")
        tell(line, "warning: a line has no inside. Its colour is 'strokeColor' or 'rgbStroke'.");
}

// Who counts in pixels draws what is hardly to be seen, and who has made his pages smaller may draw beside them.
void warnOfPlace(const Source& statement)
{
    static const std::regex drawing(R"((^|;)\s*draw\s+(button|field|recordField|comboBox)\b)", std::regex::icase);
    constexpr int lowest = 100;
    if (!std::regex_search(codeOf(statement), drawing))
        return;
    const auto numbersOf = [](const std::string& list) {
        std::array<int, 4> numbers{};
        std::sscanf(list.c_str(), "%d,%d,%d,%d", &numbers[0], &numbers[1], &numbers[2], &numbers[3]);
        return numbers;
    };
    const std::string place = probe("bounds of selection");
    if (place.empty())
        return;
    const auto [left, top, right, bottom] = numbersOf(place);
    auto size = numbersOf(probe("size of this background"));
    if (size[0] == 0)
        size = numbersOf(probe("size of this book"));
    if (bottom - top < lowest)
        tell(line, "warning: this is hardly to be seen: a pixel is 15 page units wide and high.");
    else if (size[0] > 0 && (left >= size[0] || top >= size[1]))
        tell(line,
             "warning: this lies beside the page, which is " + std::to_string(size[0]) + " wide and "
                 + std::to_string(size[1]) + " high.");
}

// The reader doesn't say where a script that it refuses is wrong, so the texts are compiled again.
void run(const Source& statement, const std::vector<Source>& quoted)
{
    static const std::regex farLibrary(R"(\badd\s+sysbook\s+"[^"]*[\\/])", std::regex::icase);
    if (std::regex_search(statement.joined(), farLibrary))
        tell(line, "warning: a book looks for its system books beside itself, not in that folder.");
    if (std::ranges::none_of(quoted,
                             [](const Source& script) { return mistakeIn(script, TextKind::Handlers).has_value(); })) {
        tellWarnings(file, (quoted.empty() ? statement : quoted.back()).numbers.back());
        for (const std::string& shared : sharedScriptsIn(withStraightQuotes(statement.joined())))
            tellWarnings(folder / shared, SIZE_MAX);
    }
    warnOfFunctionsElsewhere(statement);
    warnOfMistakesInTexts(quoted.empty() ? statement : quoted.back());
    const bool asks = AsciiLower(codeOf(statement)).find("syserrornumber") != std::string::npos;
    const uint16_t before = asks ? lastFailure : 0;
    const std::string owner = ownerIn(statement, quoted);
    const Script* const lost = scriptThatGoes(owner, quoted);
    environment.sysErrorNumber = before;
    if (execute("system itBefore; get itBefore\r\n" + statement.joined() + "itBefore = it")) {
        if (lastError() != before) {
            lastFailure = uint16_t(lastError());
            // Nobody is here who could have cancelled anything else.
            if (lastFailure == uint16_t(Outcome::Cancel))
                failForPicture(statement);
            // Commands for files above all only note failures. That a clip was closed already is none.
            if (lastFailure > uint16_t(Outcome::Answered) && Status(lastFailure) != Status::MediaNotOpen
                && !asksForErrors) {
                const std::string cause = causeOf(lastErrorText());
                tell(line, "warning: this has left " + lastErrorText() + (cause.empty() ? "" : ". " + cause));
            }
        }
        if (!owner.empty())
            warnOfUnheardMessages(owner, quoted.front());
        warnOfPlace(statement);
        warnOfFilledLines(statement);
        if (lost)
            tell(line,
                 "warning: this takes away the script of " + lost->first.filename().string() + ':'
                     + std::to_string(lost->second.numbers.front()) + ". An object has only one.");
        return;
    }
    const bool isError = uint16_t(lastError()) > uint16_t(Outcome::Answered);
    const std::string reason = isError ? lastErrorText()
        : isStopped                    ? stoppedText
                                       : "A handler has ended this, by \"break to system\" or a new focus.";
    if (ScriptError(lastError()) == ScriptError::CompileFailed) {
        for (const Source& script : quoted)
            if (const std::optional<Complaint> mistake = mistakeIn(script, TextKind::Handlers))
                fail(mistake->line, mistake->text);
        const Source texts = quotedIn(statement);
        for (size_t at = 0; at < texts.lines.size(); at++) {
            const std::string& text = texts.lines[at];
            // One that is put together of several texts is whole in none of them.
            const bool isPart = codeOf(statement).find('&') != std::string::npos;
            if (isHandler(text))
                if (const std::optional<Complaint> mistake =
                        mistakeIn({{text}, {texts.numbers[at]}}, TextKind::Handlers);
                    mistake && !(isPart && mistake->isAtEnd))
                    fail(mistake->line, mistake->text);
        }
        static const std::regex plain(R"re(\bscript\s+of\s+[^="]+=\s*"(?!\s*(to|notify|--)))re", std::regex::icase);
        if (quoted.empty() && std::regex_search(statement.lines.back(), plain))
            fail(line, "A script is made of handlers: \"to handle buttonClick; beep 1; end\".");
        for (const std::string& name : sharedScriptsIn(withStraightQuotes(statement.joined()))) {
            const Source script = scriptIn(folder / name);
            if (const auto mistake = script.lines.empty() ? std::nullopt : mistakeIn(script, TextKind::Handlers)) {
                file = folder / name;
                fail(mistake->line, mistake->text);
            }
        }
    }
    // Such an error is about an empty value.
    const bool lacksSelection = reason.ends_with(": \"\".)")
        && AsciiLower(codeOf(statement)).find("selection") != std::string::npos && probe("selection").empty();
    fail(line, withCause(lacksSelection ? reason + " Nothing is selected here." : reason, statement.joined()));
}

// The first character of a line that the book can't hold.
std::string letterWithoutByte(const std::string& text)
{
    const std::string kept = toUtf8(fromUtf8(text));
    const size_t at = size_t(std::ranges::mismatch(text, kept).in1 - text.begin());
    const auto isInside = [&](size_t place) { return place < text.size() && (text[place] & 0xC0) == 0x80; };
    size_t start = at, end = at + 1;
    while (start > 0 && isInside(start))
        start--;
    while (isInside(end))
        end++;
    return at == text.size() ? "" : text.substr(start, end - start);
}

std::vector<std::string> linesOf(const fs::path& path)
{
    std::ifstream in(path);
    std::vector<std::string> lines;
    for (std::string text; std::getline(in, text);)
        lines.push_back(WithNearLetters(text.substr(0, text.find_last_not_of('\r') + 1)));
    if (!in.eof())
        fail(1, "The file can't be read.");
    if (constexpr std::string_view byteOrderMark = "\xEF\xBB\xBF";
        !lines.empty() && lines[0].starts_with(byteOrderMark))
        lines[0].erase(0, byteOrderMark.size());
    for (const char* const beginning : {"{\\rtf", "PK\3\4", "\xD0\xCF\x11\xE0", "%PDF", "<html", "<!DOCTYPE"})
        if (!lines.empty() && lines[0].starts_with(beginning))
            fail(1, "This is a document, not a plain text. A word processor can save it as one, in UTF-8.");
    for (size_t at = 0; at < lines.size(); at++)
        if (const std::string letter = letterWithoutByte(lines[at]); !letter.empty())
            fail(at + 1,
                 InCodePage(lines[at]) == lines[at] ? "This is not UTF-8. An editor can save the text so."
                                                    : "Code page " + std::to_string(GetACP())
                         + ", in which the book's texts are, has no '" + letter + "'. "
                         + (calledHere(letter).empty() ? "docs/books.md tells how to choose another."
                                                       : calledHere(letter)));
    return lines;
}

// What follows the bar that begins a line.
std::optional<std::string> behindBar(const std::string& text)
{
    const size_t bar = text.find_first_not_of(" \t");
    if (bar == text.npos || text[bar] != '|')
        return std::nullopt;
    return text.substr(bar + (text[bar + 1] == ' ' ? 2 : 1));
}

// With the places of all lines.
struct Listing {
    std::vector<ScriptLine> lines;
    std::vector<std::pair<fs::path, size_t>> places;

    void add(const std::string& text, const fs::path& path, size_t number)
    {
        lines.push_back({text});
        places.emplace_back(path, number);
    }
    // From there on: lines of a script, or statements with handlers among them.
    void number(size_t begin, bool isWhole)
    {
        size_t script = isWhole ? ++scripts : 0;
        Source handler;
        for (size_t n = begin; n < lines.size(); n++) {
            if (!isWhole && !script && isHandler(lines[n].text)) {
                script = ++scripts;
                handler = {};
            }
            lines[n].script = script;
            handler.add(lines[n].text, n);
            const std::vector<Word> words = isWhole || !script ? std::vector<Word>() : wordsIn(lines[n].text);
            if (!words.empty() && (words.front().name == "end" || words.back().name == "end"))
                script = isIncomplete(handler) ? script : 0;
        }
    }

private:
    size_t scripts = 0;
};

// The texts, and the shared scripts that they import.
Listing listAll()
{
    Listing all;
    for (const auto& [path, folder, lines] : texts) {
        for (size_t at = 0; at < lines.size();) {
            const size_t begin = all.lines.size();
            const bool isCode = !behindBar(lines[at]);
            static const std::regex shown("^\\s*(text|caption) of .*= *$", std::regex::icase);
            constexpr size_t longest = 400;  // patterns need stack for each character
            const bool isShown =
                !isCode && at > 0 && lines[at - 1].size() < longest && std::regex_search(lines[at - 1], shown);
            bool isScript = isCode;
            for (; at < lines.size() && !behindBar(lines[at]) == isCode; at++) {
                all.add(withStraightQuotes(behindBar(lines[at]).value_or(lines[at])), path, at + 1);
                isScript |= !isShown && isHandler(all.lines.back().text);
            }
            for (size_t n = begin; n < all.lines.size(); n++)
                all.lines[n].isScript = isScript;
            if (isScript)
                all.number(begin, !isCode);
        }
        for (const std::string& line : lines) {
            for (const std::string& name : sharedScriptsIn(withStraightQuotes(line))) {
                const fs::path shared = folder / name;
                const Source script = scriptIn(shared);
                const size_t begin = all.lines.size();
                for (size_t at = 0; at < script.lines.size(); at++)
                    all.add(script.lines[at], shared, at + 1);
                all.number(begin, true);
            }
        }
    }
    return all;
}

void findDoubtfulNames()
{
    const Listing all = listAll();
    for (const auto find : {doubtfulNames, doubtfulVariables, doubtfulPairs})
        for (const DoubtfulName& name : find(all.lines))
            warnings.emplace(all.places[name.line], "warning: " + name.reason);
    asksForErrors = std::ranges::any_of(all.lines, [](const ScriptLine& each) {
        static const std::regex setBack("sysSuspend *= *(?!false)\\w", std::regex::icase);
        return AsciiLower(each.text).find("syserror") != std::string::npos
            || (each.script && each.text.find("uspend") != std::string::npos && std::regex_search(each.text, setBack));
    });
    for (const ScriptLine& each : all.lines) {
        const std::vector<Word> words = each.isScript ? wordsIn(each.text) : std::vector<Word>();
        const size_t handler = placeOfHandlerName(words);
        if (handler == 2)
            ownNames[words[2].name] = words[1].name;
        else if (!words.empty() && words[0].beginsStatement() && words[0].behind == '=')
            ownNames.emplace(words[0].name, "=");
        const bool isDeclaration = !words.empty() && (words[0].name == "local" || words[0].name == "system");
        for (size_t at = 1; at < words.size(); at++)
            if ((handler && at > handler) || isDeclaration || words[at - 1].name == "step")
                ownNames.emplace(words[at].name, "=");
    }
    for (size_t at = 0; at < all.lines.size(); at++)
        if (const std::string trap =
                all.lines[at].isScript ? trapIn(codeOf({{all.lines[at].text}, {1}}), all.lines[at].text, ownNames) : "";
            !trap.empty())
            warnings.emplace(all.places[at], "warning: " + trap);
}

// Handlers that stand in no script are the page's. Answers where the text goes on.
size_t addToPage(const std::vector<std::string>& lines, size_t at)
{
    Source handler;
    std::optional<Complaint> mistake;
    do {
        handler.add(lines[at], at + 1);
        mistake = mistakeIn(handler, TextKind::Handlers);
    } while (++at < lines.size() && mistake && mistake->isAtEnd);
    if (mistake)
        fail(mistake->line, mistake->text);

    line = handler.numbers.front();
    Source whole;
    const std::string old = fromUtf8(probe("script of this page"));
    if (const Script* const known = findScript(old); known && known->first == file)
        whole = known->second;
    else if (std::istringstream in(old); !old.empty())
        for (std::string each; std::getline(in, each);)
            whole.add(toUtf8(each.substr(0, each.find('\r'))), line);
    for (size_t n = 0; n < handler.lines.size(); n++)
        whole.add(handler.lines[n], handler.numbers[n]);
    scripts.emplace_back(file, whole);
    run({{"script of this page = " + literalOf(whole.lines)}, {line}}, {whole});
    if (const std::vector<Word> head = wordsIn(handler.lines.front()); head.size() > 2 && head[1].name == "get")
        functionsOfPages.insert(head[2].name);
    return at;
}

// "2 + 3 --> 5": what stands before the arrow, and what must come of it.
std::optional<std::pair<std::string, std::string>> exampleIn(const std::string& text)
{
    bool isQuoted = false;
    for (size_t at = 0; at < text.size(); at++) {
        isQuoted ^= text[at] == '"';
        if (isQuoted || text.compare(at, 2, "--") != 0)
            continue;
        if (text.compare(at, 3, "-->") != 0 || text.find_first_not_of(" \t") == at)
            break;
        const size_t value = text.find_first_not_of(" \t", at + 3), end = text.find_last_not_of(" \t");
        return std::pair(text.substr(0, at), value == text.npos ? "" : text.substr(value, end + 1 - value));
    }
    return std::nullopt;
}

// The value as it stands there: curly marks are letters in it.
std::string valueAsWritten(const std::string& line, const std::string& straight)
{
    std::string value = line;
    while (value.find("-->") != value.npos && withStraightQuotes(value) != straight)
        value = value.substr(std::min(value.size(), value.find_first_not_of(" \t", value.find("-->") + 3)));
    return value;
}

void checkExample(const std::string& expression, const std::string& expected)
{
    const Source whole = withVariables({{"get " + expression}, {line}});
    tellWarnings(file, line);
    warnOfFunctionsElsewhere(whole);
    if (const std::optional<Complaint> mistake = mistakeIn(whole, TextKind::Statements))
        fail(line, mistake->text);
    const std::optional<std::string> value = resultOf("system itBefore; get itBefore\r\n" + whole.joined());
    if (!value)
        fail(line, withCause(lastErrorText(), expression));
    if (*value != expected)
        fail(line, "The value is \"" + *value + "\", and not \"" + expected + "\".");
}

// A statement is as many lines as it takes to compile. Lines that begin with a bar are a text, which stands at the end
// of the line before them.
void runText(const Text& text)
{
    const std::vector<std::string>& lines = text.lines;
    file = text.path;
    folder = text.folder;
    SetCurrentDirectory(DrivePath(folder.string()));

    Source statement;
    std::vector<Source> quoted;
    for (size_t at = 0; at < lines.size();) {
        if (statement.lines.empty()) {
            line = at + 1;
            if (isHandler(lines[at])) {
                at = addToPage(lines, at);
                continue;
            }
            if (const auto example = exampleIn(withStraightQuotes(lines[at]))) {
                checkExample(example->first, valueAsWritten(lines[at], example->second));
                at++;
                continue;
            }
        }
        const std::string last = lines[at];
        statement.add(last, at + 1);
        Source text;
        for (at++; at < lines.size() && behindBar(lines[at]); at++)
            text.add(*behindBar(lines[at]), at + 1);
        if (at + 1 < lines.size() && !text.lines.empty() && behindBar(lines[at + 1]) && isIncomplete(text))
            fail(at + 1, "This line has no bar, and those above and below it have one.");
        const std::string literal = literalOf(text.lines);
        if (!text.lines.empty()) {
            statement.lines.back() += " " + literal;
            scripts.emplace_back(file, text);
            quoted.push_back(text);
        } else if (std::regex_search(codeOf({{last}, {at}}), std::regex("=\\s*$"))) {
            fail(at, "A text is missing behind the \"=\". Each line of a script begins with a bar.");
        }
        const bool hasMore = at < lines.size();
        if (hasMore && statement.lines.back().ends_with('\\'))
            continue;
        const Source whole = withVariables(statement);
        if (const std::optional<Complaint> mistake = mistakeIn(whole, TextKind::Statements); !mistake) {
            run(whole, quoted);
            statement = {};
            quoted.clear();
        } else if (!mistake->isAtEnd || !hasMore) {
            const auto isWhole = [&](const std::string& end) {
                statement.lines.back() = last + end;
                return !mistakeIn(withVariables(statement), TextKind::Statements);
            };
            fail(mistake->line,
                 text.lines.empty()             ? mistake->text
                     : isWhole("")              ? "'script of selection =' is missing before the lines with a bar."
                     : isWhole(" = " + literal) ? "A \"=\" is missing before the lines with a bar."
                                                : mistake->text);
        }
    }
}

// ": Save As", or ": Harbour 3" of a box without a title; a full stop when neither says anything.
std::string textOf(HWND dialog)
{
    const auto isBlank = [](const std::string& text) { return text.find_first_not_of(' ') == text.npos; };
    std::string text = GetWindowText(dialog);
    for (HWND control = GetWindow(dialog, GW_CHILD); control && isBlank(text);
         control = GetWindow(control, GW_HWNDNEXT))
        text = GetClassName(control) == "Button" ? "" : GetWindowText(control);
    return isBlank(text) ? "." : ": " + text;
}

// A function of a library that a text has linked may crash. The stack may be what has run out, and nothing that allocates
// can be called.
void tellOfCrashes()
{
    static std::byte ownStack[1 << 16];
    const stack_t stack{.ss_sp = ownStack, .ss_flags = 0, .ss_size = sizeof ownStack};
    sigaltstack(&stack, nullptr);
    for (const int signal : {SIGSEGV, SIGBUS, SIGABRT, SIGFPE, SIGILL}) {
        struct sigaction action;
        sigaction(signal, nullptr, &action);
        if (action.sa_handler != SIG_DFL)
            continue;  // a sanitizer tells more
        action.sa_flags = SA_ONSTACK;
        action.sa_handler = [](int number) {
            dprintf(STDERR_FILENO, "%s:%zu: This has crashed (%s).\n", file.c_str(), line, sigdescr_np(number));
            _exit(EXIT_FAILURE);
        };
        sigaction(signal, &action, nullptr);
    }
}

void fillBook()
{
    tellOfCrashes();
    TestAnswer([](const TestQuestion& question) -> std::optional<int> {
        fail(line,
             isStopped ? stoppedText + runningHandlers()
                       : withCause(toUtf8(question.text), lineOfRunningHandler(), runningHandlers()));
    });
    stopByCtrlC();
    whenWorkWaits([] {
        if (!IsWindowEnabled(mainFrame()))
            fail(line,
                 "This opens a dialog, and nobody is there to answer it" + toUtf8(textOf(GetActiveWindow()))
                     + (runningHandlers().empty() ? "\n    What the reader is to see stands in a handler, like 'to "
                                                    "handle enterBook' in the book's script."
                                                  : runningHandlers()));
    });
    for (Text& text : texts) {
        file = text.path;
        text.lines = linesOf(file);
    }
    findDoubtfulNames();
    std::ranges::for_each(texts, runText);
}

// Asked in a process that ends: the layer reads settings once, and the book is made with others.
uint32_t pageOfUser()
{
    int ends[2];
    uint32_t page = 0;
    if (pipe(ends) != 0)
        return page;
    const pid_t process = fork();
    if (process == 0) {
        page = CodePageForNewBooks();
        _exit(write(ends[1], &page, sizeof page) != sizeof page);
    }
    close(ends[1]);
    if (read(ends[0], &page, sizeof page) < 0)
        page = 0;
    close(ends[0]);
    waitpid(process, nullptr, 0);
    return page;
}

// Neither a book nor a program that carries one: a photo, say, whose name stands first by mistake.
bool isOtherFile(const char* path)
{
    std::array<uint8_t, 4> start{};
    std::ifstream(path, std::ios::binary).read(reinterpret_cast<char*>(start.data()), start.size());
    const bool isProgram = start[0] == 'M' && start[1] == 'Z';
    return start != decltype(start){} && !isProgram && loadNumber<uint32_t>(start.data()) != bookMagic;
}

}

int main(int argc, char** argv)
{
    // A text in the book's place would be overwritten.
    if (argc < 3 || fs::path(argv[1]).extension() == ".txt") {
        std::cerr << "usage: makebook BOOK TEXT...\n";
        return EXIT_FAILURE;
    }
    if (isOtherFile(argv[1])) {
        std::cerr << argv[1] << " is no book, and would be lost.\n";
        return EXIT_FAILURE;
    }
    for (int i = 2; i < argc; i++)
        texts.emplace_back(argv[i]);
    std::signal(SIGINT, [](int) {});  // is for the reader; what it leaves behind is cleared away here
    if (runInNewBook(argv, fillBook, argv[1], pageOfUser()))
        return EXIT_SUCCESS;
    if (fs::exists(argv[1]))
        std::cerr << argv[1] << " is as it was.\n";
    return EXIT_FAILURE;
}

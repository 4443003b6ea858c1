// A name that stands at one place only is misspelt there. Handlers may be called by other books, and other books have
// handlers: there a name counts as misspelt if it differs by a letter from one that would fit.

#include "tools/driving/doubtfulnames.h"

#include "common/types.h"
#include "platform/text.h"
#include "tools/driving/languagewords.h"
#include "tools/driving/reference.h"
#include "tools/driving/scriptwords.h"

#include <algorithm>
#include <map>
#include <optional>

namespace driving {
namespace {

constexpr size_t shortestOfLanguage = 5;  // it has many short ones, and "take" isn't "make"

struct Places {
    size_t count = 0, first = 0;

    void add(size_t line)
    {
        if (count++ == 0)
            first = line;
    }
};

// Names in the texts, by their small letters.
struct Uses {
    size_t all = 0, calls = 0, sends = 0, handlers = 0;
    Places values;                                // calls where only a function can stand
    Places propertiesSet, propertiesRead;         // "points of ..."
    Places variables;                             // read as one
    Places counted;                               // changed by what it is
    bool isGiven = false;                         // gets a value that doesn't ask for the old one
    bool isVariable = false, isFunction = false;  // here, so that it means what it is
    bool isDeclared = false;
    std::string word;            // as it is written where it comes first
    std::optional<size_t> line;  // of the first that can be a mistake

    bool isCalled() const { return all > handlers; }
};
using Names = std::map<std::string, Uses>;

// What a handler may have been meant to answer: a message of the system, or what is called here and nobody answers.
std::string messageLike(const std::string& handler, const Names& names)
{
    const std::string& written = names.at(handler).word;
    for (const std::string& other : neighboursOf(handler)) {
        if (const std::string message = systemMessage(other); message.size() >= shortestOfLanguage)
            return message;
        if (const auto found = names.find(other); found != names.end() && !found->second.handlers
            && found->second.calls + found->second.sends && !isOfTheLanguage(other))
            return found->second.word;
    }
    // "buttonClicked", "onEnterPage", but not "showAllOf"
    constexpr size_t shortest = 7;
    for (size_t length = handler.size() - 1; length >= shortest; length--)
        for (const std::string& part : {handler.substr(0, length), handler.substr(handler.size() - length)})
            if (const std::string message = systemMessage(part);
                !message.empty() && !(handler.starts_with(part) && std::isupper(uint8_t(written[length]))))
                return message;
    return "";
}

// "pageLoad" and "leftArrow" are no messages, but "load" and "arrow" stand in the reference for some. "loadScores" is the
// author's own.
std::string messageForPartsOf(const std::string& handler)
{
    constexpr std::string_view others = " page book button mouse key field window left right up down ";
    std::string message;
    for (const std::string& part : partsOfName(handler)) {
        const std::string here = calledHere(part);
        if (here.starts_with("Here it is 'to handle"))
            message = here;
        else if (others.find(' ' + part + ' ') == others.npos && handler.find('_') == handler.npos)
            return "";
    }
    return message;
}

// Properties and events of automation objects: "extMapFile", but not "extra".
bool isOfAnotherProgram(const std::string& written)
{
    return written.size() > 3 && AsciiLower(written).starts_with("ext") && std::isupper(uint8_t(written[3]));
}

std::string nameLike(const std::string& name, const Names& names)
{
    for (const char* const beginning : {"key", "sys"})
        if (const std::string word = wordOfLanguage(beginning + name); !word.empty() && names.at(name).variables.count)
            return word;
    const bool isSent = names.at(name).sends > 0;
    const std::vector<std::string> others = neighboursOf(name);
    for (const std::string& other : others)
        if (const auto found = names.find(other); found != names.end()
            && (isSent ? found->second.handlers > 0 : found->second.line || found->second.isDeclared))
            return found->second.word;
    for (const std::string& other : others) {
        std::string word = isSent ? systemMessage(other) : wordOfLanguage(other);
        word[0] = AsciiLower(word[0]);
        if (word.size() >= shortestOfLanguage && name != other + 's' && name.size() >= shortestOfLanguage
            && (isSent || systemMessage(other).empty() || isProperty(other)))
            return word;
    }
    return "";
}

// "buttonClick" for "to handle button click".
std::string messageOfTwoWords(const std::vector<Word>& words, size_t handler)
{
    return handler > 0 && handler + 1 < words.size() && words[handler + 1].before != '('
        ? systemMessage(words[handler].name + words[handler + 1].name)
        : "";
}

// Behind a sign only a value can stand: a command has no brackets there, but "if (" has. What stands behind "of" may get
// a part of its value there.
void noteUse(Uses& uses, size_t line, const std::vector<Word>& words, size_t at)
{
    constexpr std::string_view signs = "=(,&+-*/<>",
                               setting = " set into step by of onto after before fill increment decrement ",
                               deciding = " get return if while until when not and or to request ask beep put push by ",
                               naming = " send forward end my alias format as notifybefore notifyafter ";
    const Word& word = words[at];
    const std::string before = ' ' + (at > 0 ? words[at - 1].name : "-") + ' ';
    const bool isNamed = at > 0 && !word.beginsStatement()
        && (naming.find(before) != naming.npos || (words[at - 1].isCode && isClass(words[at - 1].name)));
    const bool isSet = (word.beginsStatement() && word.behind != '(') || setting.find(before) != setting.npos;
    // "points of self = points of self + 1"
    const auto value =
        std::find_if(words.begin() + ptrdiff_t(at) + 1, words.end(), [](const Word& one) { return one.before == '='; });
    const bool isCounted = before == " increment " || before == " decrement "
        || (isSet && value != words.end() && value->name == word.name);
    if (isCounted)
        uses.counted.add(line);
    uses.isGiven |=
        (isSet || before == " my ") && !isCounted && before != " after " && before != " before " && before != " of ";
    if (word.isCall && (signs.find(word.before) != signs.npos || deciding.find(before) != deciding.npos))
        uses.values.add(line);
    else if (at + 1 < words.size() && words[at + 1].name == "of" && word.behind == 'o' && !countsParts(words, at))
        (isSet ? uses.propertiesSet : uses.propertiesRead).add(line);
    else if (isSet || (before == " my " && !(words[at - 1].beginsStatement() && word.behind == '=')))
        uses.isVariable = true;
    else if (!word.isCall && !isNamed)
        uses.variables.add(line);
}

// Of "Here it is 'text of field "a"'." and the like, but not of "... 'mmPlay'": a property called "music" is the author's own.
bool isAboutProperty(const std::string& here)
{
    const std::vector<Word> words = wordsIn(here);
    return here.starts_with("Here it is 'to handle")
        || std::ranges::any_of(words, [](const Word& word) { return word.name != "name" && isProperty(word.name); });
}

// A name that can mean nothing where it stands, though the language knows the word, or another one does.
std::optional<DoubtfulName> wrongUse(const std::string& name, const Uses& uses, bool hasOtherBooks)
{
    const auto tell = [&](const Places& places, const std::string& reason) {
        return DoubtfulName{places.first, '\'' + uses.word + "' " + reason};
    };
    const bool isKnown = isOfTheLanguage(name);
    if (uses.counted.count && !uses.isGiven && !isKnown && !uses.isVariable && !hasOtherBooks
        && uses.propertiesSet.count)
        return tell(uses.counted,
                    isAboutProperty(calledHere(name))
                        ? "is no property of the system. " + calledHere(name)
                        : "is no number before something like '" + uses.word + " of this page = 0' has given it one.");
    if (uses.isVariable || (hasOtherBooks && !isKnown))
        return std::nullopt;
    if (uses.isFunction)
        return uses.variables.count ? std::optional(tell(uses.variables, "is a function: write '" + uses.word + "()'."))
                                    : std::nullopt;
    if (const std::string forms = formsOfFunction(name);
        uses.variables.count && !forms.empty() && formsOfCommand(name).empty() && !isConstant(name))
        return tell(uses.variables, "is a function: write " + forms + '.');
    if ((name == "date" || name == "time") && uses.variables.count)
        return tell(uses.variables, "has no value. " + calledHere(name, true));
    const std::string here = calledHere(name, uses.calls > 0), command = formsOfCommand(name);
    if (uses.values.count && formsOfFunction(name).empty() && (isConstant(name) || !(here + command).empty()))
        return tell(uses.values,
                    "is no function, and answers null."
                        + (!here.empty()          ? ' ' + here
                               : !command.empty() ? ' ' + howToWrite(name)
                                                  : ""));
    const Places& properties = uses.propertiesSet.count ? uses.propertiesSet : uses.propertiesRead;
    if (here.empty()) {
        const std::string other = properties.count == uses.all && !isKnown ? propertyLike(name) : "";
        return other.empty() ? std::nullopt
                             : std::optional(tell(properties, "is no property of the system. Is it '" + other + "'?"));
    }
    if (!uses.isCalled() && here.starts_with("Here it is 'to handle") && systemMessage(name).empty())
        return DoubtfulName{*uses.line, '\'' + uses.word + "' is no message of the system. " + here};
    if ((isKnown || isAboutProperty(here)) && !isProperty(name)
        && !uses.propertiesSet.count != !uses.propertiesRead.count && (uses.propertiesSet.count || !uses.isGiven))
        return tell(properties, "is no property of the system. " + here);
    if (!isKnown && uses.variables.count == uses.all)
        return tell(uses.variables, "means nothing here. " + here);
    return std::nullopt;
}

}

std::vector<DoubtfulName> doubtfulNames(const std::vector<ScriptLine>& lines)
{
    Names names;
    std::vector<DoubtfulName> doubtful;
    bool isOfLibrary = false, hasOtherBooks = false;
    for (size_t n = 0; n < lines.size(); n++) {
        std::vector<Word> words = wordsIn(lines[n].text);
        if (!words.empty() && lines[n].text.find("-->") != std::string::npos)
            words.front().before = '=';  // an example asks for a value
        const std::string first = words.empty() ? "" : words.front().name;
        isOfLibrary = first.starts_with("linkdll") || (isOfLibrary && first != "end");
        hasOtherBooks |= AsciiLower(lines[n].text).find("book \"") != std::string::npos;
        const size_t handler = placeOfHandlerName(words);
        if (const std::string message = messageOfTwoWords(words, handler); !message.empty())
            doubtful.push_back({n, "this message is written as one word: '" + message + "'."});
        bool isOfHead = handler > 0;  // the parameters are what they are
        bool isDeclaration = false;
        for (size_t at = 0; at < words.size(); at++) {
            const Word& word = words[at];
            isOfHead &= at == 0 || !word.beginsStatement();
            if (word.beginsStatement())
                isDeclaration = word.name == "local" || word.name == "system";
            const bool isPlace = word.name == "x" || word.name == "y";  // "x of button ..."
            const bool isMine = at > 0 && words[at - 1].name == "my";
            if (word.text.size() == 1 && !(isPlace && (isMine || (word.behind == 'o' && !countsParts(words, at)))))
                continue;
            const bool isHandler = handler > 0 && at == handler;
            Uses& uses = names[word.name];
            uses.all++;
            uses.handlers += isHandler;
            uses.calls += word.isCall && !isOfLibrary;
            uses.sends += at > 0 && (words[at - 1].name == "send" || words[at - 1].name == "alias");
            if (uses.word.empty())
                uses.word = word.text;
            // Nobody needs to read a counter, or what a function answers that does something.
            const bool isUnread = (at > 0 && words[at - 1].name == "step")
                || (word.behind == '=' && at + 1 < words.size() && words[at + 1].isCall && words[at + 1].before == '=');
            if (!uses.line && lines[n].isScript && word.isCode && (!isOfHead || isHandler) && !isOfLibrary && !isUnread)
                uses.line = n;
            if (isHandler)
                uses.isFunction |= words[1].name == "get";
            else if (isOfHead || isDeclaration || isOfLibrary)
                uses.isVariable = uses.isDeclared = true;
            else if (word.isCode && lines[n].isScript)
                noteUse(uses, n, words, at);
            else
                uses.isGiven = true;  // perhaps, by a text that is run
        }
    }
    hasOtherBooks |= names.contains("sysbook") || names.contains("sysbooks");

    for (const auto& [name, uses] : names) {
        if (isOfAnotherProgram(uses.word))
            continue;
        if (const std::optional<DoubtfulName> wrong = wrongUse(name, uses, hasOtherBooks)) {
            doubtful.push_back(*wrong);
            continue;
        }
        const bool isUnknownFunction = uses.calls == uses.all;
        if (!uses.line || (uses.isCalled() && !isUnknownFunction && uses.all > 1) || isOfTheLanguage(name))
            continue;
        const bool mayBeElsewhere = !uses.isCalled() || (hasOtherBooks && uses.calls + uses.sends == uses.all);
        const std::string other = uses.isCalled() ? nameLike(name, names) : messageLike(name, names);
        if (const std::string here = uses.isCalled() || !other.empty() ? "" : messageForPartsOf(uses.word);
            !here.empty()) {
            doubtful.push_back({*uses.line, "nobody sends '" + uses.word + "'. " + here});
            continue;
        }
        if ((mayBeElsewhere || uses.isDeclared) && other.empty())
            continue;
        std::string here = calledHere(name, isUnknownFunction);
        // What a book keeps may be for another one, or for later.
        const std::string& text = lines[*uses.line].text;
        const bool isKept = uses.propertiesSet.count == uses.all
            && (text.find(" of this book") != text.npos || text.find(" of this page") != text.npos);
        const bool isOtherOwn = names.contains(inSmallLetters(other));
        if (isKept && !isOtherOwn && here.empty())
            continue;
        if (here.empty() && other.empty())
            here = calledInParts(uses.word);
        const std::string reason =
            isUnknownFunction ? "' is a function that no script here has, and answers null." : "' stands nowhere else.";
        const std::string guess = !other.empty() && (here.empty() || isOtherOwn) ? " Is it '" + other + "'?"
            : !here.empty()                                                      ? ' ' + here
            : isUnknownFunction                                                  ? ""
            : uses.isVariable      ? " Nobody reads its value. Is it misspelt?"
            : uses.variables.count ? " Is it misspelt, or a text without quotation marks?"
                                   : " Is it misspelt?";
        doubtful.push_back({*uses.line, '\'' + uses.word + reason + guess});
    }
    std::ranges::stable_sort(doubtful, {}, &DoubtfulName::line);
    return doubtful;
}

}

// A handler that counts in "points" means its own variable, unless it says "system points" or "points of this page". It has
// forgotten that where others do, or give "points" a value that nobody reads, if it reads the variable before it has set it,
// or never. Nor is a field named "points" meant by its name alone.

#include "tools/driving/doubtfulnames.h"
#include "tools/driving/driving.h"
#include "tools/driving/languagewords.h"
#include "tools/driving/reference.h"
#include "tools/driving/scriptflow.h"
#include "tools/driving/scriptwords.h"

#include <algorithm>
#include <map>
#include <set>

namespace driving {
namespace {

// True for "clock" in 'field "clock"'. The class must stand outside quotation marks, and a first
// word has none before it.
bool isNameOfObject(const std::vector<Word>& words, size_t at)
{
    return at > 0 && words[at - 1].isCode && isClass(words[at - 1].name);
}

// "points of this page", "my points".
bool isProperty(const std::vector<Word>& words, size_t at)
{
    // Behind "points" the next character must be the "o" of "of", so that in '"points" of', where
    // a quotation mark follows, the word is no property.
    return (at > 0 && words[at - 1].name == "my" && words[at - 1].isCode)
        || (at + 1 < words.size() && words[at + 1].name == "of" && words[at].behind == 'o' && !isNameOfObject(words, at)
            && !countsParts(words, at));
}

// Names that mean something outside the handlers that say so.
struct Kept {
    // All lines must be added before the first flow: add(flow) looks into "declared" and "typed",
    // and would judge by half of them otherwise.
    std::set<std::string> system, properties, objects, declared;
    std::set<std::string> read, unread;  // variables of some handler; those that get a value in vain
    struct Handlers {
        size_t fewest = SIZE_MAX, most = 0;  // values that they take
        bool isHandler = false, isFunction = false;
    };
    // One name may have handlers in several scripts, so their numbers of values are joined into
    // one range, and both kinds may be true at once.
    std::map<std::string, Handlers> handlers;
    std::set<std::string> typed;    // handlers that take values of a type, which need not be given
    bool asksForArguments = false;  // some handler takes more, or less, than it says

    void add(const std::vector<Word>& words)
    {
        for (const Word& word : words)
            asksForArguments |= word.name == "argcount" || word.name == "arglist" || word.name == "argument";
        const size_t handler = placeOfHandlerName(words);
        // A letter right behind a word means that another word follows without a comma, as in 'to
        // handle drop int amount'. In 'to handle drop amount, side' there is none. Place 0 stands
        // for a line that names no handler.
        for (size_t at = handler + 1; handler && at < words.size() && !words[at].beginsStatement(); at++)
            if (std::isalpha(uint8_t(words[at].behind)))
                typed.insert(words[handler].name);
        // A name counts as an object's if one word fills the quotation marks, either behind a
        // class or in a line that begins with "name".
        for (size_t at = 0; at < words.size(); at++)
            if (words[at].isCode && isProperty(words, at))
                properties.insert(words[at].name);
            else if (words[at].before == '"' && words[at].behind == '"'
                     && (isNameOfObject(words, at) || words[0].name == "name"))
                objects.insert(words[at].name);
        if (!words.empty() && words[0].beginsStatement() && (words[0].name == "system" || words[0].name == "local"))
            for (const Word& word : words)
                (words[0].name == "system" ? system : declared).insert(word.name);
    }
    void add(const HandlerFlow& flow)
    {
        // A variable that is read in one handler and set in vain in another gets into both sets.
        // Together they show that two handlers mean the same one.
        for (const FlowVariable& variable : flow.variables)
            if (variable.isRead)
                read.insert(inSmallLetters(variable.word));
            else if (!declared.contains(inSmallLetters(variable.word)))
                unread.insert(inSmallLetters(variable.word));
        Handlers& all = handlers[flow.name];
        // "fewest" starts at the highest number, so that the first handler sets it. It falls to 0
        // as soon as one handler of that name may get less.
        all.fewest = std::min(all.fewest, flow.mayGetLess || typed.contains(flow.name) ? 0 : flow.parameters);
        all.most = std::max(all.most, flow.parameters);
        (flow.isFunction ? all.isFunction : all.isHandler) = true;
    }
};

// What else its name means.
std::string otherMeaning(const FlowVariable& variable, const std::string& name, const Kept& kept)
{
    const std::string word = '\'' + variable.word + "' is a variable of this handler";
    const bool isObject = kept.objects.contains(name);
    const std::string meant = isObject ? "Is 'text of field \"" + variable.word + "\"' meant?" : calledHere(name);
    if (variable.word.size() == 1 || isOfTheLanguage(name))
        return "";
    // An object's name, or a hint from calledHere, explains two cases: the handler reads the
    // variable and sets it nowhere, or sets it and no handler at all reads it. A name that is
    // declared with "system" has a likelier explanation below.
    if (!meant.empty() && !kept.system.contains(name)) {
        if (isObject && variable.isReadUnset && !variable.isSet)
            return word + ", which gives it no value. " + meant;
        if (variable.isSet && !kept.read.contains(name))
            return word + ", which doesn't read it. " + meant;
    }
    // From here on the variable is either never read or read before it is set. One that is used in
    // full needs no other meaning.
    if (variable.isRead && !variable.isReadUnset)
        return "";
    // The second half is for a 'system' that is missing in both places: one handler says 'points =
    // 5' and doesn't read it, another reads "points" without a value.
    if (kept.system.contains(name) || (variable.isReadUnset && kept.unread.contains(name)))
        return word + " alone. Is \"system " + variable.word + "\" missing?";
    if (kept.properties.contains(name))
        return word + " alone. Is \"" + variable.word + " of ...\" meant, as elsewhere?";
    return "";
}

// "": it is as it should be, as far as one can tell. Quoted are the words between quotation marks in its script.
std::string doubtOf(const FlowVariable& variable, const Kept& kept, const std::set<std::string>& quoted)
{
    // The order matters, for the first reason found is the one told. What the name means elsewhere
    // comes before the general reasons, which would hide it.
    const std::string name = inSmallLetters(variable.word), word = '\'' + variable.word + '\'';
    if (variable.begins == FlowVariable::Begins::WithArgument || kept.declared.contains(name))
        return "";
    if (const std::string other = otherMeaning(variable, name, kept); !other.empty())
        return other;
    // 'count = count + 1' is the usual case: each run of the handler starts without a value, so it
    // doesn't count on from the last one.
    if (variable.isReadUnset && variable.isSet)
        return word + " has no value yet here, for variables end with their handler. One that lasts is '"
            + variable.word + " of this page', and begins with '" + variable.word + " of this page = 0' outside.";
    if (variable.isNumber)
        return word + " has no value: nothing in this handler gives it one. From elsewhere it comes as '"
            + variable.word + " of this book'.";
    // "word" includes its two quotation marks, so more than 3 means a name of at least two
    // letters. One letter is found between quotation marks too easily.
    if (!variable.isRead && word.size() > 3 && quoted.contains(name))
        return "nobody reads " + word + ". Between quotation marks it is only letters: '\"Hello\" && " + variable.word
            + "'.";
    return "";
}

// A name that is misspelt once gets a value that nobody reads, or has none.
bool isHalf(const FlowVariable& variable) { return !variable.isSet || !variable.isRead || variable.isReadUnset; }

// Two names of one handler that differ by a letter in their middle.
bool isLike(const std::string& name, const std::string& other)
{
    // "name" must be the shorter one or as long, which the caller sees to by trying both orders.
    // First and last letters must agree, so "point" and "points" are no pair: a plural is often
    // meant.
    constexpr size_t shortest = 5;
    if (name == other || other.size() < shortest || other.size() < name.size() || other.size() > name.size() + 1
        || name.front() != other.front() || name.back() != other.back())
        return false;
    // For "glas" and "glass" this is 4, the end of the shorter name, where name[4] is the closing
    // null of the string. Names that differ in a digit, such as "box1a" and "box2a", are different
    // on purpose.
    const size_t at = size_t(std::ranges::mismatch(name, other).in1 - name.begin());
    if (isdigit(uint8_t(name[at])) || isdigit(uint8_t(other[at])))
        return false;
    // One letter is missing: "conter" and "counter" part at 2, and "nter" follows in both once the
    // "u" is skipped.
    if (other.size() > name.size())
        return name.substr(at) == other.substr(at + 1);
    // "place" and "plane" are both right.
    constexpr std::string_view vowels = "aeiou";
    // Of equal length, they have another vowel, as "seperate" and "separate", or two neighbours
    // exchanged, as "cuonter" and "counter". As the last letters agree, the first difference lies
    // before them, and at + 1 is still within both names.
    return (name.substr(at + 1) == other.substr(at + 1) && vowels.find(name[at]) != vowels.npos
            && vowels.find(other[at]) != vowels.npos)
        || (name[at] == other[at + 1] && name[at + 1] == other[at] && name.substr(at + 2) == other.substr(at + 2));
}

std::string doubtOf(const FlowCall& call, const Kept& kept)
{
    const auto found = kept.handlers.find(inSmallLetters(call.name));
    if (found == kept.handlers.end() || (call.isFunction && call.arguments == 0))  // perhaps a property
        return "";
    // For handlers of one name that take 1 and 2 values, a call with 3 is told that 2 are taken. A
    // call without values is not counted as wrong, and one 'argCount' anywhere in the texts ends
    // the comparison of numbers for all calls.
    const auto [fewest, most, isHandler, isFunction] = found->second;
    const std::string name = '\'' + call.name + "' ";
    if (call.isFunction && !isFunction)
        return name + "answers nothing, as it begins with 'to handle'. A function begins with 'to get'.";
    if (!call.isFunction && !isHandler)
        return name + "is a function: write 'x = " + call.name + "(...)'.";
    if (kept.asksForArguments || call.arguments == 0 || (call.arguments >= fewest && call.arguments <= most))
        return "";
    return name + "gets " + std::to_string(call.arguments) + " values here, and takes "
        + std::to_string(call.arguments < fewest ? fewest : most) + '.';
}

}

std::vector<DoubtfulName> doubtfulVariables(const std::vector<ScriptLine>& lines)
{
    struct Script {
        size_t begin;
        std::string text;
        std::vector<HandlerFlow> handlers;
        std::set<std::string> quoted;
    };
    // Three rounds follow: words of all lines, flows of all scripts, and only then the doubts. A
    // doubt depends on what other handlers do, so "kept" has to be complete first.
    Kept kept;
    std::vector<Script> scripts;
    for (size_t n = 0; n < lines.size(); n++) {
        std::vector<Word> words = wordsIn(lines[n].text);
        // wordsIn sees one line at a time and can't know that this one continues the line above.
        // The backslash is put before its first word here, ahead of kept.add, which asks whether
        // that word begins a statement.
        if (!words.empty() && n > 0 && lines[n - 1].text.ends_with('\\'))
            words[0].before = '\\';
        kept.add(words);
        if (lines[n].script == 0)
            continue;
        // Lines of one number that are parted by others become two scripts. "begin" plus the line
        // within the text gives the right place only if the lines of a script lie side by side.
        if (n == 0 || lines[n].script != lines[n - 1].script)
            scripts.push_back({n, "", {}, {}});
        // Each line gets exactly one line feed, by which "tell" counts the lines again. Places in
        // the flow refer to this converted text, not to the UTF-8 of the lines.
        scripts.back().text += fromUtf8(lines[n].text) + "\r\n";
        for (const Word& word : words)
            if (word.isQuoted)
                scripts.back().quoted.insert(word.name);
    }
    for (Script& script : scripts) {
        script.handlers = flowsIn(script.text);
        for (const HandlerFlow& handler : script.handlers)
            kept.add(handler);
    }

    std::vector<DoubtfulName> doubtful;
    for (const Script& script : scripts) {
        const auto tell = [&](size_t place, const std::string& reason) {
            const auto end = script.text.begin() + ptrdiff_t(place);
            if (!reason.empty())
                doubtful.push_back({script.begin + size_t(std::count(script.text.begin(), end, '\n')), reason});
        };
        for (const HandlerFlow& handler : script.handlers) {
            for (const FlowVariable& variable : handler.variables)
                tell(variable.place, doubtOf(variable, kept, script.quoted));
            for (const FlowVariable& one : handler.variables)
                for (const FlowVariable& other : handler.variables)
                    if ((one.word.size() < other.word.size() || one.place < other.place)
                        && (isHalf(one) || isHalf(other))
                        && isLike(inSmallLetters(one.word), inSmallLetters(other.word)))
                        tell(std::max(one.place, other.place),
                             '\'' + one.word + "' and '" + other.word + "' are two variables. Is one misspelt?");
            for (const FlowCall& call : handler.calls)
                tell(call.place, doubtOf(call, kept));
            for (const FlowMistake& mistake : handler.mistakes)
                tell(mistake.place, mistake.reason);
        }
    }
    // Stable, so that several doubts about one line keep the order in which they were found.
    std::ranges::stable_sort(doubtful, {}, &DoubtfulName::line);
    return doubtful;
}

}

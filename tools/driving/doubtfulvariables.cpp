// A handler that counts in "points" means its own variable, unless it says "system points" or "points of this page". It has
// forgotten that where others do, or give "points" a value that nobody reads, if it reads the variable before it has set it,
// or never. Nor is a field named "points" meant by its name alone.

#include "tools/driving/doubtfulnames.h"
#include "tools/driving/reference.h"
#include "tools/driving/scriptwords.h"
#include "util/names.h"

#include <algorithm>
#include <array>
#include <map>
#include <set>

namespace driving {
namespace {

template<size_t count> bool isOneOf(const std::string& name, const std::array<std::string_view, count>& all)
{
    return std::ranges::find(all, name) != all.end();
}

bool isDeclaration(const Word& word) { return word.name == "local" || word.name == "system"; }

bool isNameOfObject(const std::vector<Word>& words, size_t at)
{
    return at > 0 && words[at - 1].isCode && SymLookupNumber(SYM_CLASSES, words[at - 1].name.c_str()) != SYM_MISSING;
}

// "item n of list", "chars 1 to n of name".
bool countsParts(const std::vector<Word>& words, size_t at)
{
    constexpr std::array<std::string_view, 10> before{"item",  "items",     "word",       "words",    "char",
                                                      "chars", "character", "characters", "textline", "to"};
    return at > 0 && words[at].before != '(' && isOneOf(words[at - 1].name, before);
}

// "points of this page", "my points".
bool isProperty(const std::vector<Word>& words, size_t at)
{
    return (at > 0 && words[at - 1].name == "my" && words[at - 1].isCode)
        || (at + 1 < words.size() && words[at + 1].name == "of" && words[at].behind == 'o' && !isNameOfObject(words, at)
            && !countsParts(words, at));
}

struct Variable {
    size_t line = 0;  // of its first use
    std::string word;
    bool isSet = false, isRead = false, isReadUnset = false;
};

// Names that mean something outside the handlers that say so. The unread ones are given a value in vain, if nobody
// else means the same.
struct Kept {
    std::set<std::string> system, properties, unread, read, objects;
};

// "up" of 'if key = "up"'.
bool isComparedWithText(const std::vector<Word>& words, size_t at)
{
    const size_t next = at + 1 < words.size() && words[at + 1].name == "is" ? at + 2 : at + 1;
    return next < words.size() && !words[next].isCode && words[next].before == '"'
        && (next > at + 1 ? words[at + 1].behind == '"' : words[at].behind == '=');
}

class Handler {
public:
    void add(size_t line, const std::vector<Word>& words)
    {
        if (const size_t name = placeOfHandlerName(words);
            name > 0 && name + 1 < words.size() && words[name].name.starts_with("key") && isMessage(words[name].name))
            key_ = words[name + 1].name;
        for (size_t at = 0; at < words.size(); at++)
            if (words[at].isCode && words[at].name == key_ && isComparedWithText(words, at))
                doubtful_.push_back({line, "a key is a number, like 'keyUpArrow' or 'charToAnsi(\"a\")'."});
        for (size_t begin = 0, end; begin < words.size(); begin = end) {
            end = begin + 1;
            while (end < words.size() && !words[end].beginsStatement())
                end++;
            if (isDeclaration(words[begin]) || placeOfHandlerName(words) > begin)
                for (size_t at = begin; at < end; at++)
                    declared_.insert(words[at].name);
            else
                use(line, words, begin, end);
        }
    }

    // Those that it reads, and those to which it gives a value, and no more.
    void addUses(Kept& kept) const
    {
        for (const auto& [name, variable] : variables_)
            if (variable.isRead)
                kept.read.insert(name);
            else if (variable.isSet && !declared_.contains(name))
                kept.unread.insert(name);
    }

    void tell(const Kept& kept, std::vector<DoubtfulName>& doubtful) const
    {
        doubtful.insert(doubtful.end(), doubtful_.begin(), doubtful_.end());
        for (const auto& [name, variable] : variables_) {
            const std::string meant =
                kept.objects.contains(name) ? "Is 'text of field \"" + variable.word + "\"' meant?" : calledHere(name);
            const bool isGivenOnly = variable.isSet && !kept.read.contains(name),
                       isObject =
                           variable.isRead && !variable.isSet && kept.objects.contains(name) && !isOfTheLanguage(name);
            if ((isGivenOnly || isObject) && !meant.empty() && !kept.system.contains(name)
                && !declared_.contains(name)) {
                doubtful.push_back({variable.line,
                                    '\'' + variable.word + "' is a variable of this handler, which "
                                        + (isObject ? "gives it no value. " : "doesn't read it. ") + meant});
                continue;
            }
            const bool isForgotten = variable.isReadUnset && kept.unread.contains(name);
            const bool isSystem = isForgotten || kept.system.contains(name);
            if ((!isSystem && !kept.properties.contains(name)) || declared_.contains(name)
                || (variable.isRead && !variable.isReadUnset) || isOfTheLanguage(name))
                continue;
            doubtful.push_back({variable.line,
                                '\'' + variable.word + "' is a variable of this handler alone. Is "
                                    + (isSystem ? "\"system " + variable.word + "\" missing?"
                                                : "\"" + variable.word + " of ...\" meant, as elsewhere?")});
        }
    }

private:
    // The value comes before the variable that gets it.
    void use(size_t line, const std::vector<Word>& words, size_t begin, size_t end)
    {
        constexpr std::array<std::string_view, 3> setting{"set", "into", "step"};
        constexpr std::array<std::string_view, 5> changing{"increment", "decrement", "after", "before", "onto"};
        std::vector<Variable*> set;
        for (size_t at = begin; at < end; at++) {
            const Word& word = words[at];
            const std::string before = at > 0 ? words[at - 1].name : "";
            if (!word.isCode || word.text.size() == 1 || word.isCall || word.behind == '[' || isProperty(words, at)
                || isNameOfObject(words, at) || before == "send")
                continue;
            Variable& variable = variables_.try_emplace(word.name, Variable{line, word.text}).first->second;
            if ((at == begin && word.behind == '=') || isOneOf(before, setting)) {
                set.push_back(&variable);
                continue;
            }
            variable.isRead |= !isOneOf(before, changing);
            variable.isReadUnset |= !variable.isSet;
        }
        for (Variable* const variable : set)
            variable->isSet = true;
    }

    std::set<std::string> declared_;
    std::map<std::string, Variable> variables_;
    std::string key_;  // what the handler of a key calls it
    std::vector<DoubtfulName> doubtful_;
};

}

std::vector<DoubtfulName> doubtfulVariables(const std::vector<ScriptLine>& lines)
{
    Kept kept;
    std::vector<Handler> handlers;
    bool isInHandler = false;
    size_t indentOfHandler = 0;
    for (size_t n = 0; n < lines.size(); n++) {
        std::vector<Word> words = wordsIn(lines[n].text);
        if (!words.empty() && n > 0 && lines[n - 1].text.ends_with('\\'))
            words[0].before = '\\';
        for (size_t at = 0; at < words.size(); at++)
            if (words[at].isCode && isProperty(words, at))
                kept.properties.insert(words[at].name);
            else if (words[at].before == '"' && words[at].behind == '"'
                     && (isNameOfObject(words, at) || words[0].name == "name"))
                kept.objects.insert(words[at].name);
        if (!words.empty() && words[0].name == "system" && words[0].beginsStatement())
            for (const Word& word : words)
                kept.system.insert(word.name);
        const size_t indent = lines[n].text.find_first_not_of(" \t");
        if (placeOfHandlerName(words)) {
            handlers.emplace_back();
            isInHandler = true;
            indentOfHandler = indent;
        }
        if (isInHandler && lines[n].isScript)
            handlers.back().add(n, words);
        // On one line with its beginning, or below it.
        const bool ends = !words.empty() && (words.front().name == "end" || words.back().name == "end");
        isInHandler &= !ends || indent > indentOfHandler;
    }

    std::vector<DoubtfulName> doubtful;
    for (const Handler& handler : handlers)
        handler.addUses(kept);
    for (const Handler& handler : handlers)
        handler.tell(kept, doubtful);
    std::ranges::stable_sort(doubtful, {}, &DoubtfulName::line);
    return doubtful;
}

}

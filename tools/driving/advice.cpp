// People write what another language has taught them, or plain English. What has another name here stands in the
// reference, and so do the forms of commands. Here is what depends on the words around.

#include "tools/driving/advice.h"

#include "common/types.h"
#include "platform/text.h"
#include "tools/driving/doubtfulnames.h"
#include "tools/driving/reference.h"
#include "tools/driving/scriptwords.h"

#include <regex>

namespace driving {
namespace {

struct Habit {
    const char* form;
    const char* advice;
};

// "»" is where the compiler gave up.
constexpr Habit habits[] = {
    {"^else »if", "Below 'else' another 'if' has a line and an 'end' of its own. Or take 'conditions'."},
    {"\\bthen »", "What follows 'then' stands on lines of its own, up to an 'end'."},
    {"^to (handle|get|set) .*»\\(", "Parameters have no brackets: 'to get area width, height'."},
    {"^(local|system) .*»=", "The value is given on a line of its own: 'x = 5'."},
    {"^(local|system) .*\\w »\\w", "The type stands once, in front: 'local long a, b'."},
    {"\\b(next|previous|prev)»$", "This is a word of the language. A variable needs another name."},
    {"^»end\\b|^end»$", "This 'end' ends nothing."},
    {"^end .*»", "'end' stands alone, or with its handler's name or the first word of its block."},
    {"^exit »", "A loop is left by 'break step', 'break while' or 'break do'."},
    {"^select »?case", "It is 'conditions', with a 'when' for each."},
    {"^(add|make|create|new|insert) (an? )?»?(new )?page", "It is 'send newPage'."},
    {"^add »", "It is 'increment n by 2', and for texts 'put \"a\" after t'."},
    {"^(enable|disable) »", "It is 'enabled of button \"a\" = false'."},
    {"^(text|name|caption|script|size|position|bounds|visible|enabled|checked|font\\w+|\\w+color|rgb\\w+) "
     "»(button|field|page|book|selection|self|target|this|my|\")\\b",
     "'of' stands in front of an object, and '=' in front of the value: 'text of field \"a\" = 5'."},
    {"^do »", "'do' ends with 'until'. So many times is 'step n from 1 to 10'."},
    {"^if .*»in\\b", "It is 'is in', or 'contains'."},
    {"^ask .*»into", "The answer is in 'it' then."},
    {"^(next|previous|first|last) »page", "It is 'go to next page'."},
    {"^draw .*\\d »\\d", "A place is two numbers with a comma: 'from 600,600 to 3000,1200'."},
    {"^(field|button) »|^(put|set) .*(field|button) »",
     "What stands there is 'text of field \"a\"', 'caption of button \"a\"'."},
    {"^(?!if|while|until|when)[^=]* »is\\b", "A value is given by '='."},
    {"^»\\d+ [a-z]", "Lines have no numbers."},
    {"^»([\\d\"].*)?=", "What gets the value stands in front: 'x = 5 + 3'."},
    {"= *(ask|request) »", "It stands on a line of its own. The answer is in 'it' then."},
    {"\"»[\"\\w]", "A quotation mark inside a text is written twice. Texts are joined by '&'."},
    {"\\b(and|or) »[<>=]", "Each side is whole: 'n > 1 and n < 5'."},
    {"\\d »(x|times) ", "It is '2 * 3'."},
    {"'s »", "It is 'caption of button \"a\"'."},
    {"»`", "Texts stand in \"quotation marks\"."},
    {"»not contain", "It is 'not (t contains \"a\")'."},
    {"»not\\b", "It is 'is not'."},
    {"\\bnumber of ", "It is 'itemCount(t)', 'wordCount(t)' or 'charCount(t)'."},
    {"»! *[a-z(]", "It is 'not'."},
    {"»\\|\\|", "It is 'or'."},
    {"»\\?", "It is an 'if' on lines of its own."},
    {"\\w\\d»:\\w\\d", "There are no cells. A list is a text: 'sum(\"1,2,3\")'."},
    {"\\[.*»:", "Parts of a text are 'chars 2 to 4 of t', 'item 2 of t'."},
    {"»:", "No colon stands here."},
    {"»#[0-9a-f]{6}", "Colours are three numbers up to 255: 'rgbFill of self = 255,0,0'."},
    {"^(if|while|until|when) »\\[", "A condition has round brackets, or none."},
    {"»\\[", "A list is a text: '\"1,2,3\"'."},
};

// Only where no word is known from elsewhere.
constexpr Habit vagueHabits[] = {
    {"^draw (an? )?»",
     "What can be drawn are: button, field, line, rectangle, ellipse ... Pictures come by 'importGraphic'."},
    {"^\\w+ »(from|in|at|on) ", "It is 'text of field \"a\"', with 'of'."},
    {"^\\w+»-\\w+ *=|^\\w+ »\\w+ *=", "A name is one word: 'highScore'."},
    {"^\\w+ ?»,.*=", "Each variable gets its value on a line of its own."},
    {"^(request|ask|[^\"]*=).*\" +»[\\w\"]", "Texts are joined by '&'."},
    {"= *[a-z]+ »[a-z]", "Texts stand in \"quotation marks\"."},
    {"\\(.*»;", "What a function takes is parted by commas."},
    {"\\$»|»\\$", "Names have no '$'."},
};

std::string adviceOf(std::span<const Habit> some, const std::string& line)
{
    constexpr size_t longest = 400;  // patterns need stack for each character
    for (const Habit& habit : some)
        if (line.size() < longest && std::regex_search(line, std::regex(habit.form, std::regex::icase)))
            return habit.advice;
    return "";
}

std::string written(const std::string& forms) { return "It is written " + forms + '.'; }

// "==" of "n =" and "= 5".
std::string signsAround(const std::string& before, const std::string& behind)
{
    constexpr const char* others = " \t\"()[],;abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789_";
    return before.substr(before.find_last_of(others) + 1) + behind.substr(0, behind.find_first_of(others));
}

// "t.length", "console.log(x)"
std::string adviceForPoint(const std::vector<Word>& before, const std::vector<Word>& behind)
{
    if (!behind.empty()) {
        if (const std::string here = calledHere(behind[0].name, behind[0].isCall); !here.empty())
            return here;
        if (const std::string here = before.empty() ? "" : calledHere(before.back().name);
            !here.empty() && !isOfTheLanguage(before.back().name))
            return here;
        for (const std::string& forms : {formsOfFunction(behind[0].name), formsOfCommand(behind[0].name)})
            if (!forms.empty())
                return written(forms);
    }
    return "The property comes first: 'text of field \"a\"'.";
}

// From the place back to the beginning.
std::string adviceForWords(const std::vector<Word>& suspects)
{
    for (const Word& word : suspects)
        if (const std::string here = calledHere(word.name, word.isCall); !here.empty())
            return here;
    constexpr size_t shortest = 4;  // commands behind the first word are alike by chance
    for (const Word& word : suspects)
        if (const std::string command = commandLike(word.name);
            !command.empty() && (command.size() >= shortest || &word == &suspects.back()))
            return "Is '" + word.text + "' misspelt? There is '" + command + "'.";
    return "";
}

// Outside texts: opened, less closed.
int openBrackets(const std::string& line)
{
    int open = 0;
    bool isQuoted = false;
    for (const char c : line) {
        isQuoted ^= c == '"';
        open += isQuoted ? 0 : (c == '(') - (c == ')');
    }
    return open;
}

// Nothing is known of the words: the forms of the command tell, or what it is instead of one.
std::string adviceForStatement(const Word& first, bool isNext)
{
    if (const std::string forms = formsOfCommand(first.name); !forms.empty())
        return written(forms);
    if (!isNext)
        return "What stands before it is complete. Between two values stands a sign, like '+' or '&'.";
    if (isOfTheLanguage(first.name) && !isMessage(first.name))
        return "";
    return "'" + first.text + "' is no command. A handler is called by 'send " + first.text + "', a function by 'get "
        + first.text + "(...)'.";
}

}

std::string adviceFor(const std::string& before, const std::string& behind)
{
    const std::string marked = before.substr(std::min(before.find_first_not_of(" \t"), before.size())) + "»" + behind;
    const std::vector<Word> words = wordsIn(before), after = wordsIn(behind);
    const bool isAtWord = !after.empty() && behind.starts_with(after[0].text);
    const bool isBehindWord = !words.empty() && words.back().isCode && words.back().behind == ';';
    if (behind.starts_with('.'))
        return adviceForPoint(words, after);
    if (const std::string advice = adviceOf(habits, marked); !advice.empty())
        return advice;
    if (const std::string here = calledHere(AsciiLower(signsAround(before, behind))); !here.empty())
        return here;
    if (const std::string forms = isAtWord && after[0].isCall ? formsOfFunction(after[0].name)
            : isBehindWord                                    ? formsOfFunction(words.back().name)
                                                              : "";
        !forms.empty())
        return written(forms);
    if (const std::string joined = isBehindWord && isAtWord ? wordOfLanguage(words.back().name + after[0].name) : "";
        joined != AsciiLower(joined))
        return "It is one word: '" + joined + "'.";

    // The word at the place, the two before it, and the first of the line.
    std::vector<Word> suspects(words.rbegin(), words.rend());
    if (isAtWord)
        suspects.insert(suspects.begin(), after[0]);
    std::erase_if(suspects, [](const Word& word) { return !word.isCode; });
    if (suspects.size() > 4)
        suspects.erase(suspects.begin() + 3, suspects.end() - 1);
    // A command of another language tells more than what it is given.
    if (!suspects.empty() && suspects.back().behind != '=' && !isOfTheLanguage(suspects.back().name))
        if (const std::string here = calledHere(suspects.back().name, suspects.back().isCall); !here.empty())
            return here;
    for (const std::string& advice : {adviceForWords(suspects), adviceOf(vagueHabits, marked)})
        if (!advice.empty())
            return advice;
    if (const int open = openBrackets(before + behind); open != 0)
        return open > 0 ? "A bracket isn't closed." : "A closing bracket has no other.";
    return suspects.empty() ? "" : adviceForStatement(suspects.back(), words.size() < 2);
}

std::string trapIn(const std::string& code)
{
    constexpr Habit traps[] = {
        {"\\b(if|while|until|when)\\b[^;]*[<>=][^;]*&&[^;]*[<>=]", "'&&' joins texts. Here it is 'and'."},
        {"\\bround\\([^()]*, *[1-9]\\)", "this rounds to tens or hundreds. Two decimals are 'round(x, -2)'."},
        {"(^|;) *pause ?\\([0-9.]+\\)", "these are hundredths of a second. Is it 'pause 2 seconds'?"},
        {"\\b(fill|stroke)color\\b[^=;]*= *(255, *0, *0\\b|\\d+ *, *(\\d+ *, *)?(10[1-9]|1[1-9]\\d|2\\d\\d)\\b)",
         "red, green and blue go into 'rgbFill' and 'rgbStroke'."},
    };
    static const std::regex mayBeOne("&&|round|pause|color", std::regex::icase);
    return std::regex_search(code, mayBeOne) ? adviceOf(traps, code) : "";
}

}

// People write what another language has taught them, or plain English. What has another name here stands in the
// reference, and so do the forms of commands. Here is what depends on the words around.

#include "tools/driving/advice.h"

#include "common/types.h"
#include "platform/text.h"
#include "tools/driving/doubtfulnames.h"
#include "tools/driving/languagewords.h"
#include "tools/driving/reference.h"
#include "tools/driving/scriptwords.h"

#include <regex>

namespace driving {
namespace {

// One mistake by its looks, and what to say to it. The tables are searched from the top and the
// first match speaks, so a narrow form has to stand above a wider one: '^copy »text' above '^copy
// »', and '»:' below the forms that expect something around the colon.
struct Habit {
    // Searched for anywhere in Place::marked unless it is tied by '^' or '$', and without regard
    // to capitals. It has to be a literal, as adviceOf() keeps a view of it.
    const char* form;
    const char* advice;
};

// "»" is where the compiler gave up.
constexpr Habit habits[] = {
    {"^(ask|request) [\\w ]+»\\?|»://", "Texts stand in \"quotation marks\"."},
    {"^else »if", "Below 'else' another 'if' has a line and an 'end' of its own. Or take 'conditions'."},
    {"^else »when", "'when' stands without 'else'."},
    {"^\\w+ *--»$", "It is 'decrement n'."},
    {"^next »(?!page)\\w+$", "A loop ends with 'end'."},
    {"^end »until", "'until' ends a 'do', without 'end'."},
    {"^to »notify", "It is 'notifyAfter enterPage', without 'to'."},
    {"(= *|to |by |from )\\((-?\\d+ *,? *)+»,", "Places and colours have no brackets: '600,300', '255,0,0'."},
    {"\\b(then|else) »", "What follows 'then' and 'else' stands on lines of its own, up to an 'end'."},
    {"^then»", "'then' stands behind its condition, on the same line."},
    {"»lines? .*\\bof\\b", "A line of a text is 'textline 2 of t'."},
    {"\\b(items?|words?|chars?|characters?|textlines?)( |\\()?\\d* "
     "?»[\\w,\"]|»(items?|words?|chars?|textlines?|first|last) of\\b",
     "A part of a text is 'item 2 of t' or 'last char of t', and 'itemCount(t)' counts them."},
    {"^to (handle|get|set) .*»\\(", "Parameters have no brackets: 'to get area width, height'."},
    {"^(local|system) .*»=", "The value is given on a line of its own: 'x = 5'."},
    {"^(local|system) .*\\w »\\w", "The type stands once, in front: 'local long a, b'."},
    {"^(next|previous|prev|back)»$", "A page is turned by 'go to next page' or 'send back'. A loop ends with 'end'."},
    {"^request [^=]*with .*»,", "It is 'request \"Sure?\" with \"Yes\" or \"No\"'."},
    {"^(request|ask) [^(]*»,", "Texts are joined by '&'."},
    {"^(if|while|until|when) .*(=|\\bis) *\\(\"[^\"]*\" *»,", "Each side is whole: 'n = 1 or n = 2'."},
    {"\\b(next|previous|prev)»$", "This is a word of the language. A variable needs another name."},
    {"^»end\\b|^end»$", "This 'end' ends nothing."},
    {"^end .*»", "'end' stands alone, or with its handler's name or the first word of its block."},
    {"^exit »", "A handler is left by 'break', a loop by 'break step', 'break while' or 'break do'."},
    {"^go to »(next|previous|first|last)$", "It is 'go to next page'."},
    {"^if [^»]* »(?!not|is\\b)\\w+( of [^=]*)? *=",
     "What follows the condition stands on lines of its own, up to an 'end'."},
    {"^select »?case", "It is 'conditions', with a 'when' for each."},
    {"^(add|make|create|new|insert) (an? )?»?(new )?page", "It is 'send newPage'."},
    {"= *to »(handle|get|set)\\b",
     "A script stands below its '=', and each of its lines begins with a bar: '| to handle ...'."},
    {"^from »", "Functions are there without 'import'."},
    {"^(print|answer|display|output|tell|popup) »?\"", "It is 'request \"Hello\" & x'."},
    {"^show \".*»in\\b", "It is 'text of field \"a\" = \"Hello\"'."},
    {"^when .*(click|press)", "It is 'to handle buttonClick'."},
    {"^when .*(open|load|start)", "It is 'to handle enterPage'."},
    {"^with »", "Each property names its object: 'fontSize of selection = 18'."},
    {"\\bpage (=|is) »(first|last)\\b", "It is 'if this page = last page'."},
    {"»(isn|aren|doesn)'t\\b", "It is 'is not'."},
    {"^[^=]+ »[-+*/] *\\d+$", "A value is changed by 'increment n by 2', or 'n = n * 2'."},
    {"^transition [\\w ]*»", "An effect is a text: 'transition \"wipe left fast\" to next page'."},
    {"^pause \\d*»,", "Decimals have a point: '0.5'."},
    {"^step .*»step *\\d", "It is 'step n from 1 to 10 by 2'."},
    {"^if .*(=|is) *(\\w+|\"[^\"]*\") *», *\\w+ \\w",
     "What follows the condition stands on lines of its own, up to an 'end'."},
    {"^(if|while|until) .*(=|is) *(\\w+|\"[^\"]*\") *»,", "Each side is whole: 'n = 1 or n = 2'."},
    {"= *\\w+'s »", "Texts stand in \"quotation marks\"."},
    {"^go to \\d+»,", "An object is moved by 'move self to 600,300'."},
    {"^remove »(\"|item|word|char|textline)", "A part of a text goes by 'clear item 2 of t'."},
    {"^(insert|append) »\"", "It is 'push \"a\" onto list', or 'put \",a\" after list'."},
    {"^focus »", "It is 'focus = field \"a\"'."},
    {"^sort »", "Pages are sorted by 'sort by text ...', a list by 'sortList(t)', lines by 'sortTextlines(t)'."},
    {"^save »text|^save .*»to *\"", "It is 'writeFile t to \"a.txt\"', between 'createFile' and 'closeFile'."},
    {"^copy »text", "It is 'select text of field \"a\"', and then 'send copy'."},
    {"^copy »", "An object is copied by 'get copyObject(button \"a\", this page)'."},
    {"\\ball »?(buttons|fields|objects|pages)\\b", "All that a page has are 'objects of this page'."},
    {"»for [\\d.]+ *s", "It is 'pause 2 seconds', on a line of its own."},
    {"\\bis (not )?(an? )?»number", "It is 'isType(real, x)'."},
    {"^page »\"", "It is 'name of this page = \"map\"', or 'go to page \"map\"'."},
    {"^(click|press) »", "It is 'send buttonClick to button \"a\"'."},
    {"=.* »\\w+ of [^=]*=", "Each statement has a line of its own."},
    {"^»- ", "Comments begin with two hyphens: '-- a comment'."},
    {"^to (handle|get|set) \\w+»-", "A name is one word: 'highScore'."},
    {"^(?!draw|import|save).*»as (\"|')",
     "A value gets its form on a line of its own: 'format date d as \"d.m.yyyy\"'."},
    {"^add »(?!.*\\bmenu)", "It is 'increment n by 2', and for texts 'put \"a\" after t'."},
    {"^(enable|disable) »", "It is 'enabled of button \"a\" = false'."},
    {"^(text|name|caption|script|size|position|bounds|visible|enabled|checked|font\\w+|\\w+color|rgb\\w+) "
     "»(button|field|page|book|selection|self|target|this|my|\")\\b",
     "'of' stands in front of an object, and '=' in front of the value: 'text of field \"a\" = 5'."},
    {"^do »", "'do' ends with 'until'. So many times is 'step n from 1 to 10'."},
    {"^if .*»in\\b", "It is 'is in', or 'contains'."},
    {"^step .*»(step|by) *-", "Backwards is 'step n from 10 to 1 by -1'."},
    {"^ask .*»into", "The answer is in 'it' then."},
    {"^(next|previous|first|last) »page", "It is 'go to next page'."},
    {"^draw .*\\d »\\d", "A place is two numbers with a comma: 'from 600,600 to 3000,1200'."},
    {"^(field|button) »|^(put|set|increment|decrement) (.* )?(field|button) »",
     "What stands there is 'text of field \"a\"', 'caption of button \"a\"'."},
    {"^(?!if|while|until|when)[^=]* »is\\b", "A value is given by '='."},
    {"^»\\d+ [a-z]", "Lines have no numbers."},
    {"^»([\\d\"].*)?=", "What gets the value stands in front: 'x = 5 + 3'."},
    {"(= *|^(if|while|until) \\(?)(ask|request) »", "It stands on a line of its own. The answer is in 'it' then."},
    {"\\b(button|field|recordField|comboBox|line|rectangle|ellipse|group|stage|page|viewer) +(\"[^\"]*\"|\\w+) "
     "*»[-&+*]",
     "A name or number that is worked out stands in brackets: 'field (\"a\" & n)', 'page (n + 1)'."},
    {"= *(increment|decrement|put|set|push|pop|format) »", "It stands on a line of its own: 'increment n'."},
    {"[-+*/&,]»$", "A statement goes on in the next line if this one ends with '\\'."},
    {"\"»[\"\\w]", "A quotation mark inside a text is written twice. Texts are joined by '&'."},
    {"\\d »\\d", "A number has no blanks, and a comma parts two: '600,300'."},
    {"\\b(and|or) »[<>=]", "Each side is whole: 'n > 1 and n < 5'."},
    {"\\d »(x|times) ", "It is '2 * 3'."},
    {"'s »", "It is 'caption of button \"a\"'."},
    {"»`", "Texts stand in \"quotation marks\"."},
    {"»not contain", "It is 'not (t contains \"a\")'."},
    {"»does not contain", "It is 'not (t contains \"a\")'."},
    {"»not\\b", "It is 'is not'."},
    {"\\bnumber of ", "It is 'itemCount(t)', 'wordCount(t)' or 'charCount(t)'."},
    {"»! *[a-z(]", "It is 'not'."},
    {"»\\|\\|", "It is 'or'."},
    {"»\\?", "It is an 'if' on lines of its own."},
    {"\\d»:\\d", "A time is a text, '\"12:00\"', which 'format time t as \"seconds\"' makes a number."},
    {"[a-z]\\d»:[a-z]\\d", "There are no cells. A list is a text: 'sum(\"1,2,3\")'."},
    {"\\[.*»:", "Parts of a text are 'chars 2 to 4 of t', 'item 2 of t'."},
    {"»:", "No colon stands here."},
    {"»#[0-9a-f]{6}", "Colours are three numbers up to 255: 'rgbFill of self = 255,0,0'."},
    {"^(if|while|until|when) »\\[", "A condition has round brackets, or none."},
    {"»\\[|= *»\\{|^\\w+ *= *\\(.*»,", "A list is a text: '\"1,2,3\"'."},
};

// Only where no word is known from elsewhere.
constexpr Habit vagueHabits[] = {
    {"\\bthis »(?!page|book|background|window|viewer|hotword)\\w", "The script's own object is 'self'."},
    {"^(ask|request) \\w+( \\w+)+ ?»\\w", "Texts stand in \"quotation marks\"."},
    {"^draw (an? )?»",
     "What can be drawn are: button, field (for texts), line, rectangle, ellipse ... Pictures come by "
     "'importGraphic'."},
    {"^\\w+ »(from|in|at|on) ", "It is 'text of field \"a\"', with 'of'."},
    {"^\\w+»-\\w+ *=|^\\w+ »\\w+ *=", "A name is one word: 'highScore'."},
    {"^\\w+ ?»,.*=", "Each variable gets its value on a line of its own."},
    {"^(request|ask|[^\"]*=).*\" +»[\\w\"]", "Texts are joined by '&'."},
    {"= *[a-z]+( [a-z]+)* »[a-z]", "Texts stand in \"quotation marks\"."},
    {"^\\w+ »\\w+ \\w+ \\w+[\\w ,']*[.!?]?$", "Texts stand in \"quotation marks\", and comments behind '--'."},
    {"\\(.*»;", "What a function takes is parted by commas."},
    {"\\$»|»\\$", "Names have no '$'."},
};

// A line of this length or more gets nothing from the two tables. The rules that go by words still
// answer.
constexpr size_t longest = 400;  // of lines: patterns need stack for each character

// Answers the advice of the first form found in the line, or an empty text. That is what empty
// means in all the rules below: nothing to say, ask the next one.
std::string adviceOf(std::span<const Habit> some, const std::string& line)
{
    // A pattern is compiled when it is first needed and kept from then on. try_emplace() builds no
    // regex when the form is already there, so later mistakes cost a search and no compiling.
    static std::map<std::string_view, std::regex> forms;
    for (const Habit& habit : some)
        if (line.size() < longest
            && std::regex_search(line, forms.try_emplace(habit.form, habit.form, std::regex::icase).first->second))
            return habit.advice;
    return "";
}

// Where the compiler gave up.
struct Place {
    // Not copied: the caller's names have to live as long as the Place.
    const OwnNames& own;
    std::string before, behind;
    std::string marked;              // the line from its first word on, with "»" there
    std::vector<Word> words, after;  // in front of it, and from there on
    // This and 'at' point into the two vectors above and may both be null, so each rule has to ask
    // before it uses them.
    const Word* last = nullptr;      // the word right in front of it, if there is one
    const Word* at = nullptr;        // the one that begins there

    // The indent is cut off so that '^' in a form means the first word: "  to " and "notify"
    // become "to »notify". A line of blanks alone in front leaves just the mark and what is behind
    // it.
    Place(const std::string& before, const std::string& behind, const OwnNames& own)
        : own(own),
          before(before),
          behind(behind),
          marked(before.substr(std::min(before.find_first_not_of(" \t"), before.size())) + "»" + behind),
          words(wordsIn(before)),
          after(wordsIn(behind))
    {
        // Stays null when the text in front ends with something other than a word of code, such as
        // a quoted text. words.back() may then still exist, but isn't right before the place.
        if (!words.empty() && words.back().isCode && words.back().behind == ';')
            last = &words.back();
        // With a blank or a sign at the place there can be words in 'after' and still none that
        // begins here.
        if (!after.empty() && behind.starts_with(after[0].text))
            at = &after[0];
    }
    // A copy's pointers would lead into the vectors of the one it was made from.
    Place(const Place&) = delete;
    Place& operator=(const Place&) = delete;

    // Looks by 'name', which is also the key for own.at(). 'text' is what messages show.
    bool isOwn(const Word& word) const { return own.contains(word.name); }
};

// Takes the empty answer of a search as it is and stays silent, so callers needn't ask first.
std::string misspelt(const Word& word, const std::string& like)
{
    return like.empty() ? "" : "Is '" + word.text + "' misspelt? There is '" + like + "'.";
}

// Names of one letter are variables.
std::string nameHere(const Word& word) { return word.text.size() > 1 ? calledHere(word.name, word.isCall) : ""; }

// "t.length", "console.log(x)"
std::string forPoint(const Place& place)
{
    // This rule is the first one, and once there is a point it has an answer in any case. No later
    // rule sees such a line.
    if (!place.behind.starts_with('.'))
        return "";
    if (!place.after.empty()) {
        const Word& next = place.after[0];
        const std::string name = place.words.empty() ? "" : place.words.back().name;
        // What stands behind the point tells most, so it is asked first: for "console.log(x)" that
        // is 'log' and then 'console'. A word of the language in front of the point is left out,
        // since it is right as it stands.
        for (const std::string& advice :
             {calledHere(next.name, next.isCall), isOfTheLanguage(name) ? "" : calledHere(name), howToWrite(next.name)})
            if (!advice.empty())
                return advice;
    }
    return "The property comes first: 'text of field \"a\"'.";
}

// What the property can be that this gives a value.
std::string valuesFor(const std::vector<Word>& words)
{
    // Looks at the start of the line alone: the first word must be followed by '=' or by the word
    // 'of'.
    if (words.empty() || (words[0].behind != '=' && (words.size() < 2 || words[1].name != "of")))
        return "";
    const std::string values = propertyCalled(words[0].name).values;
    // What begins with "a text:" is passed over. The rest becomes a whole sentence, which
    // forValue() searches again.
    return values.empty() || values.starts_with("a text:") ? "" : '\'' + words[0].text + "' takes " + values + '.';
}

// "textAlignment of self = middle"
std::string forValue(const Place& place)
{
    const std::string values = valuesFor(place.words);
    // Speaks only when the compiler stopped right behind "= ", and when the values begin with a
    // quotation mark, so that the sentence has "takes '" in it. For other values the later rules
    // know more.
    return place.at && place.marked.find("= »") != place.marked.npos && values.find("takes '") != values.npos ? values
                                                                                                              : "";
}

// The word that is first, or right before the place, is a handler of the author's own.
std::string forOwnHandler(const Place& place)
{
    // In a line where placeOfHandlerName() finds something, the author's names are left alone by
    // this rule.
    if (place.words.empty() || placeOfHandlerName(place.words))
        return "";
    // The kinds asked for in this file are "get", "handle" and "=". at() throws for a name that
    // isn't there, so isOwn() comes first.
    const auto kindOf = [&](const Word& word) { return place.isOwn(word) ? place.own.at(word.name) : ""; };
    const Word& first = place.words.front();
    // With a function 'area' of the author's own, "x = area »5" is told about brackets. Only the
    // word right before the place counts here, while a handler is looked for at the start of the
    // line.
    if (place.last && kindOf(*place.last) == "get")
        return "What a function takes stands in brackets: '" + place.last->text + "(...)'.";
    return kindOf(first) == "handle" && first.behind != '=' ? "A handler is called by 'send " + first.text + "'." : "";
}

std::string forFunction(const Place& place)
{
    // The word before the place goes first: the compiler often stops at what follows the function,
    // not at its name. 'at' is asked only when there is none before.
    const Word* const word = place.last ? place.last : place.at;
    if (!word || formsOfFunction(word->name).empty())
        return "";
    // The sentence in front is added when the function is the only word before the place, and so
    // begins the line.
    return (place.last && place.words.size() == 1 ? "A function stands behind 'get' or '='. " : "")
        + howToWrite(word->name);
}

// Stands behind the rules that know the author's names and the functions, as a form sees nothing
// but characters.
std::string forHabit(const Place& place) { return adviceOf(habits, place.marked); }

// "==" of "n =" and "= 5".
std::string forSigns(const Place& place)
{
    constexpr const char* others = " \t\"()[],;abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789_";
    // The two halves are cut at the nearest blank, bracket, letter or digit. If nothing of that
    // kind stands in front, npos + 1 is 0 and the whole text is taken. A half can be empty, and
    // then the other one is the sign.
    const std::string sign = AsciiLower(place.before.substr(place.before.find_last_of(others) + 1)
                                        + place.behind.substr(0, place.behind.find_first_of(others)));
    const std::string here = calledHere(sign);
    constexpr std::string_view beginning = "Here it";
    // Words that begin with "Here it" get the sign as their subject, so "Here it is ..." becomes
    // "'==' is ...". A single character keeps the sentence as it was.
    return sign.size() > 1 && here.starts_with(beginning) ? '\'' + sign + '\'' + here.substr(beginning.size()) : here;
}

// "font size", "import graphic"
std::string forOneWord(const Place& place)
{
    // Only a word with a capital inside counts, as in 'fontSize' from "font size". One in small
    // letters equals its own lower case and is passed over, and so is the empty answer for an
    // unknown word.
    if (place.last && place.at)
        if (const std::string word = wordOfLanguage(place.last->name + place.at->name); word != AsciiLower(word))
            return "It is one word: '" + word + "'.";
    // The second try joins the first two words of the line, wherever the compiler stopped, and
    // needs both in front of the place.
    return place.words.size() > 1 ? howToWrite(place.words[0].name + place.words[1].name) : "";
}

// "bounds ellipse "a""
std::string forMissingOf(const Place& place)
{
    // The word in front must be a property that something has, and the one behind it an object or
    // a name of the author's own. Otherwise a missing 'of' is too bold a guess.
    return place.last && place.at && !propertyCalled(place.last->name).owners.empty()
            && (isObject(place.at->name) || place.isOwn(*place.at))
        ? "'of' is missing: '" + place.last->text + " of " + place.at->text + "'."
        : "";
}

// Three cases, from the surest on: a name written as two words, a line that looks like a handler's
// name and gets no advice, and a word that resembles a known one.
std::string forMisspeltWord(const Place& place)
{
    // From "high »score = 5" comes 'highScore'. Neither half may be a word of the language, and
    // the first must not be known from elsewhere, since it then has better advice waiting in
    // forOtherName().
    if (place.words.size() == 1 && place.last && place.at && place.at->behind == '='
        && !isOfTheLanguage(place.last->name) && !isOfTheLanguage(place.at->name)
        && calledHere(place.last->name).empty()) {
        std::string second = place.at->text;
        // toupper() takes no negative values, and a char above 127 can be one. Hence the cast.
        second[0] = char(std::toupper(uint8_t(second[0])));
        return "A name is one word: '" + place.last->text + second + "'.";
    }
    if (place.words.size() == 1 && place.before.ends_with("()"))
        return "";  // more likely a handler's name
    // The word before the place is a suspect only inside a line and when another word or number
    // follows at once.
    const bool isInside = place.words.size() > 1 && !place.behind.empty() && std::isalnum(uint8_t(place.behind[0]));
    // What stands behind 'send' can be a name that is still to be written, and is not taken for a
    // slip.
    const bool isNew = place.words.size() > 1 && place.words[place.words.size() - 2].name == "send";
    // The word at the place is asked before the one in front of it. Null and the author's own
    // names give an empty text, and the loop goes on.
    for (const Word* const word : {place.at, isInside && !isNew ? place.last : nullptr})
        if (const std::string like = !word || place.isOwn(*word) ? "" : wordLike(word->name); !like.empty())
            return misspelt(*word, like);
    return "";
}

// The word at the place, the two before it, and the first of the line. None that is in its place, as in "next page".
std::vector<Word> suspectsOf(const Place& place)
{
    std::vector<Word> all = place.words;
    // Takes one word more than is suspected, so that the loop below can see what follows the one
    // at the place. resize() cuts it off again.
    if (place.at)
        all.insert(all.end(), place.after.begin(),
                   place.after.begin() + std::min<ptrdiff_t>(2, std::ssize(place.after)));
    // In "go to next page" the 'next' has its object behind it and is no suspect. isCode is only
    // borrowed as a mark for the removal below. The first word is never marked, as the count
    // starts at 1.
    for (size_t n = 1; n + 1 < all.size(); n++)
        if (isOfTheLanguage(all[n].name) && !all[n].isCall
            && (isObject(all[n + 1].name) || (all[n + 1].isQuoted && !isObject(all[n].name))))
            all[n].isCode = false;
    all.resize(place.words.size() + (place.at != nullptr));
    // From here on the nearest word comes first and back() is the one furthest to the front, which
    // the callers take for the start of the statement.
    std::ranges::reverse(all);
    std::erase_if(all, [](const Word& word) { return !word.isCode; });
    // Keeps the three nearest and the first of the line: of seven words those with index 0, 1, 2
    // and 6.
    if (all.size() > 4)
        all.erase(all.begin() + 3, all.end() - 1);
    return all;
}

std::string forOtherName(const Place& place)
{
    std::vector<Word> suspects = suspectsOf(place);
    // Variables of the author's own are no suspects, but handlers and functions stay.
    std::erase_if(suspects, [&](const Word& word) { return place.isOwn(word) && place.own.at(word.name) == "="; });
    if (suspects.empty())
        return "";
    // A command of another language tells more than what it is given.
    const Word& first = suspects.back();
    // A first word that gets a value is a variable, and one of the language is right there, so
    // neither is asked at this point.
    if (const std::string here = first.behind == '=' || isOfTheLanguage(first.name) ? "" : nameHere(first);
        !here.empty())
        return here;
    for (const Word& word : suspects)
        if (word.name != "for" || &word == &first)  // "search for"
            if (const std::string here = nameHere(word); !here.empty())
                return here;
    constexpr size_t shortest = 4;  // words behind the first one are alike by chance
    // Looks for slips in commands. The first word may be of any length. One behind it must have
    // four letters or more, and the command it resembles must have no forms listed.
    for (const Word& word : suspects)
        if (const std::string command = commandLike(word.name);
            !command.empty() && (&word == &first || (word.name.size() >= shortest && formsOfCommand(command).empty())))
            return misspelt(word, command);
    return "";
}

// Asked after forOtherName(), so these wider forms get only lines in which no word was recognized.
std::string forVagueHabit(const Place& place) { return adviceOf(vagueHabits, place.marked); }

std::string forBracket(const Place& place)
{
    int open = 0;
    bool isQuoted = false;
    for (const char c : place.before + place.behind) {
        // A quotation mark written twice inside a text switches off and on again, so the brackets
        // in that text still don't count.
        isQuoted ^= c == '"';
        // Only the sum is kept: ")(" comes to 0 and gets no advice.
        open += isQuoted ? 0 : (c == '(') - (c == ')');
    }
    return open > 0 ? "A bracket isn't closed." : open < 0 ? "A closing bracket has no other." : "";
}

std::string forSecondStatement(const Place& place)
{
    // Shorter ones, like "to", stand inside others.
    const auto isCommand = [](const Word& word) { return word.name.size() > 2 && !formsOfCommand(word.name).empty(); };
    // What follows must begin right at the place, or behind a comma there.
    const bool isNext = !place.words.empty() && !place.after.empty() && (place.at || place.behind.starts_with(','));
    // Two ways to meet a second command: the compiler took it in as the last word before the
    // place, or stopped in front of it. The first way needs more than one word, or the line's own
    // command would count.
    return (place.words.size() > 1 && place.words.back().isCode && isCommand(place.words.back()))
            || (isNext && isCommand(place.after[0]))
        ? "Each statement has a line of its own."
        : "";
}

// Nothing is known of the words: the forms of the command tell, or what it is instead of one.
std::string forStatement(const Place& place)
{
    // The last rule. It has an answer whenever a suspect is left, so a rule added behind it would
    // hardly be reached.
    const std::vector<Word> suspects = suspectsOf(place);
    if (suspects.empty())
        return "";
    const Word& first = suspects.back();
    if (!formsOfCommand(first.name).empty())
        return howToWrite(first.name);
    // Several words were accepted, so the start is no longer in doubt and the fault lies between
    // two values. This has to come before the questions about the first word, which take it for
    // the whole trouble.
    if ((place.words.size() > 1 && !first.isCall) || first.behind == '=')
        return "What stands before it is complete. Between two values stands a sign, like '*' or '&'.";
    // A property written like a function, as in 'text(x)'.
    if (first.isCall && !propertyCalled(first.name).owners.empty())
        return "It is '" + first.text + " of ...', without brackets.";
    if (!formsOfFunction(first.name).empty())
        return "'" + first.text + "' is a function, and stands behind 'get' or '='.";
    // With brackets it isn't taken for a message but falls through to the last answers.
    if (isMessage(first.name) && !first.isCall)
        return "'" + first.text + "' is a message: 'send " + first.text + "'.";
    if (isOfTheLanguage(first.name) && !first.isCall)
        return "'" + first.text + "' is no command. What has a value gets it by '=': 'x = 5'.";
    // Tried late, because it goes by parts of a word and can hit by chance.
    if (const std::string here = calledInParts(first.text); !here.empty())
        return here;
    return "'" + first.text + "' is no command. A handler is called by 'send " + first.text + "', a function by 'get "
        + first.text + "(...)'.";
}

}

// Takes the line in two pieces, cut where the compiler stopped, and answers one sentence or an
// empty text. The first rule with an answer wins, so the order of the rules is part of what they
// mean: the later ones count on the earlier having had nothing to say.
std::string adviceFor(const std::string& before, const std::string& behind, const OwnNames& own)
{
    // The surest come first.
    constexpr std::string (*rules[])(const Place&) = {
        forPoint,     forValue,        forOwnHandler, forFunction,   forHabit,   forSigns,           forOneWord,
        forMissingOf, forMisspeltWord, forOtherName,  forVagueHabit, forBracket, forSecondStatement, forStatement,
    };
    const Place place(before, behind, own);
    if (place.words.empty() && place.at && place.at->behind == '=')
        return "";  // a name that can be none
    // The rules share nothing but the Place, which none of them changes.
    for (const auto rule : rules)
        if (const std::string advice = rule(place); !advice.empty())
            return advice;
    return "";
}

// For an error that comes with a message and a line but no place in it. Unlike adviceFor() it
// collects several sentences, those drawn from the line first and the cause of the error itself
// last.
std::vector<std::string> adviceForError(const std::string& error, const std::string& line)
{
    // True if one of the parts stands in the message, with the same capitals.
    const auto says = [&error](std::initializer_list<const char*> some) {
        return std::ranges::any_of(some, [&](const char* part) { return error.find(part) != error.npos; });
    };
    const std::vector<Word> words = wordsIn(line);
    std::vector<std::string> all;
    // Looks for the word of the line that the message names, either as " x." or in quotation
    // marks. Calls and words of the language can't be what has no value.
    const auto unset = std::ranges::find_if(words, [&](const Word& word) {
        return word.isCode && !word.isCall && !isOfTheLanguage(word.name)
            && (error.find(' ' + word.text + '.') != error.npos || error.find('"' + word.text + '"') != error.npos);
    });
    // A name known from another language is explained as such. To say that it has no value would
    // lead the author to give it one.
    if (unset != words.end() && !calledHere(unset->name).empty())
        all.push_back(calledHere(unset->name));
    else if (unset != words.end())
        all.push_back("'" + unset->text
                      + "' has no value there: a text needs its quotation marks, and what is to outlast"
                      + " its handler is '" + unset->text + " of this book'.");
    // Finds "text = 5" with no object named, at the beginning of a statement or of a line.
    const auto given = std::ranges::find_if(
        words, [](const Word& word) { return (word.beginsStatement() || word.before == '\n') && word.behind == '='; });
    if (given != words.end() && !propertyCalled(given->name).owners.empty())
        all.push_back("'" + given->text + "' alone is that of the script's own object: it is '" + given->text
                      + " of selection', and a variable needs another name.");
    // Returns at once and drops what was collected: the quotation marks explain the whole error.
    for (const Word& word : words)
        if (word.isQuoted && says({"Not a valid color"}) && error.find(' ' + word.text + '.') != error.npos
            && isOfTheLanguage(word.name))
            return {"The names of colours stand without quotation marks: '" + word.text + "'."};
    // Can add an empty text, when the line doesn't begin with a property or its values aren't
    // told. It is taken out below.
    if (says(
            {"Not a valid ", "Outside the range", "is not valid in this context", "is out of range", "File not found"}))
        all.push_back(valuesFor(words));
    if (says({"Property not supported"})) {
        // Looks back at the word before, so it has to be given a word inside 'words' and no copy.
        // The test for the first one must come before it. A property behind 'of' is passed over.
        const auto isIt = [&](const Word& word) {
            return word.isCode && (&word == words.data() || (&word)[-1].name != "of")
                && !propertyCalled(word.name).owners.empty();
        };
        // Prefers a property whose 'behind' isn't 'o'. Only when there is no such one does the
        // second search take any that fits.
        auto property = std::ranges::find_if(words, [&](const Word& word) { return isIt(word) && word.behind != 'o'; });
        if (property == words.end())
            property = std::ranges::find_if(words, isIt);
        if (property != words.end())
            all.push_back("These have a '" + property->text + "': " + propertyCalled(property->name).owners + '.');
    }
    // Has to happen before all.empty() is asked below, or an empty text would pass for advice.
    std::erase(all, "");
    // "Hello, " is neither a place nor a decimal number.
    constexpr std::string_view number = "Not a number: ";
    // Without the phrase this adds to npos and gives a meaningless index. isText asks for the
    // phrase first and then never uses it.
    const size_t value = error.find(number) + number.size();
    // A value that begins with a letter is a text, and causeOf() is asked with a fixed message in
    // place of the author's own words. Messages with " id " keep their wording.
    const bool isText = says({"Not a number: "}) && std::isalpha(uint8_t(error[value])) && !says({" id "});
    // For "Outside the range" the general cause is left out once something more exact was found.
    if (all.empty() || !says({"Outside the range"}))
        all.push_back(causeOf(isText ? "Not a number: text." : error));
    // causeOf() may have had nothing to say either. The list can therefore come back empty.
    std::erase(all, "");
    return all;
}

}

// Lines that compile, and do something else than they seem to. What depends on more than the line is told elsewhere.

#include "tools/driving/advice.h"

#include "common/types.h"
#include "platform/text.h"
#include "tools/driving/doubtfulnames.h"
#include "tools/driving/languagewords.h"
#include "tools/driving/scriptwords.h"

#include <regex>
#include <vector>

namespace driving {
namespace {

using Found = std::smatch;

// The forms that use this allow six digits at most, so std::stoi can't overflow. Ask only for
// groups that take part in each match, as an empty one would throw.
int number(const Found& found, size_t n) { return std::stoi(found[n]); }

// The form lets no negative 'by' through. So 'from 10 to 1' arrives here and 10 > 1 holds, while
// 'from 10 to 1 by -1' doesn't match in the first place.
bool countsDown(const Found& found, const OwnNames&) { return number(found, 1) > number(found, 2); }
// Compares the third number with the first and the fourth with the second. In '600,600,500,300'
// the right edge would lie left of the left one, so a width must be meant. '100,100,500,300'
// passes, since these can be edges.
bool isWidth(const Found& found, const OwnNames&)
{
    return number(found, 3) < number(found, 1) || number(found, 4) < number(found, 2);
}
// If the first text doesn't contain the second, there is nothing to replace, as in
// 'replaceString("a", "b", t)'. The comparison is exact, capitals included.
bool replacesNothing(const Found& found, const OwnNames&) { return found[1].str().find(found[2]) == std::string::npos; }
// A name counts only if `own` has it with an entry other than "="; an unknown one brings no
// advice.
bool isHandler(const Found& found, const OwnNames& own)
{
    const auto name = own.find(inSmallLetters(found[1]));
    return name != own.end() && name->second != "=";
}
// 'a = b = 3' can be a real comparison if b already means something, so the advice is kept for
// names that neither `own` nor the language knows.
bool isOther(const Found& found, const OwnNames& own)
{
    const std::string name = inSmallLetters(found[1]);
    return !own.contains(name) && !isOfTheLanguage(name);
}
bool isNoPath(const Found& found, const OwnNames&)
{
    // Built at the first call and kept, as compiling a regex is slow.
    static const std::regex paths("\\b[a-z]:\\\\|\\.\\w{2,4}\"|file|path|book|import|clip|folder|director",
                                  std::regex::icase);
    // Prefix, match and suffix together are the whole line, so a sign of a path anywhere in it
    // counts: the '\n' in "c:\new.bmp" is no attempt at a new line.
    return !std::regex_search(found.prefix().str() + found.str() + found.suffix().str(), paths);
}

// `clue` and `form` have to agree, because a form isn't tried on a line that lacks its clue.
// Without isMeant a match is enough; with it, the match has to pass that test as well.
struct Trap {
    const char* clue;  // stands in each such line, in small letters
    const char* form;
    const char* advice;
    bool (*isMeant)(const Found&, const OwnNames&) = nullptr;
};

// Three traps give this advice, so its wording has to fit a comparison, an assignment and 'word 1
// of field "a"' alike.
constexpr const char* textOfField = "what stands in a field is 'text of field \"a\"'.";
constexpr const char* joined = "texts are joined by '&': '\"Hello\" && who'.";
constexpr const char* eachSide = "each side is whole: 'n > 1 and n < 5'.";

// For what remains of a line without comments and what is quoted.
constexpr Trap inCode[] = {
    {"&&", "\\b(if|while|until|when)\\b[^;]*[<>=][^;]*&&[^;]*[<>=]", "'&&' joins texts. Here it is 'and'."},
    {"<", "[<>]=? *\\w+ *<", eachSide},
    {">", "[<>]=? *\\w+ *>", eachSide},
    {"ield \"", "\\b(if|while|until|when|and|or|not) *\\(? *(field|recordField) \"\" *(=|<|>|is|contains) *(\"|\\d)",
     textOfField},
    {"ield \"", "\\b(text|caption) of [^=;]*=([^;]*&)? *(field|recordField) \"\" *(&|;|$)", textOfField},
    {"ield \"", "\\b(item|word|char|character|textline)s? +\\w+( to \\w+)? of (field|recordField) \"\"", textOfField},
    {" is ",
     "\\b(if|while|until|when|and|or|not) *\\(? *\\w+ *(\"\"|self|target) is (not "
     ")?(visible|hidden|enabled|checked)\\b",
     "the property stands in front: 'if checked of button \"a\"', 'if not visible of field \"a\"'."},
    {"\",", "\\b(text|caption) of [^=;(<>]*=[^;(]*\"\" *, *\\w", "texts are joined by '&'. A comma makes a list."},
    {", \"", "\\b(text|caption) of [^=;(<>]*=[^;(]*\\w *, *\"\"", "texts are joined by '&'. A comma makes a list."},
    {"f\"", "[=&(,] *f\"", joined},
    {"=", "(?:^|;) *\\w+ *= *([a-z]\\w*) *= *(?:\\d+|\"\"|null|true|false) *(?:;|$)",
     "the second '=' compares. Each variable gets its value on a line of its own.", isOther},
    {"name", "(^|;) *name *= *it *(;|$)",
     "this gives the script's own object another name. A variable is called otherwise: 'who = it'."},
    {"x", "\\bto handle (button\\w*|mouse\\w*) x *, *y\\b",
     "the first value is the whole place: 'to handle buttonDown place', and 'item 1 of place'."},
    {"new ", "(^|;) *new +(button|field|recordField|comboBox|line|rectangle|ellipse|group|stage)\\b",
     "it is 'draw button from 600,600 to 3000,1200'."},
    {"new ", "(^|;) *new +viewer +\"\"",
     "a new viewer has no name yet: 'new viewer', and then 'name of it = \"map\"'."},
    {"page", "(^|;) *page *= *\"\" *(;|$)", "this is a variable. A page is turned by 'go to page \"map\"'."},
    {"page", "\\b(if|while|until|when|and|or|not) *\\(? *page *(=|<>|is) *(not )?\"\"", "it is 'name of this page'."},
    {"this ", "\\b(text|caption) of [^=;]*=[^;]*& *this (page|book|background) *(&|;|$)",
     "this shows 'Page id 1 of Book ...'. Its name is 'name of this page'."},
    {"return", "& *return *(&|;|$)", "a new line is '\"one\" & CRLF & \"two\"'."},
    {"to handle notify", "\\bto handle (notifyBefore|notifyAfter) +\\w",
     "it is 'notifyBefore enterPage' or 'notifyAfter enterPage', without 'to handle'."},
    {"button \"", "\\b(if|while|until|when|and|or|not) *\\(? *button \"\" *(=|is) *(true|false|\"\")",
     "whether it is chosen is 'checked of button \"a\"'."},
    {"page number", "[=&] *page number *(&|;|$)", "it is 'pageNumber of this page'."},
    {"number of", "\\bnumber of (pages|items|words|chars|characters|textlines|lines)\\b",
     "it is 'pageCount of this book', 'itemCount(t)', 'wordCount(t)' or 'charCount(t)'."},
    {"0,", "[*/^] *0,[1-9]", "decimals have a point: '0.5'."},
    {"(", "\\b(round|truncate|floor|ceiling|abs|sqrt)\\(\\d+,\\d", "decimals have a point: '3.5'."},
    {"round(", "\\bround\\([^()]*(/|\\d\\.\\d)[^()]*, *[12]\\)",
     "this rounds to tens or hundreds. Two decimals are 'round(x, -2)'."},
    {"step ", "\\bstep \\w+ from (\\d{1,6}) to (\\d{1,6})( by [1-9]\\d*)? *(;|$)",
     "this never runs: backwards is 'step n from 10 to 1 by -1'.", countsDown},
    {"pause", "(^|;) *pause *\\(?\\d?\\.\\d+\\)? *(;|$)", "these are hundredths of a second. Is it 'pause 2 seconds'?"},
    {"timerstart", "\\btimerStart\\(.*\"\" *, *[1-9] *,", "these are thousandths of a second: 5 seconds are 5000."},
    {"timerstart", "\\btimerStart\\( *([a-z]\\w*) *,",
     "its first value is run as script: 'timerStart(\"send tick\", 1000, 1, null)'.", isHandler},
    {"bounds", "\\bbounds of [^=;]*= *(\\d{1,6}) *, *(\\d{1,6}) *, *(\\d{1,6}) *, *(\\d{1,6})\\b",
     "'bounds' are the left, upper, right and lower edge, not width and height.", isWidth},
    {"color", "\\b(fill|stroke)color\\b[^=;]*= *(255, *0, *0\\b|\\d+ *, *(\\d+ *, *)?(10[1-9]|1[1-9]\\d|2\\d\\d)\\b)",
     "red, green and blue go into 'rgbFill' and 'rgbStroke'."},
};

// For the whole line.
constexpr Trap inTexts[] = {
    // Joined to what stands around it: "In C, \n begins a new line" is meant so.
    {"\\n", "\"[^\"]*[\\w.,:;!?]\\\\n[^\"]*\"|& *\"(\\\\n)+\"|\"(\\\\n)+\" *&",
     "'\\n' is shown as it stands. A new line is '\"one\" & CRLF & \"two\"'.", isNoPath},
    {"dropdownitems", "\\bdropDownItems of [^=;]*= *\"[^\",]+(,[^\",]+)+\" *$",
     "each of these items stands on a line: '\"one\" & CRLF & \"two\"'."},
    {"crlf", "\\b(text|caption) of [^=\"]*(\"[^\"]*\")?[^=\"]*= *\"[^\"]*& *CRLF\\b",
     "between quotation marks this is only letters: '\"one\" & CRLF & \"two\"'."},
    {"checked of",
     "\\b(if|while|until|when|and|or|not) *\\(? *checked of \\w+( *\"[^\"]*\")? *(=|is) *\"(?!true|false)",
     "this is true or false, and no text."},
    {"\\t", "\\b(text|caption) of [^=\"]*(\"[^\"]*\")?[^=\"]*= *\"[^\"]*[\\w.,:;!?]\\\\t[^\"]*\"",
     "'\\t' is shown as it stands. A tab is '\"one\" & tab & \"two\"'.", isNoPath},
    {"<", "\\btext of [^=\"]*(\"[^\"]*\")?[^=\"]*=.*(\\w<br */?>|<br */?>\\w|\"<(b|i|u|p|h1)>[^\"]*</\\w+>\")",
     "this is shown as it stands. A new line is '\"one\" & CRLF & \"two\"', and bold letters are 'fontStyle of word 1 "
     "of text of field \"a\" = \"bold\"'."},
    {" & ", "\\bcaption of [^=\"]*(\"[^\"]*\")?[^=\"]*= *\"[^\"]* & [^\"]*\"",
     "one '&' underlines the next letter, and '&&' shows one."},
    {"\" \"", "\\b(if|while|until|when) text of [^=]*(=|\\bis) *\" +\"", "a blank is no empty text: that is 'null'."},
    {"replacestring", "\\breplaceString\\( *\"([^\"]+)\" *, *\"([^\"]+)\" *, *[a-z]",
     "this replaces nothing. It is written 'replaceString(text, old, new)'.", replacesNothing},
};

// Makes one regex for each trap, in the same order, since adviceOf pairs forms[n] with traps[n].
// Capitals don't matter to them.
template<size_t count> std::vector<std::regex> formsOf(const Trap (&traps)[count])
{
    std::vector<std::regex> forms;
    for (const Trap& trap : traps)
        forms.emplace_back(trap.form, std::regex::icase);
    return forms;
}

template<size_t count> std::string adviceOf(const Trap (&traps)[count], const std::vector<std::regex>& forms,
                                            const std::string& line, const OwnNames& own)
{
    constexpr size_t longest = 400;  // patterns need stack for each character
    // A line of 400 characters or more gets no advice at all, so that no pattern runs out of stack
    // on it.
    if (line.size() >= longest)
        return "";
    // Only the clue is sought in small letters. The regex takes the line itself, so the groups
    // keep their spelling, and `found` points into a string that outlives it.
    const std::string small = AsciiLower(line);
    Found found;
    // 'if 1 < n < 5' contains the clue "<", its form finds '< n <', and eachSide is the answer.
    // The first trap to pass wins, so the order in the tables matters where two fit one line.
    // isMeant judges just the first match in the line; if it declines, the next trap is tried.
    for (size_t n = 0; n < count; n++)
        if (small.find(traps[n].clue) != small.npos && std::regex_search(line, found, forms[n])
            && (!traps[n].isMeant || traps[n].isMeant(found, own)))
            return traps[n].advice;
    return "";
}

}

// The caller has to prepare `code` from `line`, with comments gone and quotes emptied, for the
// forms in inCode look for '""' where a text stood.
std::string trapIn(const std::string& code, const std::string& line, const OwnNames& own)
{
    // Compiled at the first call and kept for later ones. A form that is no valid regex would
    // throw here, not when the program is built.
    static const std::vector<std::regex> formsInCode = formsOf(inCode), formsInTexts = formsOf(inTexts);
    const std::string advice = adviceOf(inCode, formsInCode, code, own);
    // The whole line is looked at only if the code alone gave nothing, so a trap in the code goes
    // before one in a text.
    return advice.empty() ? adviceOf(inTexts, formsInTexts, line, own) : advice;
}

}

// The compiler names a place and a reason. What is missing at the end is looked for by the indents, and what to write at a
// place is the business of advice.cpp.

#include "tools/driving/complaints.h"

#include "compiler/compiler.h"
#include "generated/mistake.h"
#include "platform/text.h"
#include "runtime/shared/environment.h"
#include "tools/driving/driving.h"
#include "tools/driving/reference.h"
#include "tools/driving/scriptwords.h"

#include <algorithm>
#include <regex>

namespace driving {
namespace {

using runtime::environment;

// `|` binds tighter than `?:`, so handlers compile with plain 0 and statements with the whole of
// `2 | COMPILE_WRAP`.
uint32_t modeOf(TextKind kind) { return kind == TextKind::Handlers ? 0 : 2 | compiler::COMPILE_WRAP; }

constexpr const char* incomplete = "What begins here is not complete. Is an \"end\" missing?";

// Counted from 0. Since `joined` ends each line with a break, the end of the text gives one more
// than the last row.
size_t rowAt(const std::string& text, size_t position)
{
    return size_t(std::count(text.begin(), text.begin() + ptrdiff_t(position), '\n'));
}

// Which line of an incomplete text lacks its "end", as the indents tell: the first block that is left without one. `row`,
// where all of it begins, if they don't tell.
size_t openBlock(const std::vector<std::string>& lines, size_t row)
{
    const auto indentOf = [&](size_t at) { return lines[at].find_first_not_of(" \t"); };
    std::vector<size_t> around{row};  // the last line of each indent
    for (size_t at = row + 1; at < lines.size(); at++) {
        const size_t indent = indentOf(at);
        // Behind a backslash the statement goes on, so its indent tells nothing of blocks.
        if (indent == std::string::npos || lines[at - 1].ends_with('\\') || lines[at].compare(indent, 2, "--") == 0)
            continue;
        const std::string first =
            AsciiLower(lines[at].substr(indent, lines[at].find_first_of(" \t;", indent) - indent));
        // These stand at the indent of their block without closing it. Counted, the step back from
        // the body would make the block look open.
        if (first == "else" || first == "when")
            continue;
        const bool closes = first == "end" || first == "until";
        // An "end" may leave one deeper indent, the body it closes; any other line none. With "if"
        // at indent 2 and its body at 4, a plain line at 2 drops the body and returns the "if"
        // below it; an "end" at 0 drops both and returns the "if" as `last`.
        for (size_t left = 0, last = 0; around.size() > 1 && indentOf(around.back()) > indent; left++) {
            last = std::exchange(around.back(), 0);
            around.pop_back();
            if (left == closes)
                return closes ? last : around.back();
        }
        // The latest line of an indent takes the place of the earlier one, as only it can have
        // begun what follows deeper.
        if (indentOf(around.back()) == indent)
            around.back() = at;
        else
            around.push_back(at);
    }
    return row;
}

// Only for these does `compile` ask `adviceFor`, which goes by the line's wording.
bool isAboutForm(Mistake mistake)
{
    constexpr Mistake all[] = {Mistake::Syntax,          Mistake::NotAssignable,
                               Mistake::WordOfLanguage,  Mistake::TooFewPointsForShape,
                               Mistake::TooFewArguments, Mistake::TooManyArguments};
    return std::ranges::find(all, mistake) != std::end(all);
}

// Whether no handler has begun before that line, or the last one has ended.
bool isOutsideHandlers(const Source& source, size_t row)
{
    Source above = source;
    // `numbers` stays longer, which does no harm: `joined` reads the lines only.
    above.lines.resize(row);
    return !isIncomplete(above);
}

}

bool isIncomplete(const Source& handlers)
{
    const std::string text = fromUtf8(handlers.joined());
    COMPILECTX context{.packet = &environment};
    // A mistake before the end of the text counts as complete, since further lines can't mend it.
    return !CompilerCompileText(&context, environment.currentPage, text.c_str(), modeOf(TextKind::Handlers))
        && context.errorPosition >= text.size();
}

bool isHandler(const std::string& line)
{
    // The blank at the end is required: "to get total" begins a handler, "to getTotal" doesn't.
    static const std::regex handler(R"(\s*(to\s+(handle|get|set)|notifyBefore|notifyAfter)\s)", std::regex::icase);
    return std::regex_search(line, handler, std::regex_constants::match_continuous);
}

Compiled compile(const Source& source, TextKind kind, const OwnNames& own)
{
    // The compiler's positions count in this converted text, not in UTF-8, so everything is cut
    // from it first and converted back afterwards.
    const std::string text = fromUtf8(source.joined());
    COMPILECTX context{.packet = &environment};
    if (CompilerCompileText(&context, environment.currentPage, text.c_str(), modeOf(kind))) {
        if (!context.hiddenLength)
            return {};
        const std::string name = toUtf8(text.substr(context.hiddenPosition, context.hiddenLength));
        return {.warning = Complaint{
                    source.numbers[rowAt(text, context.hiddenPosition)],
                    '\'' + name + "' is a function of the language, which is called instead of this one", false}};
    }
    const size_t at = std::min<size_t>(context.errorPosition, text.size());
    const bool isAtEnd = at == text.size();
    // Never goes past its line; empty if the mistake is at the line's end.
    const std::string word = text.substr(at, std::min<size_t>(context.errorLength, text.find('\r', at) - at));
    size_t row = rowAt(text, at);
    // A handler that begins inside another tells that the other has no end.
    constexpr std::string_view beginnings = " to handle get set notifybefore notifyafter ";
    const bool isNextHandler = kind == TextKind::Handlers && !isAtEnd && isHandler(source.lines[row])
        && beginnings.find(' ' + AsciiLower(word) + ' ') != beginnings.npos;
    if (isAtEnd || (isNextHandler && row > 0)) {
        // The first step up leaves the row behind the last line, or the next handler's own.
        // Statements have no handler to stop at and go up to row 0.
        do
            row--;
        while (row > 0 && !(kind == TextKind::Handlers && isHandler(source.lines[row])));
        return {Complaint{source.numbers[openBlock(source.lines, row)], incomplete, isAtEnd}};
    }
    const std::string where = word.empty() ? "at the end of the line: " : "at '" + word + "': ";
    std::string mend;
    // At 0, `at - 1` would wrap round and find the last break of the text. On the first line `npos
    // + 1` gives 0.
    const size_t begin = at == 0 ? 0 : text.rfind('\n', at - 1) + 1;
    const std::string before = toUtf8(text.substr(begin, at - begin));
    if (isAboutForm(Mistake(context.errorNumber))) {
        // A surplus "end" isn't a statement that lacks its handler, so it is left to `adviceFor`.
        const bool isFirst = before.find_first_not_of(" \t") == before.npos && AsciiLower(word) != "end";
        mend = isFirst && kind == TextKind::Handlers && isOutsideHandlers(source, row)
            ? (calledHere(AsciiLower(word)).find("'to ") != std::string::npos
                   ? calledHere(AsciiLower(word))
                   : "A script is made of handlers: 'to handle buttonClick' ... 'end'.")
            : adviceFor(before, toUtf8(text.substr(at, text.find('\r', at) - at)), own);
    }
    // "random("a,b")"
    if (const std::vector<Word> words = wordsIn(before);
        mend.empty() && !words.empty() && words.back().isCall && !formsOfFunction(words.back().name).empty())
        mend = howToWrite(words.back().name);
    // The last resort, when neither the wording of the line nor a function called just before has
    // given anything.
    if (mend.empty())
        for (const std::string& advice : adviceForError(toUtf8(context.errorText), source.lines[row]))
            mend += (mend.empty() ? "" : " ") + advice;
    return {
        Complaint{source.numbers[row], toUtf8(where + context.errorText) + (mend.empty() ? "" : ' ' + mend), false}};
}

}

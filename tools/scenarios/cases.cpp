// Reads scenario files. What a step means is not looked at here, only where it ends.

#include "tools/scenarios/cases.h"

#include <fstream>

namespace scenarios {
namespace {

// Expects trimmed text. A ">" needs no space behind it: ">Hello" and "> Hello" give the same step.
// An empty line gives an empty word.
Step stepOf(std::string_view text, int line)
{
    const size_t end = text.starts_with('>') ? 1 : std::min(text.find(' '), text.size());
    return {line, std::string(text.substr(0, end)), std::string(trimmed(text.substr(end))), {}};
}

// Needs a case with at least one run, which readCases provides. Steps joined to an earlier one
// keep the line number of that one.
void addLine(Case& to, std::string_view text, int line)
{
    std::vector<Step>& steps = to.runs.back().steps;
    Step step = stepOf(trimmed(text), line);
    const std::string_view last = steps.empty() ? std::string_view() : steps.back().word;
    if (step.word == ">" && last == ">") {
        steps.back().rest += "\r\n" + step.rest;
    } else if (step.word.starts_with('|') && last == "script") {
        text.remove_prefix(text.find('|') + 1);
        // Drops one space behind the bar and keeps the rest, so a script's indentation survives.
        steps.back().block.emplace_back(text.substr(text.starts_with(' ')));
    } else if (step.word == "save" && step.rest == "and reopen") {
        // Stands for two steps, a ">" one and a "reopen", both with this line's number.
        steps.push_back({line, ">", "save changes to this book", {}});
        addLine(to, "reopen", line);
    } else if (step.word == "reopen") {
        // Ends the old run, so it must come first: adding a run may move the others, and `steps`
        // is not valid after that.
        steps.push_back(step);
        to.runs.emplace_back();
        const size_t switches = std::min(step.rest.find(" -"), step.rest.size());
        // "other.vlk -x" gives the book "other.vlk" and the switches " -x", space included. A bare
        // "reopen" keeps the defaults of Run.
        if (!step.rest.empty())
            to.runs.back() = {step.rest.substr(0, switches), step.rest.substr(switches), {}};
    } else {
        steps.push_back(std::move(step));
    }
}

}

std::vector<Case> readCases(const std::filesystem::path& file)
{
    std::vector<Case> cases;
    std::ifstream in(file);
    bool inCase = false;
    int line = 0;
    for (std::string text; std::getline(in, text);) {
        line++;
        if (text.ends_with('\r'))
            text.pop_back();
        const Step step = stepOf(trimmed(text), line);
        if (step.word.starts_with('#'))
            continue;
        if (step.word == "case") {
            cases.push_back({file, line, step.rest, {Run()}});
        } else if (!step.word.empty() && !inCase) {
            cases.push_back({file, line, "(no case)", {Run()}});
            addLine(cases.back(), "outside-a-case", line);
        } else if (!step.word.empty()) {
            addLine(cases.back(), text, line);
        }
        // An empty line ends the case. Comment lines never come here, so they may stand inside
        // one.
        inCase = !step.word.empty();
    }
    return cases;
}

std::string_view trimmed(std::string_view text)
{
    // With nothing but blanks, find_first_not_of gives npos; the limit makes that an empty text.
    text.remove_prefix(std::min(text.find_first_not_of(" \t"), text.size()));
    return text.substr(0, text.find_last_not_of(" \t") + 1);
}

}

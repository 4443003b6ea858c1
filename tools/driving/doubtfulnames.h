// What is probably a mistake in script texts. To the system it is none: a misspelt name has a value, its own letters or
// null, and so has a variable that another handler keeps.
#pragma once

#include <string>
#include <vector>

namespace driving {

struct ScriptLine {
    std::string text;
    bool isScript = true;  // else only words, which may name something
    size_t script = 0;     // the same number for all lines of one script, or handler. 0: it belongs to none
};

struct DoubtfulName {
    size_t line = 0;  // from 0
    std::string reason;
};

// Those that the language doesn't know, and no other place in the texts either.
std::vector<DoubtfulName> doubtfulNames(const std::vector<ScriptLine>& lines);
// Variables of one handler that are kept elsewhere, as "system" or as a property, and of no use as they are.
std::vector<DoubtfulName> doubtfulVariables(const std::vector<ScriptLine>& lines);
// Lines that don't go with others.
std::vector<DoubtfulName> doubtfulPairs(const std::vector<ScriptLine>& lines);

}

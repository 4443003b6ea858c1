// Names in script text that are probably misspelt. To the system they are no mistake: they have a value, their own
// letters or null.
#pragma once

#include <string>
#include <vector>

namespace driving {

struct ScriptLine {
    std::string text;
    bool isScript = true;  // else only words, which may name something
};

struct DoubtfulName {
    size_t line = 0;  // from 0
    std::string reason;
};

std::vector<DoubtfulName> doubtfulNames(const std::vector<ScriptLine>& lines);

}

// Scenario files: cases, each a block of steps. docs/scenarios.md tells what the steps are.
#pragma once

#include <filesystem>
#include <string>
#include <vector>

namespace scenarios {

struct Step {
    int line = 0;
    std::string word;                // the first of its line
    std::string rest;                // adjacent ">" lines are one step
    std::vector<std::string> block;  // the lines behind "script", without their bars
};

// What one reader lives through: "reopen" ends it, and the next one begins.
struct Run {
    std::string book = "case.vlk";
    std::string switches;  // behind it on the command line
    std::vector<Step> steps;
    std::filesystem::path folder = ".";  // in which it starts
};

struct Case {
    std::filesystem::path file;
    int line = 0;
    std::string name;
    std::vector<Run> runs;
};

// A block that doesn't begin with "case" is one too, which fails at its first line.
std::vector<Case> readCases(const std::filesystem::path& file);

std::string_view trimmed(std::string_view text);

}

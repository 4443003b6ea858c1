// A second opinion on the books in the home folder.
#pragma once

#include <doctest/doctest.h>

#include <cstdio>
#include <filesystem>
#include <string>

// What bookinfo says about a file: it shares no code with the store.
struct Finding {
    int code = 0;
    std::string text;

    // Where a block begins in the file.
    size_t positionOf(const std::string& name) const
    {
        const size_t at = text.find(" " + name);
        REQUIRE(at != std::string::npos);
        return std::stoul(text.substr(text.rfind('\n', at) + 1));
    }
};

inline Finding inspect(const std::string& name, const std::string& switches = "")
{
    const auto folder = std::filesystem::read_symlink("/proc/self/exe").parent_path();
    // Looking for leaks would take it longer than reading the book.
    const std::string command = "ASAN_OPTIONS=detect_leaks=0 " + (folder / "bookinfo").string() + " " + switches + " '"
        + std::getenv("VELLUMIA_HOME") + "/" + name + "'";
    FILE* const output = popen(command.c_str(), "r");
    REQUIRE(output);
    Finding finding;
    char line[500];
    while (std::fgets(line, sizeof line, output))
        finding.text += line;
    finding.code = WEXITSTATUS(pclose(output));
    return finding;
}

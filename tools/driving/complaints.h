// What the compiler says of a script text, with the way out.
#pragma once

#include "tools/driving/advice.h"

#include <optional>
#include <string>
#include <vector>

namespace driving {

// Lines for the compiler, with their numbers in the file.
struct Source {
    std::vector<std::string> lines;
    std::vector<size_t> numbers;

    void add(std::string text, size_t number)
    {
        lines.push_back(std::move(text));
        numbers.push_back(number);
    }

    std::string joined() const
    {
        std::string all;
        for (const std::string& text : lines)
            all += text + "\r\n";
        return all;
    }
};

struct Complaint {
    size_t line;
    std::string text;
    bool isAtEnd;  // more lines may mend it
};

enum class TextKind : uint8_t { Handlers, Statements };

struct Compiled {
    std::optional<Complaint> mistake = {};
    std::optional<Complaint> warning = {};  // of a text without one
};
Compiled compile(const Source& source, TextKind kind, const OwnNames& own);

// Whether more lines may complete the handlers.
bool isIncomplete(const Source& handlers);

// The line begins one.
bool isHandler(const std::string& line);

}

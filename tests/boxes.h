// The texts of the boxes that are shown while it lives. Each is answered as most users would.
#pragma once

#include "platform/test.h"

#include <string>
#include <utility>

class Boxes {
public:
    Boxes() = default;
    ~Boxes() { platform::TestAnswer(std::move(before_)); }
    Boxes(const Boxes&) = delete;
    Boxes& operator=(const Boxes&) = delete;

    bool told(const char* part) const { return texts.find(part) != texts.npos; }

    std::string texts;

private:
    platform::TestAnswers before_ = platform::TestAnswer([this](const platform::TestQuestion& question) {
        texts += question.text;
        return question.usual;
    });
};

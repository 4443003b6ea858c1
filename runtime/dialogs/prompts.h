// The two boxes with which scripts ask the user. Status Cancelled: he has closed it.
#pragma once

#include "base/value/errors.h"
#include "common/result.h"

#include <array>
#include <string>

namespace runtime {

// Texts may be null.
struct RequestArguments {
    const char* prompt = nullptr;
    std::array<const char*, 3> buttons = {};  // without the first there is one, "OK"
};

struct AskArguments {
    const char* prompt = nullptr;
    const char* answer = nullptr;  // that the field begins with
    bool isPassword = false;
    // What a password is asked for: an object's name, or else this text.
    VALUE object = noValue;
    const char* objectText = nullptr;
};

#pragma GCC visibility push(default)

// Such texts get templates of their own.
bool hasDoubleBytes(const char* text);
// The caption of the button that was pressed. The template tells how many there are.
Result<std::string> RequestPrompt(uint16_t templateId, const RequestArguments& arguments);
// What was typed; a password scrambled.
Result<std::string> AskPrompt(const AskArguments& arguments);

#pragma GCC visibility pop

}

// What the handlers of a script do with values, as the compiled code tells: it knows a variable from a property, and where a
// loop ends.
#pragma once

#include <string>
#include <vector>

namespace driving {

// Places count in the text.
struct FlowVariable {
    std::string word;
    enum class Begins : uint8_t { AsItsName, AsNull, AsNumber, WithArgument } begins = Begins::AsNull;
    bool isSet = false, isRead = false;
    bool isReadUnset = false;  // there it has no value but that
    bool isNumber = false;     // ... where a number is wanted
    size_t place = 0;          // of that, or of its first use
};

struct FlowCall {
    bool isFunction = false;  // 'x = twice(4)', not "send"
    size_t place = 0;
    std::string name;
    size_t arguments = 0;
};

struct FlowMistake {
    size_t place = 0;
    std::string reason;
};

struct HandlerFlow {
    std::string name;
    bool isFunction = false;
    size_t parameters = 0;
    bool mayGetLess = false;  // asks whether one is null, or some constant
    std::vector<FlowVariable> variables = {};
    std::vector<FlowCall> calls = {};  // of handlers and functions that the language doesn't know
    std::vector<FlowMistake> mistakes = {};
};

// One for each handler, in the text of the book's code page. Empty if it doesn't compile.
std::vector<HandlerFlow> flowsIn(const std::string& text);

}

// Text from another program, whichever way it has come.
#pragma once

#include "base/value/value.h"

#include <initializer_list>
#include <optional>
#include <string>

namespace runtime {

// Of the automation call that scripts answer now. Only the first answer counts.
inline std::optional<std::string>* awaitedAnswer = nullptr;

// Sends the texts to the page on show.
void tellPageFromOutside(ScriptMessage message, std::initializer_list<const char*> texts);
// noValue after an error too.
VALUE evaluateFromOutside(const std::string& expression);
// False: a script error. What is more than one name is refused.
bool assignFromOutside(const std::string& name, VALUE value);

}

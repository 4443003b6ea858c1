// Tests answer in the user's place.
#pragma once

#include "platform/test.h"

namespace platform {

// Nothing: the user is asked.
std::optional<int> answerOfTest(const TestQuestion& question);
bool isAnsweredByTest();

}

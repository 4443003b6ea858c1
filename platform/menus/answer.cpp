// Tests answer in the user's place.

#include "platform/inner/answer.h"

#include <utility>

namespace platform {
namespace {

// Keeps the one function that answers for the user; while none is set, questions get nullopt.
TestAnswers answering;

}

// Returns the previous function, so it can be put back.
TestAnswers TestAnswer(TestAnswers function) { return std::exchange(answering, std::move(function)); }

std::optional<int> answerOfTest(const TestQuestion& question) { return answering ? answering(question) : std::nullopt; }

bool isAnsweredByTest() { return answering != nullptr; }

}

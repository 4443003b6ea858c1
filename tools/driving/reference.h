// What docs/reference/ says, for messages: authors who look a mistake up find the same words. Names are in small letters;
// "" is the answer for what the pages don't have.
#pragma once

#include <string>

namespace driving {

// "Here it is 'charCount(t)'." for "length", and for what else people look for. Some mean another thing with brackets.
std::string calledHere(const std::string& name, bool isCall = false);
// What one of its parts is called here: "picture" of "insertPicture".
std::string calledInParts(const std::string& word);
// "'move [object] to place', 'move [object] by distance'"
std::string formsOfCommand(const std::string& name);
// "'round(number [, places])'"
std::string formsOfFunction(const std::string& name);
// "It is written 'round(number [, places])': the nearest whole number."
std::string howToWrite(const std::string& commandOrFunction);
// A function that changes nothing.
bool onlyAnswers(const std::string& name);
struct PropertyRow {
    std::string values;  // "'left', 'center'", or "two numbers: its left upper corner"
    std::string owners;  // "book, viewer, button"
};
PropertyRow propertyCalled(const std::string& name);
// What is usually behind an error, by what its box says.
std::string causeOf(const std::string& text);

}

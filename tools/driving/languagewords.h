// The words of the language, and those that are spelt nearly so. Names are in small letters, and "" is the answer where
// there is no such word.
#pragma once

#include <string>
#include <vector>

namespace driving {

std::string wordOfLanguage(const std::string& name);  // as it is written
bool isOfTheLanguage(const std::string& name);

std::string systemMessage(const std::string& name);  // as scripts write it
bool isMessage(const std::string& name);
bool isProperty(const std::string& name);  // of objects
bool isConstant(const std::string& name);
bool isClass(const std::string& name);
bool isObject(const std::string& name);  // begins one: a class, or "self"

// All that one gets by two letters in the wrong order, one too few, one too much, or another one: the likeliest first.
// Shorter ones are alike by chance.
std::vector<std::string> neighboursOf(const std::string& name, size_t shortest = 4);
std::string commandLike(const std::string& name);
std::string wordLike(const std::string& name);      // of any kind, but for short ones
std::string propertyLike(const std::string& name);  // "textAlignment" for "alignment", too

}

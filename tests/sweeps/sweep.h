// Proofs that are made from the tables of the script language, in a real reader: whatever gets a row there is tried
// here. Each runs in a folder of its own, on a book that has one object of each class.
#pragma once

#include "base/tables/classkinds.h"
#include "tools/driving/driving.h"

#include <functional>
#include <map>
#include <span>

namespace sweeps {

using namespace driving;

// properties.cpp
void answerProperties();
void keepProperties();
void keepSystemProperties();

// badvalues.cpp
void giveBadValuesToProperties();
void giveBadValuesToFunctions();
void giveBadValuesToStatements();
// Functions and statements with good arguments, each in braces.
std::vector<std::string> formsOfAllRoutines();

// outside.cpp
void changeNoFileFromInside();

// reference.cpp
void checkReference();
void writeReference();

// reach.cpp: each routine that takes arguments is called by one of these, but those of properties.
void expectAllRoutinesReached(std::span<const std::string> scripts);

struct PropertyRow {
    std::string word;
    int type;  // of pcode/types.def
    bool isSettable;
};
std::vector<PropertyRow> objectProperties();
std::vector<PropertyRow> systemProperties();

// What can lie on a page, by the words of scripts.
std::map<std::string, ClassFacts> drawnClasses();

// As a script names them. Objects lie on different pages, so that no change is saved for the sake of another.
std::span<const std::string> objectOfEachClass();

// The main viewer goes to a copy of the book as the sweep found it.
void openFreshBook();
// ... or to a copy of what a save has made of the book on show.
enum class Saving { Changes, Whole };
void saveAndReopen(Saving how);

// Each gets its usual answer, and each dialog is cancelled.
int boxesShown();

// The sweep goes on, and fails at its end.
void fail(const std::string& reason);
// Fails when the statements do.
bool run(const std::string& statements);

inline bool isAmong(std::string_view word, std::string_view words)
{
    return (' ' + std::string(words) + ' ').find(' ' + std::string(word) + ' ') != std::string::npos;
}

}

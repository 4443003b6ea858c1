// The code page of all texts of this process: what the settings name, until the first book brings its own.
#pragma once

#include "platform/types.h"

namespace platform {

#pragma GCC visibility push(default)

uint32_t GetACP();
// What the settings name, while that is in use; else 0.
uint32_t CodePageOfSettings();
// Of books that don't name theirs.
uint32_t CodePageOfOlderBooks();
// What a new book begins with: the settings' page, else the one that the desktop's language is written in.
uint32_t CodePageForNewBooks();

// While nothing but its command line is known to the program. Answers that line in the new page. Pages that texts
// can't have change nothing.
std::string ChangeCodePage(uint32_t number, std::string_view commandLine);

// The name of a file as a program with another page finds it, by DrivePath; anything else as UTF-8.
std::string ForAnyCodePage(std::string_view argument);

// What stands in a text file, with or without a mark in front. Other programs write mostly UTF-8, which no text of the
// code page with letters beyond ASCII is by chance.
std::u16string TextOfFile(std::string_view bytes);
std::string InCodePage(std::string_view textOfFile);
// What the reader brings along from elsewhere. Signs that the code page lacks are spelled out, "≤" as "<="; letters
// that it lacks are "?". Texts that are to be parted are parted before: a comma may come of it.
std::string InCodePage(std::u16string_view text);
// From a program that has another page.
std::string InCodePage(uint32_t itsPage, std::string_view text);
// UTF-8 that a person has written for this page: a letter that it nearly has, like that of Romanian with a comma below, is
// the one that it has, and an accent that none of its letters has is left out.
std::string WithNearLetters(std::string_view utf8);
// The way back, for a file that other programs read: as it is when it is ASCII, else UTF-8 with a mark in front.
std::string ForTextFile(std::string_view text);

#pragma GCC visibility pop

}

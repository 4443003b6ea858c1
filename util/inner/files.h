// What the file functions for scripts, the dialogs and the settings share: tests
// and operations that look at the disk. They answer codes of util/paths.h.
#pragma once

#include "util/paths.h"

#include <string>
#include <string_view>

namespace util {

FileCode codeOfError(uint32_t systemError);
// Of the system call that failed last.
FileCode lastFileCode();

// The drive that a path names, or the current one, can be used.
FileCode checkDrive(std::string_view path);
// Letters, one a line: of all drives, or of those that read CDs.
FileCode driveLetters(bool onlyCd, std::string* list);
// Disks of old take short names only.
bool takesDosNamesOnly(std::string_view path);
FileCode checkNameForVolume(std::string_view path);

// A file, not a folder. URLs count as existing.
FileCode fileExists(std::string_view path);

// The name as the disk spells it, or its short form: the last part, or all.
FileCode longForm(std::string_view path, bool allParts, std::string* result);
FileCode shortForm(std::string_view path, bool allParts, std::string* result);

// Onto a file of that name, or into a folder.
FileCode copyFile(std::string_view from, std::string_view to);
FileCode moveFile(std::string_view from, std::string_view to);

// "" when it is found nowhere.
std::string findFile(const char* folders, std::string_view name, bool systemOrder);

}

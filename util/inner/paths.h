// Paths and URLs as texts; nothing here looks at the disk.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace util {

inline bool isUrl(std::string_view text) { return text.find("://") != text.npos; }

// With exactly one separator between them.
std::string joined(std::string_view folder, std::string_view name);

// "C:\dir" of "C:\dir\file", "C:" of "C:file", nothing of "file".
std::string_view folderOf(std::string_view path);
std::string_view fileNameOf(std::string_view path);

// Without "." and ".." between separators; nothing when that would climb above
// the drive, share or host.
std::optional<std::string> normalised(std::string_view path);

// The name as seen from a URL; other names stay as they are.
std::string relativeTo(std::string_view base, std::string_view name);

// Free of characters that no file name has, apart from blanks and quotes around
// it.
bool hasValidCharacters(std::string_view name);

// 1, -36 for parts that are too long, -37 for characters: names of old disks.
int checkDosName(std::string_view name);

}

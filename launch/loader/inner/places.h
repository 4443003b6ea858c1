// Where installed versions and their settings are.
#pragma once

#include "common/types.h"

#include <string>

namespace loader {

constexpr const char* loadSection = "Vellumia Load Information";
// Without a folder, it lies in that of the system.
constexpr const char* loadIniName = "BRIS.INI";

std::string joinPath(std::string_view folder, std::string_view name);
std::string withoutLastPart(std::string_view path);
bool isBareName(std::string_view name);
// And no folder.
bool isFile(const std::string& path);

// The key whose default value is the full path of an installed program.
std::string appPathsKey(std::string_view program);
// The file that names the programs of an older version.
std::string FindLoadIni(HMODULE instance, const std::string& programKey);
// Empty: this version isn't installed.
std::string FindCurrentVersionFolder(HMODULE instance);

// Of all files and folders of the configuration; empty when there is none.
std::string setting(const char* section, const std::string& key);

}

// A locale with a decimal comma and another order of letters, made for the tests.
#pragma once

#include <cstdlib>
#include <string>

// The folder that LOCPATH must name to use "de_DE.UTF-8"; "" where locales can't
// be made.
inline const std::string& germanLocale()
{
    static const std::string folder = [] {
        const std::string path = std::string(std::getenv("VELLUMIA_HOME")) + "/locales";
        const std::string make =
            "mkdir -p " + path + " && localedef -i de_DE -f UTF-8 " + path + "/de_DE.UTF-8 2>/dev/null";
        return std::system(make.c_str()) == 0 ? path : std::string();
    }();
    return folder;
}

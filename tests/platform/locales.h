// Locales that write numbers, dates and times in other ways, made for the tests.
#pragma once

#include <cstdlib>
#include <string>

// The folder that LOCPATH must name to use them, as "de_DE.UTF-8"; "" where locales can't be made.
inline const std::string& testLocales()
{
    static const std::string folder = [] {
        const std::string path = std::string(std::getenv("VELLUMIA_HOME")) + "/locales";
        const std::string make = "mkdir -p " + path
            + " && for l in de_DE en_GB hy_AM ja_JP pt_PT; do localedef -i $l -f UTF-8 " + path
            + "/$l.UTF-8 2>/dev/null || exit; done";
        return std::system(make.c_str()) == 0 ? path : std::string();
    }();
    return folder;
}

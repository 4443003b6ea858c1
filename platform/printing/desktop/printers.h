// The desktop's printers. This is a library of its own, so that only who prints loads what talks to the print server.
#pragma once

#include <string>
#include <vector>

struct DesktopPrinter {
    std::string name;  // UTF-8
    bool isDefault = false;
    bool hasColours = true;
    bool usesLetter = false;  // as its paper; else A4
    double borderInches = 0;  // the widest of those that it can't print on
};

#pragma GCC visibility push(default)

void ListDesktopPrinters(std::vector<DesktopPrinter>* printers);

#pragma GCC visibility pop

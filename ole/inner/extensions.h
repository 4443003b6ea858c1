// The extensions that this machine has, and what an author is told of them.
#pragma once

#include "base/store/sources.h"

namespace ole {

struct Extension {
    SourceRecord source;  // as books know it
    std::string name;     // for the user; no two in the dialog have the same
    std::string file;
};

// Of one that a book has.
Extension describeExtension(const SourceRecord& source);
// Controls and servers of the registry whose files are there.
std::vector<Extension> registeredExtensions();
// The libraries that the settings list, but for the known ones. The user is asked about entries that are of no use.
std::vector<Extension> listedExtensions(HWND dialog, std::span<const std::string> knownNames);

struct Browsed {
    bool isRegistered = false;  // the registry has new classes
    std::optional<Extension> library = {};
};
// Lets the user choose a file, enters it where it belongs, and tells him what has come of it.
Browsed browseForExtension(HWND dialog);

// A box with that text of the language library, in which the file stands for "%s".
int warn(HWND dialog, uint16_t text, uint32_t style, const std::string& file = {});

}

// What the windows of a capture become: the mapping file, and the classes that are black boxes.
// Names of classes are compared exactly.
#pragma once

#include "capture/inner/analysis.h"

#include <cstdint>
#include <set>
#include <unordered_map>
#include <vector>

namespace capture {

// The property of an object whose window has all bits of the mask.
struct StyleMapping {
    uint32_t mask;
    std::string property, value;
};
using StyleMappings = std::vector<StyleMapping>;

struct ControlMapping {
    std::string objectReference;
    bool isIgnored = false;  // its windows have no object; their children have
    StyleMappings styles;
};

struct MappingTable {
    StyleMappings classStyles, extendedStyles;  // for windows of every class
    std::unordered_map<std::string, ControlMapping> controls;

    const ControlMapping* FindControlMapping(const std::string& windowClass) const
    {
        const auto found = controls.find(windowClass);
        return found == controls.end() ? nullptr : &found->second;
    }
};

// Throws WorkerFailure.
MappingTable LoadMappingFile(const std::string& file, const Watcher& watcher);

using BlackBoxList = std::set<std::string>;

// A class on each line. Without such a file, those that the settings name.
BlackBoxList LoadBlackBoxList(const std::string& file);
bool IsBlackBoxWindow(const BlackBoxList& list, const std::string& windowClass, bool isInCommandBar);

}

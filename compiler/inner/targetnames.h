// What names mean to the object that a script belongs to: classes and properties
// of its book, also those that extensions have brought.
#pragma once

#include "compiler/inner/scanner.h"

namespace compiler {

class TargetNames final : public ObjectNames {
public:
    // Without a packet nobody can be asked.
    TargetNames(const ENVPACKET* packet, VALUE target) : packet_(packet), target_(target) {}

    int objectClass(std::string_view name) override;
    int property(int objectClass, std::string_view name) override;
    int propertyType(int property) override;

private:
    const ENVPACKET* packet_;
    VALUE target_;
};

}

// What names mean to the object that a script belongs to: classes and properties
// of its book, also those that extensions have brought.
#pragma once

#include "compiler/inner/scanner.h"

namespace compiler {

class TargetNames final : public ObjectNames {
public:
    // Without a packet nobody can be asked.
    TargetNames(const ENVPACKET* packet, VALUE target);

    int objectClass(std::string_view name) override;
    int property(int objectClass, std::string_view name) override;
    int propertyType(int objectClass, int property) override;

private:
    struct Answer {
        int number = -1;
        bool hasStore = true;
    };
    Answer ask(Property property, ARG first, ARG second) const;

    uint16_t instance_ = 0;
    VALUE target_;
};

}

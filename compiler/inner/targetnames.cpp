// Asks the target of a script.

#include "compiler/inner/targetnames.h"

namespace compiler {

int TargetNames::objectClass(std::string_view name) { return packet_ && target_ != ::noValue ? anyObjectClass(name) : -1; }
int TargetNames::property(int, std::string_view) { return -1; }
int TargetNames::propertyType(int) { return -1; }

}

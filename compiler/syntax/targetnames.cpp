// Asks the target of a script.

#include "compiler/inner/targetnames.h"

#include "base/model/store.h"
#include "base/value/heap.h"
#include "pcode/property.h"

namespace compiler {
namespace {

// Puts the scanner's questions about names to the target of the script. The constructor settles
// whether there is a target to ask, and ask() sends each question as a property read whose
// arguments carry the name or the numbers. A number of 0xFFFF or a failed read comes back as -1.
constexpr int unknown = 0xFFFF;

}

TargetNames::TargetNames(const ENVPACKET* packet, VALUE target) : target_(packet ? target : noValue)
{
    if (packet)
        instance_ = packet->instance;
    // The store knows its references, not the slots in which scripts keep them.
    if (kindOf(target_) >= KindBook && kindOf(target_) <= KindGraphic
        && !HeapValueToCdbValue(packet->heap, target_, &target_))
        target_ = noValue;
}

TargetNames::Answer TargetNames::ask(Property property, ARG first, ARG second) const
{
    if (target_ == noValue || target_ == emptyValue)
        return {};
    STATUS status = 0;
    const auto number = uint16_t(CdbGetVALUEex(&status, instance_, target_, property, first, second));
    // Not found and not askable are kept apart. With NotInitialised, objectClass falls back on the
    // general class table; after another failure or an unknown name the -1 stands.
    if (status || number == unknown)
        return {-1, status != STATUS(Status::NotInitialised)};
    return {number};
}

int TargetNames::objectClass(std::string_view name)
{
    const Answer answer = ask(Property::ClassOfName, 0, ARG(std::string(name).c_str()));
    return answer.hasStore ? answer.number : anyObjectClass(name);
}

int TargetNames::property(int objectClass, std::string_view name)
{
    return ask(Property::PropertyOfName, objectClass, ARG(std::string(name).c_str())).number;
}

int TargetNames::propertyType(int objectClass, int property)
{
    return ask(Property::TypeOfProperty, objectClass, property).number;
}

}

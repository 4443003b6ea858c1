// The arguments of the running handler, however many it has declared.

#include "base/value/stack.h"
#include "pcode/block.h"
#include "pcode/routinecalls.h"
#include "runtime/machine/bridge.h"
#include "runtime/shared/environment.h"

namespace runtime {
namespace {

// Where the count word and the arguments lie in a frame.
constexpr uint32_t countAt = 8, argumentsAt = 12;

bool setterRuns()
{
    // The header lies right before the address that HeapGetHandler gives, and its first byte tells
    // the message. It is read only once it is known to lie in the region.
    const Addr32 header = HeapGetHandler(environment.heap, environment.frame) - pcode::handlerHeaderBytes;
    return InRegion(header, 1) && *static_cast<const uint8_t*>(PtrOf(header)) == MessageSet;
}

// Without the new value that a "to set" handler gets first.
std::span<const VALUE> argumentsIn(Addr32 frame)
{
    // Must come first: the count at offset 8 is read only from a frame whose first 12 bytes are in
    // the region.
    if (environment.frame == 0 || !InRegion(frame, argumentsAt))
        return {};
    // The count is in bytes, so 12 means 3 arguments.
    const size_t count = *static_cast<const uint8_t*>(PtrOf(frame + countAt)) / sizeof(VALUE);
    const std::span all(static_cast<const VALUE*>(PtrOf(frame + argumentsAt)),
                        InRegion(frame + argumentsAt, 4 * count) ? count : 0);
    // In a setter 3 arguments become 2. An empty span must not be shortened, as the offset would
    // pass its end.
    return all.subspan(!all.empty() && setterRuns());
}

VALUE argument(uint16_t number)
{
    const std::span<const VALUE> arguments = argumentsIn(environment.framePointer);
    // Numbers start at 1. With 2 arguments, number 3 gives the empty value, and only 0 is an
    // error.
    if (number > 0)
        return number <= arguments.size() ? arguments[number - 1] : emptyValue;
    raiseError(ScriptError::NoSuchArgument, {number, int(arguments.size())});
    return noValue;
}

}

BUILTIN(Argument, argument)

VALUE HandlerArgsToList(Addr32 frame)
{
    const std::span<const VALUE> arguments = argumentsIn(frame);
    const HeapSection section(environment.heap);
    VALUE list;
    if (arguments.empty() || !VALUEnewSTACK(&environment, &list, 0))
        return emptyValue;
    // Pushed from the last to the first, so that the first argument ends on top.
    for (auto each = arguments.rbegin(); each != arguments.rend(); ++each)
        if (!STACKpushOne(&environment, list, *each))
            return emptyValue;
    return list;
}

}

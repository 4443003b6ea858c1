// Remembers who is hearing that he is left.

#include "runtime/viewers/leaving.h"

#include "base/model/store.h"
#include "common/guards.h"
#include "platform/attention.h"
#include "platform/process.h"
#include "runtime/shared/needs.h"

#include <vector>

namespace runtime {

// Runs the telling of a leave message under a record of its object and message. If a script asks
// for the same one again before it is done, the inner call answers true without telling, and the
// outer one answers false, so the move that began first is given up and counted in movesGivenUp.
uint32_t movesGivenUp = 0;
std::optional<uint32_t> readerLeavesSince;

namespace {

struct Hearing {
    Reference object;
    ScriptMessage message;
    bool hasMovedOn = false;
};

// The innermost last.
std::vector<Hearing> hearing;

}

ReaderLeaving::ReaderLeaving(bool leaves)
    : Replaced(readerLeavesSince, readerLeavesSince || !leaves ? readerLeavesSince : std::optional(GetTickCount()))
{
}

bool isUserLeaving() { return readerLeavesSince.has_value(); }

bool hasUserLeftForLong()
{
    constexpr uint32_t longest = 120000;
    // The shorter of the two times counts: gone for 300 seconds, but with input 5 seconds ago,
    // isn't long.
    return readerLeavesSince && std::min(GetTickCount() - *readerLeavesSince, GetTimeSinceInput()) > longest;
}

bool tellLeaving(VALUE object, ScriptMessage message, const std::function<bool()>& tell)
{
    const auto already =
        std::ranges::find_if(hearing, [&](const auto& h) { return *h.object == object && h.message == message; });
    if (already != hearing.end()) {
        already->hasMovedOn = true;
        return true;
    }
    hearing.push_back({Reference(CdbRefVALUE(object)), message});
    const AtExit heard([] { hearing.pop_back(); });
    const bool well = tell();
    movesGivenUp += hearing.back().hasMovedOn;
    return well && !hearing.back().hasMovedOn;
}

}

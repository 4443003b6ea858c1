// Messages that scripts have put off. They wait in three queues, with their values in the heap's
// global frame, until the loop that waits for the user sends them one by one.

#include "runtime/machine/bridge.h"

#include "base/store/objectvalues.h"
#include "base/store/removedobjects.h"
#include "platform/text.h"
#include "runtime/machine/collect.h"
#include "runtime/machine/frames.h"
#include "runtime/machine/plainvalues.h"
#include "runtime/shared/errorbox.h"
#include "runtime/shared/needs.h"
#include "runtime/shared/reach.h"
#include "runtime/shared/state.h"
#include "runtime/shared/storecalls.h"
#include "runtime/shared/viewer.h"

#include <algorithm>
#include <deque>

namespace runtime {
namespace {

struct Deferred {
    std::string name;
    VALUE target = noValue;
    HWND window = 0;  // current when it was put off
    std::vector<VALUE> arguments = {};
    bool isToSelf = false;
    uint64_t number = ++lastNumber;

    static inline uint64_t lastNumber = 0;
};

std::deque<Deferred> queues[3];

std::deque<Deferred>& queueOf(DeferredQueue queue)
{
    const size_t index = size_t(queue) - 1;
    return queues[index < std::size(queues) ? index : 0];
}

const Roots waiting([](const KeepValue& keep) {
    for (const auto& queue : queues)
        for (const Deferred& call : queue) {
            keep(call.target);
            std::ranges::for_each(call.arguments, keep);
        }
});

// A handler that sends itself its message again, and then fails with a box, would never let the user go.
void forgetRepetitions(const Deferred& failed, uint64_t since)
{
    for (auto& queue : queues)
        std::erase_if(queue, [&](const Deferred& call) {
            return call.number > since && lstrcmpi(call.name, failed.name) == 0
                && referenceToName(call.target) == referenceToName(failed.target);
        });
}

// An object that has removed itself meanwhile leaves what it has sent itself to the one that was above it.
VALUE receiverOf(const Deferred& call)
{
    const VALUE target = referenceToName(call.target);
    if (!call.isToSelf || !isRemovedObject(target))
        return call.target;
    const auto above = askReference(formerParentOf, target);
    return above ? scriptValue(**above) : call.target;
}

bool copyToKeep(VALUE* out, VALUE value)
{
    return VALUEfromCDBvalue(&environment, &value, value) && VALUEcopy(&environment, out, globalFrame, value);
}

}

int DeferCall(uint16_t argumentBytes, uint32_t queue, const char* name, VALUE target, const VALUE* arguments)
{
    if (state.exitRequested) {
        raiseError(SeverityNumber, Status::NoMediaInView);
        return 0;
    }
    const HeapSection section(environment.heap);
    // By then no script runs any more that could be refused it.
    if (storeReference(target); environment.severity)
        return 0;
    Deferred call{name ? name : "", noValue, currentViewer().hwndClient,
                  std::vector<VALUE>(argumentBytes / sizeof(VALUE))};
    if (!copyToKeep(&call.target, target))
        return 0;
    call.isToSelf = isRunningScriptOf(target);
    for (size_t n = 0; n < call.arguments.size(); n++)
        if (!copyToKeep(&call.arguments[n], arguments[n]))
            return 0;
    queueOf(DeferredQueue(queue)).push_back(std::move(call));
    return 1;
}

size_t deferredCalls(DeferredQueue queue) { return queueOf(queue).size(); }

int runOneDeferred(DeferredQueue queue)
{
    if (!deferredCalls(queue))
        return 1;
    const Deferred call = std::move(queueOf(queue).front());
    queueOf(queue).pop_front();
    // The arguments are safe as those of any message.
    keepUntilIdle(call.target);
    const uint64_t lastBefore = Deferred::lastNumber;
    const uint32_t boxes = errorBoxesShown;
    {
        const OnBehalf whose(OnBehalf::OfBook);
        const CurrentViewerKept before;
        const VALUE receiver = receiverOf(call);
        SetCurrentViewer(ViewerForLater(call.window, referenceToName(receiver)));
        sendScriptMessageByName(receiver, call.name.c_str(), call.arguments);
    }
    if (errorBoxesShown != boxes)
        forgetRepetitions(call, lastBefore);
    if (!environment.severity)
        return 1;
    ResetScriptError();
    return 0;
}

void FreeDeferredCalls()
{
    for (auto& queue : queues)
        queue.clear();
}

}

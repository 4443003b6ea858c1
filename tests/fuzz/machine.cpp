// Scripts with wrong bytes in them are refused, or end. The input names one of
// the scripts, then places in its compiled form and what stands there.

#include "tests/fuzz/checks.h"

#include "tests/runtime/machine/damaged.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    // Never destroyed: its machine needs what is gone at the end of the process.
    static auto& scripts = *new std::vector<std::unique_ptr<DamagedScript>>;
    if (scripts.empty()) {
        endAtFailedCheck();
        for (const char* const text : damagedScripts)
            scripts.push_back(std::make_unique<DamagedScript>(text));
    }
    if (size < 4)
        return 0;
    static DamagedScript* last = nullptr;
    DamagedScript& script = *scripts[data[0] % scripts.size()];
    if (last && last != &script)
        last->endMachine();
    last = &script;
    for (size_t at = 1; at + 3 <= size; at += 3)
        script.bytes[(data[at] | data[at + 1] << 8) % script.bytes.size()] = std::byte(data[at + 2]);
    script.run();
    script.repair();
    return 0;
}

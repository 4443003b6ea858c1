// Any bytes may stand in a profile file: what is written is read again, and
// nothing else changes.

#include "platform/inner/profile.h"

#include <cstdlib>

using namespace platform;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    const Profile before(std::string(reinterpret_cast<const char*>(data), size));
    const auto expect = [](bool good) {
        if (!good)
            std::abort();
    };
    for (const std::string section : {"a", "B"}) {
        // Each section starts from a fresh copy, so the changes made for "a" are not there when
        // "B" is tried.
        Profile after = before;
        after.set(section, "key", "value");
        // Written as "key" and looked up as "KEY": the case of letters must not matter.
        expect(after.find(section, "KEY") == "value");
        for (const std::string& other : before.sections())
            for (const std::string& key : before.keys(other))
                if (!sameLetters(other, section) || !sameLetters(key, "key"))
                    expect(after.find(other, key) == before.find(other, key));
        after.remove(section, "key");
        // Nothing may be found any more, even if the input had the same key several times in this
        // section.
        expect(!after.find(section, "key"));
        after.removeSection(section);
        expect(after.keys(section).empty());
    }
    return 0;
}

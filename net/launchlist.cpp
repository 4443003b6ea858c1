// The sources of local copies.

#include "net/inner/launchlist.h"

#include "platform/text.h"
#include "platform/window.h"

#include <algorithm>

namespace net {

// Remembers which source a local copy came from. New entries go to a list of ten, where an
// eleventh pushes out the oldest; sourceOf moves a match from there to kept_, which add never
// trims, and then answers from kept_ alone.
void LaunchList::add(Entry entry)
{
    constexpr size_t recentPlaces = 10;
    recent_.insert(recent_.begin(), std::move(entry));
    if (recent_.size() > recentPlaces)
        recent_.pop_back();
}

std::optional<std::string> LaunchList::sourceOf(std::string_view localPath)
{
    const auto isIt = [&](const Entry& entry) { return lstrcmpi(entry.localPath, localPath) == 0; };
    if (const auto entry = std::ranges::find_if(recent_, isIt); entry != recent_.end()) {
        keep(std::move(*entry));
        recent_.erase(entry);
    }
    const auto entry = std::ranges::find_if(kept_, isIt);
    return entry == kept_.end() ? std::nullopt : std::optional(entry->source);
}

void LaunchList::keep(Entry entry)
{
    std::erase_if(kept_, [&](const Entry& old) {
        const bool same = old.host == entry.host && lstrcmpi(old.source, entry.source) == 0
            && lstrcmpi(old.localPath, entry.localPath) == 0;
        // An entry without a host has no window to outlive and stays. Erasing before the insert
        // spares the new entry this test.
        return same || (old.host && !IsWindow(old.host));
    });
    kept_.insert(kept_.begin(), std::move(entry));
}

}

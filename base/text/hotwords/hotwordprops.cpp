// The properties that rich text carries with a hotword: "name=first; colour=red\; or green;".

#include "base/text/inner/hotwords.h"

#include "base/model/classes.h"
#include "base/model/undo.h"
#include "base/model/userproperties.h"
#include "base/value/pathnames.h"
#include "pcode/property.h"
#include "platform/text.h"

namespace base {
namespace {

// In bytes; apply() cuts longer names to it.
constexpr size_t longestName = 32;
constexpr char blanks[] = " \t";

// hasValue tells "name=", whose value is empty, from a bare "name", which wwApplyHotwordProps
// skips.
struct Entry {
    std::string key, value;
    bool hasValue = false;
};

std::string trimmed(std::string_view words)
{
    const size_t first = words.find_first_not_of(blanks);
    return first == words.npos ? "" : std::string(words.substr(first, words.find_last_not_of(blanks) + 1 - first));
}

bool isWord(const std::string& given, const char* word)
{
    // The length takes in the closing zero, so only whole words match: "nam" isn't "name".
    return ANSIlstrncmpi(given.c_str(), word, given.size() + 1) == 0;
}

// Takes it from the front. Nothing when no ";" ends one.
std::optional<Entry> takeEntry(std::string& entries)
{
    Entry entry;
    for (size_t i = 0; i < entries.size(); i++) {
        // Only here are the entries shortened. Without an unescaped ";" they stay as they were, to
        // be read again with more text behind them.
        if (entries[i] == ';') {
            entries.erase(0, i + 1);
            return Entry{trimmed(entry.key), trimmed(entry.value), entry.hasValue};
        }
        // Only the first "=" divides: "a=b=c;" gives the key "a" and the value "b=c".
        if (entries[i] == '=' && !std::exchange(entry.hasValue, true))
            continue;
        // Drops the backslash and takes what follows as it is: "colour=red\; or green;" gives the
        // value "red; or green".
        i += entries[i] == '\\';
        // Both bytes of a double-byte character are taken together, because the second may look
        // like a backslash.
        const size_t length = IsDBCSLeadByte(uint8_t(entries[i])) ? 2 : 1;
        (entry.hasValue ? entry.value : entry.key).append(entries, i, length);
        i += length - 1;
    }
    return std::nullopt;
}

Result<ARG> apply(OP hotword, const Entry& entry)
{
    if (isWord(entry.key, "name"))
        return setProperty(hotword, Property::Name, entry.value.substr(0, longestName).c_str());
    if (isWord(entry.key, "hotwordstyle")) {
        // Searched from the end down, so a word that isn't known ends at style 0.
        size_t style = std::size(hotwordStyleWords) - 1;
        while (style > 0 && !isWord(entry.value, hotwordStyleWords[style]))
            style--;
        return setProperty(hotword, Property::HotwordStyle, style);
    }
    // The first two bytes are room for its length.
    std::string stored = "  " + entry.value;
    USERPROPREQ request = USERPROPREQ::ofValue(nullptr, entry.key.c_str(), noValue);
    request.data = stored.data();
    // Counts the two bytes of room in front and the closing zero as well.
    request.length = uint32_t(stored.size() + 1);
    return setProperty(hotword, Property::UserProperty, &request);
}

}

Status wwApplyHotwordProps(OP hotword, std::string_view piece, std::string& unfinished)
{
    // A piece of nothing but blanks finds no first character; the smaller of the two positions is
    // then its size, and nothing is added.
    unfinished += piece.substr(std::min(piece.find_first_not_of(blanks), piece.size()));
    // The last entry may come without its ";". A piece that ends in "\;" gets none, so its entry
    // isn't complete and waits in unfinished for the next piece.
    if (!trimmed(unfinished).ends_with(';'))
        unfinished += ';';
    const WithoutUndo partOfTheText;
    // Each entry is taken out before it is applied, so after a failure the earlier ones stay
    // applied and the failed one isn't tried again.
    while (const std::optional<Entry> entry = takeEntry(unfinished))
        if (entry->hasValue && !entry->key.empty())
            TRY(apply(hotword, *entry));
    return Status::Ok;
}

}

// The settings files, as scripts read and write them.

#include "pcode/routinecalls.h"
#include "platform/separators.h"
#include "platform/text.h"
#include "runtime/language/subject.h"
#include "runtime/shared/storecalls.h"
#include "util/config.h"

namespace runtime {
namespace {

// In the order of their numbers in util/config.h.
constexpr std::string_view fileWords[] = {"Global", "System", "Runtime", "Author", "Product"};
// readWord stores a word's position as the folder's number, "Local" being 3, so a change of order
// would send scripts to another folder.
constexpr std::string_view folderWords[] = {"System", "Product", "AllUsers", "Local", "Roaming"};

struct Place {
    // CONFIG_ALL remains where the script gives an empty word, as readWord then leaves the number
    // alone.
    int file = CONFIG_ALL, folder = CONFIG_ALL;
    std::string subfolder, name;
};

bool readWord(int* number, std::string_view word, std::span<const std::string_view> words)
{
    // Three results: "Runtime" among the file words stores 2, an empty word stores nothing and
    // still succeeds, and an unknown word raises an error.
    const auto found = std::ranges::find_if(words, [&](std::string_view known) { return !AsciiCompare(known, word); });
    if (found != words.end())
        *number = int(found - words.begin());
    else if (!word.empty())
        return raiseError(SeverityText, ScriptError::KeywordNotValidHere, std::string(word).c_str()), false;
    return true;
}

// A name can't lead out of the folder of settings.
bool isPlainName(std::string_view name)
{
    // Refuses an empty name, one of dots and spaces only such as "..", and one with a separator in
    // it.
    return name.find_first_not_of(". ") != name.npos && FindLastSeparator(name) == name.npos;
}

// "folder\name", or a name alone.
bool readOwnFile(Place& place, int file, std::string_view path)
{
    // Only the first backslash divides: "a\b.ini" gives the subfolder a and the name b.ini. In
    // "a\b\c" the name would be "b\c", which isPlainName refuses.
    const size_t separator = FindSeparator(path, 0, "\\");
    place.file = file;
    // Without a separator, npos + 1 wraps to 0 and the whole path is the name.
    place.name = path.substr(separator + 1);
    if (separator != path.npos)
        place.subfolder = path.substr(0, separator);
    const bool isGood = isPlainName(place.name) && (separator == path.npos || isPlainName(place.subfolder));
    return succeeded(isGood ? Status::Ok : Status::BadPath);
}

std::optional<Place> placeOf(std::string_view location, std::string_view file)
{
    Place place;
    const size_t colon = file.find(':');
    const std::string prefix = colon == file.npos ? "" : AsciiLower(file.substr(0, colon));
    // A text with an unknown prefix goes to readWord whole, colon included, and is refused there
    // as an unknown word.
    const bool isGood = prefix == "custom" ? readOwnFile(place, CONFIG_OWN_FILE, file.substr(colon + 1))
        : prefix == "user"                 ? readOwnFile(place, CONFIG_PLAIN_FILE, file.substr(colon + 1))
                                           : readWord(&place.file, file, fileWords);
    // The folder is read only after the file was good, so a call with two bad words gets one
    // error.
    return isGood && readWord(&place.folder, location, folderWords) ? std::optional(place) : std::nullopt;
}

// Lets an empty section or key from a script count as a missing one, which is how get asks for
// names.
const char* unlessEmpty(const char* text) { return text && *text ? text : nullptr; }

// Without a section or a key: their names, one to a line.
VALUE get(std::string_view location, std::string_view file, const char* key, const char* section)
{
    const auto place = placeOf(location, file);
    if (!place)
        return emptyValue;
    char buffer[8192] = "";
    STATUS status = 0;
    const uint32_t length = GetConfigString(&status, unlessEmpty(section), unlessEmpty(key), "", buffer, sizeof buffer,
                                            place->file, place->folder, place->subfolder.c_str(), place->name.c_str());
    if (!succeeded(status))
        return emptyValue;
    std::string lines;
    // Names follow each other, each with its own zero, and an empty one ends them: A and B become
    // two lines. A single value passes through once and stays as it is.
    for (const char* name = buffer; name < buffer + length && *name; name += strlen(name) + 1)
        lines.append(lines.empty() ? "" : "\r\n").append(name);
    return textValue(lines);
}

bool set(std::string_view location, std::string_view file, const char* key, const char* section, const char* value)
{
    const auto place = placeOf(location, file);
    if (!place)
        return false;
    STATUS status = 0;
    const int written = SetConfigString(&status, section, key, value, place->file, place->folder,
                                        place->subfolder.c_str(), place->name.c_str());
    // Both are needed: a good status with a result of 0 still counts as not written.
    return succeeded(status) && written;
}

VALUE getOfUser(std::string_view location, std::string_view file, const char* key, const char* section)
{
    // The prefix goes in front of whatever the script gives, and placeOf divides at the first
    // colon. So "custom:x" becomes "user:custom:x" and stays a plain file.
    return get(location, "user:" + std::string(file), key, section);
}

bool setOfUser(std::string_view location, std::string_view file, const char* key, const char* section,
               const char* value)
{
    return set(location, "user:" + std::string(file), key, section, value);
}

}

// The Vl routines take any file word or prefix, while the other two reach only plain files through
// the added "user:".
BUILTIN(GetVlConfigVar, get)
BUILTIN(SetVlConfigVar, set)
BUILTIN(GetConfigVar, getOfUser)
BUILTIN(SetConfigVar, setOfUser)

}

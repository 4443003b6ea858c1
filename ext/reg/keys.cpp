// Keys of the registry: opening, listing and removing them.

#include "ext/reg/inner/keys.h"

#include "ext/reg/reg.h"
#include "ext/shared/lists.h"
#include "platform/settings.h"
#include "platform/text.h"
#include "util/scriptresults.h"

namespace reg {
namespace {

// Key holds one open handle and lists what is below it; the script calls at the end turn paths
// into Keys and the outcome into a text or a code. Error numbers of the platform go through
// codeAboutKey or codeAboutValue where a missing thing has a code of its own, and through codeOf
// otherwise. Done is 0, so a code that holds as a condition means failure.
constexpr uint32_t badKey = 1010, keyDeleted = 1018;

// Numbers listed nowhere here, ERROR_FILE_NOT_FOUND among them, become Failed in codeOf.
const struct {
    Code code;
    std::vector<uint32_t> errors;
} codes[] = {
    {Done, {ERROR_SUCCESS}},
    {BadRequest,
     {ERROR_INVALID_HANDLE, ERROR_INVALID_PARAMETER, ERROR_CALL_NOT_IMPLEMENTED, ERROR_MORE_DATA, ERROR_NO_MORE_ITEMS,
      badKey, 1020}},
    {NoKey, {keyDeleted}},
    {Denied, {ERROR_ACCESS_DENIED, 1011, 1012, 1013}},
    {Damaged, {167, 1009, 1014, 1015, 1016, 1019}},
    {NoMemory, {ERROR_NOT_ENOUGH_MEMORY}},
};

Code listNames(uint32_t count, uint32_t longest, std::vector<std::string>* names, auto nameAt)
{
    // One more than the longest name, for its NUL. The same buffer serves each name, and c_str()
    // cuts it at the NUL. If a name has gone or grown too long since the count was taken, nameAt
    // fails and the list ends with a code.
    std::string name(longest + 1, '\0');
    for (uint32_t index = 0; index < count; index++) {
        if (const uint32_t error = nameAt(index, name.data(), longest + 1))
            return codeOf(error);
        names->emplace_back(name.c_str());
    }
    return Done;
}

OSSTRING32 listOf(const char* path, Code (Key::*list)(std::vector<std::string>*) const)
{
    Key key;
    std::vector<std::string> names;
    Code code = key.open(path);
    if (code == Done)
        code = (key.*list)(&names);
    std::vector<std::string_view> shown;
    // The default value has an empty name, which would be hard to see between commas, so it is
    // shown as "@", by which scripts also ask for it. The views point into names, which must not
    // change before they are joined.
    for (const std::string& name : names)
        shown.push_back(name.empty() ? "@" : name.c_str());
    return code == Done ? textResult(ext::joined(shown, ",")) : codeResult(code);
}

// Works from the innermost keys outwards, as RegDeleteKey refuses a key that still has subkeys.
// For A\B with a subkey C, A\B\C goes first, then A\B. A failure stops the work, and the subkeys
// removed until then stay removed.
Code removeKey(const ext::KeyPath& path, bool withSubkeys)
{
    // The names are gathered before anything is deleted, since deleting would shift the indexes by
    // which they are listed. The inner block closes the key before its own deletion.
    std::vector<std::string> subkeys;
    {
        Key key;
        if (const Code code = key.open(path))
            return code;
        if (const Code code = key.listSubkeys(&subkeys))
            return code;
    }
    if (!subkeys.empty() && !withSubkeys)
        return HasSubkeys;
    for (const std::string& subkey : subkeys)
        if (const Code code = removeKey({path.root, path.below + '\\' + subkey}, true))
            return code;
    return codeAboutKey(RegDeleteKey(path.root, path.below.c_str()));
}

}

// For a key, ERROR_INVALID_HANDLE means NoKey, and ERROR_MORE_DATA and badKey mean BadPath, where
// codeOf would answer BadRequest for all three.
Code codeAboutKey(uint32_t error)
{
    if (error == ERROR_FILE_NOT_FOUND || error == ERROR_INVALID_HANDLE)
        return NoKey;
    return error == ERROR_MORE_DATA || error == badKey ? BadPath : codeOf(error);
}

Code codeAboutValue(uint32_t error) { return error == ERROR_FILE_NOT_FOUND ? NoValue : codeOf(error); }

Code codeOf(uint32_t error)
{
    for (const auto& row : codes)
        if (std::ranges::count(row.errors, error))
            return row.code;
    return Failed;
}

Key::~Key()
{
    // The handle of a root wasn't opened here, so it isn't closed either.
    if (handle_ && !isRoot_)
        RegCloseKey(handle_);
}

Code Key::open(const char* path)
{
    const std::optional<ext::KeyPath> parts = ext::keyPathOf(orEmpty(path));
    return parts ? open(*parts) : BadPath;
}

Code Key::open(const ext::KeyPath& path)
{
    // A path with nothing below the root needs no call and can't fail. A second opening would
    // overwrite the handle without closing it.
    isRoot_ = path.below.empty();
    if (!isRoot_)
        return codeAboutKey(RegOpenKeyEx(path.root, path.below.c_str(), &handle_));
    handle_ = path.root;
    return Done;
}

Code Key::create(const char* path, uint32_t options)
{
    const std::optional<ext::KeyPath> parts = ext::keyPathOf(orEmpty(path));
    if (!parts || parts->below.empty())
        return BadPath;
    // isRoot_ is false here, even after an open that answered NoKey, since a root never gives that
    // code. So the destructor closes the new key.
    return codeOf(RegCreateKeyEx(parts->root, parts->below.c_str(), options, &handle_));
}

Code Key::listSubkeys(std::vector<std::string>* names) const
{
    uint32_t count, longest;
    if (const uint32_t error = RegQueryInfoKey(handle_, &count, &longest, nullptr, nullptr, nullptr))
        return codeOf(error);
    return listNames(count, longest, names,
                     [&](uint32_t index, char* name, uint32_t size) { return RegEnumKey(handle_, index, name, size); });
}

Code Key::listValues(std::vector<std::string>* names) const
{
    uint32_t count, longest;
    if (const uint32_t error = RegQueryInfoKey(handle_, nullptr, nullptr, &count, &longest, nullptr))
        return codeOf(error);
    // size is each call's own copy, because RegEnumValue writes the length of the name back into
    // it; the next call needs the full size again.
    return listNames(count, longest, names, [&](uint32_t index, char* name, uint32_t size) {
        return RegEnumValue(handle_, index, name, &size);
    });
}

}

using namespace reg;

OSSTRING32 RegistryKeyList(const char* path) { return listOf(path, &Key::listSubkeys); }

OSSTRING32 RegistryValueList(const char* path) { return listOf(path, &Key::listValues); }

int32_t RegistryRemoveKey(const char* path, const char* withSubkeys)
{
    const std::string flag = AsciiLower(orEmpty(withSubkeys));
    const bool yes = flag == "1" || flag == "t" || flag == "true", no = flag == "0" || flag == "f" || flag == "false";
    // Checked before the path, so a call that is wrong in both gets BadFlag. A null flag is
    // neither yes nor no.
    if (!yes && !no)
        return BadFlag;
    const std::optional<ext::KeyPath> parts = ext::keyPathOf(orEmpty(path));
    // A root itself is refused, so removeKey can count on a path below one.
    return parts && !parts->below.empty() ? removeKey(*parts, yes) : BadPath;
}

// Values of the registry: reading, setting and removing them. Scripts tell failures apart by their codes, so the
// order of the checks counts.

#include "ext/reg/reg.h"

#include "common/records.h"
#include "ext/reg/inner/keys.h"
#include "platform/memory.h"
#include "platform/settings.h"
#include "platform/text.h"
#include "util/scriptresults.h"

#include <charconv>

using namespace reg;

namespace {

// The calls that read go through readValue, which opens the key and fetches type and bytes as one
// Value. Both setters check their arguments, let prepareToSet open or make the key and weigh the
// options, and end in store. Addresses from scripts become usable memory only through blockAt. An
// empty name stands for the default value throughout, so names pass valueName first.
constexpr uint32_t allOptions =
    RegistryOverwrite | RegistryKeyMustExist | RegistryValueMustExist | RegistryVolatileKey | RegistryLongData;

struct Value {
    uint32_t type = REG_NONE;
    std::string bytes;
};

// "" for the default value.
const char* valueName(const char* name) { return !name || orEmpty(name) == "@" ? "" : name; }

bool isText(uint32_t type) { return type == REG_SZ || type == REG_EXPAND_SZ; }

// For texts the NUL at the end counts too, so without RegistryLongData 2047 characters are the
// most.
size_t longestData(uint32_t options) { return options & RegistryLongData ? 16365 : 2048; }

// Empty for an address at which no block of a script begins.
std::span<char> blockAt(Addr32 address)
{
    void* const block = PtrOf(address);
    // HeapSize is asked only once HeapValidate has found that a block begins here.
    if (!block || !HeapValidate(GetProcessHeap(), 0, block))
        return {};
    return {static_cast<char*>(block), HeapSize(GetProcessHeap(), 0, block)};
}

Code readValue(const char* path, const char* given, Value* value)
{
    const char* const name = valueName(given);
    Key key;
    if (const Code code = key.open(path))
        return code;
    // The first query gives the size, the second the bytes. A value that has grown in between
    // fails the second; one that has shrunk is cut to its new size afterwards.
    uint32_t size = 0;
    if (const uint32_t error = RegQueryValueEx(key.handle(), name, &value->type, nullptr, &size))
        return codeAboutValue(error);
    value->bytes.resize(size);
    if (const uint32_t error = RegQueryValueEx(key.handle(), name, &value->type, value->bytes.data(), &size))
        return codeAboutValue(error);
    value->bytes.resize(size);
    // A named value is done even when it is empty. A default value is done at once only if its
    // first byte isn't 0.
    if (*name || *value->bytes.c_str())
        return Done;

    // An empty default value counts only when it heads the key's values.
    std::vector<std::string> names;
    return key.listValues(&names) == Done && !names.empty() && names[0].empty() ? Done : NoValue;
}

// Decimal, octal behind 0, hexadecimal behind 0x.
std::optional<uint32_t> numberOf(std::string_view text)
{
    constexpr size_t longest = 19;
    constexpr const char* blanks = " \t\r\n\v\f";
    // Only the first 19 characters count, leading blanks among them; what follows is ignored.
    text = text.substr(0, longest);
    // A text of blanks alone becomes empty here, which from_chars refuses below.
    text.remove_prefix(std::min(text.find_first_not_of(blanks), text.size()));
    text = text.substr(0, text.find_last_not_of(blanks) + 1);
    if (text.starts_with('+'))
        text.remove_prefix(1);
    const bool isHexadecimal = text.starts_with("0x") || text.starts_with("0X");
    // So "010" is 8 and "0x1F" is 31, while "08" is refused, as 8 is no octal digit. "0x" alone is
    // 0.
    const int base = isHexadecimal ? 16 : text.starts_with('0') ? 8 : 10;
    if (isHexadecimal && (text = text.substr(2)).empty())
        return 0;
    uint32_t number;
    const auto [end, error] = std::from_chars(text.begin(), text.end(), number, base);
    // The whole text must be used up, so "12a" is refused. So are "-1", as no minus sign is read
    // for an unsigned number, and "4294967296", which needs more than 32 bits.
    return error == std::errc() && end == text.end() ? std::optional(number) : std::nullopt;
}

// Opens or makes the key, and sees whether the options let this value be set.
Code prepareToSet(Key& key, const char* path, const char* name, uint32_t type, uint32_t options)
{
    Code code = key.open(path);
    // Only a missing key is made; a bad path or a denied access is passed on as it is.
    if (code == NoKey && !(options & RegistryKeyMustExist))
        code = key.create(path, options & RegistryVolatileKey ? REG_OPTION_VOLATILE : 0);
    if (code != Done)
        return code;
    // Asked once the key is open, so a failure of the path is told before BadType.
    if (!*name && type != REG_SZ)
        return BadType;

    uint32_t presentType, size = 0;
    // Without a buffer the query only finds out whether the value is there.
    code = codeAboutValue(RegQueryValueEx(key.handle(), name, &presentType, nullptr, &size));
    // RegistryValueMustExist counts for named values only; a missing default value may always be
    // set.
    if (code == NoValue)
        return *name && options & RegistryValueMustExist ? NoValue : Done;
    // With options 0 a value that is there gives ValueExists, with RegistryOverwrite it gives
    // Done. This also holds when the default value is to be removed.
    return code == Done && !(options & RegistryOverwrite) ? ValueExists : code;
}

// Without data: the default value goes, if it is there.
Code store(const Key& key, const char* name, uint32_t type, const void* data, size_t size)
{
    // The setters let null data through only for the default value, so no named value is deleted
    // here. If it is absent, that counts as done, unlike in RegistryRemoveValue.
    if (data)
        return codeOf(RegSetValueEx(key.handle(), name, type, data, uint32_t(size)));
    const Code code = codeAboutValue(RegDeleteValue(key.handle(), name));
    return code == NoValue ? Done : code;
}

}

OSSTRING32 RegistryGetKey(const char* path, const char* name)
{
    Value value;
    if (const Code code = readValue(path, name, &value))
        return codeResult(code);
    // Bytes stored without a type are handed out as text too.
    if (value.type == REG_NONE || isText(value.type))
        return textResult(value.bytes);
    if (value.type != REG_DWORD)
        return codeResult(NoText);
    // loadNumber reads four bytes, so a shorter value is filled up with zeros and a longer one
    // cut.
    value.bytes.resize(sizeof(uint32_t));
    return textResult(std::to_string(loadNumber<uint32_t>(value.bytes.data())));
}

int32_t RegistryGetBinaryKey(const char* path, const char* name, Addr32 buffer, uint16_t size)
{
    if (!buffer)
        return RegistryGetValueSize(path, name);
    // The buffer is checked before the registry is read, so BadBuffer comes before NoKey.
    const std::span<char> block = blockAt(buffer);
    if (!block.data() || block.size() < size)
        return BadBuffer;
    Value value;
    if (const Code code = readValue(path, name, &value))
        return code;
    // A value of 6 bytes gives SmallBuffer for a size of 4, with nothing copied, and 6 for a size
    // of 10.
    return value.bytes.size() > size ? int32_t{SmallBuffer} : int32_t(value.bytes.copy(block.data(), size));
}

int32_t RegistryGetValueSize(const char* path, const char* name)
{
    Value value;
    const Code code = readValue(path, name, &value);
    return code == Done ? int32_t(value.bytes.size()) : int32_t{code};
}

OSSTRING32 RegistryGetValueType(const char* path, const char* name)
{
    Value value;
    if (const Code code = readValue(path, name, &value))
        return codeResult(code);
    const std::string type = nameOfType(value.type);
    // A type without a name gives BadRequest, although the value is there.
    return type.empty() ? codeResult(BadRequest) : textResult(type);
}

int32_t RegistrySetKey(const char* path, const char* name, const char* type, const char* text, uint32_t options)
{
    name = valueName(name);
    const std::optional<uint32_t> typeNumber = typeNamed(type);
    if (!typeNumber)
        return BadType;
    if (options & ~allOptions)
        return BadOptions;
    if (!isText(*typeNumber) && typeNumber != REG_DWORD)
        return BadType;
    // A null text is allowed only for the default value, which store then removes.
    if (*name && !text)
        return NoData;
    const size_t size = orEmpty(text).size() + 1;
    if (size > longestData(options))
        return TooLong;

    Key key;
    if (const Code code = prepareToSet(key, path, name, *typeNumber, options))
        return code;
    if (typeNumber != REG_DWORD)
        return store(key, name, *typeNumber, text, size);
    // text can't be null here: a named value without text got NoData, and prepareToSet refused a
    // default value of this type. The number is read last, so ValueExists comes before BadNumber.
    const std::optional<uint32_t> number = numberOf(text);
    return number ? store(key, name, REG_DWORD, &*number, sizeof *number) : BadNumber;
}

int32_t RegistrySetBinaryKey(const char* path, const char* name, const char* type, Addr32 data, uint16_t size,
                             uint32_t options)
{
    name = valueName(name);
    // Options are checked before the type here, while RegistrySetKey looks the type up first.
    if (options & ~allOptions)
        return BadOptions;
    const std::optional<uint32_t> typeNumber = typeNamed(type);
    if (!typeNumber)
        return BadType;
    if (size > longestData(options))
        return TooLong;
    const std::span<char> block = blockAt(data);
    // With data, a block must begin there and hold at least size bytes; without data, only the
    // default value is accepted.
    if (data ? !block.data() || block.size() < size : *name != 0)
        return NoData;

    Key key;
    if (const Code code = prepareToSet(key, path, name, *typeNumber, options))
        return code;
    // A text must end at its first NUL: "abc" needs a size of 4, and 3 or 5 gives BadSize. In a
    // block without a NUL this is one more than the block's size, which size can't reach.
    const auto textSize = size_t(std::ranges::find(block, '\0') - block.begin()) + 1;
    if (data ? isText(*typeNumber) && size != textSize : size != 0)
        return BadSize;
    return store(key, name, *typeNumber, block.data(), size);
}

int32_t RegistryRemoveValue(const char* path, const char* name)
{
    Key key;
    const Code code = key.open(path);
    return code == Done ? codeAboutValue(RegDeleteValue(key.handle(), valueName(name))) : code;
}

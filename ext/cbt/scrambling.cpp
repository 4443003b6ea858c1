// Each character of a text is shifted by one of the key, which repeats.

#include "ext/cbt/inner/scrambling.h"

#include "platform/text.h"
#include "util/config.h"
#include "util/scramble.h"
#include "util/scriptresults.h"

namespace cbt {
namespace {

// Keyed passwords in books and files can be used only where this setting is the same.
std::string passwordKey()
{
    constexpr const char* usual = "MZRDWQHXJB";
    char key[64] = "";
    GetVlkIniProfileString("Vellumia", "KeyedPasswordKey", usual, key, sizeof key);
    return *key ? key : usual;
}

// The reduced modes go round among the bytes 1 to 255.
int shiftedUp(int byte, int by, ScrambleMode mode)
{
    const int sum = byte + by;
    return mode == ScrambleMode::Wrapping || sum <= 255 ? sum : sum % 255;
}

int shiftedDown(int byte, int by, ScrambleMode mode)
{
    return mode == ScrambleMode::Wrapping ? byte - by : (byte - by + 2 * 255 - 1) % 255 + 1;
}

Scrambled shifted(std::string_view text, std::string_view key, ScrambleMode mode, int (*shift)(int, int, ScrambleMode))
{
    if (!isKnown(mode))
        return {.error = BadMode};
    const std::string used = mode == ScrambleMode::ReducedWithCase ? std::string(key) : CharUpper(key);
    std::string result;
    for (const char c : text)
        result += char(shift(uint8_t(c), uint8_t(used[result.size() % used.size()]), mode));
    return {result};
}

bool scramblesWithoutKey(char c) { return (c >= 'A' && c <= 'Z') || uint8_t(c) >= 'a'; }

// A script's text ends at a byte 0, and nothing would bring back what came behind it.
OSSTRING32 resultOf(const Scrambled& text)
{
    if (text.error)
        return codeResult(text.error);
    return text.bytes.find('\0') == std::string::npos ? textResult(text.bytes) : codeResult(BadText);
}

}

bool isKnown(ScrambleMode mode)
{
    return mode == ScrambleMode::Wrapping || mode == ScrambleMode::Reduced || mode == ScrambleMode::ReducedWithCase;
}

Scrambled scramble(std::string_view text, std::string_view key, ScrambleMode mode)
{
    if (text.empty() || (key.empty() && !std::ranges::all_of(text, scramblesWithoutKey)))
        return {.error = BadText};
    return key.empty() ? Scrambled{ScramblePassword(text)} : shifted(text, key, mode, shiftedUp);
}

Scrambled unscramble(std::string_view text, std::string_view key, ScrambleMode mode)
{
    if (text.empty())
        return {.error = BadText};
    return key.empty() ? Scrambled{UnscramblePassword(text)} : shifted(text, key, mode, shiftedDown);
}

Scrambled keyedPasswordOf(std::string_view password, ScrambleMode mode)
{
    return scramble(mode == ScrambleMode::ReducedWithCase ? std::string(password) : CharUpper(password), passwordKey(),
                    mode);
}

Scrambled passwordOf(std::string_view keyedPassword, ScrambleMode mode)
{
    return unscramble(keyedPassword, passwordKey(), mode);
}

Scrambled scrambleByKeyedPassword(std::string_view text, std::string_view keyedPassword, ScrambleMode mode)
{
    const Scrambled password = passwordOf(keyedPassword, mode);
    return password.error ? password : scramble(text, password.bytes, mode);
}

}

using namespace cbt;

OSSTRING32 Encrypt(const char* text, const char* key) { return EncryptEX(text, key, ScrambleMode::Wrapping); }

OSSTRING32 EncryptEX(const char* text, const char* key, ScrambleMode mode)
{
    return resultOf(scramble(orEmpty(text), orEmpty(key), mode));
}

OSSTRING32 Decrypt(const char* text, const char* key) { return DecryptEX(text, key, ScrambleMode::Wrapping); }

OSSTRING32 DecryptEX(const char* text, const char* key, ScrambleMode mode)
{
    const Scrambled plain = unscramble(orEmpty(text), orEmpty(key), mode);
    return plain.error ? codeResult(plain.error) : textResult(plain.bytes);
}

OSSTRING32 MakeKeyedPassword(const char* password) { return MakeKeyedPasswordEX(password, ScrambleMode::Wrapping); }

OSSTRING32 MakeKeyedPasswordEX(const char* password, ScrambleMode mode)
{
    return resultOf(keyedPasswordOf(orEmpty(password), mode));
}

OSSTRING32 KeyedPasswordEncrypt(const char* text, const char* keyedPassword)
{
    return KeyedPasswordEncryptEX(text, keyedPassword, ScrambleMode::Wrapping);
}

OSSTRING32 KeyedPasswordEncryptEX(const char* text, const char* keyedPassword, ScrambleMode mode)
{
    return resultOf(scrambleByKeyedPassword(orEmpty(text), orEmpty(keyedPassword), mode));
}

// Functions of texts: counts, codes of characters, letters, places. And two that
// ask the keyboard.
//
// Parameters have the order in which routines receive them: the script's last
// argument first.

#include "runtime/language/values.h"

#include "base/model/store.h"
#include "base/value/chunks.h"
#include "base/value/dates.h"
#include "pcode/routinecalls.h"
#include "platform/input.h"
#include "platform/text.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/reach.h"
#include "runtime/shared/viewer.h"

#include <algorithm>
#include <cstring>
#include <span>

using namespace pcode;

namespace runtime {
namespace {

uint16_t countOf(uint16_t kind, std::string_view text)
{
    LastChunk last;
    CdbCHUNKlast(kind, text.data(), uint16_t(text.size()), &last);
    return last.count;
}
template<uint16_t kind> uint16_t count(std::string_view text) { return countOf(kind, text); }

// Characters up to the place and the one that is there.
uint16_t offset(const char* text, const char* wanted)
{
    const char* const place = VALUEstrstri(text, wanted ? wanted : "");
    return place ? uint16_t(countOf(ChunkCharacter, {text, size_t(place - text)}) + 1) : uint16_t{0};
}

uint16_t charToAnsi(const char* text) { return text ? uint8_t(*text) : 0; }

VALUE newText(std::string_view text)
{
    VALUE value;
    newString(&environment, &value, text);
    return value;
}

VALUE ansiToChar(uint16_t code)
{
    const char character = char(code);
    const VALUE text = newText({&character, size_t(character != 0)});
    return text == noValue ? emptyValue : text;
}

template<char* (*change)(char*)> VALUE withLetters(std::string_view text)
{
    const VALUE copy = newText(text);
    if (char* const letters = VALUEstringPOINTER(&environment, copy))
        change(letters);
    return copy;
}

bool areKeysForRunningScript() { return isUserInWindowFor(OnBehalf::ofRunningScript(), GetFocus()); }

uint16_t keyState(uint16_t key)
{
    if (!areKeysForRunningScript())
        return 0;
    if (key == VK_CAPITAL || key == VK_NUMLOCK)
        return GetKeyState(key) & 1;
    return GetAsyncKeyState(key) < 0;
}

// What the user did while a script was busy.
int32_t flushMessageQueue()
{
    constexpr std::pair<uint32_t, uint32_t> kinds[] = {
        {WM_COMMAND, WM_COMMAND},
        {WM_SYSCOMMAND, WM_SYSCOMMAND},
        {WM_MOUSEFIRST, WM_MOUSELAST},
        {WM_KEYFIRST, WM_KEYLAST},
    };
    if (!areKeysForRunningScript())
        return 0;
    // A script that he doesn't trust could keep him from ending the reader.
    const auto own = std::span(kinds).subspan(isScriptUntrusted() ? 2 : 0);
    int32_t removed = 0;
    MSG message;
    for (const auto& [first, last] : own)
        while (PeekMessage(&message, 0, first, last, PM_REMOVE))
            removed++;
    return removed;
}

BUILTIN(CharCount, count<ChunkCharacter>)
BUILTIN(WordCount, count<ChunkWord>)
BUILTIN(ItemCount, count<ChunkItem>)
BUILTIN(TextlineCount, count<ChunkLine>)
BUILTIN(Offset, offset)
BUILTIN(CharToAnsi, charToAnsi)
BUILTIN(AnsiToChar, ansiToChar)
BUILTIN(Uppercase, withLetters<CharUpper>)
BUILTIN(Lowercase, withLetters<CharLower>)
BUILTIN(KeyState, keyState)
BUILTIN(FlushMessageQueue, flushMessageQueue)

}

void StrReplaceChar(char* text, char character, char replacement)
{
    std::replace(text, text + std::strlen(text), character, replacement);
}

int SizeValueInvalid(int32_t width, int32_t height)
{
    constexpr int32_t most = 31680;  // 22 inches
    const int32_t least = environment.stackTop ? 1 : 0;
    return width < least || height == 0 || width > most || height > most;
}

}

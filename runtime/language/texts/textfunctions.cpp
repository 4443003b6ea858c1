// Functions of texts: counts, codes of characters, letters, places. And two that ask the keyboard.
//
// Parameters have the order in which routines receive them: the script's last argument first.

#include "base/model/store.h"
#include "base/value/chunks.h"
#include "base/value/textcompare.h"
#include "pcode/routinecalls.h"
#include "platform/input.h"
#include "platform/letters.h"
#include "runtime/machine/plainvalues.h"
#include "runtime/shared/environment.h"

namespace runtime {
namespace {

template<uint16_t kind> uint16_t count(std::string_view text) { return chunkCount(kind, text); }

// Characters up to the place and the one that is there.
uint16_t offset(const char* text, const char* wanted)
{
    const char* const place = VALUEstrstri(text, wanted ? wanted : "");
    return place ? uint16_t(chunkCount(ChunkCharacter, {text, size_t(place - text)}) + 1) : uint16_t{0};
}

uint16_t charToAnsi(const char* text) { return text ? uint8_t(*text) : 0; }

VALUE ansiToChar(uint16_t code)
{
    const char character = char(code);
    return textValue({&character, size_t(character != 0)});
}

template<void (*change)(std::span<char>)> VALUE withLetters(std::string_view text)
{
    const VALUE copy = textValue(text);
    if (char* const letters = VALUEstringPOINTER(&environment, copy))
        change({letters, text.size()});
    return copy;
}

uint16_t keyState(uint16_t key)
{
    if (key == VK_CAPITAL || key == VK_NUMLOCK)
        return GetKeyState(key) & 1;
    return GetAsyncKeyState(key) < 0;
}

// What the user did while a script was busy, and the letter of a key whose handler calls this. That he closes a window
// or ends the reader is heard all the same.
int32_t flushMessageQueue() { return ForgetInput() + ForgetLetters(); }

}

BUILTIN(CharCount, count<ChunkCharacter>)
BUILTIN(WordCount, count<ChunkWord>)
BUILTIN(ItemCount, count<ChunkItem>)
BUILTIN(TextlineCount, count<ChunkLine>)
BUILTIN(Offset, offset)
BUILTIN(CharToAnsi, charToAnsi)
BUILTIN(AnsiToChar, ansiToChar)
BUILTIN(Uppercase, withLetters<WriteInCapitals>)
BUILTIN(Lowercase, withLetters<WriteInSmallLetters>)
BUILTIN(KeyState, keyState)
BUILTIN(FlushMessageQueue, flushMessageQueue)

}

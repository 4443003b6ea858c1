// From the text of keystrokes to a list of keys.

#include "ext/win/inner/keytext.h"

#include "common/types.h"
#include "ext/shared/lists.h"
#include "platform/input.h"
#include "platform/text.h"

namespace win {
namespace {

constexpr size_t mostEntries = 4096, mostWaits = 128;
constexpr int usualWait = 1000;
constexpr int withShift = 0x100;  // as VkKeyScan has it

// Each stands behind "key". The keys of a row have numbers in a row.
constexpr std::pair<int, std::string_view> keyNames[] = {
    {VK_LBUTTON, "LeftButton RightButton Cancel MiddleButton"},
    {VK_BACK, "Back Tab"},
    {VK_CLEAR, "Clear Enter"},
    {VK_SHIFT, "Shift Control Menu Pause Capital Kana Romanji Zenkaku HiraGana Kanji"},
    {22, "Romaji"},
    {VK_ESCAPE, "Escape Convert NonConvert Accept ModeChange Space Prior Next End Home"},
    {VK_LEFT, "LeftArrow UpArrow RightArrow DownArrow Select Print Execute Copy Insert Delete Help"},
    {'0', "0 1 2 3 4 5 6 7 8 9"},
    {'A', "A B C D E F G H I J K L M N O P Q R S T U V W X Y Z"},
    {VK_NUMPAD0, "Numpad0 Numpad1 Numpad2 Numpad3 Numpad4 Numpad5 Numpad6 Numpad7 Numpad8 Numpad9"},
    {VK_MULTIPLY, "Multiply Add Separator Subtract Decimal Divide"},
    {VK_F1, "F1 F2 F3 F4 F5 F6 F7 F8 F9 F10 F11 F12 F13 F14 F15 F16"},
    {VK_NUMLOCK, "NumLock ScrollLock"},
    {186, "Semicolon Equal Comma Dash Point Slash BackQuote"},
    {219, "LeftBracket BackSlash RightBracket Quote"},
};

// -1: there is none.
int keyNamed(std::string_view name)
{
    if (AsciiCompare(name, "WAIT") == 0)
        return KeyEntry::wait;
    for (const auto& [first, row] : keyNames) {
        int key = first;
        for (const std::string_view known : ext::partsOf(row, " "))
            if (key++; AsciiCompare(name, "key" + std::string(known)) == 0)
                return key - 1;
    }
    return -1;
}

// Stops at its first error.
class Reader {
public:
    Reader(std::string_view text, std::vector<KeyEntry>& entries) : rest_(text), entries_(entries) {}

    KeyError readAll()
    {
        while (goesOn())
            readItem(0);
        return error_;
    }

private:
    bool goesOn() const { return !rest_.empty() && error_ == KeyError::None; }

    void fail(KeyError error)
    {
        if (error_ == KeyError::None)
            error_ = error;
    }

    void append(KeyEntry entry)
    {
        if (entries_.size() == mostEntries || (entry.key == KeyEntry::wait && ++waits_ > mostWaits))
            return fail(KeyError::TooMany);
        entries_.push_back(entry);
    }

    void type(char character, size_t times)
    {
        const int key = VkKeyScan(character);
        if (key >= 0 || uint8_t(character) < 0x80)
            return press(key, times);
        while (times-- && error_ == KeyError::None)
            append({.character = character});
    }

    void press(int key, size_t times)
    {
        if (key < 0)
            return fail(KeyError::UnknownKey);
        if (key & withShift)
            append({VK_SHIFT});
        while (times-- && error_ == KeyError::None)
            append({uint8_t(key)});
        if (key & withShift)
            append({VK_SHIFT});
    }

    void readItem(size_t depth)
    {
        if (!goesOn())
            return;
        if (depth > mostEntries)
            return fail(KeyError::TooMany);
        const char first = rest_[0];
        rest_.remove_prefix(1);
        if (const size_t modifier = std::string_view("+^%").find(first); modifier != rest_.npos) {
            const KeyEntry toggle{uint8_t(VK_SHIFT + modifier)};
            append(toggle);
            readItem(depth + 1);
            append(toggle);
        } else if (first == '(') {
            readGroup(depth + 1);
        } else if (first == '{') {
            readBraces();
        } else {
            first == '~' ? press(VK_RETURN, 1) : type(first, 1);
        }
    }

    void readGroup(size_t depth)
    {
        while (goesOn() && rest_[0] != ')')
            readItem(depth);
        if (!goesOn())
            return fail(KeyError::GroupOpen);
        rest_.remove_prefix(1);
    }

    void readBraces()
    {
        // A right brace at the very beginning is the name.
        const size_t nameEnd = rest_.starts_with('}') ? 1 : rest_.find_first_of(" }");
        const size_t end = rest_.find('}', nameEnd);
        if (end == rest_.npos)
            return fail(KeyError::BraceOpen);
        const std::string_view name = rest_.substr(0, nameEnd);
        const bool isCharacter = name.size() == 1;
        const int key = isCharacter ? 0 : keyNamed(name);
        const bool isWait = key == KeyEntry::wait;
        const int32_t count = rest_[nameEnd] == ' ' ? IntegerOfText(rest_.substr(nameEnd, end - nameEnd))
            : isWait                                ? usualWait
                                                    : 1;
        rest_.remove_prefix(end + 1);
        if (count == 0 && key >= 0)
            fail(KeyError::NoCount);
        else if (isWait)
            append({KeyEntry::wait, count});
        else if (isCharacter)
            type(name[0], size_t(count));
        else
            press(key, size_t(count));
    }

    std::string_view rest_;
    std::vector<KeyEntry>& entries_;
    size_t waits_ = 0;
    KeyError error_ = KeyError::None;
};

}

KeyError readKeyText(std::string_view text, std::vector<KeyEntry>* entries) { return Reader(text, *entries).readAll(); }

}

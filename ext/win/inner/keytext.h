// Keystrokes as a script writes them:
//
//     a  A  ~          a character, with Shift where it needs that; Enter
//     +x  ^x  %x       Shift, Control or Alt held over the next item
//     ü                one that no key types is sent as it is
//     (abc)            a group, which is one item
//     {keyF1}  {+ 3}   a key by its name or any character, so many times
//     {WAIT 250}       milliseconds; 1000 without a number
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

namespace win {

// What SendKeys answers.
enum class KeyError { None, BraceOpen, UnknownKey, GroupOpen, NoCount, TooMany, NoHook };

// Shift, Control and Alt go down at one entry and up at their next. Every other key does both.
struct KeyEntry {
    static constexpr uint8_t wait = 255;

    uint8_t key = 0;
    int32_t milliseconds = 0;
    char character = 0;  // in place of a key, for one that no key of the layout types
};

KeyError readKeyText(std::string_view text, std::vector<KeyEntry>* entries);

}

// Script values: one word each, bits 26 to 31 give the kind. Read errors.h for
// the packet that every function here takes, heap.h for where larger values
// live, convert.h for conversions to a type that the caller wants.
//
// Unless told otherwise a function answers 1, or 0 with a script error in the
// packet, and its output is noValue then.
#pragma once

#include "base/value/errors.h"

#include <cstddef>
#include <span>
#include <string_view>

namespace base {

enum KIND : uint8_t {
    KindNone = 0,
    KindConst = 1,    // named constant; noValue and emptyValue are two
    KindInteger = 2,  // 26 bits with sign
    KindColor = 3,    // 0x00BBGGRR, written as hue, lightness, saturation
    KindLitStr = 4,   // constants in the code of a running handler:
    KindLitDbl = 5,   // 10 bits frame, 16 bits offset
    KindCStr = 6,     // on the machine's stack: distance below its top
    KindCDbl = 7,
    KindCPoint = 8,
    KindString = 9,  // from here to 25 in the heap: u16 length, text, NUL
    KindDouble = 10,
    KindLong = 11,
    KindPoint = 12,  // two i32
    KindRect = 13,   // four i32
    KindDate = 14,   // DateRecord
    KindTime = 15,   // TimeRecord
    KindStack = 16,
    KindArray = 17,
    KindColorTable = 18,  // 64 colours
    KindIcon = 19,        // u16 length, bytes
    KindBook = 20,        // slots that hold a reference to something in the store
    KindLayer = 21,
    KindGraphic = 22,
    KindResource = 25,
    KindCdbBook = 26,  // the references themselves
    KindCdbLayer = 27,
    KindCdbGraphic = 28,
    KindKeyword = 31,   // 10 bits keyword type, 16 bits number
    KindRgbColor = 32,  // as KindColor, written as red, green, blue
    KindPropEnum = 33,  // the payload of a stack: number, name
    KindExtended = 34,  // extended.h
    kindCount = 35,
};

constexpr KIND kindOf(VALUE value) { return KIND(value.word >> 26); }
constexpr VALUE makeValue(KIND kind, uint32_t payload) { return {uint32_t{kind} << 26 | (payload & 0x3FFFFFF)}; }
constexpr bool isString(VALUE v) { return kindOf(v) == KindString || kindOf(v) == KindLitStr || kindOf(v) == KindCStr; }
constexpr bool isNumber(VALUE v)
{
    return kindOf(v) == KindInteger || kindOf(v) == KindLitDbl || kindOf(v) == KindCDbl || kindOf(v) == KindDouble
        || kindOf(v) == KindLong;
}
// Kinds 9 to 25: the payload names a place in the heap. Kind 34 does too.
constexpr bool isHeapValue(VALUE v) { return v.word >= 0x24000000 && v.word < 0x68000000; }
// The word is all there is: no place in the heap, in code or on a stack.
constexpr bool isImmediate(VALUE v) { return 0x18000000FULL >> kindOf(v) & 1; }
constexpr int32_t integerOf(VALUE v) { return int32_t(v.word << 6) >> 6; }

struct DateRecord {
    uint16_t year = 0;
    uint8_t month = 0, day = 0, hour = 0, minute = 0, second = 0, reserved = 0;
    friend constexpr bool operator==(const DateRecord&, const DateRecord&) = default;
};

struct TimeRecord {
    uint8_t hour = 0, minute = 0, second = 0;
    friend constexpr bool operator==(const TimeRecord&, const TimeRecord&) = default;
};

// A value as C++ code sees it. Which member holds it follows from the type code
// that the caller asked for; every whole number is in number, widened.
union CDatum {
    CDatum() : number(0) {}

    int64_t number;       // integers, logicals, constants, keywords, colours, handles
    double real;          // 10, 102
    float single;         // 100
    const char* text;     // 4, 6, 9; null for the empty text
    const void* record;   // 16 to 19, 25, 34: what lies in the heap
    VALUE reference;      // 20 to 22: kinds 26 to 28
    POINT point;          // 8, 12
    RECT rect;            // 13
    DateRecord date;      // 14
    TimeRecord time;      // 15
    COLORREF colors[64];  // 18, from a text
    struct {
        uint32_t isLong;
        union {
            int32_t integer;
            double real;
        };
    } either;  // 40: a whole number, or one with a fraction
};

// Settings of the user's country, section "intl".
struct IntlPacket {
    uint32_t country = 1;
    uint32_t currencyDigits = 2;
    uint32_t currencyPosition = 0;
    uint32_t dateOrder = 0;
    uint32_t digits = 2;
    uint32_t leadingZero = 0;
    uint32_t measure = 1;
    uint32_t negativeCurrency = 0;
    uint32_t clock24 = 0;
    uint32_t hourLeadingZero = 0;
    char am[5] = "AM";
    char pm[5] = "PM";
    char countryName[64] = "";
    char currency[4] = "$";
    char decimal[2] = ".";
    char language[64] = "usa";
    char list[2] = ",";
    char longDate[32] = "dddd, MMMM d, yyyy";
    char shortDate[16] = "M/d/yy";
    char thousands[2] = ",";
    char timeSeparator[2] = ":";
    char dateSeparator[2] = "/";
};

constexpr uint16_t currentFrame = 0xFFFE;
constexpr uint16_t globalFrame = 0xFFFF;

#pragma GCC visibility push(default)

int VALUEinit(ENVPACKET* packet);
int VALUELoadIntlPkt(ENVPACKET* packet);

int VALUEfree(ENVPACKET* packet, VALUE value);
void* VALUEnew(ENVPACKET* packet, uint32_t size);
int VALUEdispose(ENVPACKET* packet, void* data);
int VALUEvalidate(ENVPACKET* packet, VALUE value);
// References to the store are marked in the packet's frame only: before a sweep
// that must be the frame to sweep.
int VALUEmark(ENVPACKET* packet, VALUE value);

// Into a frame, or one of the two names above. What lies there already is shared.
int VALUEcopy(ENVPACKET* packet, VALUE* out, uint16_t frame, VALUE value);

// A string stays itself: free the result only when it differs from the value.
int VALUEtoSTRING(ENVPACKET* packet, VALUE* out, VALUE value);
// Types 0 to 34 are kinds, 128 to 197 keyword types.
int VALUEfromSTRING(ENVPACKET* packet, uint16_t type, VALUE* out, VALUE text);
int VALUEfromSTRINGEx(ENVPACKET* packet, uint16_t kind, VALUE* out, VALUE text, uint16_t keywordType);
int VALUEtoC(ENVPACKET* packet, uint16_t type, CDatum* out, VALUE text);
int VALUEtoCEx(ENVPACKET* packet, uint16_t kind, CDatum* out, VALUE text, uint16_t keywordType);
// The value as it is, without conversion.
int VALUEvalue(ENVPACKET* packet, CDatum* out, VALUE value);

// A length of 0 means up to the NUL. Without a text the string is NULs.
int VALUEnewSTRING(ENVPACKET* packet, VALUE* out, const char* text, uint32_t length);
// A string for the caller to write, ended by its NUL; null: no room for it.
char* reserveString(ENVPACKET* packet, VALUE* out, uint32_t length);
int ValuenewLITSTR(ENVPACKET* packet, VALUE* out, uint16_t offset);
int ValuenewCSTR(ENVPACKET* packet, VALUE* out, const void* onMachineStack);

// Adds to a text that a variable holds. As long as no other place holds it too,
// it grows where it is: whoever copies the value from the variable says so first.
// A new one gets room for so many bytes more; with 0 it is complete. The text as it
// is then; null: no room.
char* appendToString(ENVPACKET* packet, VALUE* text, std::string_view first, std::string_view second, uint32_t spare);

// Of strings, emptyValue among them: null and 0. Only those in the heap may be written.
char* VALUEstringPOINTER(ENVPACKET* packet, VALUE text);
uint16_t VALUEstringLENGTH(ENVPACKET* packet, VALUE text);
uint32_t VALUEstringLENGTHex(ENVPACKET* packet, VALUE text);

// The form in which books and transfers keep a value: u16 kind, then the body.
// Links, lengths and kinds in it are checked against the bytes that are there.
uint32_t VALUEstreamSize(ENVPACKET* packet, VALUE value);
VALUE VALUEloadFromStream(ENVPACKET* packet, std::span<const std::byte> stream);
int VALUEstoreToStream(ENVPACKET* packet, VALUE value, std::span<std::byte> stream);

#pragma GCC visibility pop

inline std::string_view textOf(ENVPACKET* packet, VALUE string)
{
    const char* text = VALUEstringPOINTER(packet, string);
    return text ? std::string_view(text, VALUEstringLENGTHex(packet, string)) : std::string_view();
}

// A new string of exactly this text; emptyValue when there is none.
inline int newString(ENVPACKET* packet, VALUE* out, std::string_view text)
{
    if (text.empty()) {
        *out = emptyValue;
        return 1;
    }
    return VALUEnewSTRING(packet, out, text.data(), uint32_t(text.size()));
}

}

// Script errors, and the packet in which they are recorded. Every value
// function takes the packet of its client first, answers 1 or 0, and tells the
// reason of a 0 here.
#pragma once

#include "common/types.h"

#include <initializer_list>

namespace base {

struct VALUEHEAP;
struct IntlPacket;

constexpr VALUE noValue{0x4000000};     // nothing was assigned, or a function failed
constexpr VALUE emptyValue{0x4000001};  // the empty text

// What an error is about: a number, a text or a script value. Messages are
// formatted by what the argument is, so a template never takes one for another.
struct ErrorArgument {
    enum class Kind : uint8_t { None, Number, Real, Text, Value };

    constexpr ErrorArgument() : number(0) {}
    constexpr ErrorArgument(int number) : kind(Kind::Number), number(number) {}
    constexpr ErrorArgument(int64_t number) : kind(Kind::Number), number(number) {}
    constexpr ErrorArgument(uint32_t number) : kind(Kind::Number), number(number) {}
    constexpr ErrorArgument(double real) : kind(Kind::Real), real(real) {}
    constexpr ErrorArgument(const char* text) : kind(Kind::Text), text(text) {}
    constexpr ErrorArgument(VALUE value) : kind(Kind::Value), value(value) {}

    Kind kind = Kind::None;
    union {
        int64_t number;
        double real;
        const char* text;
        VALUE value;
    };
};

// The number of an error, which is that of its message too.
struct ErrorCode {
    constexpr ErrorCode(ScriptError error) : number(uint16_t(error)) {}
    constexpr ErrorCode(Status status) : number(uint16_t(status)) {}
    // One that comes from elsewhere: a library, a device, a script.
    constexpr explicit ErrorCode(uint16_t number) : number(number) {}
    friend constexpr bool operator==(ErrorCode, ErrorCode) = default;

    uint16_t number;
};
constexpr bool operator==(uint16_t number, ScriptError error) { return number == uint16_t(error); }

enum : uint16_t {
    SeverityAbort = 1,  // no message is made
    SeverityNumber = 2,
    SeverityValue = 3,
    SeverityText = 4,
};

// One for each client of the value functions, who may derive a larger one.
// text, dateFormat and timeFormat lie in the heap's global frame: the client
// marks them before it sweeps that.
struct ENVPACKET {
    VALUEHEAP* heap = nullptr;
    uint16_t frame = 0;  // where new values are made

    uint8_t quiet = 0;            // not 0: errors are not recorded
    uint8_t refuseFractions = 0;  // not 0: a number with a fraction doesn't round
    uint16_t severity = 0;        // 0: no error
    uint16_t code = 0;
    ErrorArgument argument;     // texts are not kept, the message has them
    VALUE text = emptyValue;    // the message
    uint32_t nestingError = 0;  // 1: handlers were nested too deeply

    uint16_t fpStatus = 0;  // floating-point status saved for MathError
    VALUE dateFormat = noValue;
    VALUE timeFormat = noValue;
    const IntlPacket* intl = nullptr;  // VALUELoadIntlPkt

    // The machine's stack, set by the machine. C values (kinds 6 to 8) tell
    // their distance below its top.
    Addr32 stackTop = 0;
    Addr32 stackLimit = 0;

    // For the store: whose call it is, and what a name without a book or page
    // belongs to. The references are counted by the client.
    uint16_t instance = 0;
    VALUE currentBook = noValue;
    VALUE currentBackground = noValue;
    VALUE currentPage = noValue;
    uint32_t inSharedScript = 0;
    VALUE sharedScript = noValue;

    // Of the running script, for the compiler and the debugger too.
    VALUE target = noValue;  // object that the message was sent to
    VALUE targetWindow = noValue;
    VALUE sysError = emptyValue;  // in the global frame
};

#pragma GCC visibility push(default)

// Replaces an error that is already there. The code is the number of the
// message, which takes the argument. Severity 3 wants a value, 4 a text.
int CDBsetPLErr(ENVPACKET* packet, uint16_t severity, ErrorCode code, ErrorArgument argument = {});

int CDBresetPLErr(ENVPACKET* packet);

// The message with its arguments as a new string; {} when there is no such message.
VALUE CDBformatPLErr(ENVPACKET* packet, ErrorCode message, std::initializer_list<ErrorArgument> arguments);

// Turns recording off for a while, for all packets: conversions that try one
// kind after the other report only that none fits.
class [[nodiscard]] ErrorsOff {
public:
    ErrorsOff();
    ~ErrorsOff();
    ErrorsOff(const ErrorsOff&) = delete;
    ErrorsOff& operator=(const ErrorsOff&) = delete;

private:
    bool before_;
};

#pragma GCC visibility pop

}

// Recording script errors with their messages.

#include "base/value/errors.h"

#include "base/value/value.h"
#include "common/guards.h"
#include "generated/scripterror.h"
#include "platform/text.h"
#include "util/messages.h"

#include <vector>

namespace base {
namespace {

// Keeps the latest script error in the packet: severity, code, argument and a finished message.
// CDBsetPLErr fills these fields, CDBresetPLErr clears them, and CDBformatPLErr only builds a
// message for its caller. Both builders go through format, which turns values into text and may so
// cause errors itself; the flags recording and busy, shared by all packets, stop those.
constexpr size_t longestTemplate = 260, longestMessage = 381, longestFormatted = 521, longestText = 254;

bool recording = true;
bool busy = false;  // turning the argument into text may fail itself

// What a message can print: values as their text, "" when they have none.
std::string textOfValue(ENVPACKET* packet, VALUE value)
{
    VALUE text;
    if (!VALUEtoSTRING(packet, &text, value))
        return {};
    const std::string result(textOf(packet, text).substr(0, longestMessage));
    // VALUEtoSTRING may hand back the value itself, which still belongs to the caller; only a new
    // text is freed.
    if (text != value)
        VALUEfree(packet, text);
    return result;
}

std::string format(ENVPACKET* packet, uint16_t message, std::span<const ErrorArgument> arguments)
{
    const std::string text = messageText(message).substr(0, longestTemplate);
    // "Not a number: ." would say nothing.
    const bool endsWithValue = text.find(": %") != text.npos;
    // Has its full size from the start, so no string moves while the list is built and used.
    std::vector<std::string> texts(arguments.size());
    std::vector<FormatArg> list;
    for (size_t i = 0; i < arguments.size(); i++) {
        const ErrorArgument& argument = arguments[i];
        switch (argument.kind) {
        case ErrorArgument::Kind::Number:
            list.emplace_back(argument.number);
            continue;
        case ErrorArgument::Kind::Real:
            list.emplace_back(argument.real);
            continue;
        case ErrorArgument::Kind::Text:
            texts[i] = std::string_view(argument.text ? argument.text : "<null value>").substr(0, longestText);
            break;
        case ErrorArgument::Kind::Value:
            texts[i] = textOfValue(packet, argument.value);
            break;
        case ErrorArgument::Kind::None:
            list.emplace_back("");
            continue;
        }
        if (texts[i].empty() && endsWithValue)
            texts[i] = "\"\"";
        list.emplace_back(texts[i]);
    }
    return FormatList(text, list);
}

}

// Remembers the state before, so the end of an inner guard does not switch recording on inside an
// outer one.
ErrorsOff::ErrorsOff() : before_(recording) { recording = false; }

ErrorsOff::~ErrorsOff() { recording = before_; }

int CDBsetPLErr(ENVPACKET* packet, uint16_t severity, ErrorCode code, ErrorArgument argument)
{
    if (packet->quiet)
        return packet->quiet;
    if (!recording || busy)
        return 0;
    // Must come before format: an error raised while the argument becomes text comes back here and
    // returns 0 instead of replacing this one.
    const Replaced once(busy, true);
    packet->severity = code == Status::Failed ? uint16_t{SeverityAbort} : severity;
    packet->code = code.number;
    // A text is not kept, because its pointer may die with the caller's statement, as in readText.
    // The message below still uses it.
    packet->argument = argument.kind == ErrorArgument::Kind::Text ? ErrorArgument() : argument;
    packet->text = emptyValue;
    if (code == ScriptError::NestedTooDeeply)
        packet->nestingError = 1;
    // An abort is recorded without a message, so nothing is formatted or allocated for it.
    if (packet->severity == SeverityAbort)
        return 1;

    // The message outlives the handler in which the error happened.
    const std::string message = format(packet, code.number, {&argument, 1});
    const Replaced global(packet->frame, uint16_t{0});
    VALUE text;
    // If no string can be made, the text stays empty but the error still counts as recorded.
    if (newString(packet, &text, std::string_view(message).substr(0, longestMessage)))
        packet->text = text;
    return 1;
}

int CDBresetPLErr(ENVPACKET* packet)
{
    packet->severity = packet->code = 0;
    packet->argument = {};
    // The packet lets go of the text before it is freed.
    return VALUEfree(packet, std::exchange(packet->text, emptyValue));
}

VALUE CDBformatPLErr(ENVPACKET* packet, ErrorCode message, std::initializer_list<ErrorArgument> arguments)
{
    // An unknown message and a failed allocation both give an empty VALUE.
    if (messageText(message.number).empty())
        return {};
    VALUE text;
    const std::string formatted = format(packet, message.number, arguments);
    return newString(packet, &text, std::string_view(formatted).substr(0, longestFormatted)) ? text : VALUE();
}

}

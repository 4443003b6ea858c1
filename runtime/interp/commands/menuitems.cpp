// What becomes of a menu item that no script takes care of, and the commands that a reader doesn't have.

#include "runtime/interp/bridge.h"
#include "runtime/interp/inner/editing.h"
#include "runtime/interp/routines.h"
#include "util/names.h"

#include <algorithm>

namespace interp {

namespace {

// With the item's caption and the name of its command, which it need not have.
uint32_t MenuItemSelectedCommand(const CommandCall& call)
{
    const std::string name = textOfValue(call.argument(call.argument(1) == emptyValue ? 0 : 1));
    if (name.empty())
        return 0;
    const Reference page(CdbRefVALUE(environment.currentPage));
    if (const uint32_t number = SymLookupNumber(SYM_MESSAGES, name.c_str()); number != SYM_MISSING)
        SendScriptMessage(*page, ScriptMessage(LOWORD(number)));
    else
        SendScriptMessageByName(*page, name.c_str());
    return !environment.severity;
}

uint32_t NotInRuntimeFrameCommand(const CommandCall&) { return refuse(ScriptError::OnlyForAuthors); }
uint32_t NotInThisVersionCommand(const CommandCall&) { return refuse(ScriptError::NotSupported); }

// By the numbers of their messages, some of which have no name.
struct Messages {
    uint16_t first, last = first;
};
constexpr Messages forAuthors[] = {
    // clang-format off
    {52},       {54},  {65, 66},   {79},  {89},       {93},       {96, 99},   {118}, {121},      {140},      {143},
    {145, 149}, {151}, {160, 164}, {166, 178}, {187}, {221},      {226, 239}, {242}, {249, 252}, {258, 260}, {267, 268},
    {271},      {300, 304}, {306, 308}, {311, 316},
    // clang-format on
};
constexpr Messages ofOtherVersions[] = {{49}, {124}, {144}, {156}, {255}, {263}, {269, 270}, {294}, {299}};
// Help, going to reader level, and the switches of an editor that a reader doesn't have.
constexpr Messages withoutEffect[] = {{62}, {90, 92}, {136}, {141, 142}, {195}, {244, 248}, {253}, {317, 318}};

void enterRefusal(ScriptMessage message, size_t command)
{
    const auto hasIt = [&](const Messages& range) {
        return uint16_t(message) >= range.first && uint16_t(message) <= range.last;
    };
    if (std::ranges::any_of(forAuthors, hasIt))
        commandFunctions[command] = NotInRuntimeFrameCommand;
    else if (std::ranges::any_of(ofOtherVersions, hasIt))
        commandFunctions[command] = NotInThisVersionCommand;
    else if (std::ranges::any_of(withoutEffect, hasIt))
        commandFunctions[command] = [](const CommandCall&) { return uint32_t{1}; };
}

const struct Refusals {
    Refusals()
    {
        using enum ScriptMessage;
#define BEHAVIOUR(message, command, answer) enterRefusal(message, command);
#include "runtime/interp/behaviours.def"
    }
} refusals;

}

}

COMMAND(129, interp::MenuItemSelectedCommand)

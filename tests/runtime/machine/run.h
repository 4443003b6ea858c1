// Scripts from their text to what they answer.
#pragma once

#include "base/tables/objectclass.h"
#include "fixture.h"

#include "base/value/heaplayout.h"
#include "common/guards.h"
#include "runtime/machine/collect.h"

// Collects before each new value: one that nobody holds is gone at once, and the
// sanitizer sees who reads it. Begins before the machine.
struct CollectAlways {
    const Replaced<uint32_t> each{collectAfter, 0}, global{globalRoom, 0};
};

struct Run {
    TestMachine machine;
    const VALUE button = machine.add(ObjectClass::Button);

    // Makes its handlers answer messages.
    std::string load(const std::string& source) { return machine.script(button, source); }
    VALUE send(const char* message, const std::vector<VALUE>& arguments, uint16_t category)
    {
        return machine.send(message, arguments, category, button);
    }

    // What "get result" answers, as text, and the errors that were shown.
    std::string answer(const std::vector<VALUE>& arguments)
    {
        const VALUE value = send("result", arguments, MessageGet);
        VALUE text;
        std::string shown(VALUEtoSTRING(&environment, &text, value) ? textOf(&environment, text) : "?");
        for (const uint16_t error : machine.reported)
            shown += " error " + std::to_string(error);
        return shown;
    }
};

// ... of a handler with the arguments a = 7 and b = 3.
inline std::string resultOf(const std::string& body)
{
    Run run;
    const std::string error = run.load("to get result a, b\n" + body + "\nend");
    return error.empty() ? run.answer({integer(7), integer(3)}) : error;
}

// What the loader says.
#pragma once

#include "common/types.h"
#include "platform/choose.h"
#include "platform/module.h"
#include "platform/text.h"

namespace loader {

// Numbers of string resources in the loader's module, which textOf loads and showBox displays;
// they must match the resources.
enum class Text : uint32_t {
    Caption = 2,
    OtherVersion = 6,
    NotFound = 7,
    NoProgram = 9,
    OpenWithLater = 10,
    Cancelled = 13,
    WillBeReplaced = 14,
    CannotGet = 15,
    Unexpected = 17,
    ReadOnly = 18,
    CannotCopy = 19,
    NoInternetClient = 20,
    NoMemoryBefore = 80,
    NoMemoryAfter = 81,
    BadFileBefore = 82,
    BadFileAfter = 83,
    Convert = 84,
    InUse = 137,
};

// The loaded text is itself the format pattern, so the inserts have to fit its placeholders in
// number and type.
template<class... A> std::string textOf(HMODULE instance, Text text, const A&... inserts)
{
    return Format(LoadString(instance, uint32_t(text)), inserts...);
}

// Answers the button pressed, such as IDYES.
inline int showBox(HMODULE instance, const std::string& text, uint32_t flags = MB_ICONHAND)
{
    return MessageBox(0, text.c_str(), textOf(instance, Text::Caption).c_str(), flags);
}

}

// Short ways to and from the results of resultblocks.h, for functions that scripts call.
#pragma once

#include "util/resultblocks.h"

#include <string>
#include <string_view>

// Scripts pass null for an argument that they leave out.
inline std::string_view orEmpty(const char* text) { return text ? text : ""; }

inline OSSTRING32 textResult(const std::string& text) { return OSSTRING32_Create(text.c_str(), 0, nullptr); }

// No text, only a code, which is negative as a rule.
constexpr OSSTRING32 codeResult(int code) { return uint16_t(code); }

struct ScriptResult {
    std::string text;
    int16_t error = 0;
};

// Frees the result.
inline ScriptResult takeResult(OSSTRING32 result)
{
    ScriptResult taken{std::string(orEmpty(OSSTRING32_GetString(result))), int16_t(OSSTRING32_GetError(result))};
    OSSTRING32_Free(result);
    return taken;
}

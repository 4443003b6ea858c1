// What the library that hosts controls answers about an automation object (the functions ACXCVlkSimpleOLEDispatch_...).
#pragma once

#include <cstdint>

enum class DispatchResult : int { Done = 0, Failed = 1, NoSuchMember = 2, BadArguments = 5 };

// The text is a locked global block, and the caller's.
struct DispatchText {
    char* text = nullptr;
    uint32_t size = 0;
};

// Two properties that every object has, whatever its class says.
constexpr char eventTargetName[] = "eventTarget", suspendMessagesName[] = "suspendMessages";

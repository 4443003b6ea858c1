// How the store calls back into the client that owns an instance.
#pragma once

#include "base/model/arguments.h"

#include <span>

namespace base {

struct NoticeBlock {
    ARG second = 0;   // the notice's second argument
    HWND window = 0;  // of the instance
};

// The client may call the store meanwhile, and even destroy the instance.
using CDBCLIENTPROC = ARG (*)(Notice notice, ARG argument, const NoticeBlock* block);

// Notice::ObjectEvent. A class sends (its record, this block); the client gets
// (the message, this block) with the object filled in.
struct ObjectEvent {
    uint16_t message = 0;  // number of a script message
    VALUE object;          // counted by the store for the length of the call
    ARG first = 0, second = 0;
};

// An argument of a message that an extension sends.
struct VLXARGINFO {
    static constexpr uint16_t scriptValue = 200;

    uint16_t type = 0;  // a TypeCode, or scriptValue
    uint16_t flags = 0;
};

// Notice::ScriptRequest: an extension wants a message sent.
struct ScriptRequest {
    const char* name = nullptr;  // null: the number counts
    uint16_t message = 0;
    uint16_t category = 0;
    // Each points to the number, the characters or the VALUE. Those without a type have no value.
    std::span<const void* const> arguments = {};
    std::span<const VLXARGINFO> types = {};
    VALUE target;
    STATUS* status = nullptr;
};

// Notice::GetHostModes fills it.
struct HostModes {
    bool pluginMode = false;
    bool secureMode = false;
};

// Notice::GetCurrentBook fills it.
struct CurrentBook {
    STATUS status = 0;
    bool failed = false;
    VALUE book;
};

// The record of a frame in which a control is active in place. It is the
// client's, who may derive a larger one.
struct OleWindow {
    OP siteObject = nullptr;  // the record of the active control
};

// What Notice::LeaveEditing is answered with when the user stays.
constexpr ARG refusesToLeave = 2;

}

// Window classes, for the files of the window area.
#pragma once

#include "platform/window.h"

#include <cstring>
#include <memory>

namespace platform {

struct Class;

std::shared_ptr<Class> findClass(const char* name);
std::string foldedName(const char* name);       // as names are compared
bool classInUse(const Class& kind);             // while treeLock is held

// Cut to the buffer, ended by NUL. Answers the characters copied.
inline int copyText(const std::string& text, char* buffer, int size)
{
    if (!buffer || size <= 0)
        return 0;
    const size_t length = std::min(text.size(), size_t(size) - 1);
    std::memcpy(buffer, text.data(), length);
    buffer[length] = 0;
    return int(length);
}

}

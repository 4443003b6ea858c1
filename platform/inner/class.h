// Window classes, for the files of the window area.
#pragma once

#include "platform/window.h"

#include <memory>

namespace platform {

struct Class;

std::shared_ptr<Class> findClass(const char* name);
HICON iconOfProgram();                     // that of the first class with one, for windows without
std::string foldedName(const char* name);  // as names are compared
bool classInUse(const Class& kind);        // while treeLock is held

}

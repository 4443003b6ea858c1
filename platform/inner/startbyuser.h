// The click or key by which the user starts a program.
#pragma once

#include <cstdint>
#include <string>

namespace platform {

// Before Qt, which takes it out of the environment.
void noteStart();
// In a window of this program, as the desktop counts time.
void noteUserActs(uint64_t time);
// What tells a program of the system that is started now when that was, as NAME=VALUE. "": the user has done nothing
// here.
std::string startForProgram();

}

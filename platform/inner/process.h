// Processes of the machine. A number alone doesn't name one, since numbers come
// back: the time of its start belongs to it.
#pragma once

#include <cstdint>

namespace platform {

// In ticks since the machine started; 0: there is no such process.
int64_t startOfProcess(int64_t process);
// By a signal, and not gone on since.
bool isProcessStopped(int64_t process);

inline bool isProcessAlive(int64_t process, int64_t started)
{
    return started != 0 && startOfProcess(process) == started;
}

}

// The version of the system below, as one number.
#pragma once

#pragma GCC visibility push(default)

// 1 for the oldest family, 100 to 102 for the second, 201 to 205 and 299 for the present one;
// 0 when it is unknown.
int GetPlatformRef();

#pragma GCC visibility pop

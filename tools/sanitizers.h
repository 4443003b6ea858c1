// Settings of the sanitizers, for the one file of a program that has its main function.
#pragma once

// Memory that libraries keep until the process or, as libxml2 does, their thread ends. The C library loses the folders
// that LOCPATH names.
extern "C" const char* __lsan_default_suppressions()
{
    return "leak:libdbus\nleak:libfontconfig\nleak:libQt6\nleak:__argz_add_sep\nleak:xmlGetGlobalState\n";
}

// It guesses the bounds of thread-local memory, now and then wrongly, and the search for leaks then crashes.
extern "C" const char* __asan_default_options() { return "intercept_tls_get_addr=0"; }

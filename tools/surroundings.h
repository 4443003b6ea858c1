// Tests and tools go the same way on every machine, whatever its desktop, region and time zone are.
#pragma once

#include <cstdlib>

// Before the platform layer starts.
inline void useTestSurroundings()
{
    setenv("QT_QPA_PLATFORM", "offscreen", 1);
    setenv("QT_ENABLE_HIGHDPI_SCALING", "0", 1);
    setenv("QT_FONT_DPI", "96", 1);
    setenv("DBUS_SESSION_BUS_ADDRESS", "disabled:", 1);
    setenv("LC_ALL", "C.UTF-8", 1);
    // Not UTC, where local and universal time can be mixed up without a difference.
    setenv("TZ", "CET-1CEST,M3.5.0,M10.5.0/3", 1);
}

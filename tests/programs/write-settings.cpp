// write-settings <name> <count>: writes so many registry values and profile keys
// that begin with the name, as fast as it can.

#include "platform/settings.h"

#include <cstdlib>

using namespace platform;

int main(int argc, char** argv)
{
    if (argc != 3)
        return 2;
    HKEY key;
    if (RegCreateKeyEx(HKEY_CURRENT_USER, "Software\\Shared", 0, &key) != 0)
        return 3;
    for (int i = 0; i < std::atoi(argv[2]); i++) {
        const std::string name = argv[1] + std::to_string(i);
        if (RegSetValueEx(key, name.c_str(), REG_DWORD, &i, sizeof i) != 0)
            return 4;
        if (!WritePrivateProfileString("shared", name.c_str(), std::to_string(i).c_str(), "shared.ini"))
            return 5;
    }
    return 0;
}

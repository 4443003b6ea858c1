#include "util/startupbook.h"

#include "platform/codepage.h"
#include "platform/file.h"
#include "util/config.h"

static constexpr char section[] = "Vellumia", key[] = "startupBook", keyOfLast[] = "LastBook";

static std::string setting(const char* name)
{
    char value[4096] = "";
    GetVlkIniProfileString(section, name, "", value, sizeof value);
    return value;
}

std::string StartupBook()
{
    const std::string name = setting(key);
    return name.starts_with('/') ? DrivePath(name) : InCodePage(std::string_view(name));
}

bool SetStartupBook(const std::string& name)
{
    return WriteVlkIniProfileString(section, key, ForAnyCodePage(name).c_str());
}

std::string LastBookPlace() { return setting(keyOfLast); }

bool SetLastBookPlace(const std::string& place) { return WriteVlkIniProfileString(section, keyOfLast, place.c_str()); }

#include "util/startupbook.h"

#include "platform/codepage.h"
#include "platform/file.h"
#include "util/config.h"

static constexpr char section[] = "Vellumia", key[] = "startupBook";

std::string StartupBook()
{
    char name[2048] = "";
    GetVlkIniProfileString(section, key, "", name, sizeof name);
    return *name == '/' ? DrivePath(name) : InCodePage(std::string_view(name));
}

bool SetStartupBook(const std::string& name)
{
    return WriteVlkIniProfileString(section, key, ForAnyCodePage(name).c_str());
}

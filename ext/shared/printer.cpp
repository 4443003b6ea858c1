// The profile's entry for the default printer: its name, driver and port.

#include "ext/shared/printer.h"

#include "ext/shared/lists.h"
#include "platform/draw.h"
#include "platform/settings.h"

HDC ext::defaultPrinterContext()
{
    const std::string entry = GetProfileString("windows", "device", "");
    std::vector<std::string> fields;
    for (const std::string_view field : partsOf(entry, ","))
        fields.emplace_back(field.substr(std::min(field.find_first_not_of(' '), field.size())));
    return fields.size() < 3 ? 0 : CreateIC(fields[1].c_str(), fields[0].c_str(), fields[2].c_str(), nullptr);
}

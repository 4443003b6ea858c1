// The profile's entry for the default printer: its name, driver and port.

#include "ext/shared/printer.h"

#include "platform/print.h"

HDC ext::defaultPrinterContext()
{
    const auto [name, driver, port] = PrinterEntry::current();
    return CreateIC(driver.c_str(), name.c_str(), port.c_str(), nullptr);
}

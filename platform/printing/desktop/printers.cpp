// Asks Qt for the printers of the desktop.

#include "platform/printing/desktop/printers.h"

#include <QPrinter>
#include <QPrinterInfo>

#include <algorithm>

// Appends an entry for each printer that Qt knows to what the vector already holds. The four
// margins shrink to their widest, so that one border serves all sides and both orientations.
void ListDesktopPrinters(std::vector<DesktopPrinter>* printers)
{
    for (const QPrinterInfo& info : QPrinterInfo::availablePrinters()) {
        QPageLayout layout = QPrinter(info).pageLayout();
        // The margins are read in the layout's units, so this has to come first.
        layout.setUnits(QPageLayout::Inch);
        const QMarginsF border = layout.minimumMargins();
        printers->push_back({.name = info.printerName().toStdString(),
                             .isDefault = info.isDefault(),
                             .hasColours = info.supportedColorModes().contains(QPrinter::Color),
                             .usesLetter = info.defaultPageSize().id() == QPageSize::Letter,
                             .borderInches = std::max({border.left(), border.top(), border.right(), border.bottom()})});
    }
}

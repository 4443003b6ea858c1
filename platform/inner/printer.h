// What the files of printing share.
#pragma once

#include "platform/print.h"

#include <QPageSize>

#include <optional>

namespace platform {

constexpr const char* printerDriver = "VLPRINT";
constexpr const char* filePort = "FILE:";
constexpr int printerPixelsPerInch = 300;
constexpr int mostCopies = 99;

struct Printer {
    std::string name;
    std::string queue;  // its name on the desktop
    std::string port;
    bool isDefault = false;
    int borderPixels = 0;  // on each side
    DEVMODE defaults;
};

struct PaperKind {
    int16_t number;
    QPageSize::PageSizeId size;
    const char* name;
};

inline constexpr PaperKind paperKinds[] = {
    // clang-format off
    {DMPAPER_A4, QPageSize::A4, "A4"},          {DMPAPER_A3, QPageSize::A3, "A3"},
    {DMPAPER_A5, QPageSize::A5, "A5"},          {DMPAPER_LETTER, QPageSize::Letter, "Letter"},
    {DMPAPER_LEGAL, QPageSize::Legal, "Legal"},
    // clang-format on
};

// The first for a number that names none.
const PaperKind& paperOf(const DEVMODE& settings);
std::optional<Printer> findPrinter(std::string_view name);
// False: cancelled.
bool askForPrinterSettings(HWND owner, DEVMODE& settings);

}

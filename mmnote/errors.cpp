// The texts of multimedia errors, and the functions that have nothing else to answer.

#include "mmnote/mmnote.h"

#include "platform/module.h"
#include "platform/text.h"

uint32_t vlkMMErrorString(uint32_t error, char* buffer, uint32_t size)
{
    const std::string text = LoadString(GetModuleHandle("VLMMNOTE.DLL"), error);
    CopyText(buffer, size, text.empty() ? Format("Multimedia error %u", error) : text);
    return size == 0;
}

OSSTRING32 vlkMCINew(const char*, const char*) { return libraryMissing; }

OSSTRING32 vlkGraphicNew(const char*, const char*) { return libraryMissing; }

OSSTRING32 vlkMMMixer(const char*, const char*) { return libraryMissing; }

// Page units and pixels. Books are laid out in page units, 1440 to the inch;
// this is the one place that converts them for the screen or a printer.
//
// PXT, PYT    page units
// CXT, CYT    client units: pixels of the reference device
// PPXT, PPYT  printer-page units: its pixels at the zoom, from the page's origin
// TYT         points of text, 72 to the inch
#pragma once

#include "common/types.h"
#include "util/numbers.h"

struct GDIMETRICS {
    HDC device = 0;
    int32_t originX = 0, originY = 0;
    int32_t zoom = 100;       // per cent
    int32_t printerPage = 0;  // page and client units convert as printer-page units
    int32_t perInchX = 0, perInchY = 0;
    int32_t halfInchX = 0, halfInchY = 0;
};

#pragma GCC visibility push(default)

// One set of metrics serves the process. Who changes it for a printer saves it
// first and puts it back.
int InitMetrics(HDC device, int originX, int originY, int zoom, int printerPage);
// Answers the device before; 0 changes nothing.
HDC SetConversionDC(HDC device);
GDIMETRICS* GetGDIMetrics(GDIMETRICS* metrics);
void RestoreGDIMetrics(const GDIMETRICS* metrics);
// Pixels per inch: y in the upper half, x in the lower.
uint32_t GetPPIXY();
int GetGDIScale();

int PXTtoCXT(int x);
int PYTtoCYT(int y);
int CXTtoPXT(int x);  // ends at the limits of 16 bits, unlike y
int CYTtoPYT(int y);
int PXTtoPPXT(int x);
int PYTtoPPYT(int y);
int PPXTtoPXT(int x);
int PPYTtoPYT(int y);

// At the zoom, without the origin.
int FmPXTtoCXT(int x);
int FmPYTtoCYT(int y);
int FmCXTtoPXT(int x);
int FmCYTtoPYT(int y);
int CYTtoTYT(int y);
int TYTtoCYT(int y);

// The scroll position is counted in client units before scaling.
POINT PageToClient(int x, int y, int scrollX, int scrollY, uint16_t scale);
void PageToClientPoly(const POINT* from, POINT* to, int count, int scrollX, int scrollY, uint16_t scale);
POINT ClientToPage(int x, int y, int scrollX, int scrollY, uint16_t scale);

POINT16* CopyPOINTtoPOINT16(POINT16* to, const POINT* from, int count);
POINT* CopyPOINT16toPOINT(POINT* to, const POINT16* from, int count);

#pragma GCC visibility pop

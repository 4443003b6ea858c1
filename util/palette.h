// Palettes of 256 colours and the colours that every screen has.
//
// Colours come in three forms: COLORREF (red lowest), palette entries (the same
// with flags on top) and RGBQUAD values (blue lowest).
#pragma once

#include "common/types.h"

#pragma GCC visibility push(default)

int ClrMgrGetBaseColors(COLORREF* colours);  // 32 of them
int ClrMgrGetBaseFirst20(COLORREF* colours);
int ClrMgrGetBaseLast12(COLORREF* colours);

// Palettes that keep the system's colours in their places. They belong to the
// caller; 0 when there is none.
HPALETTE ClrMgrBuildPalette(const COLORREF* colours, uint16_t count);
HPALETTE ClrMgrCreateIdentityPalette(const uint32_t* entries, uint16_t count);
HPALETTE ClrMgrDuplicatePalette(HPALETTE palette, uint16_t first, uint16_t count);

// These shorten a list where it lies and answer its new length.
uint16_t ClrMgrStripSystemColors(uint32_t* entries, uint16_t count);
uint16_t ClrMgrRemoveCommonEntries(const uint32_t* reference, uint16_t referenceCount, uint32_t* entries,
                                   uint16_t count);
uint16_t ClrMgrRemoveDuplicateEntries(uint32_t* entries, uint16_t count);

void ClrMgrAppendEntries(uint32_t* to, uint16_t start, const uint32_t* from, uint16_t count);
uint16_t ClrMgrConvertRGBtoPE(uint32_t* entries, const uint32_t* quads, uint16_t count);

int ClrMgrIsStockPaletteSubset(const uint32_t* quads, int count);
int ClrMgrIsStockPalette(const uint32_t* quads, uint16_t count);
int ClrMgrIsStockColor(COLORREF colour);
int ClrMgrIsUpperStockColor(COLORREF colour);

int ClrMgrVerifyPalette(ARG, ARG, ARG);
void ClrMgrDumpPalette(ARG, ARG);
void ClrMgrDumpRGBQUADList(ARG, ARG);

#pragma GCC visibility pop

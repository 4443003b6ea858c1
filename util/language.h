// The language of the program and what its language libraries hold. The first
// installed one counts: of setting "sLanguage", the user's, the system's,
// English. It stays the same until the program ends.
#pragma once

#include "common/types.h"

#pragma GCC visibility push(default)

// The library that everybody has, and the one that authors have beside it; 0
// when it is missing.
HMODULE GetRuntimeLocalizedDLL();
HMODULE GetAuthorLocalizedDLL();

// Characters copied. Numbers with bit 15 belong to the author's library. 0 and
// status 153: there is no such text.
int LoadLocalizedString(STATUS* status, uint32_t id, char* buffer, int size);
std::string localizedString(uint32_t id);
HGLOBAL LoadLocalizedResource(STATUS* status, uint32_t id, uint32_t type);

// Gives a font of one of 15 kinds the face that suits the language.
int LocalizeLogFont(int kind, LOGFONT* font);
// A stock font in that face; the stock font itself when there is no other.
HFONT CreateLocalizedFontFromStockFont(int kind, int stockObject);
int IsDBCS(uint32_t characterSet);
// Of the author's library.
int InternatRegPaletteControl(ARG first, ARG second);
int InternatUnRegPaletteControl(ARG control);

const char* GetLanguageCode();         // "enu"
const char* const* GetLanguageList();  // the candidates, closed by a null
uint32_t GetLanguageId();              // 1033

#pragma GCC visibility pop

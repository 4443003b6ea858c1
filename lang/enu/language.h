// What a language library offers beside its texts, dialogs and menus. The
// utilities find these functions by name (util/language.h).
#pragma once

#include "common/types.h"

#pragma GCC visibility push(default)

// Characters copied; 0 and status 153 when there is no such text.
int LoadLocalizedString(STATUS* status, uint32_t id, char* buffer, int size);
// Gives a font of one of 15 kinds the face that suits the language. Always 1.
int LocalizeLogFont(int kind, LOGFONT* font);
int IsDBCS(uint32_t characterSet);
// Texts with names are not used in this language.
int FindNamedStringIndex(ARG, ARG, ARG);
int GetNamedStringByIndex(ARG);

#pragma GCC visibility pop

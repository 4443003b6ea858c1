/*
 * Looks a text up by id in the strings of VL90DEU1.DLL. A length of 0 sets status 153, if there is
 * a status.
 */
#include "lang/enu/language.h"

#include "platform/module.h"

int LoadLocalizedString(STATUS* status, uint32_t id, char* buffer, int size)
{
    const int length = LoadString(GetModuleHandle("VL90DEU1.DLL"), id, buffer, size);
    if (length == 0 && status)
        *status = 153;
    return length;
}

int LocalizeLogFont(int, LOGFONT*) { return 1; }

int IsDBCS(uint32_t) { return 0; }

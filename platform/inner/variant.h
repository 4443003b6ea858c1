// What copying and converting VARIANTs share.
#pragma once

#include "platform/variant.h"

namespace platform {

// What a VARIANT refers to, or itself, as a value that owns nothing. False: a reference leads nowhere.
bool followVariant(const VARIANT& variant, VARIANT& value);

// Clears the destination and gives it the value.
void replaceVariant(VARIANT& destination, VARIANT value);

}

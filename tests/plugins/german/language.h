// A second language, with one text of each kind.
#pragma once

#include "lang/enu/language.h"

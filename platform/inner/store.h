// The database with what processes share, for the sources that work with it.
#pragma once

#include "platform/inner/database.h"

namespace platform {

Database& sharedStore();

}

// What extensions ask of the scripts' files and of a book's clips, by way of the store.
#pragma once

#include "common/types.h"

struct CLIPQUERY;
struct FILEREQUEST;

#pragma GCC visibility push(default)

// Reads, writes or seeks in a file that a script has opened.
ARG FileServiceRequest(FILEREQUEST* request);
// How many clips there are, or their list.
ARG ClipQueryForWindows(const CLIPQUERY* query);

#pragma GCC visibility pop

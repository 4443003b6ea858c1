// Files of the object store on the provider's side. A closed record is opened
// again by the next read or write.
#pragma once

#include "base/objfile/streams.h"

namespace net {

// Whether slow media are read ahead; set before the first request.
extern bool readsAhead;

bool openStream(ObjFileStream& stream);
void closeStream(ObjFileStream& stream);
// Bytes transferred; stream.result tells why there are fewer.
uint32_t readStream(ObjFileStream& stream);
uint32_t writeStream(ObjFileStream& stream);
bool fileExists(const char* path);

// Copies a book that is about to change. False when a copy is wanted and can't
// be made; the user has been told.
bool backUp(ObjFileStream& stream);

}

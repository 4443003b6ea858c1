// Requests to the network window.

#include "base/objfile/streams.h"

int ObjFileReadLong(STATUS* status, ObjFileStream*, uint32_t, void*, uint32_t)
{
    *status = STATUS(Status::NoFileService);
    return 0;
}

int ObjFileWriteLong(STATUS* status, ObjFileStream*, uint32_t, const void*, uint32_t)
{
    *status = STATUS(Status::NoFileService);
    return 0;
}

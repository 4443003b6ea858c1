// The data object that the store fills for the clipboard, and short ways to use any such object. The store
// loads this library when it first copies or pastes.
#pragma once

#include "common/types.h"
#include "platform/dataobject.h"

#pragma GCC visibility push(default)

// Counted once. It takes the media that it is given, and only lends them out; the newest of a format counts.
IDataObject* CreateVlkDataObject();

// Of global blocks, which are the object's. These answer 0 when they fail.
int DataStubSetData(IDataObject* data, uint16_t format, HGLOBAL block);
HGLOBAL DataStubGetData(IDataObject* data, uint16_t format);
// Counted once. The class is that of the "Object Descriptor", and stays as it is without one.
IDataObject* DataStubGetClipboard(ARG, GUID* classId, ARG);
int DataStubSetClipboard(IDataObject* data);
// Answers the count that is left.
uint32_t DataStubRelease(IDataObject* data);

#pragma GCC visibility pop

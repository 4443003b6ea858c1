// What holds the data of the clipboard, or of a drop, while it is pasted.
#pragma once

class CDataProxy;

#pragma GCC visibility push(default)

// The object in which other programs offer the data.
void* DataProxyGetDataObject(CDataProxy* holder);

#pragma GCC visibility pop

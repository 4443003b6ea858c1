// Files on the internet, for scripts that link VLINET. Read next: inner/object.h.
//
// Objects are named by aliases and form trees: a session owns connections ("urlConnection",
// "ftpConnection"), a connection at most one file ("urlFile", "ftpFile"). The empty alias is
// the default session. Each thread has objects of its own.
//
// Every function answers a value ("ok" where there is no other) with code 0, or a negative
// code with a message. A null text is an empty one; flags are texts.
#pragma once

#include "util/resultblocks.h"

#pragma GCC visibility push(default)

// Answers the alias, which is made up when none is given.
OSSTRING32 INetNewObject(const char* alias, const char* ownerAlias, const char* type);
OSSTRING32 INetDestroyObject(const char* alias);
OSSTRING32 INetClose(const char* alias);
// The property "properties" names them all.
OSSTRING32 INetGetProperty(const char* alias, const char* name);
OSSTRING32 INetSetProperty(const char* alias, const char* name, const char* value);
OSSTRING32 INetGetSessionList();
// The direction is "input" or "output".
OSSTRING32 INetGetListDelimiter(const char* direction);
OSSTRING32 INetSetListDelimiter(const char* delimiter, const char* direction);

// Of the last call of any other function.
OSSTRING32 INetGetLastErrorCode();
OSSTRING32 INetGetLastErrorText();
OSSTRING32 INetGetSystemErrorCode();
OSSTRING32 INetGetRemoteErrorCode();

// Either kind of connection.
OSSTRING32 INetGetCurrentFile(const char* alias, const char* localFile, const char* overwrite);

// URL connections.
OSSTRING32 INetGetRelativeUrl(const char* alias, const char* relativeUrl);
OSSTRING32 INetSetRelativeUrl(const char* alias, const char* relativeUrl);
OSSTRING32 INetSetUrlFromParts(const char* alias);
// The form data are encoded already. Answers the server's text.
OSSTRING32 INetUrlPost(const char* alias, const char* formData);

// FTP connections.
OSSTRING32 INetGetFile(const char* alias, const char* remoteFile, const char* localFile, const char* overwrite);
OSSTRING32 INetPutFile(const char* alias, const char* localFile, const char* remoteFile);
OSSTRING32 INetPutCurrentFile(const char* alias, const char* localFile);
OSSTRING32 INetIsFileCurrent(const char* alias, const char* remoteFile, const char* localFile);
OSSTRING32 INetGetDirectoryList(const char* alias, const char* pattern, const char* includeHidden);
OSSTRING32 INetCreateDirectory(const char* alias, const char* directory);
OSSTRING32 INetRemoveDirectory(const char* alias, const char* directory);
OSSTRING32 INetDeleteFile(const char* alias, const char* file);
OSSTRING32 INetRenameFile(const char* alias, const char* oldName, const char* newName);

// Files. The bytes must lie inside a block such as getMemBlock makes; their number is the value.
OSSTRING32 INetRead(const char* alias, Addr32 buffer, uint32_t bytes);
OSSTRING32 INetWrite(const char* alias, Addr32 buffer, uint32_t bytes);
// The origin is "beginning", "current" or "end".
OSSTRING32 INetSeek(const char* alias, const char* origin, int32_t distance);

// For 16-bit callers. The block holds u32 words: the function's number, the number of
// arguments, and for each its address or 0, its value, and the size of what lies at the
// address. 0 for a number that reaches nothing.
OSSTRING32 CallINetAPI16(Addr32 block);

#pragma GCC visibility pop

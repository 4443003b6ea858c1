// Files, drives and the machine around them, as scripts ask for them. Numbers are 1 or a code of paths.h; a text
// comes as a result, which after a failure is the bare code. Any argument may be null. Lists have a line for each
// name, and no line end behind the last.
#pragma once

#include "util/paths.h"
#include "util/resultblocks.h"

// Texts of this library's table.
enum class DriveKind : uint16_t { Removable = 200, Fixed, CdRom, Network, Unknown, Ram };

#pragma GCC visibility push(default)

// Files and folders (files/scriptfiles.cpp)

int CopyFile32(const char* from, const char* to);
int MoveFile32(const char* from, const char* to);
int CreateDirectory32(const char* name);
int RemoveDirectory32(const char* name);
int RemoveFile32(const char* name);
int FileExists32(const char* name);
// 2147483647 at most.
int32_t GetFileSize32(const char* name);
// Letters: R read-only, H hidden, S system, D folder, A archive. T, temporary, can only be set.
OSSTRING32 GetFileAttributes32(const char* name);
int SetFileAttributes32(const char* name, const char* letters);
// Of the last write, in local time: "12/31/99 23:59:58", "01/02/2005 08:05:00"; or in a format of strftime.
OSSTRING32 GetFileDate32(const char* name);
OSSTRING32 GetFileDateEx32(const char* name, const char* format);
int SetFileDate32(const char* name, const char* time, const char* date);
OSSTRING32 GetLongFileName32(const char* name, int allParts);
OSSTRING32 GetShortFileName32(const char* name, int fullPath);
// 1 or 0.
int ValidateForDOS32(const char* name);
// The same whatever its length, with the reason.
FileCode CheckDosName(const char* name);
// The order is "N" name, "E" extension, "S" size or "D" date, behind "-" when reversed.
OSSTRING32 GetFileList32(const char* pattern);
OSSTRING32 GetFileOnlyList32(const char* pattern, const char* attributes, const char* order);
OSSTRING32 GetDirectoryOnlyList32(const char* pattern, const char* order);

// Drives, named by the first character of a text (files/drives.cpp)

OSSTRING32 GetDriveList32();
OSSTRING32 GetCDDriveList32();
OSSTRING32 GetCurrentDrive32();
int SetCurrentDrive32(const char* drive);
// Without drive, colon and first separator.
OSSTRING32 GetCurrentDirectory32(const char* drive);
// 1 or 0.
int SetCurrentDirectory32(const char* name);
OSSTRING32 GetDriveKind32(const char* drive);
// A DriveKind, or a code.
int driveKindOf(const char* drive);
// 1, 0 or a code.
int IsCDDrive32(const char* drive);
int IsDOSDrive32(const char* drive);
OSSTRING32 GetVolumeName32(const char* drive);
// Bytes, from 1 to 2147483647.
int32_t GetFreeDiskSpace32(const char* drive);

// Nine lines: path, version, language, internal name, product, its version, original name, copyright, trademarks.
// A plain name is looked for beside the book on show first (files/fileversion.cpp).
OSSTRING32 GetFileVersion32(const char* name);
// The same with another folder to look in first.
OSSTRING32 ReadVersionText(const char* name, const char* folder);

// The machine (machine.cpp)

// Without a name: all variables.
OSSTRING32 GetDOSEnvironmentString32(const char* name);
int SetSystemDate32(uint16_t month, uint16_t day, uint16_t year);
int SetSystemTime32(uint16_t hours, uint16_t minutes, uint16_t seconds);
// The desktop's pointer is not a book's to change: -1.
int SetSystemCursor32(uint16_t shape);

// Of the call of the platform layer that failed last.
FileCode fileCodeOfLastError();

#pragma GCC visibility pop

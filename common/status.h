// Why an operation of the object store or of a library below it failed. The
// numbers are shown to users, compared by scripts and written to logs, so they
// never change; a number without a name here is legal wherever a STATUS is.
#pragma once

#include <cstdint>

using STATUS = uint8_t;

enum class Status : STATUS {
    Ok = 0,
    BadArgument = 2,
    NotABook = 3,
    BadHeaderIndex = 4,
    NotAnOpenFile = 5,
    SegmentMissing = 6,
    WrongFileType = 9,
    DiskFull = 10,
    ReadFailed = 11,
    WriteFailed = 11,
    NoFileSpace = 12,
    NoMemory = 13,
    NotInitialised = 14,
    TableFull = 15,
    TooLarge = 16,
    NeverSaved = 17,
    BufferTooSmall = 18,
    PathTooLong = 18,
    WrongHandle = 29,
    ReadOnly = 34,
    TargetExists = 43,
    BadLockCount = 44,
    NotFound = 66,
    BadPath = 73,
    TargetIsOpen = 77,
    NoBookFile = 100,
    IsTemporaryFile = 101,
    NoTemporaryFile = 102,
    Damaged = 116,
    OpenFailed = 119,
    NoFileService = 120,
    NoVersion = 121,
    ScriptTooOld = 121,         // must be compiled again
    TooManyHuge = 122,
    NotSupported = 127,
    TextMissing = 153,
    NoVersionText = 157,
    VersionTooLong = 246,
    Failed = 255,
};

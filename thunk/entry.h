// The one door for 16-bit callers to files, drives and their dialogs. A caller fills the record that belongs to a
// function and gets the answers back in it. Most functions are those of util/scriptfiles.h, with the same codes.
//
// A path that comes back has at most 260 characters; a longer one fails with FILE_SMALL_BUFFER.
#pragma once

#include "platform/file.h"
#include "thunk/dialogs16.h"
#include "util/paths.h"

// Behind each stands its record.
enum class F32Function : uint16_t {
    CopyFile = 2,             // F32TwoNames
    CreateDirectory = 3,      // F32Name
    FileExists = 4,           // F32Number: 1
    CdDrives = 5,             // F32Text: each letter with a line end
    DirectoryOfDrive = 6,     // F32Drive
    CurrentDrive = 7,         // F32Text
    DirectoryList = 8,        // F32List
    Environment = 9,          // F32Buffer
    DriveKind = 10,           // F32Number: a DriveKind
    Drives = 11,              // F32Text: each letter with a line end
    Attributes = 12,          // F32Text
    FileDate = 13,            // F32Text
    List = 14,                // F32List
    FileList = 15,            // F32List
    FileSize = 16,            // F32Number
    FreeSpace = 17,           // F32Number
    LongOrShortName = 18,     // F32NameLength
    OpenFilterIndex = 19,     // F32FilterIndex
    SaveFilterIndex = 20,     // F32FilterIndex
    FullName = 21,            // F32NameForm
    VolumeName = 22,          // F32Text
    IsCdDrive = 23,           // F32Number
    IsDosDrive = 24,          // F32Number
    MoveFile = 25,            // F32TwoNames
    OpenDialog = 26,          // F32Dialog
    RemoveDirectory = 27,     // F32Name
    RemoveFile = 28,          // F32Name
    SaveDialog = 29,          // F32Dialog
    EnterDirectory = 30,      // F32Text: its short form
    SetDrive = 31,            // F32Drive
    SetAttributes = 32,       // F32Attributes
    SetFileDate = 33,         // F32FileDate
    SetDate = 34,             // F32Clock
    SetTime = 35,             // F32Clock
    CheckDosName = 36,        // F32Name
    ChangeDirectory = 37,     // F32Name
    FullPath = 38,            // F32Text
    CurrentDirectory = 39,    // F32Text
    MakePath = 40,            // F32PathParts
    OpenFile = 41,            // F32Open
    SplitPath = 42,           // F32PathParts
    FileStatus = 43,          // F32Status
    SearchFile = 44,          // F32Search
    FindFiles = 45,           // F32Find
    WindowIcon = 46,          // F32Icon
    ArrowCursor = 47,         // F32Cursor
    FormattedFileDate = 48,   // F32FormattedDate
    Version = 49,             // F32Version
    ExplorerOpenDialog = 50,  // F32Dialog
    ExplorerSaveDialog = 51,  // F32Dialog
    KeepCleanUp = 256,        // F32CleanUp
};

constexpr auto FILE_LONG_DOS_NAME = FileCode(-35);

struct F32Record {
    F32Function function{};
    int16_t result = FILE_DONE;
};

struct F32Name : F32Record {
    std::string name;  // of a file, a folder, a drive or a variable
};

struct F32TwoNames : F32Name {
    std::string target;
};

struct F32Number : F32Name {
    uint32_t number = 0;  // out
};

struct F32Text : F32Name {
    uint16_t size = MAX_PATH + 1;  // the room, for FullPath and CurrentDirectory
    std::string text;              // out
};

struct F32NameForm : F32Text {
    bool whole = false;  // else only the last part
};

struct F32NameLength : F32Text {
    bool isLong = false;
};

struct F32FormattedDate : F32Text {
    std::string format;
};

struct F32Drive : F32Text {
    uint16_t drive = 0;  // 1 is A:, 0 the current one
};

// A text that is not wanted, or doesn't fit, isn't written; `wanted` is false then, and the caller may ask again.
struct F32Buffer : F32Name {
    bool wanted = false;
    uint32_t size = 0;  // the buffer's; out: what is needed
    Addr32 buffer = 0;  // in a block of the address region
};

// The name is a pattern.
struct F32List : F32Buffer {
    uint16_t count = 0;  // at most, 0: any; out: found
    std::string attributes, order;
};

struct F32FilterIndex : F32Record {
    HWND window = 0;
    int16_t index = -1;  // out
};

struct F32Dialog : F32Record {
    Dialog16 dialog;
};

struct F32Attributes : F32Name {
    std::string letters;
};

struct F32FileDate : F32Name {
    std::string date, time;
};

struct F32Clock : F32Record {
    uint16_t parts[3] = {};  // year, month, day; or hour, minute, second
};

// "C:", "\Books\", "a", ".vlk"
struct F32PathParts : F32Record {
    std::string path, drive, directory, name, extension;
};

struct F32Open : F32Name {
    bool opened = false, deleted = false, closedAgain = false;  // out
    bool createsFirst = false;
    std::string shortPath;  // out
    uint32_t flags = 0;
    OFSTRUCT file;
};

// All out. Times are seconds since 1970.
struct F32Status : F32Name {
    static constexpr uint16_t folder = 0040000, regular = 0100000, readable = 0444, writable = 0222, runnable = 0111;

    uint32_t drive = 0;  // 0 is A:
    uint16_t inode = 0, mode = 0, links = 1, user = 0, group = 0;
    uint32_t device = 0, size = 0, accessed = 0, modified = 0, changed = 0;
};

struct F32Search : F32Text {
    std::string folders;  // with ";" between them; empty: the usual ones
    bool systemOrder = false;
};

// The name is a pattern.
struct F32Find : F32Name {
    enum class Mode : uint16_t { Close, FirstOnly, Iterate };

    uint16_t dosDate = 0, dosTime = 0;  // out
    HANDLE search = INVALID_HANDLE_VALUE;
    bool isFirstCall = true;
    bool noMore = false;  // out
    Mode mode = Mode::Iterate;
    FindData found;
};

struct F32Icon : F32Record {
    HWND window = 0;
    bool sets = false, isSmall = false;
    int32_t width = 0, height = 0;
    uint8_t planes = 1, bitsPerPixel = 1;
    Addr32 picture = 0, mask = 0;  // in blocks of the address region
    HICON icon = 0;                // out; the one to destroy when it is cleared
};

struct F32Cursor : F32Record {
    uint16_t shape = 0;
};

struct F32Version : F32Name {
    std::string folder;  // to look in first
    HGLOBAL text = 0;    // out, and the caller's: nine lines, each with its line end
};

// Called once, when this library is unloaded.
struct F32CleanUp : F32Record {
    uint16_t argument = 0;
    void (*procedure)(uint16_t argument) = nullptr;
};

#pragma GCC visibility push(default)

// Whether the result is 1. The record of an unknown function stays as it is.
int F32EntryAPI(F32Record* record);

#pragma GCC visibility pop

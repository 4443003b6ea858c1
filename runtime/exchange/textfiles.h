// The files that scripts, extensions and the import and export of text have open: ten at most, each with a number
// from 1. The system's file is open only while bytes move, so other programs may change it between two calls.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace runtime {

// How the last of these functions has failed. Each of them first sets it to Done.
enum class FileResult : uint16_t {
    Done,
    NoSuchFile,  // or it isn't open
    ReadOnly,
    DiskFull,
    EndOfFile,
    InUse,
    Failed,
    NoMemory,
    TooManyFiles,
    BadName,
    TooLong,
    BadPosition,
};

enum class SeekOrigin : uint16_t { Start, Current, End };

using FileRecord = uint16_t;  // the file's number; 0: none

#pragma GCC visibility push(default)

// Writing to a file that was opened, and not read or positioned since to a place before its end, appends.
bool OpenFileRecord(FileRecord* out, std::string_view name, bool create);
bool WriteFileText(FileRecord file, std::string_view text, bool flush, bool quoted);
// When the last bytes can't be written the file stays open; the next call tries once more, then gives them up.
bool CloseFileRecord(FileRecord file);

enum class FileAction { Close, Other };
// Tells the script how the last function has ended: in sysError, or by a script error.
void ReportFileResult(FileAction action, const char* name);

#pragma GCC visibility pop

inline FileResult fileResult = FileResult::Done;

FileRecord findFileRecord(std::string_view name);
// The same for one read after the other.
FileRecord findFileToRead(std::string_view name);
// Up to that many characters, and no further than the first character of a terminator, which is passed over.
std::optional<std::string> readFileText(FileRecord file, size_t count, std::optional<std::string_view> terminator);
size_t readFileBytes(FileRecord file, char* bytes, size_t count);
// Answers the new position, which is the start of a character.
std::optional<int64_t> seekFile(FileRecord file, SeekOrigin origin, int64_t offset);

// Between quotation marks, with those inside doubled.
std::string inQuotes(std::string_view text);

}

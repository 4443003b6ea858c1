// The table of open files, and the way of their bytes through a small buffer.
//
// Bytes that could not be written stay in the buffer, and closing tries them again. They are given up only after
// closing has failed twice, and the script hears of that too.

#include "runtime/exchange/textfiles.h"

#include "platform/file.h"
#include "platform/filesharing.h"
#include "platform/separators.h"
#include "runtime/machine/routines.h"
#include "runtime/shared/needs.h"
#include "util/systemfolders.h"

#include <utility>

namespace runtime {
namespace {

constexpr size_t bufferBytes = 512, aheadBytes = 32768, longestText = 65534;

bool fail(FileResult result)
{
    fileResult = result;
    return false;
}

// The system's file, for one transfer. Other readers may be writing into it just now: that takes them a moment.
class Transfer {
public:
    Transfer(std::string_view path, bool readOnly, uint32_t how = OPEN_EXISTING)
    {
        const uint32_t access = readOnly ? GENERIC_READ : GENERIC_READ | GENERIC_WRITE;
        TryWhileInUse([&] {
            handle_ = CreateFile(path, access, FILE_SHARE_READ, how);
            return bool(*this);
        });
    }
    ~Transfer()
    {
        if (*this)
            CloseHandle(handle_);
    }
    Transfer(const Transfer&) = delete;
    explicit operator bool() const { return handle_ != INVALID_HANDLE_VALUE; }
    HANDLE operator*() const { return handle_; }

private:
    HANDLE handle_ = INVALID_HANDLE_VALUE;
};

// Holds bytes that were read ahead or bytes that wait to be written, never both.
struct TextFile {
    std::string path;  // empty: the slot is free
    bool isReadOnly = false;
    bool isBroken = false;  // it can only be closed
    bool hasFailedToClose = false;
    bool isAtEnd = false;
    bool appends = true;  // wherever the end is by then: other readers may write into it, too
    int64_t start = 0;    // of `ahead` or `unwritten`, in the file
    std::string ahead{}, unwritten{};
    size_t taken = 0;                      // of `ahead`
    std::string lastName{}, lastFolder{};  // by which a script has found it, and what was current then

    int64_t position() const { return start + int64_t(taken + unwritten.size()); }

    void moveTo(int64_t place)
    {
        start = place;
        ahead.clear();
        taken = 0;
    }

    bool breakDown(FileResult result)
    {
        isBroken = true;
        return fail(result);
    }

    bool flush()
    {
        if (unwritten.empty())
            return true;
        const Transfer file(path, false);
        if (!file)
            return breakDown(GetLastError() == ERROR_SHARING_VIOLATION ? FileResult::InUse : FileResult::Failed);
        start = appends ? SetFilePointer(*file, 0, FILE_END) : SetFilePointer(*file, start, FILE_BEGIN);
        uint32_t done = 0;
        if (start < 0 || !WriteFile(*file, unwritten.data(), uint32_t(unwritten.size()), &done)
            || done != unwritten.size()) {
            const bool isFull = GetLastError() == ERROR_DISK_FULL;
            // Half of it goes again: by the time that there is room, others may have written behind it.
            if (appends && SetFilePointer(*file, start, FILE_BEGIN) >= 0)
                SetEndOfFile(*file);
            return breakDown(isFull ? FileResult::DiskFull : FileResult::Failed);
        }
        start += done;
        unwritten.clear();
        return true;
    }

    bool write(std::string_view bytes)
    {
        if (isBroken || isReadOnly)
            return fail(isBroken ? FileResult::Failed : FileResult::ReadOnly);
        if (!ahead.empty())
            moveTo(position());
        unwritten += bytes;
        return unwritten.size() <= bufferBytes || flush();
    }

    bool beginReading() { return isBroken ? fail(FileResult::Failed) : flush(); }

    // Nothing at the end of the file, and when it is broken.
    std::optional<char> nextByte()
    {
        if (taken == ahead.size() && !readAhead())
            return {};
        return ahead[taken++];
    }

    // Of one byte or two; empty where nextByte has nothing.
    std::string nextCharacter()
    {
        std::string character;
        if (const auto first = nextByte())
            character = *first;
        if (!character.empty() && IsDBCSLeadByte(uint8_t(character[0])))
            if (const auto second = nextByte())
                character += *second;
        return character;
    }

    // Nothing when that takes more than a look at what was read ahead.
    std::optional<std::string_view> takeUpTo(char end)
    {
        const size_t found = singleBytes && !isAtEnd ? ahead.find(end, taken) : ahead.npos;
        if (found == ahead.npos)
            return {};
        const size_t first = std::exchange(taken, found + 1);
        return std::string_view(ahead).substr(first, found - first);
    }

    bool readAhead()
    {
        moveTo(position());
        const Transfer file(path, isReadOnly);
        char bytes[aheadBytes];
        uint32_t done = 0;
        if (!file || SetFilePointer(*file, start, FILE_BEGIN) < 0 || !ReadFile(*file, bytes, sizeof bytes, &done))
            return breakDown(FileResult::Failed);
        ahead.assign(bytes, done);
        isAtEnd = done == 0;
        appends = isAtEnd;
        return !isAtEnd;
    }

    int64_t startOfCharacterAt(int64_t target)
    {
        constexpr uint8_t leadInEveryDoubleByteCode = 0xE0;
        if (!IsDBCSLeadByte(leadInEveryDoubleByteCode))
            return target;
        moveTo(0);
        int64_t last = 0;
        while (!nextCharacter().empty() && position() <= target)
            last = position();
        return last;
    }
};

std::array<TextFile, 10> files;

TextFile* fileOf(FileRecord record)
{
    const bool isOpen = record >= 1 && record <= files.size() && !files[record - 1].path.empty();
    fileResult = isOpen ? FileResult::Done : FileResult::NoSuchFile;
    return isOpen ? &files[record - 1] : nullptr;
}

FileRecord recordOf(std::string_view path)
{
    const auto found = std::ranges::find_if(files, [&](const TextFile& file) { return !lstrcmpi(file.path, path); });
    return found == files.end() ? 0 : FileRecord(found - files.begin() + 1);
}

// Empty when there is no such file.
std::string existingPath(std::string_view name)
{
    char path[MAX_PATH + 1];
    return !name.empty() && FileInWinPath(std::string(name).c_str(), nullptr, path) ? GetFullPathName(path) : "";
}

FileResult whyNotThere(std::string_view name)
{
    const bool isName = FindSeparator(name, 0, notInPaths) == name.npos && !GetFullPathName(name).empty();
    return isName ? FileResult::NoSuchFile : FileResult::BadName;
}

bool open(TextFile& slot, std::string_view name)
{
    const std::string path = existingPath(name);
    if (path.empty())
        return fail(name.size() < MAX_PATH ? FileResult::NoSuchFile : FileResult::BadName);
    const bool isReadOnly = !Transfer(path, false);
    if (isReadOnly && !Transfer(path, true))
        return fail(FileResult::InUse);
    slot = {.path = path, .isReadOnly = isReadOnly};
    return true;
}

bool create(TextFile& slot, std::string_view name)
{
    if (Transfer(name, false, CREATE_ALWAYS)) {
        slot = {.path = GetLongPathName(GetFullPathName(name))};
        return true;
    }
    if (GetFileAttributes(name) == INVALID_FILE_ATTRIBUTES)
        return fail(whyNotThere(name));
    return fail(Transfer(name, true) ? FileResult::ReadOnly : FileResult::InUse);
}

}

bool OpenFileRecord(FileRecord* out, std::string_view name, bool isNew)
{
    fileResult = FileResult::Done;
    // Both before a file is emptied.
    const std::string own = isNew ? GetFullPathName(name) : existingPath(name);
    const FileRecord same = own.empty() ? 0 : recordOf(own);
    if (same && GetFileAttributes(own) != INVALID_FILE_ATTRIBUTES)
        return fail(FileResult::InUse);
    // One that was removed while it was open makes room for its successor.
    const FileRecord free = same ? same : recordOf("");
    if (!free)
        return fail(FileResult::TooManyFiles);
    if (!(isNew ? create : open)(files[free - 1], name))
        return false;
    *out = free;
    return true;
}

bool WriteFileText(FileRecord record, std::string_view text, bool flush, bool quoted)
{
    TextFile* file = fileOf(record);
    return file && (quoted ? file->write(inQuotes(text)) : file->write(text)) && (!flush || file->flush());
}

bool CloseFileRecord(FileRecord record)
{
    TextFile* file = fileOf(record);
    if (!file)
        return false;
    const bool isThere = GetFileAttributes(file->path) != INVALID_FILE_ATTRIBUTES;
    const bool isWritten = file->flush();
    if (isWritten || !isThere || std::exchange(file->hasFailedToClose, true))
        *file = {};
    return isWritten || fail(isThere ? fileResult : FileResult::NoSuchFile);
}

FileRecord findFileRecord(std::string_view name)
{
    const std::string path = existingPath(name);
    if (!path.empty())
        return recordOf(path);
    const std::string removed = GetFullPathName(name);
    return removed.empty() ? 0 : recordOf(removed);
}

FileRecord findFileToRead(std::string_view name)
{
    // While bytes wait to be taken, the disk isn't asked what the name means.
    const std::string folder = GetCurrentDirectory();
    for (const TextFile& file : files)
        if (!file.path.empty() && file.taken < file.ahead.size() && file.lastName == name && file.lastFolder == folder)
            return FileRecord(&file - files.data() + 1);
    const FileRecord record = findFileRecord(name);
    if (record) {
        files[record - 1].lastName = name;
        files[record - 1].lastFolder = folder;
    }
    return record;
}

std::optional<std::string> readFileText(FileRecord record, size_t count, std::optional<std::string_view> terminator)
{
    TextFile* file = fileOf(record);
    if (!file || !file->beginReading())
        return {};
    const int64_t before = file->position();
    std::string text;
    if (const auto line = count == SIZE_MAX && terminator && !terminator->empty() ? file->takeUpTo(terminator->front())
                                                                                  : std::nullopt)
        return std::string(*line);
    for (; count > 0 && !file->isAtEnd; count--) {
        const std::string character = file->nextCharacter();
        if (character.empty() || (terminator && terminator->starts_with(character)))
            break;
        text += character;
        if (text.size() > longestText) {
            file->moveTo(before);
            return fail(FileResult::TooLong), std::nullopt;
        }
    }
    if (file->isBroken)
        return {};
    if (text.empty() && file->isAtEnd)
        return fail(FileResult::EndOfFile), std::nullopt;
    return text;
}

size_t readFileBytes(FileRecord record, char* bytes, size_t count)
{
    TextFile* file = fileOf(record);
    size_t done = 0;
    if (file && file->beginReading())
        for (std::optional<char> byte; done < count && (byte = file->nextByte());)
            bytes[done++] = *byte;
    return done;
}

std::optional<int64_t> seekFile(FileRecord record, SeekOrigin origin, int64_t offset)
{
    TextFile* file = fileOf(record);
    if (!file || !file->beginReading())
        return {};
    int64_t size = -1;
    if (const Transfer opened(file->path, true); opened)
        size = GetFileSize(*opened);
    const int64_t base = origin == SeekOrigin::Start ? 0 : origin == SeekOrigin::End ? size : file->position();
    const int64_t target = base + offset;
    if (target < 0 || target > size)
        return fail(size < 0 ? FileResult::Failed : FileResult::BadPosition), std::nullopt;
    file->moveTo(target == size ? size : file->startOfCharacterAt(target));
    file->isAtEnd = false;
    file->appends = target == size;
    return file->start;
}

std::string inQuotes(std::string_view text)
{
    constexpr char quote = '"';
    std::string quoted{quote};
    for (const char character : text)
        quoted.append(character == quote ? 2 : 1, character);
    return quoted + quote;
}

// What scripts have written to files that they left open isn't lost.
void closeFilesOfScripts()
{
    for (TextFile& file : files) {
        file.flush();
        file = {};
    }
}

}

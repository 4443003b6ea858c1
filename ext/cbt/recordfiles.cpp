// Files of scrambled records, such as a learner's scores.
//
// Whichever write fails, the records that were there stay readable: a new one counts from the moment its length is
// written, and that comes last.

#include "ext/cbt/cbt.h"

#include "ext/cbt/inner/recordformat.h"
#include "ext/cbt/inner/scrambling.h"
#include "platform/file.h"
#include "util/scriptresults.h"

using namespace cbt;

namespace {

constexpr int fileUnusable = 0;

bool write(HANDLE file, std::span<const std::byte> bytes)
{
    uint32_t done = 0;
    return WriteFile(file, bytes.data(), uint32_t(bytes.size()), &done) && done == bytes.size();
}

bool write(HANDLE file, std::string_view text) { return write(file, std::as_bytes(std::span(text))); }

class RecordFile {
public:
    RecordFile(const char* path, uint32_t access)
        : file_(CreateFile(orEmpty(path), access, FILE_SHARE_READ, OPEN_EXISTING))
    {
    }
    ~RecordFile()
    {
        if (file_ != INVALID_HANDLE_VALUE)
            CloseHandle(file_);
    }
    RecordFile(const RecordFile&) = delete;
    RecordFile& operator=(const RecordFile&) = delete;

    Result<RecordFileHead> readHead()
    {
        const std::string bytes = read(storedSize<RecordFileHead>());
        return readRecord<RecordFileHead>(std::as_bytes(std::span(bytes)));
    }

    // Empty behind the last one. Damaged: the file ends inside it.
    Result<std::string> nextRecord()
    {
        const std::string word = read(sizeof(RecordLength));
        const size_t length = word.size() == sizeof(RecordLength) ? loadNumber<RecordLength>(word.data()) : 0;
        const std::string record = read(length);
        if (record.size() != length)
            return Status::Damaged;
        if (length)
            endOfRecords_ += int64_t(sizeof(RecordLength) + length);
        return record;
    }

    bool append(const std::string& record)
    {
        // Not by the file's size: an append that was cut short leaves bytes behind the end mark.
        for (Result<std::string> last = nextRecord(); !last || !last->empty(); last = nextRecord())
            if (!last)
                return false;
        const auto length = RecordLength(record.size());
        if (seek(endOfRecords_ + int64_t{sizeof length}) && write(file_, record + std::string(endMark))
            && SetEndOfFile(file_) && FlushFileBuffers(file_) && seek(endOfRecords_)
            && write(file_, std::as_bytes(std::span(&length, 1))))
            return true;
        if (seek(endOfRecords_) && write(file_, endMark))
            SetEndOfFile(file_);
        return false;
    }

private:
    bool seek(int64_t position) { return SetFilePointer(file_, position, FILE_BEGIN) == position; }

    std::string read(size_t count)
    {
        std::string bytes(count, '\0');
        uint32_t done = 0;
        bytes.resize(ReadFile(file_, bytes.data(), uint32_t(count), &done) ? done : 0);
        return bytes;
    }

    HANDLE file_;
    int64_t endOfRecords_ = storedSize<RecordFileHead>();  // of those that were read
};

bool opens(const RecordFileHead& head, std::string_view password)
{
    const Scrambled keyed = keyedPasswordOf(password, head.mode);
    return !keyed.error && head.accepts(keyed.bytes);
}

// A book may have written a file of a newer mode with the keyed password that it had from an older one.
std::optional<std::string> recordKeyOf(const RecordFileHead& head, std::string_view password)
{
    if (opens(head, password))
        return std::string(password);
    for (const ScrambleMode older : {ScrambleMode::Reduced, ScrambleMode::Wrapping})
        if (const Scrambled keyed = keyedPasswordOf(password, older);
            older < head.mode && !keyed.error && head.accepts(keyed.bytes))
            return passwordOf(keyed.bytes, head.mode).bytes;
    return std::nullopt;
}

// Nothing: the file is damaged.
std::optional<std::string> allRecordsOf(RecordFile& source, std::string_view key, ScrambleMode mode)
{
    std::string plain;
    while (const Result<std::string> record = source.nextRecord()) {
        if (record->empty())
            return plain;
        plain += unscramble(*record, key, mode).bytes;
    }
    return std::nullopt;
}

}

int CreateEncryptedFile(const char* file, const char* keyedPassword)
{
    return CreateEncryptedFileEX(file, keyedPassword, ScrambleMode::Wrapping);
}

int CreateEncryptedFileEX(const char* file, const char* keyedPassword, ScrambleMode mode)
{
    if (!isKnown(mode))
        return BadFileMode;
    const RecordFileHead head{.mode = mode, .check = CheckWords::of(orEmpty(keyedPassword), mode)};
    const auto fill = [&](HANDLE target) { return write(target, writeRecord(head)) && write(target, endMark); };
    return ReplaceFile(orEmpty(file), fill) ? Done : NotWritten;
}

int WriteEncryptedFile(const char* file, const char* text, const char* keyedPassword)
{
    RecordFile target(file, GENERIC_READ | GENERIC_WRITE);
    const Result<RecordFileHead> head = target.readHead();
    if (!head)
        return fileUnusable;
    if (!isKnown(head->mode))
        return BadFileMode;
    if (!head->accepts(orEmpty(keyedPassword)))
        return WrongPassword;
    const Scrambled record = scrambleByKeyedPassword(orEmpty(text), orEmpty(keyedPassword), head->mode);
    if (record.error || record.bytes.size() > UINT16_MAX)
        return uint16_t(record.error ? record.error : BadText);
    return target.append(record.bytes) ? int{Done} : fileUnusable;
}

OSSTRING32 ReadEncryptedFile(const char* file, uint16_t record, const char* password)
{
    RecordFile source(file, GENERIC_READ);
    const Result<RecordFileHead> head = source.readHead();
    if (!head)
        return codeResult(fileUnusable);
    if (!isKnown(head->mode))
        return codeResult(BadFileMode);
    if (!opens(*head, orEmpty(password)))
        return codeResult(WrongPassword);
    for (int number = 1;; number++) {
        const Result<std::string> bytes = source.nextRecord();
        if (!bytes || bytes->empty())
            return codeResult(NoError);
        if (number >= record)
            return textResult(unscramble(*bytes, password, head->mode).bytes);
    }
}

int VlkDecryptFile(const char* file, const char* plainFile, const char* password)
{
    RecordFile source(file, GENERIC_READ);
    const Result<RecordFileHead> head = source.readHead();
    if (!head)
        return fileUnusable;
    if (!isKnown(head->mode))
        return BadFileMode;
    const std::optional<std::string> key = recordKeyOf(*head, orEmpty(password));
    if (!key)
        return WrongPassword;
    const std::optional<std::string> plain = allRecordsOf(source, *key, head->mode);
    return plain && ReplaceFile(orEmpty(plainFile), [&](HANDLE target) { return write(target, *plain); }) ? Done
                                                                                                          : NotWritten;
}

// The file that brings a half-saved book back:
//
//     header; for each range its place, its length and the old bytes; a sum of all
//
// - It is complete and on the disk before the first byte of the book changes. One
//   that is not complete belongs to a book that nobody has touched.
// - The first change is a mark in the book's header, on the disk before all others. Without it
//   nothing is put back: anybody can make such a file and give it a book's name.
// - It is removed after the book is complete and on the disk.
// - Whoever may write the book can use it. Only one that lies elsewhere is of use to nobody
//   but its user, and the book says so.
// - There may be more, since one that can't be removed stays. The book's marks and time tell which is that of its last
//   save.

#include "base/objfile/inner/rollback.h"

#include "base/objfile/file.h"
#include "platform/companionfile.h"
#include "platform/file.h"
#include "platform/filesharing.h"
#include "platform/place.h"
#include "platform/process.h"
#include "platform/separators.h"
#include "platform/time.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <utility>

namespace base {
namespace {

constexpr uint32_t rollbackMagic = 0x4F444E55;
constexpr uint32_t pieceBytes = 1 << 20;
constexpr size_t flagsAt = 8 + HDR_FLAGS, timeAt = 8 + HDR_SAVED_AT;  // in the header
constexpr uint32_t rangesAtMost = 1 << 18;  // more than a book has segments, huge data and blocks of its directory

struct RollbackHeader {
    uint32_t magic = rollbackMagic;
    uint32_t ranges = 0;
    uint64_t bookBytes = 0;
    uint32_t base = 0;  // where the book begins in its file
    StoredHeader before = {}, after = {};

    static constexpr void layout(auto& bytes, auto& h)
    {
        bytes.fields(h.magic, h.ranges, h.bookBytes, h.base, h.before, h.after);
    }
};

struct RangeHeader {
    uint32_t position = 0, bytes = 0;

    static constexpr void layout(auto& bytes, auto& r) { bytes.fields(r.position, r.bytes); }
};

// A file that is closed at the end of the scope, with a sum of what went through.
class SummedFile {
public:
    explicit SummedFile(HANDLE file) : file_(file) {}
    ~SummedFile()
    {
        if (file_ != INVALID_HANDLE_VALUE)
            CloseHandle(file_);
    }
    SummedFile(const SummedFile&) = delete;
    SummedFile& operator=(const SummedFile&) = delete;

    explicit operator bool() const { return file_ != INVALID_HANDLE_VALUE; }
    HANDLE handle() const { return file_; }

    Result<void> write(std::span<const std::byte> bytes)
    {
        add(bytes);
        uint32_t done = 0;
        if (WriteFile(file_, bytes.data(), uint32_t(bytes.size()), &done) && done == bytes.size())
            return {};
        return GetLastError() == ERROR_DISK_FULL ? Status::DiskFull : Status::WriteFailed;
    }
    bool read(std::span<std::byte> bytes)
    {
        uint32_t done = 0;
        hasFailed_ |= !ReadFile(file_, bytes.data(), uint32_t(bytes.size()), &done);
        if (hasFailed_ || done != bytes.size())
            return false;
        add(bytes);
        return true;
    }
    template<class R> bool readInto(R& record)
    {
        std::array<std::byte, storedSize<R>()> bytes;
        if (!read(bytes))
            return false;
        record = *readRecord<R>(bytes);
        return true;
    }
    bool hasFailed() const { return hasFailed_; }  // else it is too short
    uint64_t sum() const { return sum_; }

private:
    void add(std::span<const std::byte> bytes)
    {
        const auto mix = [this](uint64_t word) {
            sum_ = (sum_ ^ word) * 0x9E3779B97F4A7C15;
            sum_ ^= sum_ >> 32;
        };
        for (; bytes.size() >= 8; bytes = bytes.subspan(8))
            mix(loadNumber<uint64_t>(bytes.data()));
        uint64_t rest = 0;
        std::memcpy(&rest, bytes.data(), bytes.size());
        mix(rest);
    }

    HANDLE file_;
    uint64_t sum_ = 1;
    bool hasFailed_ = false;
};

std::string hashOf(std::string_view text)
{
    uint64_t hash = 14695981039346656037u;
    for (const char c : text)
        hash = (hash ^ uint8_t(c)) * 1099511628211u;
    char digits[17];
    std::snprintf(digits, sizeof digits, "%016llx", static_cast<unsigned long long>(hash));
    return digits;
}

struct Place {
    std::string path;
    uint32_t marks;  // in the book while a save runs that has its old bytes there
};

// Beside the book; and for one in a folder that takes no new file, or on a disk without room, among the user's own
// files. Both go by the book's own name as the disk has it: whoever opens it through a link, or in another code page,
// must find them too.
std::array<Place, 2> placesFor(const std::string& book)
{
    const std::string path = PathBehindLinks(book), native = RealPlaceOf(book);
    const std::string name = native.substr(native.rfind('/') + 1);
    const std::string beside = path.ends_with(name) ? path : WithoutFileName(path) + hashOf(name);
    return {{{beside + ".undo", BOOK_SAVE_RUNS},
             {GetWindowsDirectory() + "\\" + hashOf(native) + ".undo", BOOK_SAVE_MARKS}}};
}

// Hands over the old bytes of all ranges, piece by piece, until one isn't taken. They lie in order within the book, so
// a file that somebody else has made keeps nobody for hours.
template<class Take> bool forPieces(SummedFile& file, const RollbackHeader& header, Take take)
{
    std::vector<std::byte> buffer;
    uint64_t end = 0;
    for (uint32_t i = 0; i < header.ranges; i++) {
        RangeHeader range;
        if (!file.readInto(range) || range.position < end)
            return false;
        end = uint64_t{range.position} + range.bytes;
        if (end > header.bookBytes)
            return false;
        for (uint64_t at = 0; at < range.bytes; at += pieceBytes) {
            const auto bytes = uint32_t(std::min<uint64_t>(range.bytes - at, pieceBytes));
            buffer.resize(std::max<size_t>(buffer.size(), bytes));
            const auto piece = std::span(buffer).first(bytes);
            if (!file.read(piece) || !take(uint32_t(range.position + at), piece))
                return false;
        }
    }
    return true;
}

// Behind the header. The sum at its end is that of all the rest. No save makes a book shorter.
bool isComplete(SummedFile& file, const RollbackHeader& header, HANDLE book)
{
    if (header.ranges > rangesAtMost || std::cmp_greater(header.bookBytes, GetFileSize(book))
        || !forPieces(file, header, [](uint32_t, std::span<const std::byte>) { return true; }))
        return false;
    const uint64_t sum = file.sum();
    std::array<std::byte, 8> stored;
    return file.read(stored) && loadNumber<uint64_t>(stored.data()) == sum;
}

enum class Found { Whole, HalfSaved, Foreign };

// While a save runs, a crash may leave any mixture of the two headers. What lies in another place than its marks say,
// or is of another time, was left by a save before.
Found compare(const StoredHeader& now, const RollbackHeader& header, uint32_t marks)
{
    if (!(loadNumber<uint32_t>(&now[flagsAt]) & BOOK_SAVE_RUNS))
        return now == header.before || now == header.after ? Found::Whole : Found::Foreign;
    // Earlier readers wrote the new time last of all.
    const bool hasOldTime = std::equal(&now[timeAt], &now[timeAt] + sizeof(uint32_t), &header.before[timeAt]);
    const StoredHeader& timed = hasOldTime ? header.before : header.after;
    const StoredHeader before = withMarks(header.before, marks, timed);
    const StoredHeader after = withMarks(header.after, marks, timed);
    for (size_t i = 0; i < now.size(); i++)
        if (now[i] != before[i] && now[i] != after[i])
            return Found::Foreign;
    return Found::HalfSaved;
}

// Ends as a save does: whatever cuts this short, it begins anew.
Result<void> putOldBack(SummedFile& file, const RollbackHeader& header, HANDLE book, uint32_t marks)
{
    if (SetFilePointer(file.handle(), storedSize<RollbackHeader>(), FILE_BEGIN) < 0)
        return Status::ReadFailed;
    HandleFile target(book);
    const auto writeAround = [&](uint32_t position, std::span<const std::byte> piece) {
        const auto upTo = [&](int64_t place) {
            return uint32_t(std::clamp<int64_t>(place - position, 0, int64_t(piece.size())));
        };
        const uint32_t start = upTo(header.base), end = upTo(int64_t{header.base} + headerBytes);
        return target.write(position, piece.data(), start)
            && target.write(position + end, piece.data() + end, uint32_t(piece.size()) - end);
    };
    if (!forPieces(file, header, writeAround) || SetFilePointer(book, int64_t(header.bookBytes), FILE_BEGIN) < 0
        || !SetEndOfFile(book))
        return Status::WriteFailed;
    TRY(writeHeader(target, book, header.base, withMarks(header.before, marks, header.after)));
    return writeHeader(target, book, header.base, header.before);
}

// Somebody may have a file of that name himself.
void removeOld(const std::string& path, HANDLE book)
{
    uint32_t magic = rollbackMagic;
    {
        SummedFile file(CreateFile(path, GENERIC_READ, FILE_SHARE_READ | FILE_SHARE_WRITE, OPEN_EXISTING));
        if (!file
            || (GetFileSize(file.handle()) != 0
                && !(file.read(std::as_writable_bytes(std::span(&magic, 1))) && magic == rollbackMagic)))
            return;
    }
    RemoveCompanionFile(path, book);
}

// Puts the old bytes back when they are needed. True: they are of no use any more.
Result<bool> undoWith(SummedFile& file, HANDLE book, uint32_t marks)
{
    RollbackHeader header;
    if (file.readInto(header) && header.magic == rollbackMagic) {
        HandleFile bookFile(book);
        TRY_SET(const uint32_t base, ExeBookLocation(bookFile));
        StoredHeader now;
        TRY(bookFile.read(base, now.data(), headerBytes));
        const Found found = base == header.base ? compare(now, header, marks) : Found::Foreign;
        if (found != Found::HalfSaved)
            return found == Found::Whole;
        if (isComplete(file, header, book)) {
            TRY(putOldBack(file, header, book, marks));
            return true;
        }
    }
    return file.hasFailed() ? Result<bool>(Status::ReadFailed) : true;
}

// OpenFailed: it is somebody else's, who could make any book of this one. The book itself tells that its save was cut
// short.
Result<bool> undoFrom(const Place& place, HANDLE book)
{
    SummedFile file(OpenCompanionFile(place.path, book));
    if (!file)
        return Status::OpenFailed;
    const FileChange change(book);                                // until it is whole others wait
    const int64_t stood = SetFilePointer(book, 0, FILE_CURRENT);  // as the file service knows it
    const Result<bool> undone = undoWith(file, book, place.marks);
    SetFilePointer(book, stood, FILE_BEGIN);
    return undone;
}

struct BookState {
    StoredHeader header;
    FILETIME written;
    friend bool operator==(const BookState&, const BookState&) = default;
};

// Through a handle of its own: a server tells the time anew to whoever opens a file.
Result<BookState> stateOf(const std::string& path)
{
    const SummedFile file(CreateFile(path, GENERIC_READ, FILE_SHARE_READ | FILE_SHARE_WRITE, OPEN_EXISTING));
    BookState state;
    if (!file || !GetFileTime(file.handle(), nullptr, nullptr, &state.written))
        return Status::ReadFailed;
    HandleFile book(file.handle());
    TRY_SET(const uint32_t base, ExeBookLocation(book));
    ForgetRead(file.handle(), base, headerBytes);
    TRY(book.read(base, state.header.data(), headerBytes));
    return state;
}

// Whether nobody is at work any more on a book that looks half saved. At another machine, which may know nothing of
// this one's locks, somebody may be saving it. False: his save is complete. OpenFailed: it goes on.
Result<bool> isAbandoned(const std::string& path)
{
    constexpr int secondsAtMost = 5;  // the window stands still meanwhile
    TRY_SET(const BookState first, stateOf(path));
    BookState now = first;
    for (int seconds = 0; loadNumber<uint32_t>(&now.header[flagsAt]) & BOOK_SAVE_RUNS; seconds++) {
        if (seconds == secondsAtMost)
            return now == first ? Result<bool>(true) : Status::OpenFailed;
        Sleep(1000);
        TRY_SET(now, stateOf(path));
    }
    return false;
}

// Sorted, joined where they touch, and nothing behind the end of the book.
std::vector<Range> tidy(std::vector<Range> ranges, uint64_t bookBytes)
{
    std::ranges::sort(ranges, {}, &Range::position);
    std::vector<Range> tidied;
    for (Range range : ranges) {
        if (range.position >= bookBytes)
            break;
        range.bytes = std::min(range.bytes, bookBytes - range.position);
        if (!tidied.empty() && range.position <= tidied.back().position + tidied.back().bytes) {
            Range& last = tidied.back();
            last.bytes = std::max(last.bytes, range.position + range.bytes - last.position);
        } else {
            tidied.push_back(range);
        }
    }
    return tidied;
}

Result<void> write(const std::string& path, HANDLE book, BookLocatorReader& reader, RollbackHeader header,
                   const std::vector<Range>& ranges)
{
    // Always a new one: in a folder that many use, the old one may be a link to anything.
    SummedFile file(CreateCompanionFile(path, book));
    if (!file)
        return Status::OpenFailed;
    TRY(file.write(writeRecord(header)));
    std::vector<std::byte> piece;
    for (const Range& range : ranges) {
        piece.resize(std::max<size_t>(piece.size(), std::min<uint64_t>(range.bytes, pieceBytes)));
        TRY(file.write(writeRecord(RangeHeader{range.position, uint32_t(range.bytes)})));
        for (uint64_t at = 0; at < range.bytes; at += pieceBytes) {
            const auto part = std::span(piece).first(std::min<uint64_t>(range.bytes - at, pieceBytes));
            TRY(reader.read(uint32_t(range.position + at), part.data(), uint32_t(part.size())));
            TRY(file.write(part));
        }
    }
    const uint64_t sum = file.sum();
    TRY(file.write(std::as_bytes(std::span(&sum, 1))));
    return FlushFileBuffers(file.handle()) ? Status::Ok : Status::WriteFailed;
}

}

Result<uint32_t> keepOld(const ObjFileStream& book, BookLocatorReader& reader, uint64_t bookBytes,
                         const StoredHeader& after, std::vector<Range> ranges)
{
    const uint32_t base = book.base;
    RollbackHeader header = {.bookBytes = bookBytes, .base = base, .after = after};
    TRY(reader.read(base, header.before.data(), headerBytes));
    ranges.push_back({base, headerBytes});
    ranges = tidy(std::move(ranges), bookBytes);
    header.ranges = uint32_t(ranges.size());

    const auto places = placesFor(book.path);
    for (const Place& place : places)
        removeOld(place.path, book.file);
    Status reason = Status::WriteFailed;
    for (const auto& [path, marks] : places) {
        const auto done = write(path, book.file, reader, header, ranges);
        if (done)
            return marks;
        if (done.status() == Status::OpenFailed)
            continue;
        DeleteFile(path);
        reason = done.status();
        if (reason != Status::DiskFull)
            break;
    }
    return reason;
}

bool isCutShort(const StoredHeader& now, const StoredHeader& after)
{
    return loadNumber<uint32_t>(&now[flagsAt]) & BOOK_SAVE_RUNS
        && loadNumber<uint32_t>(&now[timeAt]) == loadNumber<uint32_t>(&after[timeAt]);
}

StoredHeader withMarks(StoredHeader header, uint32_t marks, const StoredHeader& after)
{
    storeNumber<uint32_t>(&header[flagsAt], loadNumber<uint32_t>(&header[flagsAt]) | marks);
    std::copy_n(&after[timeAt], sizeof(uint32_t), &header[timeAt]);
    return header;
}

Result<void> writeHeader(BookLocatorReader& book, HANDLE file, uint32_t base, const StoredHeader& header)
{
    TRY(book.write(base, header.data(), headerBytes));
    return FlushFileBuffers(file) ? Status::Ok : Status::WriteFailed;
}

void forgetOld(const ObjFileStream& book, uint32_t marks)
{
    for (const Place& place : placesFor(book.path))
        if (place.marks == marks)
            removeOld(place.path, book.file);
}

Result<bool> undoBrokenSave(const std::string& book, ObjFileStream* open)
{
    std::vector<Place> found;
    for (const Place& place : placesFor(book))
        if (GetFileAttributes(place.path) != INVALID_FILE_ATTRIBUTES)
            found.push_back(place);
    if (found.empty())
        return true;
    const SummedFile own(open ? INVALID_HANDLE_VALUE
                              : CreateFile(book, GENERIC_READ | GENERIC_WRITE, FILE_SHARE_READ, OPEN_EXISTING));
    if (!open) {
        // Others are reading or saving it, or this user may not write it. If its last save was cut short, he only reads
        // it.
        if (!own)
            return false;
        TRY_SET(const bool isBroken, isAbandoned(book));
        if (!isBroken)
            return true;  // what lies there now may belong to the next save
    }
    const HANDLE handle = open ? open->file : own.handle();
    bool isKnown = true;
    for (const Place& place : found) {
        const Result<bool> undone = undoFrom(place, handle);
        // A disk that fails may be well again the next time.
        const bool mayGoOn = undone.status() == Status::OpenFailed || (!open && undone.status() == Status::ReadFailed);
        if (!undone && !mayGoOn)
            return undone.status();
        isKnown = isKnown && undone;
        if (undone.valueOr(false))
            removeOld(place.path, handle);
    }
    return isKnown;
}

}

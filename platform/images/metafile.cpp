// Metafiles as bytes: checking them, and going through their records.
//
// The records of a metafile that has a handle all lie within it, and have at least
// their size and their function. Their parameters are checked when they are played.

#include "platform/inner/metafile.h"

#include "common/guards.h"
#include "common/records.h"
#include "common/stored.h"
#include "platform/inner/handle.h"

#include <algorithm>

namespace platform {
namespace {

// Takes metafiles in as bytes, checks them, walks their records and writes them out again, with or
// without a placeable header in front. SetMetaFileBitsEx lets bytes into the table after isSound
// has accepted them, and the later walks rely on that. The walks share forRecords, which steps by
// each record's own size and stops at the closing record or when a visit says so. EnumMetaFile
// does the playing: it sets up a stage for the thread, passes records to a callback, and
// afterwards restores the context and deletes the objects. PlayMetaFile is that with a ready-made
// callback.
struct Header {
    Stored<uint16_t> kind, headerWords, version;
    Stored<uint32_t> words;
    Stored<uint16_t> objectCount;
    Stored<uint32_t> longestRecord;
    Stored<uint16_t> unused;
};
static_assert(liesInPlace<Header>(18));

struct PlaceableHeader {
    static constexpr uint32_t ownKey = 0x9AC6CDD7;

    Stored<uint32_t> key = ownKey;
    Stored<uint16_t> handle;
    Stored<int16_t> left, top, right, bottom;
    Stored<uint16_t> unitsPerInch;
    Stored<uint32_t> unused;
    Stored<uint16_t> checksum;  // many programs get it wrong, so nobody looks
};
static_assert(liesInPlace<PlaceableHeader>(22));

// The size counts 16-bit words, so 10 bytes are 5. In the record y comes before x.
struct PointRecord {
    Stored<uint32_t> words = 5;
    Stored<MetaFunction> function;
    Stored<int16_t> y, x;
};
static_assert(liesInPlace<PointRecord>(10));

// 4 bytes for the size in words and 2 for the function.
constexpr size_t recordHeadBytes = 6;

// Belongs to one thread and changes as playbacks nest; EnumMetaFile puts the former one back when
// it returns.
thread_local MetafileStage* innermostStage;

// While the user wants an end, all drawings have this together: a page may hold hundreds that are quick alone.
constexpr std::chrono::nanoseconds longest = std::chrono::milliseconds(500);
// Carried from one EnumMetaFile to the next while a break is asked for, and set back to the full
// time otherwise.
thread_local std::chrono::nanoseconds timeLeft = longest;

int refuse(uint32_t error)
{
    SetLastError(error);
    return 0;
}

// Up to the closing record, which may be missing. False: a record doesn't fit, or a visit has said so.
template<class Byte> bool forRecords(std::span<Byte> metafile, auto visit)
{
    // The bytes must hold at least a Header, which isSound checks before it comes here.
    for (auto rest = metafile.subspan(sizeof(Header)); rest.size() >= recordHeadBytes;) {
        // Widened before doubling, because 0x80000000 words would come to 0 bytes in 32 bits.
        const size_t bytes = size_t{loadNumber<uint32_t>(rest.data())} * 2;
        // Looked at before the size, so a closing record ends the walk whatever size it claims.
        if (loadNumber<MetaFunction>(rest.data() + 4) == MetaFunction::End)
            break;
        // A size below 6 bytes is refused because the walk must move on: with 0 it would stay at
        // the same record forever.
        if (bytes < recordHeadBytes || bytes > rest.size() || !visit(rest.first(bytes)))
            return false;
        rest = rest.subspan(bytes);
    }
    return true;
}

bool isSound(std::span<const std::byte> bytes)
{
    // 18 bytes of header and 6 for one record head make 24 at least.
    if (bytes.size() < sizeof(Header) + recordHeadBytes)
        return false;
    const auto& header = *reinterpret_cast<const Header*>(bytes.data());
    return header.kind <= 2 && header.headerWords == sizeof header / 2
        && (header.version == 0x100 || header.version == 0x300) && forRecords(bytes, [](auto) { return true; });
}

// Its longest record, which may be a photo, lies at an address where it can be handed out as it is.
class Metafile {
public:
    // Expects sound bytes and copies them. The two words more make room for the bytes after the
    // last whole word and for the shift.
    explicit Metafile(std::span<const std::byte> bytes)
        : room_(std::make_unique_for_overwrite<uint32_t[]>(bytes.size() / sizeof(uint32_t) + 2))
    {
        std::span longest = bytes.first(0);
        forRecords(bytes, [&](auto record) {
            longest = record.size() > longest.size() ? record : longest;
            return true;
        });
        // Works because records start at even places. One at 18 gives a shift of 2 and so lies at
        // 20, a multiple of 4; one at 20 needs no shift.
        const size_t shift = size_t(longest.data() - bytes.data()) % sizeof(uint32_t);
        bytes_ = {reinterpret_cast<std::byte*>(room_.get()) + shift, bytes.size()};
        std::ranges::copy(bytes, bytes_.begin());
    }

    // The span can be written to even though the method is const. Handles made by CopyMetaFile
    // share the bytes, so a change would show in all of them.
    std::span<std::byte> bytes() const { return bytes_; }

private:
    std::unique_ptr<uint32_t[]> room_;
    std::span<std::byte> bytes_;
};

Table<Metafile, Kind::Metafile>& metafiles() { return Table<Metafile, Kind::Metafile>::lasting(); }

}

MetafileStage* currentMetafileStage() { return innermostStage; }

// A null start counts as no bytes and is refused. The Metafile has its own copy, so the caller's
// memory may go afterwards.
HMETAFILE SetMetaFileBitsEx(uint32_t size, const void* start)
{
    const std::span bytes(static_cast<const std::byte*>(start), start ? size : 0);
    if (!isSound(bytes))
        return HMETAFILE(refuse(ERROR_INVALID_PARAMETER));
    return metafiles().add(std::make_shared<Metafile>(bytes));
}

// Without a buffer it returns the size. A buffer that is too small is refused and gets no part of
// the bytes.
uint32_t GetMetaFileBitsEx(HMETAFILE handle, uint32_t size, void* bytes)
{
    const auto metafile = metafiles().get(handle);
    if (!metafile || (bytes && size < metafile->bytes().size()))
        return uint32_t(refuse(metafile ? ERROR_INVALID_PARAMETER : ERROR_INVALID_HANDLE));
    if (bytes)
        std::ranges::copy(metafile->bytes(), static_cast<std::byte*>(bytes));
    return uint32_t(metafile->bytes().size());
}

// The new handle shares the same Metafile, which lives until the last handle is gone. Copying into
// a file isn't supported.
HMETAFILE CopyMetaFile(HMETAFILE handle, const char* file)
{
    const auto metafile = metafiles().get(handle);
    if (!metafile || file)
        return HMETAFILE(refuse(file ? ERROR_CALL_NOT_IMPLEMENTED : ERROR_INVALID_HANDLE));
    // Nobody changes the bytes.
    return metafiles().add(metafile);
}

bool DeleteMetaFile(HMETAFILE handle) { return metafiles().close(handle) || refuse(ERROR_INVALID_HANDLE); }

bool PlayMetaFile(HDC context, HMETAFILE metafile)
{
    // Returns 1 whatever became of the record, so one that can't be played doesn't end the
    // picture.
    const auto play = [](HDC to, HANDLETABLE* objects, METARECORD* record, int objectCount, LPARAM) {
        PlayMetaFileRecord(to, objects, record, uint32_t(objectCount));
        return 1;
    };
    // A context is required here, while EnumMetaFile by itself also goes through the records
    // without one.
    return ContextOf(context) && EnumMetaFile(context, metafile, play, 0);
}

bool EnumMetaFile(HDC context, HMETAFILE handle, MFENUMPROC call, LPARAM parameter)
{
    const auto metafile = metafiles().get(handle);
    if (!metafile)
        return refuse(ERROR_INVALID_HANDLE);
    const int objectCount = reinterpret_cast<const Header*>(metafile->bytes().data())->objectCount;
    // One slot more than the header says, so that the list has an address even when the count is
    // 0.
    std::vector<HGDIOBJ> objects(size_t(objectCount) + 1);

    const std::shared_ptr<Context> target = context ? ContextOf(context) : nullptr;
    MetafileStage stage{.context = context,
                        .saveLevel = target ? SaveDC(context) : 0,
                        .clip = target ? target->chosen : std::nullopt,
                        .limit = WorkLimit(timeLeft)};
    // Declared before putBack and therefore undone after it: the clean-up still runs with this
    // stage as the innermost.
    const Replaced playing(innermostStage, &stage);
    const AtExit putBack([&] {
        // If 300 ms are left while the user asks for a break, the next drawing gets those 300 ms
        // and not a fresh 500.
        timeLeft = IsBreakAsked() ? stage.limit.left() : longest;
        // The context is restored before the objects are deleted, as some may still be selected
        // into it.
        if (target)
            RestoreDC(context, stage.saveLevel);
        for (const HGDIOBJ object : objects)
            if (object)
                DeleteObject(object);
    });

    // In the metafile they lie at any even address.
    std::vector<uint32_t> aligned;
    return forRecords(metafile->bytes(), [&](std::span<std::byte> record) {
        // The time limit applies to drawing; without a target the callback gets all records until
        // it stops them itself.
        if (target && stage.mustEnd())
            return false;
        void* start = record.data();
        // The longest record is already aligned by Metafile, so the largest one isn't copied. The
        // buffer is used again for the next record, so a callback must not keep the pointer.
        if (reinterpret_cast<uintptr_t>(start) % alignof(METARECORD) != 0) {
            aligned.resize(record.size() / sizeof(uint32_t) + 1);
            start = std::memcpy(aligned.data(), record.data(), record.size());
        }
        return call(context, reinterpret_cast<HANDLETABLE*>(objects.data()), static_cast<METARECORD*>(start),
                    objectCount, parameter)
            != 0;
    });
}

std::optional<PlaceableMetafile> ReadPlaceableMetafile(std::span<const std::byte> file)
{
    if (file.size() < sizeof(PlaceableHeader))
        return {};
    const auto& header = *reinterpret_cast<const PlaceableHeader*>(file.data());
    // A frame without width or height, or 0 units per inch, would leave the picture no size to
    // reckon with.
    if (header.key != PlaceableHeader::ownKey || header.unitsPerInch == 0 || header.left == header.right
        || header.top == header.bottom)
        return {};
    // The metafile in the result is a view into the file, which has to outlive it. Its records
    // aren't checked here; SetMetaFileBitsEx does that.
    return PlaceableMetafile{
        {header.left, header.top, header.right, header.bottom}, header.unitsPerInch, file.subspan(sizeof header)};
}

std::vector<std::byte> WritePlaceableMetafile(const PlaceableMetafile& picture)
{
    std::vector<std::byte> file(sizeof(PlaceableHeader) + picture.metafile.size());
    // Building the header in place fills in its key.
    auto& header = *new (file.data()) PlaceableHeader;
    // The fields have 16 bits, so the frame must fit into them; nothing is clamped here.
    header.left = int16_t(picture.frame.left);
    header.top = int16_t(picture.frame.top);
    header.right = int16_t(picture.frame.right);
    header.bottom = int16_t(picture.frame.bottom);
    header.unitsPerInch = uint16_t(picture.unitsPerInch);
    uint16_t checksum = 0;
    // XORs the header's 16-bit words, so the other fields have to be set before.
    for (size_t at = 0; at < sizeof header; at += 2)
        checksum ^= loadNumber<uint16_t>(file.data() + at);
    header.checksum = checksum;
    std::ranges::copy(picture.metafile, file.begin() + sizeof header);
    return file;
}

HMETAFILE CopyMetaFileWithWindow(HMETAFILE handle, const RECT& window)
{
    const auto metafile = metafiles().get(handle);
    if (!metafile)
        return HMETAFILE(refuse(ERROR_INVALID_HANDLE));
    const std::span<std::byte> bytes = metafile->bytes();
    std::vector<std::byte> copy(bytes.begin(), bytes.end());
    // Puts a record in front of the others unless the original already has one with that function,
    // whose values then stand.
    const auto ensure = [&](MetaFunction function, LONG x, LONG y) {
        if (!forRecords(bytes, [&](auto record) { return loadNumber<MetaFunction>(&record[4]) != function; }))
            return;
        // Clamps instead of cutting off bits: 40000 becomes 32767, not a negative number.
        const auto narrow = [](LONG value) { return int16_t(std::clamp<LONG>(value, INT16_MIN, INT16_MAX)); };
        const PointRecord record{.function = function, .y = narrow(y), .x = narrow(x)};
        const auto added = std::as_bytes(std::span(&record, 1));
        copy.insert(copy.begin() + sizeof(Header), added.begin(), added.end());
        // Taken after the insertion, which may have moved the bytes.
        auto& header = *reinterpret_cast<Header*>(copy.data());
        header.words = uint32_t(copy.size() / 2);
        header.longestRecord = std::max(header.longestRecord.get(), record.words.get());
    };
    ensure(MetaFunction::SetWindowExtent, window.right - window.left, window.bottom - window.top);
    // Goes in after the extent, and so ends up before it, right behind the header. An origin of 0,
    // 0 adds nothing.
    if (window.left != 0 || window.top != 0)
        ensure(MetaFunction::SetWindowOrigin, window.left, window.top);
    return metafiles().add(std::make_shared<Metafile>(copy));
}

}

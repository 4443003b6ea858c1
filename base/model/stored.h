// How classes look at their records and change them: in place, in the locked
// segment.
//
//     struct ChunkHead {
//         uint8_t flags;
//         Stored<uint16_t> capacity, count;
//     };
//     static_assert(liesInPlace<ChunkHead>(5));
//
//     TRY_SET(ChunkHead* head, storedAt<ChunkHead>(record));
//     head->count += 1;
//     touch(record);
//
// Such a struct is the record's one description: it is packed and little-endian,
// and may lie at any address. Offsets, handles and counts in a book may be
// anything, so a pointer comes only from the functions here, which answer Damaged
// unless the block holds that much. It is good until the block is resized or
// freed, or the segment unlocked.
// The bodies lie in base/store/.
#pragma once

#include "base/objfile/objfile.h"
#include "common/records.h"
#include "common/result.h"
#include "common/stored.h"

#include <span>
#include <string_view>
#include <utility>

namespace base {

struct ENVPACKET;

// What every record knows.

inline ObjectClass classOf(const void* record)
{
    return loadNumber<ObjectClass>(static_cast<const std::byte*>(record) - 2);
}

inline uint16_t nearOffsetOf(const void* record) { return uint16_t(reinterpret_cast<uintptr_t>(record)); }

// 0 and null for what lies in no segment.
inline ObjFile fileOfRecord(const void* record)
{
    STATUS none;
    return ObjGetFile(&none, const_cast<OP>(record));
}

inline OH handleOfRecord(const void* record)
{
    STATUS none;
    return ObjOPtoOH(&none, const_cast<OP>(record));
}

// The first record of the segment: for an object its page or background.
inline OP principalOf(const void* record) { return ObjPrincipalOP(const_cast<OP>(record)); }

// After a change, or it is never saved. The first form tells the layer and the book too.
inline void touch(const void* record) { ObjTouch(const_cast<OP>(record), 1); }

inline void touchQuietly(const void* record) { ObjTouch(const_cast<OP>(record), 0); }

// Bytes from a place to the end of its block; 0 when it lies in none.
inline uint32_t storedBytesFrom(const void* place) { return ObjNearSize(const_cast<OP>(place)); }

// Checked pointers.

template<class E> Result<std::span<E>> storedArray(OP place, size_t count)
{
    static_assert(alignof(E) == 1, "made of Stored<> fields and bytes");
    if (count == 0)
        return std::span<E>();
    if (storedBytesFrom(place) / sizeof(E) < count)
        return Status::Damaged;
    return std::span<E>(static_cast<E*>(place), count);
}

template<class R> Result<R*> storedAt(OP place)
{
    static_assert(alignof(R) == 1, "made of Stored<> fields and bytes");
    if (storedBytesFrom(place) < sizeof(R))
        return Status::Damaged;
    return static_cast<R*>(place);
}

// Offset 0 and noNearHandle are Damaged too: ask first where they mean "none".
template<class R> Result<R*> storedNear(const void* anyOfSegment, uint16_t nearOffset)
{
    return storedAt<R>(ObjNearToOP(const_cast<OP>(anyOfSegment), nearOffset));
}

template<class R> Result<R*> storedByHandle(const void* anyOfSegment, uint16_t handle)
{
    return storedAt<R>(ObjNearHandleToOP(const_cast<OP>(anyOfSegment), handle));
}

// The entries that follow a head in the same block.
template<class E, class R> Result<std::span<E>> storedBehind(R* head, size_t count)
{
    if (storedBytesFrom(head) < sizeof(R) + count * sizeof(E))
        return Status::Damaged;
    return std::span<E>(reinterpret_cast<E*>(head + 1), count);
}

// A text whose NUL lies inside its block, so data() is a C string. Null is the empty text.
inline Result<std::string_view> storedText(const void* place)
{
    if (!place)
        return std::string_view("");
    const std::string_view block(static_cast<const char*>(place), storedBytesFrom(place));
    const size_t length = block.find('\0');
    if (length == block.npos)
        return Status::Damaged;
    return block.substr(0, length);
}

// Holds a record's segment in memory for as long as the object lives.
class [[nodiscard]] RecordLock {
public:
    RecordLock() = default;
    explicit RecordLock(OP locked) : op_(locked) {}  // takes the lock over
    RecordLock(RecordLock&& other) noexcept : op_(other.release()) {}
    RecordLock& operator=(RecordLock other) noexcept
    {
        std::swap(op_, other.op_);
        return *this;
    }
    ~RecordLock()
    {
        STATUS own;  // not the caller's: it may hold the reason we are leaving
        if (op_)
            ObjUnlock(&own, op_);
    }

    explicit operator bool() const { return op_ != nullptr; }
    OP op() const { return op_; }
    template<class R> Result<R*> as() const { return storedAt<R>(op_); }
    OP release() { return std::exchange(op_, nullptr); }

private:
    OP op_ = nullptr;
};

inline Result<RecordLock> lockRecord(ObjFile file, OH record)
{
    TRY_SET(const OP op, ask(ObjLock, file, record));
    return RecordLock(op);
}

// Damaged when the record is of another class.
inline Result<RecordLock> lockRecord(ObjFile file, OH record, ObjectClass expected)
{
    auto lock = lockRecord(file, record);
    if (lock && classOf(lock->op()) != expected)
        return Status::Damaged;
    return lock;
}

inline Result<RecordLock> lockNear(const void* anyOfSegment, uint16_t nearOffset)
{
    TRY_SET(const OP op, ask(ObjLockNear, const_cast<OP>(anyOfSegment), nearOffset));
    if (!op)
        return Status::Damaged;
    return RecordLock(op);
}

// What happens during its life doesn't make an unchanged book count as changed:
// for bringing records up to date, and for what is only kept in them while they
// are loaded.
class [[nodiscard]] KeepUnchanged {
public:
    explicit KeepUnchanged(ObjFile file) : file_(file), wasChanged_(ObjGetFileState(file).valueOr(0) & OBJ_DIRTY) {}
    ~KeepUnchanged()
    {
        if (!wasChanged_)
            (void)ObjClearFileDirty(file_);
    }
    KeepUnchanged(const KeepUnchanged&) = delete;
    KeepUnchanged& operator=(const KeepUnchanged&) = delete;

private:
    ObjFile file_;
    bool wasChanged_;
};

#pragma GCC visibility push(default)

// Texts on their way out of records and into them. A null text is an empty one.

// Length + 1, also with status 18 for a buffer that is too small; 0 for an empty text.
uint32_t StrCopyToBuffer(STATUS* status, char* buffer, const char* text, uint32_t size);
Result<VALUE> StrToVALUE(ENVPACKET* packet, const char* text);
// The block that holds the text now. An empty text frees it: 0, noNearHandle. After a
// failure the old block is as it was.
Result<uint16_t> ObjSetNearString(OP anyOfSegment, uint16_t nearOffset, const char* text);
Result<uint16_t> ObjSetIndexedString(OP anyOfSegment, uint16_t handle, const char* text);

#pragma GCC visibility pop

}

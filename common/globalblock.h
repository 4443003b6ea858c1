// A global block that is locked for as long as the object lives, and freed afterwards.
#pragma once

#include "common/types.h"
#include "platform/memory.h"

#include <span>
#include <utility>

// Only the lock: the block stays somebody else's. 0 is a block without bytes.
class [[nodiscard]] LockedGlobal {
public:
    explicit LockedGlobal(HGLOBAL block) : block_(block), bytes_(static_cast<std::byte*>(GlobalLock(block))) {}
    ~LockedGlobal()
    {
        if (bytes_)
            GlobalUnlock(block_);
    }
    LockedGlobal(const LockedGlobal&) = delete;
    LockedGlobal& operator=(const LockedGlobal&) = delete;

    std::span<std::byte> bytes() const { return {bytes_, bytes_ ? GlobalSize(block_) : 0}; }

private:
    HGLOBAL block_;
    std::byte* bytes_;
};

class [[nodiscard]] GlobalBlock {
public:
    GlobalBlock() = default;
    // Takes the block over.
    explicit GlobalBlock(HGLOBAL block) : block_(block), bytes_(static_cast<std::byte*>(GlobalLock(block))) {}
    GlobalBlock(GlobalBlock&& other) noexcept
        : block_(std::exchange(other.block_, 0)), bytes_(std::exchange(other.bytes_, nullptr))
    {
    }
    GlobalBlock& operator=(GlobalBlock other) noexcept
    {
        std::swap(block_, other.block_);
        std::swap(bytes_, other.bytes_);
        return *this;
    }
    ~GlobalBlock()
    {
        if (block_)
            GlobalFree(release());
    }

    explicit operator bool() const { return block_ != 0; }
    HGLOBAL handle() const { return block_; }
    std::span<std::byte> bytes() const { return {bytes_, bytes_ ? GlobalSize(block_) : 0}; }

    // Unlocked, for somebody else to keep.
    HGLOBAL release()
    {
        if (std::exchange(bytes_, nullptr))
            GlobalUnlock(block_);
        return std::exchange(block_, 0);
    }

private:
    HGLOBAL block_ = 0;
    std::byte* bytes_ = nullptr;
};

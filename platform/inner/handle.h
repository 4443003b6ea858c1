// Handles: one table for each kind of thing, safe for threads.
//
// A handle is kind << 24 | generation << 16 | index, so it lies between
// 0x01000000 and 2^31, and a stale or foreign one is refused, never followed.
// An index comes back only after all other free ones of its kind.
// (Window numbers have 16 bits and a scheme of their own.)
#pragma once

#include "platform/types.h"

#include <deque>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

namespace platform {

enum class Kind : uint8_t {
    None,
    Window,
    Block,
    Heap,
    Module,
    File,
    Search,
    Mutex,
    Process,
    Thread,
    Context,
    Pen,
    Brush,
    Font,
    Bitmap,
    Region,
    Palette,
    Icon,
    Metafile,
    Menu,
    Accelerators,
    Key,
    Printer,
    Inet,
    Other,
    Resource
};

// What CloseAny, KindOf and TestHoldings need of a table without knowing its type.
class AnyTable {
public:
    virtual bool alive(uint32_t handle) const = 0;
    virtual bool close(uint32_t handle) = 0;
    // What is given out now: handles; of heaps, their blocks.
    virtual size_t count() const = 0;

protected:
    explicit AnyTable(Kind kind);
    ~AnyTable() = default;
};

template<class T, Kind K> class Table : public AnyTable {
public:
    Table() : AnyTable(K) {}

    // The one of things that are nothing outside this process. exit() doesn't destroy it: until then others give
    // handles back.
    static Table& lasting()
    {
        static auto* const table = new Table;
        return *table;
    }

    // 0: 65,536 are alive.
    uint32_t add(std::shared_ptr<T> item)
    {
        std::lock_guard hold(lock_);
        size_t index = entries_.size();
        if (index < mostEntries && free_.size() < waitingEntries) {
            entries_.emplace_back();
        } else if (!free_.empty()) {
            index = free_.front();
            free_.pop_front();
        } else {
            return 0;
        }
        entries_[index].item = std::move(item);
        return handle(index);
    }

    // Null for a stale or foreign handle.
    std::shared_ptr<T> get(uint32_t handle) const
    {
        std::lock_guard hold(lock_);
        const Entry* entry = find(handle);
        return entry ? entry->item : nullptr;
    }

    std::shared_ptr<T> remove(uint32_t handle)
    {
        std::lock_guard hold(lock_);
        auto* entry = const_cast<Entry*>(find(handle));
        if (!entry)
            return nullptr;
        entry->generation++;
        free_.push_back(uint16_t(handle));
        return std::exchange(entry->item, nullptr);
    }

    bool alive(uint32_t handle) const override { return get(handle) != nullptr; }
    bool close(uint32_t handle) override { return remove(handle) != nullptr; }
    size_t count() const override
    {
        std::lock_guard hold(lock_);
        return entries_.size() - free_.size();
    }

private:
    struct Entry {
        std::shared_ptr<T> item;
        uint8_t generation = 0;
    };
    static constexpr size_t mostEntries = 65536;
    static constexpr size_t waitingEntries = 256;  // so that a stale handle is not soon a good one again

    uint32_t handle(size_t index) const
    {
        return uint32_t(K) << 24 | uint32_t(entries_[index].generation) << 16 | uint32_t(index);
    }

    const Entry* find(uint32_t handle) const
    {
        const size_t index = uint16_t(handle);
        if (index >= entries_.size() || !entries_[index].item || this->handle(index) != handle)
            return nullptr;
        return &entries_[index];
    }

    mutable std::mutex lock_;
    std::vector<Entry> entries_;
    std::deque<uint16_t> free_;
};

#pragma GCC visibility push(default)

// None for a dead handle.
Kind KindOf(uint32_t handle);
// Removes it from the table of its kind, whatever that is.
bool CloseAny(uint32_t handle);

#pragma GCC visibility pop

}

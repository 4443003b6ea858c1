// A hash table of pointers whose order is part of what the compiler makes:
// literals and variables stand in compiled books in the order of their slots.
// So the first size, the steps of a search and the moment of growing never
// change.
#pragma once

#include "compiler/inner/arena.h"

namespace compiler {

template<class T> class SlotTable {
public:
    explicit SlotTable(Arena& arena) : arena_(&arena) {}

    template<class Equal> T* find(uint32_t key, Equal&& equals) const
    {
        if (!count_)
            return nullptr;
        Probe probe(key, capacity_);
        for (uint32_t n = 0; n < capacity_; n++, probe.next()) {
            const Slot& slot = slots_[probe.index];
            if (!slot.item)
                return nullptr;
            if (slot.key == key && equals(*slot.item))
                return slot.item;
        }
        return nullptr;
    }

    void insert(uint32_t key, T* item)
    {
        if (count_ * 100 / capacity_ >= 75 || !slots_)
            grow();
        put({item, key});
        count_++;
    }

    uint32_t count() const { return count_; }

    // In the order of the slots.
    struct Iterator {
        const SlotTable* table;
        uint32_t at;

        T& operator*() const { return *table->slots_[at].item; }
        Iterator& operator++()
        {
            at = table->nextUsed(at + 1);
            return *this;
        }
        bool operator==(const Iterator& other) const { return at == other.at; }
    };
    Iterator begin() const { return {this, nextUsed(0)}; }
    Iterator end() const { return {this, count_ ? capacity_ : 0}; }

private:
    struct Slot {
        T* item = nullptr;
        uint32_t key = 0;
    };

    // The step is odd and capacities are powers of two: every slot gets its turn.
    struct Probe {
        uint32_t index, step, mask;

        Probe(uint32_t key, uint32_t capacity)
            : index((1499 * (key + (key >> 16))) & (capacity - 1)),
              step((1801 * ((key >> 16) - key)) | 1),
              mask(capacity - 1)
        {
        }
        void next() { index = (index + step) & mask; }
    };

    uint32_t nextUsed(uint32_t at) const
    {
        if (!count_)
            return 0;
        while (at < capacity_ && !slots_[at].item)
            at++;
        return at;
    }

    void put(Slot slot)
    {
        Probe probe(slot.key, capacity_);
        while (slots_[probe.index].item)
            probe.next();
        slots_[probe.index] = slot;
    }

    void grow()
    {
        const Slot* const old = slots_;
        const uint32_t oldCapacity = old ? capacity_ : 0;
        while (old && capacity_ < oldCapacity + 50)
            capacity_ *= 2;
        slots_ = arena_->array<Slot>(capacity_);
        for (uint32_t n = 0; n < oldCapacity; n++)
            if (old[n].item)
                put(old[n]);
    }

    Arena* arena_;
    Slot* slots_ = nullptr;
    uint32_t capacity_ = 64;
    uint32_t count_ = 0;
};

}

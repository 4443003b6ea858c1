// A list of pointers, 65535 at most.
#pragma once

#include <cstdint>
#include <vector>

#pragma GCC visibility push(default)

class cVector {
public:
    explicit cVector(uint16_t capacity);
    virtual ~cVector();
    cVector(const cVector&) = delete;
    cVector& operator=(const cVector&) = delete;

    void* Get(uint16_t index) const;       // null behind the end
    void Set(uint16_t index, void* item);  // nothing behind the end
    int Add(void* item);                   // 0: no memory, nothing has changed
    uint16_t Count() const { return uint16_t(items_.size()); }
    // Takes an item out; those behind it move up.
    void compress(uint16_t index);

private:
    std::vector<void*> items_;
};

#pragma GCC visibility pop

// A list of pointers.

#include "util/pointerlist.h"

#include <new>

cVector::cVector(uint16_t capacity) { items_.reserve(capacity); }

cVector::~cVector() = default;

void* cVector::Get(uint16_t index) const { return index < items_.size() ? items_[index] : nullptr; }

void cVector::Set(uint16_t index, void* item)
{
    if (index < items_.size())
        items_[index] = item;
}

int cVector::Add(void* item)
{
    if (items_.size() == UINT16_MAX)
        return 0;
    try {
        items_.push_back(item);
    } catch (const std::bad_alloc&) {
        return 0;
    }
    return 1;
}

void cVector::compress(uint16_t index)
{
    if (index < items_.size())
        items_.erase(items_.begin() + index);
}

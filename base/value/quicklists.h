// Lists for the machine's loop. These functions take a value of KindStack, make nothing and
// report nothing: where they give up, those of stack.h do the work or tell what is wrong.
#pragma once

#include "base/value/heap.h"

namespace base {

#pragma GCC visibility push(default)

// -1: the value leads nowhere.
int32_t findListSize(const VALUEHEAP* heap, VALUE list);
// Index 0 is the top. emptyValue: there is none.
VALUE findListElement(const VALUEHEAP* heap, VALUE list, uint32_t index);

// The element is one that lies in its word alone.
bool pushQuickly(const VALUEHEAP* heap, VALUE list, VALUE element);
// {}: nothing was taken.
VALUE popQuickly(const VALUEHEAP* heap, VALUE list);

#pragma GCC visibility pop

}

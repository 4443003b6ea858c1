/*
 * Takes one heap through its life: it gives nothing before create, keeps a block's text when the
 * block grows, and refuses addresses that aren't its own.
 */
#include "base/objfile/privateheap.h"

#include "platform/memory.h"

#include <doctest/doctest.h>

#include <cstring>

TEST_CASE("a private heap knows its own blocks and gives them zeroed")
{
    PrivateHeap heap;
    CHECK(!heap.allocate(10));
    REQUIRE(heap.create(6072));
    char* const text = heap.duplicate("page");
    char* const longer = static_cast<char*>(heap.reallocate(text, 100'000));
    REQUIRE(longer);
    CHECK(std::strcmp(longer, "page") == 0);
    // The last byte of the grown block, far behind the text.
    CHECK(longer[99'999] == 0);
    CHECK(heap.validate(longer));
    CHECK(heap.validate(nullptr));
    char own;
    CHECK(!heap.validate(&own));
    CHECK(!heap.free(&own));
    CHECK(heap.free(longer));
    CHECK(heap.destroy());
    CHECK(!heap.validate(longer));
}

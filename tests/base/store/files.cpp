// Books of instances: made, opened, shared, saved and closed.

#include "tests/base/book.h"

TEST_CASE("a new book is saved and opened again")
{
    TestBook book;
    book.save();
    const Reference page = book.addPage();
    book.reopen();
    CHECK(book.pageCount() == 2);
    CHECK(*book.page(1) == *page);
}

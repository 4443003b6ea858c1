// The menu bar of a new book.

#include "base/books/newbook.h"

#include "base/books/inner/bookparts.h"
#include "base/model/resources.h"
#include "base/model/viewer.h"

namespace base {

// Adds a stock menu to the book's resources, then locks the main viewer's record and stores a
// reference to the menu there as the menu bar. If adding fails, the viewer stays unchanged.
Status giveMenuBar(OP book, uint16_t bookEntry, uint16_t stockNumber)
{
    RESREF bar;
    TRY(ask(ResMgrAddResource, &bar, bookEntry, ResourceType::Menu, nullptr, ResourceSource::Stock, stockNumber));
    TRY_SET(const RecordLock lock, lockMainViewer(book));
    ViewerRecord& viewer = viewerOf(lock.op());
    TRY_SET(viewer.menuBar, ViewerSetResourceRef(&viewer, ResourceType::Menu, uint16_t{0}, &bar, 0));
    touch(&viewer);
    return Status::Ok;
}

}

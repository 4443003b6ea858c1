// Another book's pages go behind the one on show.

#include "runtime/services/exchange.h"

#include "base/store/files.h"
#include "base/value/value.h"
#include "runtime/interp/environment.h"
#include "runtime/shell/references.h"
#include "runtime/shell/storecalls.h"
#include "runtime/shell/viewer.h"

// Has the store insert a range of pages from a book's file into the viewer's book, and raises a
// script error when the value is no book or the merge fails.
bool MergeBookFile(VALUE book, MergeOption option, uint16_t firstPage, uint16_t lastPage)
{
    if (kindOf(storeReference(book)) != KindCdbBook)
        return interp::raiseError(SeverityValue, ScriptError::NotABook, book), false;
    const std::string path = bookPathOf(storeReference(book));
    const WaitCursor wait;
    const VIEWER& viewer = currentViewer();
    // The pages go in at the index after the current one: with page index 4 on show, they start at
    // 5.
    const MERGEREQUEST request{MERGEREQUEST::Pages(option), path.c_str(), uint16_t(viewer.pageIndex + 1), firstPage,
                               lastPage};
    const Status merged = ask(CdbFileMerge, viewer.instance, &request).status();
    if (merged != Status::Ok)
        interp::raiseError(SeverityValue, merged, book);
    // Done after a failed merge as well.
    ZaCdbClearBookRefs();
    return merged == Status::Ok;
}

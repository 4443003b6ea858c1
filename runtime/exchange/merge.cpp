// Another book's pages go behind the one on show.

#include "runtime/exchange/exchange.h"

#include "base/store/files.h"
#include "base/value/value.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/references.h"
#include "runtime/shared/storecalls.h"
#include "runtime/shared/viewer.h"

namespace runtime {

// Resolves the book to a path and has the store insert that file's pages after the current one,
// raising a script error when the value is no book or the merge fails.
bool MergeBookFile(VALUE book, MergeOption option, uint16_t firstPage, uint16_t lastPage)
{
    const VALUE reference = storeReference(book);
    if (kindOf(reference) != KindCdbBook)
        return raiseError(SeverityValue, ScriptError::NotABook, book), false;
    const std::string path = bookPathOf(reference);
    const WaitCursor wait;
    const VIEWER& viewer = currentViewer();
    // With the page at index 4 on show, the pages go in at 5.
    const MergeRequest request{MergeRequest::Pages(option), path.c_str(), uint16_t(viewer.pageIndex + 1), firstPage,
                               lastPage};
    const Status merged = ask(CdbFileMerge, viewer.instance, &request).status();
    if (merged != Status::Ok)
        raiseError(SeverityValue, merged, book);
    // The book references are cleared after a failed merge too.
    ZaCdbClearBookRefs();
    return merged == Status::Ok;
}

}

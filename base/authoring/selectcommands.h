// The commands of CdbSendSelect (base/model/selection.h) that change the selected
// objects. The thread is current and shows a layer; CdbSendSelect tells its client
// afterwards.
#pragma once

#include "base/model/requests.h"
#include "base/model/selection.h"
#include "common/result.h"

namespace base {

struct HITINFO;

#pragma GCC visibility push(default)

Result<void> SelCmdChangeOrder(THREADREC* thread, Reorder direction);
Result<void> SelCmdAlign(THREADREC* thread, Alignment alignment);
Result<void> SelCmdGroup(THREADREC* thread);
Result<void> SelCmdUngroup(THREADREC* thread);

// The steps of a drag. One that would leave the range of coordinates is dropped without a status.
Result<void> SelCmdMove(THREADREC* thread, SelectCommand step, int dx, int dy);
Result<ARG> SelCmdResize(THREADREC* thread, SelectCommand step, ARG distance, ARG held);
Result<ARG> SelCmdEditVertex(THREADREC* thread, SelectCommand step, ARG point, ARG held);

// The client draws the handles. Object 0: those of all selected objects.
Result<void> SelCmdShowHandles(THREADREC* thread, uint16_t object);
Result<void> SelCmdShowVertexHandles(THREADREC* thread);
Result<ARG> SelCmdHitHandle(THREADREC* thread, ARG point, HITINFO* hit);
Result<ARG> SelCmdHitVertex(THREADREC* thread, ARG point, HITINFO* hit);

// The clipboard's commands, with the arguments that CdbSendSelect got.
Result<void> SelCmdCut(THREADREC* thread, uint32_t pageId);
Result<void> SelCmdCopy(THREADREC* thread, uint32_t pageId);
Result<void> SelCmdClear(THREADREC* thread, uint32_t pageId);
Result<void> SelCmdPaste(THREADREC* thread, SelectCommand command, ARG paste, ARG attributes);
Result<void> SelCmdDuplicate(THREADREC* thread, ARG request);
Result<void> SelCmdDuplicatePage(THREADREC* thread, uint32_t pageId);
Result<int> SelCanDelete(THREADREC* thread);

#pragma GCC visibility pop

}

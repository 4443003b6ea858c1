// The commands of CdbSendSelect (base/model/selection.h) that change the selected
// objects. The thread is current and shows a layer; CdbSendSelect tells its client
// afterwards.
#pragma once

#include "base/model/requests.h"
#include "base/model/selection.h"

struct HITINFO;

#pragma GCC visibility push(default)

void SelCmdChangeOrder(STATUS* status, THREADREC* thread, Reorder direction);
void SelCmdAlign(STATUS* status, THREADREC* thread, Alignment alignment);
void SelCmdGroup(STATUS* status, THREADREC* thread);
void SelCmdUngroup(STATUS* status, THREADREC* thread);

// The steps of a drag. One that would leave the range of coordinates is dropped without a status.
void SelCmdMove(STATUS* status, THREADREC* thread, SelectCommand step, int dx, int dy);
ARG SelCmdResize(STATUS* status, THREADREC* thread, SelectCommand step, ARG distance, ARG held);
ARG SelCmdEditVertex(STATUS* status, THREADREC* thread, SelectCommand step, ARG point, ARG held);

// The client draws the handles. Object 0: those of all selected objects.
void SelCmdShowHandles(STATUS* status, THREADREC* thread, uint16_t object);
void SelCmdShowVertexHandles(STATUS* status, THREADREC* thread);
ARG SelCmdHitHandle(STATUS* status, THREADREC* thread, ARG point, HITINFO* hit);
ARG SelCmdHitVertex(STATUS* status, THREADREC* thread, ARG point, HITINFO* hit);

// The clipboard's commands, with the arguments that CdbSendSelect got.
void SelCmdCut(STATUS* status, THREADREC* thread, uint32_t pageId);
void SelCmdCopy(STATUS* status, THREADREC* thread, uint32_t pageId);
void SelCmdClear(STATUS* status, THREADREC* thread, uint32_t pageId);
void SelCmdPaste(STATUS* status, THREADREC* thread, SelectCommand command, ARG paste, ARG attributes);
void SelCmdDuplicate(STATUS* status, THREADREC* thread, ARG request);
void SelCmdDuplicatePage(STATUS* status, THREADREC* thread, uint32_t pageId);
int SelCanDelete(STATUS* status, THREADREC* thread);

#pragma GCC visibility pop

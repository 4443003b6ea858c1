// Who edits a book, which only one client may at a time, and how its file stands.

#include "base/authoring/creation.h"

#include "base/authoring/inner/authoring.h"
#include "base/model/context.h"
#include "base/model/hostedcontrol.h"
#include "base/objfile/objfile.h"

namespace base {
namespace {

int32_t testState = 0;

Result<THREADREC*> enterBook(CDBID handle)
{
    TRY(enterContext(handle));
    if (!storeContext.thread->book)
        return Status::WrongState;
    return storeContext.thread;
}

}

void CdbEditBook(STATUS* status, uint16_t handle)
{
    answer(status, [&]() -> Result<void> {
        TRY_SET(THREADREC* const thread, enterBook(handle));
        if (thread->editing)
            return Status::WrongState;
        if (thread->book->editor != 0)
            return Status::InUseElsewhere;
        thread->book->editor = handle;
        thread->editing = true;
        return {};
    });
}

void CdbViewBook(STATUS* status, uint16_t handle)
{
    answer(status, [&]() -> Result<void> {
        TRY_SET(THREADREC* const thread, enterBook(handle));
        if (const CDBID editor = thread->book->editor; editor != 0 && editor != handle)
            return Status::InUseElsewhere;
        if (!thread->editing)
            return Status::WrongState;
        thread->book->editor = 0;
        thread->editing = false;
        return {};
    });
}

uint16_t CdbFileStatus(STATUS* status, uint16_t handle)
{
    return answer(status, [&]() -> Result<uint16_t> {
        TRY_SET(const THREADREC* const thread, enterBook(handle));
        BookEntry& book = *thread->book;
        const BookLock open(&book);
        TRY(askShownControls(book, SaveOccasion::InPassing));
        TRY_SET(const uint16_t state, stateToSave(book.file));
        return uint16_t((state & ~FILE_LOCKED_TWICE) | (book.users >= 2 ? FILE_LOCKED_TWICE : 0)
                        | uint16_t(book.saveAnswer) * FILE_SAVE_ANSWER);
    });
}

void CdbSetInternalTestState(const int32_t* state) { testState = *state; }

int32_t internalTestState() { return testState; }

uint32_t CdbInternalTestCommand(ARG, ARG, ARG) { return 0x7C800001; }

}

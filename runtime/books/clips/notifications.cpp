// A request has ended: its listener is told, a clip that has stopped leaves its stage, and one that was opened
// for a play is closed. Notifications come late, and the listener may do anything, so what becomes of a clip
// goes by the state in which it is then.

#include "runtime/books/inner/clips.h"

#include "base/store/keywords.h"
#include "base/value/heap.h"
#include "generated/scriptmessage.h"
#include "runtime/machine/protected.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/mouse.h"
#include "runtime/shared/needs.h"
#include "runtime/shared/viewer.h"

#include <algorithm>
#include <memory>

namespace runtime {
namespace {

VALUE wordOf(TypeCode type, auto number)
{
    VALUE text = emptyValue;
    VALUEtoSTRING(&environment, &text, makeKeyword(type, uint16_t(number)));
    return text;
}

// A book that has gone with its window hears nothing more. System books listen everywhere.
VIEWER* viewerOf(const CLIPNOTIFYREC& record)
{
    VIEWER* const viewer = ViewerForLater(record.window, *record.notify);
    const auto isIts = [&](VALUE book) { return CdbSameVALUEP(book, *record.notify, Same::Book); };
    return viewer || std::ranges::none_of(environment.systemBooks, isIts) ? viewer : &currentViewer();
}

// An error ends the listener's script, and not the one that waits for the request.
void tellListener(const CLIPNOTIFYREC& record, MediaCommand command, RequestState state)
{
    const HeapSection section(environment.heap);
    const VALUE arguments[] = {valueOfClip(record.clip),
                               wordOf(TypeCode::MediaCommand, record.isStep ? MediaCommand::Step : command),
                               wordOf(TypeCode::MediaResult, state)};
    VIEWER* const viewer = viewerOf(record);
    if (!viewer)
        return;
    const CurrentViewerKept before;
    SetCurrentViewer(viewer);
    const AnsweringUser byItself(Cause::Time);
    SCRIPTCALLREC call;
    ScriptSendNested(*record.notify, arguments, std::size(arguments), MessageHandle, ScriptMessage::MmNotify,
                     ScriptCallRecInit(&call));
    ResetScriptError();
}

bool isAtRest(MPMEDIA media)
{
    const OpenClip* const row = findOpenClip(media);
    return row && !row->isClosing && !isVisible(stateOf(media));
}

}

void ClipNotifyProc(MediaCommand command, RequestState state, MPMEDIA media, uint32_t, void* data)
{
    const std::unique_ptr<CLIPNOTIFYREC> record(static_cast<CLIPNOTIFYREC*>(data));
    if (!record || !blockOf(media).application)
        return;
    if ((command == MediaCommand::Stop || command == MediaCommand::Suspend) && isAtRest(media))
        ClipDetachStage(media, Stage::Keep);
    if (record->notify)
        tellListener(*record, command, state);
    OpenClip* const row = findOpenClip(media);
    if (!row)
        return;
    if (record->autoClose && record->autoClose == row->autoClose)
        row->closesAtRest = true;
    if (!isAtRest(media))
        return;
    if (row->closesAtRest)
        closeClip(blockOf(media));
    else if (command == MediaCommand::Play && !record->autoClose && state == RequestState::Successful)
        ClipDetachStage(media, Stage::Keep);
}

}

// The commands of scripts for clips. A failure is a status that the caller raises; the engine's own errors are
// raised here, and the status is Failed then. Scripts may run before any of these returns.
#pragma once

#include "base/model/resources.h"
#include "base/value/value.h"
#include "media/media.h"

namespace runtime {

struct ClipRequest {
    RESREF clip;
    bool wait = true;
    VALUE notify = emptyValue;  // the book, layer or object that gets "mmNotify" when the request has ended
};

enum class PlayMode : uint16_t { AsItIs, AutoClose, Release, Hold };

#pragma GCC visibility push(default)

bool MediaStartup();
// All that are open. No script is told.
void closeClips();
// Closes them. False: there was nothing to end.
bool MediaShutdown();

// Times are texts in the clip's format; null is one that was left out. A stage may be the current page: none.
Status ClipOpen(const ClipRequest& request);
Status ClipClose(const ClipRequest& request);
Status ClipCue(const ClipRequest& request);
Status ClipSeek(const ClipRequest& request, const char* target, SeekFrom origin);
Status ClipStep(const ClipRequest& request, const char* amount, SeekFrom direction);
// Opens a clip that isn't, and closes it at the end.
Status ClipPlay(const ClipRequest& request, const char* from, const char* to, PlayMode mode, VALUE stage);
Status ClipResume(const ClipRequest& request);
// mmRewind
Status ClipStop(const ClipRequest& request);
// mmStop
Status ClipSuspend(const ClipRequest& request);
Status ClipPause(const ClipRequest& request);
Status ClipShow(const ClipRequest& request, VALUE stage);
Status ClipHide(const ClipRequest& request);

// For each open clip of a media type. No name, or "all": for all.
Status ClipCommandByType(std::string_view typeName, Status (*command)(const ClipRequest&), VALUE notify = emptyValue);

void ClipNotifyProc(MediaCommand command, RequestState state, MPMEDIA media, uint32_t value, void* record);
// Tells the engine where the files of a book's clips are looked for.
Status ApplyMediaPaths(uint16_t book);

#pragma GCC visibility pop

}

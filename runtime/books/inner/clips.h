// The table of open clips, and what commands, notifications and properties share.
//
// The engine may run scripts inside a request, and those may open and close clips: nobody keeps a row across
// one. A media's handle is never used again, so it also tells one opening of a clip from the next.
#pragma once

#include "base/model/store.h"
#include "base/model/storedclip.h"
#include "base/store/objectvalues.h"
#include "runtime/books/clipcommands.h"
#include "runtime/shared/viewer.h"

#include <span>
#include <vector>

namespace runtime {

struct OpenClip {
    RESREF clip;
    MPMEDIA media = 0;
    Reference stage{};          // stays when a stop takes the clip out of it
    uint32_t autoClose = 0;     // the serial of the play at whose end it closes
    bool closesAtRest = false;  // that play has ended, but left it paused
    bool isClosing = false;
};

// Goes with a request to the engine, and is deleted by its notification.
struct CLIPNOTIFYREC {
    RESREF clip;
    Reference notify;
    bool isStep = false;
    uint32_t autoClose = 0;
    Reference book{CdbRefVALUE(bookOfResource(clip))};  // its number must outlast the clip's row
    HWND window = currentViewer().hwndClient;  // the listener looks for its objects there, wherever the user is by then
};

// table.cpp
extern std::vector<OpenClip> openClips;
OpenClip* findOpenClip(const RESREF& clip);
OpenClip* findOpenClip(MPMEDIA media);
// Of a clip that is open and not about to close.
Result<MPMEDIA> readyMediaOf(const RESREF& clip);
// For a request that tells nobody.
MPMEDIABLOCK blockOf(MPMEDIA media);
MediaState stateOf(MPMEDIA media);
// Both answer Failed. Of many clips the message alone doesn't tell which it was, so it names the file, if there is one.
Status raiseClipError(ErrorCode code, const std::string& file);
Status raiseEngineError(MediaError error, const std::string& file = {});
// A new value. emptyValue: see the script error.
VALUE valueOfClip(const RESREF& clip);

// definition.cpp
struct ClipDefinition : StoredClip {
    static Result<ClipDefinition> load(const RESREF& clip);

    // What the engine opens. The media paths are those of the clip's book from now on.
    Result<MPOPENPARMS> openParameters() const;
    // One that was never set counts as milliseconds.
    TimeFormat timeFormat() const;
};

// fetched.cpp
// Where the file of a clip may lie whose book came from a URL. Nothing: on this machine.
std::optional<std::vector<std::string>> urlsOfSource(const ClipDefinition& clip);
// The copy's path, "" when it fails.
std::string fetchSource(const std::string& url);
void dropFetchedSources();

// opening.cpp
enum class EngineErrors : bool { Quiet, Raised };
Result<MPMEDIA> openClip(const RESREF& clip, EngineErrors errors);
// The block's procedure, if it has one, hears of it.
void closeClip(MPMEDIABLOCK block);

// stages.cpp
// Whether it names something else than none or the current page.
bool isOtherThanPage(VALUE stage);
bool isVisual(MPMEDIA media);
Status ClipAttachStage(MPMEDIA media, VALUE stage);
enum class Stage : bool { Keep, Release };
void ClipDetachStage(MPMEDIA media, Stage what);
// What a viewer's window shows in stages; and there again, once its book has another name. What has lost its stage
// stops.
std::vector<MPMEDIA> clipsOnStagesIn(HWND client);
void putOnStagesOf(CDBID viewer, std::span<const MPMEDIA> clips);

// source.cpp
std::string mediaTypeName(MediaType type);
// Whether there is such a file that the running script may know of, or no file is meant.
bool mayBePlayed(const MPOPENPARMS& source);
// As the book has it. A file that isn't found so is looked for beside the book, or in a folder below.
Result<MPOPENPARMS> sourceToPlay(const ClipDefinition& clip);
Result<std::string> sourceOfClip(const RESREF& clip);
Status ClipSetSource(const RESREF& clip, const std::string& text);

}

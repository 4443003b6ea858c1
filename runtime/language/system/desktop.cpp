// playSound, createGUID and enableTaskWindows.

#include "base/model/loaded.h"
#include "base/store/files.h"
#include "base/store/trust.h"
#include "media/soundfile.h"
#include "pcode/routinecalls.h"
#include "platform/com.h"
#include "platform/file.h"
#include "runtime/language/subject.h"
#include "runtime/shared/endingscripts.h"
#include "runtime/shared/home.h"
#include "runtime/shared/servers.h"
#include "runtime/shared/viewer.h"
#include "runtime/viewers/viewerwindows.h"
#include "util/paths.h"
#include "util/plugin.h"

namespace runtime {
namespace {

// A name counts as a URL as soon as "://" stands anywhere in it. soundFile uses this three ways:
// such a name skips the local search, is left as it is by nameFromAfar, and is the kind that gets
// downloaded.
bool isUrl(std::string_view name) { return name.find("://") != name.npos; }

// The names of a book from afar count from its URL. "": it means another file.
std::string nameFromAfar(const std::string& name)
{
    return isUrl(name) ? name : urlBeside(contextForNames(bookEntryOf(environment.currentPage)).url, name);
}

// The name as it is when nothing better is found.
std::string soundFile(std::string name)
{
    // The buffer serves two steps that can't both fill it for the same call: the local search
    // returns at once when it finds something, otherwise the download writes its file name here.
    char path[MAX_PATH + 1] = "";
    if (!isUrl(name) && BRIS_SearchPath(nullptr, name.c_str(), path, sizeof path, false))
        return path;
    // The book's URL is tried only after the local search has failed, and only if everybody is
    // trusted. An empty answer keeps the old name.
    if (const std::string beside = isEverybodyTrusted() ? nameFromAfar(name) : ""; !beside.empty())
        name = beside;
    // A local name that wasn't found goes back unchanged, so that the caller still checks and
    // plays it under that name.
    if (!isUrl(name))
        return name;
    const PluginData* remote = GetTaskRemoteData();
    const HWND notify = remote ? remote->context.notifyWindow : 0;
    // If the download fails, the URL itself is the answer, not an empty text, which playSound
    // would pass on as no file at all.
    return BRIS_URLDownloadEx(name.c_str(), nullptr, path, sizeof path, 0, notify) == FILE_DONE ? GetFullPathName(path)
                                                                                                : name;
}

bool playSound(bool wait, std::string_view given)
{
    // With a script folder the name is first placed beside the book's URL; without one it is taken
    // as given.
    const std::string name(!folderOfScript().empty() && !given.empty() ? nameFromAfar(std::string(given)) : given);
    // An empty name has two meanings. If the script gave one and nameFromAfar answered "", the
    // sound is refused without an error; if the script itself gave "", the empty file goes on to
    // playSoundFile.
    if (name.empty() && !given.empty())
        return false;
    const std::string file = name.empty() ? "" : soundFile(name);
    // The check comes after the search and the download, so it judges the file that will really be
    // opened.
    if (!file.empty() && !bookTrust.mayBeRead(file))
        return false;
    const SoundOutcome outcome = playSoundFile(file, SoundWait(wait));
    endIfUserWants();
    // Only a missing or wrong library raises an error. Every other failure just answers false.
    if (outcome == SoundOutcome::NoLibrary)
        raiseError(SeverityNumber, ScriptError::NoMediaLibrary);
    else if (outcome == SoundOutcome::WrongLibrary)
        raiseError(SeverityNumber, ScriptError::WrongMediaLibrary);
    return outcome == SoundOutcome::Played;
}

VALUE createGuid()
{
    GUID id;
    return SUCCEEDED(CoCreateGuid(&id)) ? textValue(StringFromCLSID(id)) : emptyValue;
}

bool enableTaskWindows(bool enable)
{
    // Disabling names the frame of the current viewer, enabling passes 0. The answer is the wanted
    // state, not a sign of success.
    EnableTaskWindows(enable ? 0 : currentViewer().hwndFrame, enable);
    return enable;
}

}

BUILTIN(PlaySound, playSound)
BUILTIN(CreateGUID, createGuid)
BUILTIN(EnableTaskWindows, enableTaskWindows)

}

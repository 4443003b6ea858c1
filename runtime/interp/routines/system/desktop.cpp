// playSound, createGUID and enableTaskWindows.

#include "media/soundfile.h"
#include "pcode/routinecalls.h"
#include "platform/file.h"
#include "runtime/interp/inner/subject.h"
#include "runtime/shell/viewer.h"
#include "runtime/shell/viewerwindows.h"
#include "util/paths.h"
#include "util/plugin.h"

#include <random>

namespace interp {

namespace {

// The name as it is when nothing better is found.
std::string soundFile(const std::string& name)
{
    char path[MAX_PATH + 1] = "";
    // A name without "://" is searched for on this machine; one with it is downloaded, and the
    // path of the local file is the answer.
    if (name.find("://") == name.npos)
        return BRIS_SearchPath(nullptr, name.c_str(), path, sizeof path, false) ? path : name;
    const PLUGINDATA* remote = GetTaskRemoteData();
    const HWND notify = remote ? remote->context.notifyWindow : 0;
    return BRIS_URLDownloadEx(name.c_str(), nullptr, path, sizeof path, 0, notify) == FILE_DONE ? GetFullPathName(path)
                                                                                                : name;
}

bool playSound(bool wait, std::string_view name)
{
    // An empty name goes on as it is, without a search.
    const SoundOutcome outcome = PlaySoundFile(name.empty() ? "" : soundFile(std::string(name)), SoundWait(wait));
    if (outcome == SoundOutcome::NoLibrary)
        raiseError(SeverityNumber, ScriptError::NoMediaLibrary);
    else if (outcome == SoundOutcome::WrongLibrary)
        raiseError(SeverityNumber, ScriptError::WrongMediaLibrary);
    // Only the two library outcomes raise an error; another failure shows just as false.
    return outcome == SoundOutcome::Played;
}

// Of version 4: random.
VALUE createGuid()
{
    std::random_device random;
    const uint32_t first = random(), second = random(), third = random(), last = random();
    // The fourth group carries the variant in its top two bits: third >> 18 is at most 0x3FFF, so
    // the group runs from 8000 to BFFF. The fifth uses the low 16 bits of third, so the two share
    // no bits.
    return textValue(Format("{%08X-%04X-4%03X-%04X-%04X%08X}", first, second >> 16, second & 0xFFF,
                            0x8000 | third >> 18, third & 0xFFFF, last));
}

bool enableTaskWindows(bool enable)
{
    EnableTaskWindows(enable ? 0 : currentViewer().hwndFrame, enable);
    // Answers what was asked for, not whether it worked.
    return enable;
}

}

BUILTIN(PlaySound, playSound)
BUILTIN(CreateGUID, createGuid)
BUILTIN(EnableTaskWindows, enableTaskWindows)

}

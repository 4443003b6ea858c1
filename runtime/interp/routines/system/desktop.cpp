// playSound, createGUID and enableTaskWindows.

#include "common/guards.h"
#include "pcode/routinecalls.h"
#include "platform/file.h"
#include "platform/module.h"
#include "runtime/interp/inner/subject.h"
#include "runtime/shell/messagebox.h"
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
    if (name.find("://") == name.npos)
        return BRIS_SearchPath(nullptr, name.c_str(), path, sizeof path, false) ? path : name;
    const PLUGINDATA* remote = GetTaskRemoteData();
    const HWND notify = remote ? remote->context.notifyWindow : 0;
    return BRIS_URLDownloadEx(name.c_str(), nullptr, path, sizeof path, 0, notify) == FILE_DONE ? GetFullPathName(path)
                                                                                                : name;
}

bool playSound(bool wait, std::string_view name)
{
    constexpr uint32_t inBackground = 1, noDefaultSound = 2;
    const HMODULE library = LoadLibrary(runtimeText(RuntimeText::SoundLibrary).c_str());
    if (!library)
        return raiseError(SeverityNumber, ScriptError::NoMediaLibrary), false;
    const AtExit release([&] { FreeLibrary(library); });
    const auto play = reinterpret_cast<int (*)(const char*, uint32_t)>(
        GetProcAddress(library, runtimeText(RuntimeText::SoundFunction).c_str()));
    if (!play)
        return raiseError(SeverityNumber, ScriptError::WrongMediaLibrary), false;
    return play(soundFile(std::string(name)).c_str(), wait ? noDefaultSound : noDefaultSound | inBackground);
}

// Of version 4: random.
VALUE createGuid()
{
    std::random_device random;
    const uint32_t first = random(), second = random(), third = random(), last = random();
    return textValue(Format("{%08X-%04X-4%03X-%04X-%04X%08X}", first, second >> 16, second & 0xFFF,
                            0x8000 | third >> 18, third & 0xFFFF, last));
}

bool enableTaskWindows(bool enable)
{
    EnableTaskWindows(enable ? 0 : currentViewer().hwndFrame, enable);
    return enable;
}

}

BUILTIN(PlaySound, playSound)
BUILTIN(CreateGUID, createGuid)
BUILTIN(EnableTaskWindows, enableTaskWindows)

}

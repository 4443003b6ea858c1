// The one sound that plays without being a media. It keeps its file only while it plays.

#include "media/soundfile.h"

#include "media/inner/engine.h"
#include "platform/endrequest.h"
#include "platform/input.h"
#include "platform/module.h"
#include "platform/process.h"

using namespace media;

namespace {

std::unique_ptr<Player> sound;
uintptr_t timer = 0;

void forgetWhenOver(HWND, uint32_t, uintptr_t, uint32_t)
{
    if (sound->isOver())
        stopSoundFile();
}

}

void media::stopSoundFile()
{
    if (timer)
        KillTimer(0, std::exchange(timer, 0));
    sound.reset();
}

SoundOutcome playSoundFile(const std::string& path, SoundWait wait)
{
    constexpr uint32_t millisecondsWhileWaiting = 10, millisecondsInBackground = 250;
    if (path.empty())
        return stopSoundFile(), SoundOutcome::Played;
    const HMODULE library = loadPlayerLibrary();
    if (!library)
        return SoundOutcome::NoLibrary;
    if (!GetProcAddress(library, playerEntry))
        return SoundOutcome::WrongLibrary;
    std::unique_ptr<Player> next = openPlayer(path);
    if (!next || !next->facts().hasSound)
        return SoundOutcome::NotPlayable;

    stopSoundFile();
    next->play(next->facts().length);
    if (wait == SoundWait::Yes) {
        while (!next->isOver() && !IsBreakAsked())
            Sleep(millisecondsWhileWaiting);
    } else {
        sound = std::move(next);
        timer = SetTimer(0, 0, millisecondsInBackground, forgetWhenOver);
    }
    return SoundOutcome::Played;
}

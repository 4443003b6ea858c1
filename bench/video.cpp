// The processor time that playing a video of 640 by 480 pixels takes, in the window that a stage gives it,
// beside what ffmpeg needs to decode the same file to the same pixels.

#include "media/media.h"
#include "platform/process.h"
#include "platform/window.h"

#include <sys/resource.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>

namespace {

// Compares processor time, user and system together, so that all threads count and waiting
// doesn't. measure has ffmpeg write a test video, lets ffmpeg decode it, plays it in this process,
// removes it and prints the ratio. Each figure is the difference between two readings, of the
// children for ffmpeg and of the process itself for playing.
double secondsUsed(int who)
{
    rusage used;
    getrusage(who, &used);
    return double(used.ru_utime.tv_sec + used.ru_stime.tv_sec)
        + double(used.ru_utime.tv_usec + used.ru_stime.tv_usec) / 1e6;
}

double secondsOfFfmpeg(const std::string& arguments)
{
    // This counter takes in a child only once it has ended and been waited for, which std::system
    // does before it returns.
    const double before = secondsUsed(RUSAGE_CHILDREN);
    if (std::system(("ffmpeg -v error -nostdin -y " + arguments).c_str()) != 0)
        std::abort();
    return secondsUsed(RUSAGE_CHILDREN) - before;
}

// From loading the decoders to the end of the play.
double secondsOfPlaying(const std::string& path)
{
    const WNDCLASS description{.lpfnWndProc = DefWindowProc, .lpszClassName = "Page"};
    RegisterClass(&description);
    MPVIDEOPARMS video;
    video.flags = MPVIDEOPARMS::inWindow;
    video.window =
        CreateWindowEx(0, "Page", "", WS_POPUP | WS_VISIBLE | WS_CLIPCHILDREN, 0, 0, 720, 540, 0, 0, 0, nullptr);
    // 640 by 480, the size of the video, so no scaling is measured.
    video.rect = {40, 30, 680, 510};

    // Read after the window is made, so its cost stays out.
    const double before = secondsUsed(RUSAGE_SELF);
    MPMEDIABLOCK block{mpAppCheckin()};
    const MPOPENPARMS source{.file = path};
    if (!mpOpenMedia(&block, &source) || !mpSetVideoParms(&block, &video)
        || !mpPlayMedia(&block, noMediaTime, noMediaTime, false))
        std::abort();
    mpAppCheckout(block.application);
    return secondsUsed(RUSAGE_SELF) - before;
}

int measure(HMODULE, const char*, int)
{
    // The process number keeps two runs at the same time apart.
    const std::string path = std::filesystem::temp_directory_path() / ("video-" + std::to_string(getpid()) + ".avi");
    secondsOfFfmpeg("-f lavfi -i testsrc2=s=640x480:r=25 -vf noise=alls=8:allf=t -t 10 -c:v mpeg4 -b:v 3M " + path);
    // Converts to bgra but writes no file, and uses one thread for decoding.
    const double yardstick = secondsOfFfmpeg("-threads 1 -i " + path + " -pix_fmt bgra -f null -");
    const double ours = secondsOfPlaying(path);
    std::filesystem::remove(path);
    std::printf("10 s of video: playing %.3f s, ffmpeg %.3f s, ratio %.2f\n", ours, yardstick, ours / yardstick);
    return 0;
}

}

int main(int argc, char** argv)
{
    // The last 0 leaves a platform that the caller has chosen.
    setenv("QT_QPA_PLATFORM", "offscreen", 0);
    return PlatformRun(argc, argv, measure);
}

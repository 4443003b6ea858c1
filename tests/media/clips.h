// Clips that tell their own time: the grey of a frame is three times its number, 25 to the second, and the
// sound has 440 Hz in the first second, 880 in the next, and so on.
#pragma once

#include <doctest/doctest.h>

#include <cstdlib>
#include <filesystem>
#include <span>
#include <string>

// A native path. The name's ending chooses the container.
inline std::string makeClip(const std::string& name, const std::string& codecs = "", int seconds = 3)
{
    const std::string path = std::string(getenv("VELLUMIA_HOME")) + "/" + name;
    const bool isSound = name.ends_with(".wav") || name.ends_with(".mp3");
    const std::string grey = "mod(N\\,80)*3";
    const std::string command = "ffmpeg -v error -nostdin -f lavfi -i 'aevalsrc=0.5*sin(2*PI*440*(1+floor(t))*t)' "
        + (isSound
               ? ""
               : "-f lavfi -i 'color=s=50x32,format=rgb24,geq=r=" + grey + ":g=" + grey + ":b=" + grey + "' -q:v 1 ")
        + codecs + " -t " + std::to_string(seconds) + " " + path;
    if (!std::filesystem::exists(path))
        REQUIRE(std::system(command.c_str()) == 0);
    return path;
}

constexpr int frameOfPixel(uint32_t pixel) { return (int(pixel >> 8 & 0xFF) + 1) / 3; }

// Programs that the loader's tests start, and wait for.
#pragma once

#include "platform/file.h"
#include "platform/module.h"
#include "platform/process.h"
#include "platform/window.h"

#include <doctest/doctest.h>

#include <filesystem>
#include <fstream>
#include <sstream>

namespace fs = std::filesystem;
using namespace platform;

// Places, scripts and waiting for tests that start programs: standIn makes a script that leaves a
// report in the home folder, and takeStandInsReport waits for that report and removes it.
inline fs::path inHome(const std::string& name) { return fs::path(std::getenv("VELLUMIA_HOME")) / name; }
inline fs::path programFolder() { return fs::read_symlink("/proc/self/exe").parent_path(); }
inline std::string drivePath(const fs::path& path) { return GetFullPathName("C:" + path.string()); }
inline HMODULE loaderModule() { return GetModuleHandle("VLLOAD.EXE"); }

inline std::string contentsOf(const fs::path& path)
{
    return (std::ostringstream() << std::ifstream(path).rdbuf()).str();
}

// Asks up to 6000 times, 20 ms apart, which is two minutes at least, and then once more for the
// result. The condition must therefore bear being called again after it has come true.
template<class Condition> auto waitFor(Condition condition)
{
    for (int i = 0; i < 6000 && !condition(); i++)
        Sleep(20);
    return condition();
}

// A program that writes its name and its arguments to a file.
inline std::string standIn(const std::string& name)
{
    const std::string report = inHome("started");
    // Written under another name and then renamed, so that whoever waits for the file never reads
    // half a report.
    return Format("#!/bin/sh\nprintf %%s \"%s $*\" >'%s.new' && mv '%s.new' '%s'\n", name, report, report, report);
}

inline std::string takeStandInsReport()
{
    REQUIRE(waitFor([] { return fs::exists(inHome("started")); }));
    const std::string report = contentsOf(inHome("started"));
    // Otherwise the next call would take this report for that of a program started later.
    fs::remove(inHome("started"));
    return report;
}

// Reading a setting from all files, most of which don't exist: 25 looks at the
// disk.

#include "platform/file.h"
#include "platform/process.h"
#include "util/config.h"

#include <benchmark/benchmark.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>

namespace {

// Times the lookup of one key by way of GetVlkIniProfileString, in a folder made for it. main
// names that folder in VELLUMIA_HOME before PlatformRun starts, and run then sets up the
// configuration, writes the settings file, runs the benchmarks and removes the folder again.
const std::filesystem::path home = std::filesystem::temp_directory_path() / "vellumia-bench-settings";

void readSetting(benchmark::State& state)
{
    char buffer[261];
    for (auto _ : state)
        benchmark::DoNotOptimize(GetVlkIniProfileString("Vellumia", "key100", "", buffer, sizeof buffer));
}
BENCHMARK(readSetting);

int run(HMODULE program, const char*, int)
{
    STATUS status = 0;
    InitConfig(&status, program, nullptr, program, nullptr, "VL90R.INI");
    const auto file = home / "data/Vellumia/VL90.INI";
    std::filesystem::create_directories(file.parent_path());
    std::ofstream settings(file);
    settings << "[Vellumia]\n";
    // The key looked up, key100, has 100 others before it, key0 to key99.
    for (int i = 0; i < 200; i++)
        settings << "key" << i << "=value" << i << '\n';
    // Closed before the times are set: a write still waiting in the stream would make the file new
    // again.
    settings.close();
    // Not written just now, as in daily use.
    const auto before = std::filesystem::file_time_type::clock::now() - std::chrono::hours(1);
    for (const auto& entry : std::filesystem::recursive_directory_iterator(home))
        std::filesystem::last_write_time(entry, before);
    benchmark::RunSpecifiedBenchmarks();
    std::filesystem::remove_all(home);
    return 0;
}

}

int main(int argc, char** argv)
{
    setenv("VELLUMIA_HOME", home.c_str(), 1);
    setenv("QT_QPA_PLATFORM", "offscreen", 0);
    benchmark::Initialize(&argc, argv);
    return platform::PlatformRun(argc, argv, run);
}

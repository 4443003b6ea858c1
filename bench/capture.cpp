// Analysing a capture, with all events: ten times as many states should cost ten times as much.

#include "platform/file.h"
#include "platform/process.h"
#include "platform/text.h"
#include "tests/capture/analyzing.h"

#include <benchmark/benchmark.h>

#include <filesystem>
#include <fstream>

namespace {

// Measures how the time of an analysis grows with the number of states in a capture. The capture
// is written as XML, with its images beside it, and the analyzer control then works through it
// once per iteration. The files have relative names, so main first moves into a new temporary
// directory, which it removes at the end.
std::string windowOf(int handle, const char* windowClass, const std::string& inside = "")
{
    return Format(
        "<Window><hWnd>%d</hWnd><hParentWnd>1</hParentWnd><ClassName>%s</ClassName><Text>Window (%d)</Text>"
        "<Style>2048</Style><RECT><left>1</left><top>2</top><right>300</right><bottom>400</bottom></RECT>%s</Window>",
        handle, windowClass, handle, inside);
}

// Each state has an image, eleven windows, and four events.
void writeCapture(int states)
{
    // The events of all states are gathered here, since they follow the last state in the file.
    std::string children, events;
    for (int n = 2; n < 12; n++)
        children += windowOf(n, n % 2 ? "Edit" : "Button");
    std::ofstream file("capture.xml");
    file << "<MimRec>";
    for (int state = 1; state <= states; state++) {
        // Creates an empty file: the image exists but has no content.
        std::ofstream(Format("%d.bmp", state));
        file << Format("<GetStateEvent><ID>%d</ID><Image>%d.bmp</Image>", state, state)
             << windowOf(1, "Frame", children) << "</GetStateEvent>";
        // Event numbers don't repeat: state 1 has 4 to 7, state 2 has 8 to 11.
        for (int n = 0; n < 4; n++)
            events += Format(
                "<Event StateID='%d'><ID>%d</ID><message>%d</message><hWnd>%d</hWnd><pt><x>5</x><y>5</y></pt></Event>",
                state + 1, state * 4 + n, 515 - n, n);
    }
    file << "<Events>" << events << "</Events></MimRec>";
}

void analyzeStates(benchmark::State& state)
{
    writeCapture(int(state.range(0)));
    // The temporary stream closes at the end of the statement, so the map is complete before the
    // analyzer starts.
    std::ofstream("map.xml") << "<Mapping/>";
    AnalyzerClient client;
    if (!client.control)
        return state.SkipWithError("there is no analyzer");
    client.onEvent = [&](AnalyzerEvent event, const std::string& text) {
        if (event == AnalyzerEvent::ErrorNotify)
            state.SkipWithError(text.c_str());
    };
    client.set("InputFile", "capture.xml");
    client.set("MapFile", "map.xml");
    client.set("OutputFile", "analysis.xml");
    for (auto _ : state) {
        client.call("Start");
        // Without waiting, the iteration could end before the analysis does.
        client.waitForEnd();
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
// Processor time of the whole process includes the work of other threads, which the main thread's
// time would miss.
BENCHMARK(analyzeStates)->Arg(100)->Arg(1000)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime()->MinTime(2);

}

int main(int argc, char** argv)
{
    benchmark::Initialize(&argc, argv);
    std::string home = std::filesystem::temp_directory_path() / "vellumia-capture-XXXXXX";
    std::filesystem::current_path(mkdtemp(home.data()));
    setenv("VELLUMIA_HOME", home.c_str(), 1);
    setenv("QT_QPA_PLATFORM", "offscreen", 1);
    // No benchmark run, for instance because a filter matches none, gives exit code 1.
    const int result =
        PlatformRun(argc, argv, [](HMODULE, const char*, int) { return int(!benchmark::RunSpecifiedBenchmarks()); });
    std::filesystem::remove_all(home);
    return result;
}

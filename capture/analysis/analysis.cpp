// From a capture to its analysis:
//
//     MimRec                                            Steps
//         Configuration                                     Configuration
//         GetStateEvent ...  ID, Image, FocusWnd,           Step ...  StepID, StepName, StepBitmap, FocusWnd,
//                            Window ...                               Objects, DeletedObjects, TriggerEvent
//         Events             Event ...                      Bounds
//
// States and events are sorted by number once, so the work grows as the capture does. Callers compare the
// texts of errors, slips included.

#include "capture/inner/analysis.h"

#include "capture/inner/steps.h"
#include "capture/inner/texts.h"
#include "platform/file.h"
#include "platform/separators.h"
#include "platform/text.h"

#include <map>

namespace capture {
namespace {

constexpr char badStates[] = "Error in intializing step information.";
constexpr int lastStateNumber = INT16_MAX;  // the control counts them in 16 bits

struct StepRecord {
    std::string name, bitmap, focus;
};

struct States {
    std::map<int, StepRecord> records;
    std::unordered_map<std::string, std::vector<XmlNode>> byId;
    int last = 0;  // in the order of the capture
};

size_t nameBegins(std::string_view path) { return FindLastSeparator(path) + 1; }

bool isPattern(std::string_view path) { return path.find_first_of("*?") != path.npos; }

// Without them an object can't be told from others, nor be given its place.
bool areNamed(const std::vector<XmlNode>& windows)
{
    return std::ranges::all_of(windows, [](XmlNode window) {
        return window.first("hWnd") && window.first("hParentWnd") && window.first("ClassName")
            && areNamed(window.all("Window"));
    });
}

// A capture may have been moved since it was made.
std::string findBitmap(const std::string& recorded, const std::string& input)
{
    const std::string path = systemTextOf(recorded), name = path.substr(nameBegins(path));
    std::string current = GetCurrentDirectory();
    if (!EndsInSeparator(current))
        current += '\\';
    // A letter that the code page lacks has become "?", which as a pattern would find some other image.
    for (const std::string& place : {path, input.substr(0, nameBegins(input)) + name, current + name})
        if (!name.empty() && !isPattern(place) && isFound(place))
            return utf8OfSystemText(place);
    throw WorkerFailure{"Error: Cannot find bitmap file " + recorded};
}

States loadStates(XmlNode top, const std::string& input, const Watcher& watcher)
{
    States states;
    if (!top.hasDescendant("RECT"))
        return states;
    for (const XmlNode state : top.all("MimRec/GetStateEvent"))
        for (const XmlNode id : state.all("ID"))
            states.byId[id.text()].push_back(state);
    if (states.byId.empty())
        throw WorkerFailure{"Could not find any steps in the capture data"};
    for (const XmlNode state : top.all("MimRec/GetStateEvent"))
        if (!state.first("ID") || !areNamed(state.all("Window")))
            throw WorkerFailure{badStates};
    int place = 0;
    for (const XmlNode id : top.all("MimRec/GetStateEvent/ID")) {
        if (!watcher.isRunning())
            return states;
        const XmlNode state = states.byId[id.text()].front();
        states.last = IntegerOfText(id.text());
        if (states.last < 0 || states.last > lastStateNumber || !state.first("Image"))
            throw WorkerFailure{badStates};
        states.records[states.last] = {place == 0 ? "BaseLine" : Format("Step %d", place),
                                       findBitmap(state.text("Image"), input), state.text("FocusWnd")};
        place++;
    }
    // The last number says how many are written: one that is too low would drop the others without a word.
    if (states.records.rbegin()->first != states.last)
        throw WorkerFailure{badStates};
    for (int step = 1; step <= states.last; step++)
        if (!states.records.contains(step))
            throw WorkerFailure{badStates};
    return states;
}

void writeObjects(States& states, int step, StepAnalyzer& analyzer, AnalysisWriter& writer, Watcher& watcher)
{
    std::vector<XmlNode> windows;
    for (const XmlNode state : states.byId[std::to_string(step)])
        std::ranges::copy(state.all("Window"), std::back_inserter(windows));
    if (windows.empty())
        return;
    const float perStep = 100 / float(states.last), perWindow = perStep / float(windows.size());
    writer.open("Objects");
    for (size_t done = 1; done <= windows.size(); done++) {
        analyzer.walkWindow(windows[done - 1], step);
        const bool isLast = step == states.last && done == windows.size();  // rounding may leave it short
        watcher.tellProgress(isLast ? 100 : int(float(done) * perWindow + float(step - 1) * perStep));
    }
    writer.close("Objects");
}

}

void analyze(const AnalysisFiles& files, Watcher& watcher)
{
    const MappingTable mapping = LoadMappingFile(files.mapping, watcher);
    const XmlDocument document(files.input);
    AnalysisWriter writer(files.output, {files.input, files.mapping, files.blackBoxes});
    if (!document)
        throw WorkerFailure{badStates};
    States states = loadStates(document.top(), files.input, watcher);
    const XmlNode root = document.top().first("MimRec");
    const Events events(root);
    StepAnalyzer analyzer(watcher, mapping, LoadBlackBoxList(files.blackBoxes), writer);

    writer.declaration();
    writer.open("Steps");
    if (const XmlNode configuration = root.first("Configuration"))
        writer.rawLine(configuration.markup());
    for (int step = 1; step <= states.last; step++) {
        watcher.AnalysisCheckpoint();
        watcher.tellStep(step == 1 ? "Analyzing baseline data" : Format("Analyzing step:%d", step - 1));
        const StepRecord& record = states.records.at(step);
        writer.open("Step");
        writer.element("StepID", std::to_string(step));
        writer.element("StepName", escaped(record.name));
        writer.element("StepBitmap", record.bitmap);
        writer.element("FocusWnd", record.focus);
        writeObjects(states, step, analyzer, writer, watcher);
        analyzer.writeDeletedObjects(events.after(step), step);
        watcher.AnalysisCheckpoint();
        events.writeTrigger(writer, step);
        writer.close("Step");
    }
    const std::optional<RECT> box = analyzer.boundingBox();
    if (!box)
        throw WorkerFailure{"Error: The recorded simulation does not contain any objectsthat can be rendered"};
    writer.element("Bounds", textOf(*box));
    writer.close("Steps");
}

std::optional<size_t> countStates(const std::string& input)
{
    const XmlDocument document(input);
    if (!document)
        return std::nullopt;
    return document.top().hasDescendant("RECT") ? document.top().all("MimRec/GetStateEvent/ID").size() : 0;
}

bool isFound(const std::string& path)
{
    // Without a pattern the folder needn't be read; it may hold an image for each state.
    if (!isPattern(path))
        return !path.empty() && GetFileAttributes(path) != INVALID_FILE_ATTRIBUTES;
    FindData found;
    const HANDLE search = FindFirstFile(path, &found);
    return search != INVALID_HANDLE_VALUE && FindClose(search);
}

}

// One analysis, from the files that it reads to the one that it writes. Read next: mapping.h for what
// windows become, steps.h for how a state is described, writer.h for the form of the result.
//
// Paths are in the system code page, all other texts UTF-8.
#pragma once

#include <optional>
#include <string>

namespace capture {

struct AnalysisFiles {
    std::string mapping, input, output, blackBoxes;
};

// Ends an analysis. Without a text it was aborted.
struct WorkerFailure {
    std::string text;
};

// Who has asked for the analysis.
class Watcher {
public:
    virtual bool isRunning() const = 0;
    virtual void waitWhilePaused() = 0;
    virtual void tellStep(const std::string& text) = 0;
    virtual void tellCurrentObject(const std::string& windowClass) = 0;
    virtual void tellProgress(int perCent) = 0;

    void stopCheck() const
    {
        if (!isRunning())
            throw WorkerFailure();
    }
    void AnalysisCheckpoint()
    {
        waitWhilePaused();
        stopCheck();
    }

protected:
    ~Watcher() = default;
};

// Throws WorkerFailure. What has been written by then stays.
void analyze(const AnalysisFiles& files, Watcher& watcher);

// Nothing: the capture can't be loaded.
std::optional<size_t> countStates(const std::string& input);

// Whether a search of its folder finds it.
bool isFound(const std::string& path);

}

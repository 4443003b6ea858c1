// The thread of one analysis. It tells the control's window by sent messages, so it goes on only when the
// event has been raised.
#pragma once

#include "capture/inner/analysis.h"
#include "common/types.h"
#include "platform/com.h"
#include "platform/window.h"

#include <atomic>
#include <map>
#include <memory>
#include <mutex>

namespace capture {

enum WorkerMessage : uint32_t {
    UM_ANALYSIS_STARTED = WM_USER + 101,
    UM_ANALYSIS_ENDED = WM_USER + 102,
    UM_STEP_TEXT = WM_USER + 103,  // the texts of three lie in the Mailbox
    UM_ERROR_TEXT = WM_USER + 105,
    UM_PROGRESS = WM_USER + 106,  // wParam: per cent
    UM_CURRENT_OBJECT = WM_USER + 107,
};

// What a control shares with its workers, which may outlive it. No message carries an address, since anybody
// can send the window a message of the same number.
class Mailbox {
public:
    void put(WorkerMessage message, const std::string& text);
    // The last that was put for it.
    std::string textOf(WorkerMessage message);

    std::atomic<HWND> window = 0;  // 0 once the control is gone: its handle may be another window's then

private:
    std::mutex mutex_;
    std::map<WorkerMessage, std::string> texts_;
};

// Holds the library, as controls and workers do.
class LibraryUse {
public:
    LibraryUse() { ++count; }
    ~LibraryUse() { --count; }
    LibraryUse(const LibraryUse&) = delete;
    LibraryUse& operator=(const LibraryUse&) = delete;

    static inline std::atomic<int> count = 0;
};

class Worker final : public Watcher {
public:
    // It begins when the one before it, which may be null, has ended. Null: there is no thread for it.
    static std::shared_ptr<Worker> start(std::shared_ptr<Mailbox> mailbox, AnalysisFiles files,
                                         std::shared_ptr<Worker> before);

    bool isRunning() const override { return state_ != State::Over; }
    void pause() { change(State::Running, State::Paused); }
    void resume() { change(State::Paused, State::Running); }
    void stop();

private:
    enum class State { Running, Paused, Over };

    void run();
    void change(State from, State to);
    void waitWhilePaused() override { state_.wait(State::Paused); }
    void tellStep(const std::string& text) override { tell(UM_STEP_TEXT, text); }
    void tellCurrentObject(const std::string& windowClass) override { tell(UM_CURRENT_OBJECT, windowClass); }
    void tellProgress(int perCent) override { send(UM_PROGRESS, WPARAM(perCent)); }
    void tell(WorkerMessage message, const std::string& text);
    void send(WorkerMessage message, WPARAM wParam = 0);

    LibraryUse use_;
    std::shared_ptr<Mailbox> mailbox_;
    AnalysisFiles files_;
    std::shared_ptr<Worker> before_;
    std::atomic<State> state_ = State::Running;
    std::atomic<bool> hasEnded_ = false;
};

// control.cpp: with a count for the caller.
HRESULT makeAnalyzer(IUnknown* outer, const IID& wanted, void** object);

}

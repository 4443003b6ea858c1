#include "capture/inner/worker.h"

#include "platform/file.h"
#include "platform/process.h"

namespace capture {

std::shared_ptr<Worker> Worker::start(HWND window, AnalysisFiles files, std::shared_ptr<Worker> before)
{
    const auto worker = std::make_shared<Worker>();
    worker->window_ = window;
    worker->files_ = std::move(files);
    worker->before_ = std::move(before);
    using Hold = std::shared_ptr<Worker>;
    auto* const hold = new Hold(worker);
    const HANDLE thread = CreateThread(
        0, [](void* own) { return (*std::unique_ptr<Hold>(static_cast<Hold*>(own)))->run(), 0u; }, hold);
    if (!thread) {
        delete hold;
        return nullptr;
    }
    CloseHandle(thread);
    return worker;
}

void Worker::stop()
{
    state_ = State::Over;
    state_.notify_all();
}

void Worker::run()
{
    if (const std::shared_ptr<Worker> before = std::move(before_))
        before->hasEnded_.wait(false);
    SendMessage(window_, UM_ANALYSIS_STARTED, 0, 0);
    try {
        analyze(files_, *this);
    } catch (const WorkerFailure& failure) {
        if (!failure.text.empty())
            tell(UM_ERROR_TEXT, failure.text);
    } catch (const std::bad_alloc&) {
        tell(UM_ERROR_TEXT, "Error: Unable to load capture xml");
    }
    stop();
    SendMessage(window_, UM_ANALYSIS_ENDED, 0, 0);
    hasEnded_ = true;
    hasEnded_.notify_all();
}

void Worker::change(State from, State to)
{
    if (state_.compare_exchange_strong(from, to))
        state_.notify_all();
}

}

// Starts, stops and runs the thread of an analysis.

#include "capture/inner/worker.h"

#include "platform/file.h"
#include "platform/process.h"

namespace capture {

// Runs one analysis on a thread of its own and reports it to the control's window. Worker::start
// gives the thread a reference to its Worker; run waits for the worker before it, then calls
// analyze, which reports through the Watcher functions. A text is put into the Mailbox before the
// message that announces it is sent.
void Mailbox::put(WorkerMessage message, const std::string& text)
{
    const std::lock_guard lock(mutex_);
    texts_[message] = text;
}

std::string Mailbox::textOf(WorkerMessage message)
{
    const std::lock_guard lock(mutex_);
    return texts_[message];
}

std::shared_ptr<Worker> Worker::start(std::shared_ptr<Mailbox> mailbox, AnalysisFiles files,
                                      std::shared_ptr<Worker> before)
{
    const auto worker = std::make_shared<Worker>();
    worker->mailbox_ = std::move(mailbox);
    worker->files_ = std::move(files);
    worker->before_ = std::move(before);
    using Hold = std::shared_ptr<Worker>;
    // The thread's own reference, which keeps the Worker alive without the control. The thread
    // frees it after run, or this function does if no thread came to be.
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
    // Moved out of the member, so that the old worker is let go after the wait and repeated starts
    // build no chain.
    if (const std::shared_ptr<Worker> before = std::move(before_))
        before->hasEnded_.wait(false);
    send(UM_ANALYSIS_STARTED);
    try {
        analyze(files_, *this);
    } catch (const WorkerFailure& failure) {
        if (!failure.text.empty())
            tell(UM_ERROR_TEXT, failure.text);
    } catch (const std::bad_alloc&) {
        tell(UM_ERROR_TEXT, "Error: Unable to load capture xml");
    }
    // Before the End event, so that a sink may call Start while handling it. The new worker still
    // waits for hasEnded_.
    stop();
    send(UM_ANALYSIS_ENDED);
    hasEnded_ = true;
    hasEnded_.notify_all();
}

void Worker::change(State from, State to)
{
    // Compares and changes in one step, so a late pause or resume can't revive a worker that is
    // Over.
    if (state_.compare_exchange_strong(from, to))
        state_.notify_all();
}

void Worker::tell(WorkerMessage message, const std::string& text)
{
    mailbox_->put(message, text);
    send(message);
}

void Worker::send(WorkerMessage message, WPARAM wParam)
{
    if (const HWND window = mailbox_->window)
        SendMessage(window, message, wParam, 0);
}

}

#include "base/display/endabledrawing.h"

#include "platform/endrequest.h"

#include <utility>

namespace base {

EndableDrawing* EndableDrawing::innermost_ = nullptr;

EndableDrawing::EndableDrawing() : around_(std::exchange(innermost_, this)) {}

EndableDrawing::~EndableDrawing() { innermost_ = around_; }

bool EndableDrawing::takesLong()
{
    // What is drawn sooner is seen, also by who ends a script or types capitals.
    constexpr auto quick = std::chrono::seconds(1);
    // To ask for the processor's time costs as much as to go to a small page, of which most take less than this.
    constexpr auto atOnce = std::chrono::milliseconds(10);
    if (!patience_ && Clock::now() - begun_ > atOnce)
        patience_.emplace(quick);
    return patience_ && patience_->isOver();
}

bool EndableDrawing::isEnded()
{
    if (innermost_ && !innermost_->isEnded_ && innermost_->takesLong())
        innermost_->isEnded_ = IsBreakAsked();
    return innermost_ && innermost_->isEnded_;
}

void EndableDrawing::end()
{
    if (innermost_)
        innermost_->isEnded_ = true;
}

void EndableDrawing::countUnpacked(int64_t bytes, int64_t most)
{
    if (innermost_ && (innermost_->unpackedBytes_ += bytes) > most)
        end();
}

}

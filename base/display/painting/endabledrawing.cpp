/*
 * Links the drawings under way into a stack, whose innermost one can be ended by the user's break
 * or by unpacking too many bytes.
 */
#include "base/display/endabledrawing.h"

#include "platform/endrequest.h"

#include <utility>

namespace base {

EndableDrawing* EndableDrawing::innermost_ = nullptr;

EndableDrawing::EndableDrawing() : around_(std::exchange(innermost_, this)) {}

EndableDrawing::~EndableDrawing() { innermost_ = around_; }

bool EndableDrawing::isEnded()
{
    // A break is asked for only once patience_ is over, and no more when this drawing has ended.
    if (innermost_ && !innermost_->isEnded_ && innermost_->patience_.isOver())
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

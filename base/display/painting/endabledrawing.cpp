#include "base/display/endabledrawing.h"

#include "common/types.h"
#include "platform/endrequest.h"

#include <utility>

namespace base {

EndableDrawing* EndableDrawing::innermost_ = nullptr;

EndableDrawing::EndableDrawing() : around_(std::exchange(innermost_, this)) {}

EndableDrawing::~EndableDrawing() { innermost_ = around_; }

bool EndableDrawing::isEnded()
{
    // What is drawn sooner is seen, also by who ends a script or types capitals.
    constexpr std::chrono::seconds patience{1};
    if (innermost_ && !innermost_->isEnded_ && std::chrono::steady_clock::now() - innermost_->begun_ > patience)
        innermost_->isEnded_ = IsBreakAsked();
    return innermost_ && innermost_->isEnded_;
}

void EndableDrawing::end()
{
    if (innermost_)
        innermost_->isEnded_ = true;
}

void EndableDrawing::countUnpacked(int64_t bytes)
{
    // Twice what all pictures together may hold.
    constexpr int64_t most = int64_t{2} << 30;
    if (innermost_ && (innermost_->unpackedBytes_ += bytes) > most)
        end();
}

}

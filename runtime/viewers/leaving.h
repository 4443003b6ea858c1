// Objects, pages and books that are hearing right now that the user leaves them. Their handlers may move the focus or
// turn the page themselves. They aren't told a second time then, and the move that began it all is given up.
#pragma once

#include "common/guards.h"
#include "common/types.h"

#include <functional>
#include <optional>
#include <utility>

namespace runtime {

struct VIEWER;

// Sends by `tell`, which answers whether that went well. False: the move is to be given up.
bool tellLeaving(VALUE object, ScriptMessage message, const std::function<bool()>& tell);

// Counts the moves that were given up because a handler has made another.
extern uint32_t movesGivenUp;

// The books hear that the reader ends.
extern std::optional<uint32_t> readerLeavesSince;  // the tick count; nothing: he stays

// For as long as it lives, unless he only goes on to something else.
struct [[nodiscard]] ReaderLeaving : Replaced<std::optional<uint32_t>> {
    explicit ReaderLeaving(bool leaves = true);
};

// A window that goes can't stop half way. While one of these lives, an error or "break to system" ends only the script
// that hears of it, and not those that want the window gone.
class [[nodiscard]] Farewell {
public:
    Farewell() : outer_(std::exchange(innermost_, this)) {}
    ~Farewell() { innermost_ = outer_; }
    Farewell(const Farewell&) = delete;
    Farewell& operator=(const Farewell&) = delete;

    bool wasCutShort() const { return cutShort_; }

    static bool isUnderWay() { return innermost_; }
    static void cutShort() { innermost_->cutShort_ = true; }

private:
    static inline Farewell* innermost_ = nullptr;

    Farewell* outer_;
    bool cutShort_ = false;
};

// A viewer's window goes, whatever its scripts do. False: an error or "break to system" has ended one of them.
bool destroyViewer(VIEWER& viewer);
// Those that are open now, but the main one. What their scripts open when they hear of it stays: two could show each
// other again for ever.
void destroyViewers(const std::function<bool(const VIEWER&)>& isMeant);

}

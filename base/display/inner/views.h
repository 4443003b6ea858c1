// What the files of the display share about views and their damage.
#pragma once

#include "base/display/view.h"
#include "base/model/instance.h"
#include "base/model/stored.h"

namespace base {

inline bool showsSomething(const CDBINSTANCE* view) { return view && view->view->hasLevels(); }

// As its page or as its background.
inline bool showsLayer(const CDBINSTANCE& view, ObjFile file, OH layer)
{
    const DRAWLISTS* lists = view.view->lists.get();
    return lists && lists->file == file && (lists->page == layer || lists->background == layer);
}

// The client may destroy instances while we go from one to the next.
std::vector<CDBID> handlesOfAllViews();

// The records of what a view shows.
struct ShownLayers {
    RecordLock background, page;  // no page when the background is shown alone

    OP of(Level level) const { return isPageLevel(level) ? page.op() : background.op(); }
};
Result<ShownLayers> lockShownLayers(const DRAWLISTS& lists);

// WrongState unless it is an instance, not a thread, and shows something.
Result<CDBINSTANCE*> enterViewContext(CDBID handle);

void clear(DAMAGE& damage);
void makeWhole(DAMAGE& damage, SIZE pagePixels);
void add(DAMAGE& damage, HRGN region);
// Its marked objects can't be counted on to draw over themselves: all is drawn from the ground up.
void undefer(DAMAGE& damage);
// What one level has drawn is drawn over in another, above it.
void propagate(const DAMAGE& from, DAMAGE& to);

// Marks are cleared by whoever draws an object first: no other view may wait for them.
void undeferOtherViews(const CDBINSTANCE* drawing, const DRAWLISTS& lists);

// The data of a PAINTREC.
struct PaintRequest {
    CDBID view = 0;
    int image = 0;  // for IMBitBlt: what to copy, and which part unless the client says
    RECT rect = {};
    Status outcome = Status::Ok;  // answered: Cancelled when the user has ended it
};

}

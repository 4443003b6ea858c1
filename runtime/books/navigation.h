// Going to a page. Every change of what a viewer shows passes here, so that books,
// backgrounds and pages hear of it in one order: leave messages, the store's change,
// enter messages. Each of them may run a script that goes elsewhere, closes the viewer or
// ends the reader.
//
// Functions answer whether the viewer shows what was asked for; if not, a script error
// tells why, or a silent abort that somebody has refused.
#pragma once

#include "runtime/shared/reach.h"

namespace runtime {

struct VIEWER;

enum class NewPageOn { SameBackground, NewBackground };

#pragma GCC visibility push(default)

// The page before this one in the history. It is shown in the main window if the viewer is no place for it.
bool goBackInViewer(VIEWER& viewer);

// Adds a page behind the one on show and goes there.
bool newPageInViewer(NewPageOn where, VIEWER& viewer);
// The same for a page that is there already, as after pasting; it gets "Make".
bool ShowNewPage(NewPageOn where, VIEWER& viewer);

// The viewer's page, background and their numbers become those of this page, which the
// store shows already. Nobody is told.
bool setViewerLayer(VALUE page, VIEWER& viewer);

#pragma GCC visibility pop

}

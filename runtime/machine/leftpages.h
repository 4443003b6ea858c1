// Scripts keep the objects that they have met at hand, and with them their pages in memory.
#pragma once

namespace runtime {

// A viewer has gone to another page. Now and then this lets go of all that no script holds itself, so
// that one which turns page after page doesn't keep them all. The heap may be collected.
void noteLeftPage();

}

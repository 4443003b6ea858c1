// Timers that scripts have started.
#pragma once

namespace runtime {

// All but those of books from URLs.
void stopOwnTimers();

}

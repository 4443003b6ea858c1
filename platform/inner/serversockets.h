// The connections to servers, all made and closed here, so that one call can cut them off (platform/download.h).
#pragma once

namespace platform {

#pragma GCC visibility push(default)

// -1: there is none to be had, or the program is cut off.
int openServerSocket(int family, int type, int protocol);
int closeServerSocket(int socket);

#pragma GCC visibility pop

}

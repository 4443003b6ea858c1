// Sockets to servers, of all threads. A program that is cut off sends nothing by them any more, not even that they
// close: when that came would tell something, too.

#include "platform/inner/serversockets.h"

#include "platform/download.h"

#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <mutex>
#include <set>

namespace platform {
namespace {

std::mutex lock;
std::set<int> sockets;
std::atomic<bool> isCutOff = false;

}

int openServerSocket(int family, int type, int protocol)
{
    const std::lock_guard hold(lock);
    const int made = isCutOff ? -1 : socket(family, type | SOCK_CLOEXEC, protocol);
    if (made != -1)
        sockets.insert(made);
    return made;
}

int closeServerSocket(int socket)
{
    const std::lock_guard hold(lock);
    sockets.erase(socket);
    return close(socket);
}

void CutOffServers()
{
    const std::lock_guard hold(lock);
    isCutOff = true;
    // The server hears of it at once, and the socket stays for whoever will close it.
    const sockaddr none{.sa_family = AF_UNSPEC, .sa_data = {}};
    for (const int each : sockets)
        connect(each, &none, sizeof none);
}

bool AreServersCutOff() { return isCutOff; }

}

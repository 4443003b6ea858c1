// Whose script runs, and what belongs to its server.

#include "runtime/shared/servers.h"

#include "base/model/handlercache.h"
#include "base/model/store.h"
#include "base/store/files.h"
#include "runtime/machine/inner/calls.h"
#include "runtime/shared/reach.h"
#include "runtime/shared/viewer.h"

#include <algorithm>
#include <span>

namespace runtime {
namespace {

// Of the script that runs, or has the system do what it does now; else of the one that has put that off, or of the page on
// show.
std::string originOfRunningCode()
{
    std::string origin = runningCode ? runningCode->origin : "";
    for (const Call* call = topCall; origin.empty() && call > calls; --call)
        origin = call->code->origin;
    if (origin.empty())
        origin = OnBehalf::server();
    return origin.empty() ? originOfBook(environment.currentPage) : origin;
}

// A server or the file of a book.
std::string forTitle(const std::string& origin)
{
    const std::string name = origin.substr(origin.rfind('\\') + 1);
    // The end of a long name tells whose it is, and "https://" that nobody on the way has answered for it. The title bar of a
    // small box shows so much.
    constexpr size_t longest = 28;
    const size_t slashes = name.find("//"), start = slashes == name.npos ? 0 : slashes + 2;
    return name.size() > longest ? name.substr(0, start) + "..." + name.substr(name.size() - longest + start) : name;
}

}

std::string serverOfScript()
{
    const std::string own = originOfRunningCode(), &onMain = mainViewer().server;
    // One that the reader's own list names may come from anywhere.
    const std::span brought = std::span(environment.systemBooks).first(environment.systemBooksFromAfar);
    const bool isBrought = std::ranges::count(brought, own, serverOfBook) != 0;
    return isBrought && !onMain.empty() ? onMain : own;
}

bool isOfItsServer(VALUE object)
{
    const std::string server = serverOfBook(object);
    return !server.empty() && (server == originOfRunningCode() || server == serverOfScript());
}

bool mayScriptAsk(VALUE object) { return !isScriptFromAfar() || isOfItsServer(object); }

bool isOfOtherServer(VALUE object) { return CdbIsBookRemote(object) && serverOfBook(object) != mainViewer().server; }

bool isOwnBookOnShow()
{
    for (const VIEWER& viewer : Viewers(ViewersVisible))
        if (viewer.bookRef != noValue && !CdbIsBookRemote(viewer.bookRef))
            return true;
    return false;
}

std::string serverForTitle(VALUE object) { return forTitle(serverOfBook(object)); }

std::string originOfScript() { return isForUntrustedScript() ? forTitle(originOfRunningCode()) : ""; }

}

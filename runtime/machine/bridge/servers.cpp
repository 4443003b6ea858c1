// Whose script runs, and what belongs to its server.

#include "runtime/shared/servers.h"

#include "base/model/handlercache.h"
#include "base/model/store.h"
#include "base/store/files.h"
#include "common/urls.h"
#include "platform/separators.h"
#include "runtime/machine/inner/calls.h"
#include "runtime/shared/reach.h"
#include "runtime/shared/state.h"
#include "runtime/shared/viewer.h"

namespace runtime {
namespace {

// Of the script that runs, or has the system do what it does now; else of the one that has put that off, or of the page
// on show.
Origin originOfRunningCode()
{
    const auto isKnown = [](const Code* code) { return code && code->origin && !code->origin->server.empty(); };
    const Code* code = runningCode;
    for (const Call* call = topCall; !isKnown(code) && call > calls; --call)
        code = call->code;
    if (isKnown(code))
        return *code->origin;
    const Origin origin = OnBehalf::origin();
    return origin.server.empty() ? originOfBook(environment.currentPage) : origin;
}

// For whose pages the scripts of a book work.
const std::string& serverHelpedBy(const Origin& origin)
{
    const std::string& onMain = mainViewer().server;
    return origin.isBrought && !onMain.empty() ? onMain : origin.server;
}

// A server or the file of a book.
std::string forTitle(const std::string& origin)
{
    const std::string name = origin.substr(FindLastSeparator(origin, "\\") + 1);
    // The end of a long name tells whose it is, and "https://" that nobody on the way has answered for it. The title
    // bar of a small box shows so much.
    constexpr size_t longest = 28;
    const size_t slashes = name.find("//"), start = slashes == name.npos ? 0 : slashes + 2;
    return name.size() > longest ? name.substr(0, start) + "..." + name.substr(name.size() - longest + start) : name;
}

bool showsAny(auto isMeant)
{
    // A preview hides them all but the main one.
    for (const VIEWER& viewer : Viewers(state.previewed ? 0 : ViewersVisible))
        if (viewer.bookRef != noValue && isMeant(viewer.bookRef))
            return true;
    return false;
}

}

std::string serverOfScript() { return serverHelpedBy(originOfRunningCode()); }
std::string folderOfScript() { return originOfRunningCode().folder; }

std::string commandLineFor(const std::string& server)
{
    const std::string& line = state.commandLine;
    if (server.empty())
        return line;
    const size_t start = std::min(line.find_first_not_of('"'), line.size());
    const std::string book = line.substr(start, line.find_first_of("\" ", start) - start);
    if (serverIn(book) == server)
        return withoutLogin(line);
    // Many servers only lead on to another, as to "https". That one knows what it was asked for.
    const std::string place = urlOfBookCopy(copyOfUrl(book));
    return serverIn(place) == server ? '"' + place + '"' : "";
}

bool isOfItsServer(VALUE object)
{
    if (!isOfBookFromAfar(object))
        return false;
    const Origin script = originOfRunningCode(), &book = originOfBook(object);
    const auto isIts = [&](const std::string& server) {
        return server == script.server || server == serverHelpedBy(script);
    };
    // Whoever changes a system book has it do what he may not.
    return isIts(book.server) && isIts(serverHelpedBy(book));
}

bool mayScriptAsk(VALUE object) { return !isScriptFromAfar() || isOfItsServer(object); }

bool isForPageOnMain(VALUE object)
{
    return isOfBookFromAfar(object) && serverHelpedBy(originOfBook(object)) == mainViewer().server;
}

bool isOfOtherServer(VALUE object) { return CdbIsBookRemote(object) && serverOfBook(object) != mainViewer().server; }

bool isOwnBookOnShow()
{
    return showsAny([](VALUE book) { return !CdbIsBookRemote(book); });
}

bool isOtherBookOnShow(VALUE book)
{
    return showsAny([server = serverOfBook(book)](VALUE other) { return serverOfBook(other) != server; });
}

std::string serverForTitle(VALUE object) { return forTitle(serverOfBook(object)); }

std::string originOfScript() { return isForUntrustedScript() ? forTitle(originOfRunningCode().server) : ""; }

}

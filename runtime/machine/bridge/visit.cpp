// What books from URLs have to themselves, and the end of that. In secure mode also the settings of the start, which the next
// book that the user opens finds again.
//
// The system may be at work for a script that is to end. So the calls that are open then are marked, and a script ends as
// soon as it wants something more or calls a handler:
// - those from afar when the user leaves them (visit.h), and when he closes the main window;
// - those that he doesn't trust when he holds both Shift keys, or has closed three of their windows in a row (patience.cpp);
// - all when the desktop ends, and in secure mode when he opens another book.

#include "runtime/shared/visit.h"

#include "base/model/store.h"
#include "base/store/files.h"
#include "base/value/value.h"
#include "platform/attention.h"
#include "platform/text.h"
#include "runtime/machine/collect.h"
#include "runtime/machine/errors.h"
#include "runtime/machine/inner/calls.h"
#include "runtime/machine/variables.h"
#include "runtime/shared/filenames.h"
#include "runtime/shared/reach.h"
#include "runtime/shared/references.h"
#include "runtime/shared/storecalls.h"
#include "runtime/shared/viewer.h"

#include <array>
#include <optional>
#include <set>

namespace runtime {
namespace {

std::vector<void (*)()>& allEnds()
{
    static std::vector<void (*)()> ends;
    return ends;
}

// Its scripts have run since the last one ended.
bool hasBegun = false;
bool isUsed = false;  // by the user
std::set<std::string> booksUsedEver;
// The user has stopped them, and what they have started is to end, too.
bool areAllUnwanted = false;
// Whose book the main window shows; "": the user's own. Nothing: nobody has looked yet, and a first book from a URL has run.
std::optional<std::string> serverOnMain;

IntlPacket& country()
{
    if (!environment.intl)
        VALUELoadIntlPkt(&environment);
    return const_cast<IntlPacket&>(*environment.intl);
}

// All settings, as they are when this is made.
struct Settings {
    ScriptSettings ofScripts = environment;
    ReaderSettings ofReader = state;
    IntlPacket ofCountry = country();
    VALUE dateFormat = environment.dateFormat, timeFormat = environment.timeFormat;

    void swapWithThoseInForce()
    {
        std::swap<ScriptSettings>(ofScripts, environment);
        std::swap<ReaderSettings>(ofReader, state);
        std::swap(ofCountry, country());
        std::swap(dateFormat, environment.dateFormat);
        std::swap(timeFormat, environment.timeFormat);
    }

    // These lie in the heap.
    std::array<VALUE*, 3> formats() { return {&dateFormat, &timeFormat, &ofScripts.numberFormat}; }
};

// Those of the side whose turn it isn't. None: both have the same.
std::optional<Settings> others;
// Those that the reader has started with, in secure mode.
std::optional<Settings> first;

// A copy with formats of its own in the heap.
Settings copyOf(const Settings& settings)
{
    Settings copy = settings;
    for (VALUE* const format : copy.formats())
        if (!VALUEcopy(&environment, format, globalFrame, *format))
            *format = emptyValue;
    return copy;
}

void forget(Settings& settings)
{
    for (VALUE* const format : settings.formats())
        replaceKept(*format, emptyValue);
}

// The last one before its turn. Only compared: it may have gone.
VALUE errorOfUser = emptyValue;

const Roots ofOthers([](const KeepValue& keep) {
    for (std::optional<Settings>* const settings : {&others, &first})
        if (*settings)
            for (const VALUE* const format : (*settings)->formats())
                keep(*format);
});

// Of the script that runs, or has the system do what it does now; else of the one that has put that off, or of the page on
// show. No `self` tells it, for that is whoever was sent a message last.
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

void endRunning(Ends which)
{
    for (Call* call = topCall; call > calls; --call) {
        call->ends = std::max(call->ends, which);
        call->leads = false;
    }
}

// Of what runs in the newest call.
bool isEnded(const Code& code)
{
    return &code != &ownCode && topCall->ends >= (code.isFromAfar ? Ends::FromAfar : Ends::All);
}

bool isAnyOnShow()
{
    if (CdbIsBookRemote(mainViewer().bookRef))
        return true;
    for (const VIEWER& viewer : Viewers(ViewersVisible))
        if (CdbIsBookRemote(viewer.bookRef))
            return true;
    return false;
}

}

bool isTurnOfVisit = false;
unsigned visitsEnded = 0, visitsLeft = 0;

EndOfVisit::EndOfVisit(void (*end)()) { allEnds().push_back(end); }

void noticeLeaving()
{
    const VALUE main = mainViewer().bookRef;
    // While books change it has none.
    if (main == noValue)
        return;
    const std::string server = serverOfBook(main);
    const bool isElsewhere = std::exchange(serverOnMain, server).value_or(server) != server;
    if (isElsewhere)
        LetUserLook(mainViewer().hwndClient);
    const bool isUnwanted = std::exchange(areAllUnwanted, false);
    if (isUnwanted && environment.secureMode)
        endWhatScriptsHaveStarted();
    const bool isOver = isUnwanted || isElsewhere || !isAnyOnShow();
    // In secure mode the user trusts no book, and what he has used stays so until he opens another.
    isUsed = isUsed && (!isOver || (environment.secureMode && !isUnwanted && !isElsewhere));
    if (!hasBegun || !isOver)
        return;
    endScriptsFromAfar();
    visitsLeft++;
    endVisit();
    giveTurnTo(CdbIsBookRemote(environment.currentPage));
}

void endVisit()
{
    giveTurnTo(false);
    hasBegun = false;
    visitsEnded++;
    if (others) {
        forget(*others);
        others.reset();
    }
    NamedValueClear(environment.variablesFromAfar);
    for (const auto end : allEnds())
        end();
}

void noticeArrival()
{
    noticeLeaving();
    topCall->leads = true;
}

bool isOfOtherServer(VALUE object) { return CdbIsBookRemote(object) && serverOfBook(object) != serverOnMain; }

std::string originOfScript() { return isForUntrustedScript() ? forTitle(originOfRunningCode()) : ""; }

std::string serverForTitle(VALUE object)
{
    return trustsBooksFromAfar() || !CdbIsBookRemote(object) ? "" : forTitle(serverOfBook(object));
}

bool isOwnBookOnShow()
{
    for (const VIEWER& viewer : Viewers(ViewersVisible))
        if (viewer.bookRef != noValue && !CdbIsBookRemote(viewer.bookRef))
            return true;
    return false;
}

std::string serverOfScript()
{
    const std::string own = originOfRunningCode();
    const bool isBrought = std::ranges::count(environment.systemBooks, own, serverOfBook) != 0;
    return isBrought && !serverOnMain.value_or("").empty() ? *serverOnMain : own;
}

bool isOfItsServer(VALUE object)
{
    const std::string server = serverOfBook(object);
    return !server.empty() && (server == originOfRunningCode() || server == serverOfScript());
}

bool mayScriptAsk(VALUE object) { return !isScriptFromAfar() || isOfItsServer(object); }

void endScriptsFromAfar() { endRunning(Ends::FromAfar); }
void endRunningScripts() { endRunning(Ends::All); }
void endUntrustedScripts() { endRunning(environment.secureMode ? Ends::All : Ends::FromAfar); }

bool mayUntrustedScriptsRun() { return environment.secureMode || hasBegun; }

void noteActOnVisit(VALUE book)
{
    isUsed = true;
    booksUsedEver.insert(bookPathOf(book));
}
bool isVisitUsed() { return isUsed; }
bool hasUserActedIn(const std::string& path) { return booksUsedEver.contains(path); }

bool isRunningScriptLeft()
{
    const Code* const code = runningCode == &ownCode ? topCall->code : runningCode;  // the system does it for a script
    return topCall > calls && !topCall->leads && isEnded(*code);
}

void endAllWithNextMessage() { areAllUnwanted = true; }

void endIfLeft(const Code& running)
{
    if (isEnded(running))
        AbortToCurrentRecord();
}

void keepSettingsApart()
{
    if (others || !isTurnOfVisit)
        return;
    // The script gets the copy: a format that finds no memory is lost there, and not to the user.
    copyOf(others.emplace()).swapWithThoseInForce();
}

void keepFirstSettings() { first = copyOf(Settings()); }

void returnToFirstSettings()
{
    isUsed = false;
    if (!first)
        return;
    giveTurnTo(false);
    Settings settings = copyOf(*first);
    settings.swapWithThoseInForce();
    forget(settings);
    endVisit();
}

bool isErrorOfUser() { return isTurnOfVisit && environment.sysError == errorOfUser; }

const ReaderSettings& settingsOf(bool visit) { return others && visit != isTurnOfVisit ? others->ofReader : state; }

void changeTurn()
{
    if (trustsBooksFromAfar())
        return;
    isTurnOfVisit = !isTurnOfVisit;
    ownCode.isFromAfar = isTurnOfVisit;
    hasBegun |= isTurnOfVisit;
    if (isTurnOfVisit)
        errorOfUser = environment.sysError;
    if (others)
        others->swapWithThoseInForce();
}

}

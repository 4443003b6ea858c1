// What the store and the platform ask about scripts: whether one that the user doesn't trust may go on, and whether
// what comes up is for him. They know neither scripts nor viewers.

#include "runtime/startup/inner/start.h"

#include "base/model/store.h"
#include "base/store/trust.h"
#include "common/shares.h"
#include "platform/attention.h"
#include "platform/endrequest.h"
#include "platform/file.h"
#include "runtime/books/books.h"
#include "runtime/books/saving.h"
#include "runtime/books/systembooks.h"
#include "runtime/machine/compiling.h"
#include "runtime/printing/spooler.h"
#include "runtime/shared/endingscripts.h"
#include "runtime/shared/mouse.h"
#include "runtime/shared/reach.h"
#include "runtime/shared/servers.h"
#include "runtime/shared/state.h"
#include "runtime/shared/viewer.h"
#include "runtime/shared/visit.h"
#include "runtime/viewers/needs.h"
#include "runtime/viewers/viewerwindows.h"

namespace runtime {
namespace {

bool mayHaveFiles()
{
    if (!isForUntrustedScript())
        return true;
    const OpenFiles files = CountOpenFiles();
    return files.count < shareFromAfar(files.most);
}

std::optional<std::chrono::seconds> untilClosingEnds()
{
    // Nobody else hears of a press on Cancel before the sheet is done.
    if (jobIsAmidSheets())
        return std::chrono::seconds(0);
    return isScriptTrusted() && !WorkFor::isForStranger() ? std::nullopt : std::optional(patienceWithClosing);
}

// The user has tried to close them in vain. His own stay, and he is asked about them as ever.
bool endUntrustedBooks()
{
    if (environment.secureMode) {
        environment.noScripts = true;
        return QueryExitRuntime(ExitReason::EndOfSession);
    }
    mayScriptsFromAfarBegin = false;
    stopUntrustedScripts();
    closeWindowsFromAfar();
    noticeLeaving();
    state.exitRequested |= CdbIsBookRemote(mainViewer().bookRef);
    return false;
}

}

void setGuards(const Switches& switches)
{
    if (switches.trusting)
        trustBooksFromAfar();
    bookTrust = {.allowsLibraries = [] { return !environment.secureMode; },
                 .isScriptRunning = [] { return isScriptTrusted() || isScriptUntrusted(); },
                 .isScriptFromAfar = isScriptFromAfar,
                 .folderOfScript = folderOfScript,
                 .mayScriptAsk = mayScriptAsk,
                 .mayBeNamed = mayBookBeNamed,
                 .mayBeRead = mayFileBeRead,
                 .mayHaveFiles = mayHaveFiles,
                 .mayGetScripts = mayGetScripts,
                 .isBrought = isBroughtFromAfar,
                 .trustsBooksFromAfar = trustsBooksFromAfar,
                 .noteOpened = noteBookOpened,
                 .mayBeSaved = mayBookBeSaved,
                 .mayTakeTime = mayBookTakeTime,
                 .mayKeepUnsaved = mayWriteBooks,
                 .compile = compileScript};
    SetKeysGuard(mayUntrustedScriptsRun);
    SetClosingGuard(untilClosingEnds, isRunningScriptLeft);
    SetWayOut(endUntrustedBooks);
    SetActivationGuard(mayScriptActivate);
    SetPressGuard(mayTakeInput);
    // The program's own questions, as at the end, belong to no script, and he waits for them.
    SetExpectation([] { return isForUntrustedScript() ? AnsweringUser::isNow() : !AnsweringUser::runsByItself(); });
    SetOwnWork(isScriptTrusted);
    SetDialogsOrigin(originOfScript);
    SetDialogsGuard(mayDialogOpen);
    if (environment.secureMode) {
        SetTitleEnding(" (Secure Mode)");
        TrustNobody();
    }
}

}

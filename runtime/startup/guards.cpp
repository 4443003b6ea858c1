// What the store and the platform ask about scripts: whether one that the user doesn't trust may go on, and whether
// what comes up is for him. They know neither scripts nor viewers.

#include "runtime/startup/inner/start.h"

#include "base/model/store.h"
#include "base/store/trust.h"
#include "platform/attention.h"
#include "platform/endrequest.h"
#include "platform/process.h"
#include "runtime/books/books.h"
#include "runtime/books/saving.h"
#include "runtime/machine/compiling.h"
#include "runtime/printing/spooler.h"
#include "runtime/shared/endingscripts.h"
#include "runtime/shared/home.h"
#include "runtime/shared/mouse.h"
#include "runtime/shared/reach.h"
#include "runtime/shared/servers.h"
#include "runtime/shared/state.h"
#include "runtime/viewers/needs.h"

namespace runtime {
namespace {

std::optional<std::chrono::seconds> untilClosingEnds()
{
    // Nobody else hears of a press on Cancel before the sheet is done.
    if (jobIsAmidSheets())
        return std::chrono::seconds(0);
    return isScriptTrusted() ? std::nullopt : std::optional(patienceWithClosing);
}

// Who writes for an hour into a book that can't be saved shall see that from his first letter on.
void warnInTitle()
{
    if (!environment.secureMode)
        return;
    SetTitleEnding(" (Secure Mode, nothing is saved)");
    const HWND frame = state.mainFrame;
    SetWindowText(frame, GetWindowText(frame).c_str());
}

// Scripts keep the main window. The question about changes does not: he can answer that.
bool endGuest()
{
    if (isAskedAboutChanges())
        return false;
    environment.noScripts = true;
    return QueryExitRuntime(ExitReason::EndOfSession);
}

}

void setGuards()
{
    bookTrust = {.allowsLibraries = [] { return !environment.isGuests; },
                 .isScriptRunning = [] { return isScriptTrusted() || isScriptUntrusted(); },
                 .folderOfScript = folderOfScript,
                 .mayScriptAsk = mayScriptAsk,
                 .mayBeNamed = mayBookBeNamed,
                 .mayBeRead = mayFileBeRead,
                 .trustsBooksFromAfar = [] { return environment.isGuests || isEverybodyTrusted(); },
                 .isServerTrusted = isServerTrusted,
                 .mayBeSaved = mayBookBeSaved,
                 .mayKeepUnsaved = mayWriteBooks,
                 .userBeginsWork = warnInTitle,
                 .compile = compileScript};
    SetClosingGuard(untilClosingEnds, isRunningScriptLeft);
    // The program's own questions, as at the end, belong to no script, and he waits for them. Who writes waits for none.
    SetExpectation([] {
        const bool isNow = AnsweringUser::isNow();
        return isForUntrustedScript() ? isNow : !AnsweringUser::runsByItself() && !(isNow && IsTypingText());
    });
    if (!environment.isGuests)
        return;
    EndFirstWithoutMemory();
    LeaveInputToUser();
    SetWayOut([] { return state.mainFrame; }, endGuest);
    SetDialogsOrigin([] { return isForUntrustedScript() ? nameOfHome() : ""; });
    SetDialogsGuard(mayDialogOpen);
    if (environment.secureMode)
        SetTitleEnding(" (Secure Mode)");
}

}

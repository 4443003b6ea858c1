// What scripts know of where they are from.

#include "runtime/shared/servers.h"

#include "base/model/handlercache.h"
#include "common/urls.h"
#include "runtime/machine/inner/calls.h"
#include "runtime/shared/home.h"
#include "runtime/shared/state.h"

namespace runtime {

std::string folderOfScript()
{
    // The machine's own code runs for whoever has called it.
    const Code* const code = runningCode == &ownCode && topCall > calls ? topCall->code : runningCode;
    const bool isOfBook = code && code != &ownCode && code->folder;
    return isOfBook ? *code->folder : folderOfBook(environment.currentPage);
}

bool mayScriptAsk(VALUE object) { return !environment.isGuests || isAtHome(object); }

std::string commandLineForScripts()
{
    return environment.isGuests ? withoutLogin(state.commandLine) : state.commandLine;
}

}

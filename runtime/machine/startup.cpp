// Start and end of running scripts.

#include "runtime/machine/errors.h"

#include "base/value/value.h"
#include "runtime/machine/extensions.h"
#include "runtime/machine/protected.h"
#include "runtime/shared/needs.h"

#include <cfenv>
#include <utility>

namespace runtime {

// Sets up the environment, then its heap, values and machine in this order, and takes them down
// again; a start that fails halfway goes through the same shutdown.
bool InitScriptRuntime()
{
    environment = {};
    environment.heap = HeapRegister(PLcallback);
    if (!environment.heap || !VALUEinit(&environment) || !startMachine()) {
        ShutdownScriptRuntime();
        return false;
    }
    // Faults of mathematics never stop the program.
    std::fesetenv(FE_DFL_ENV);
    return true;
}

void ShutdownScriptRuntime()
{
    closeFilesOfScripts();
    AnimationExtensionUnload();
    stopMachine();
    // The heap goes last, after files, extension and machine. Exchanging it for null makes a
    // second shutdown skip this step.
    if (environment.heap)
        HeapDeregister(std::exchange(environment.heap, nullptr));
}

ARG ToolNotify(ARG, ARG) { return 0; }

}

// Start and end of running scripts.

#include "runtime/interp/errors.h"

#include "base/value/value.h"
#include "runtime/interp/interp.h"

#include "runtime/interp/inner/extensions.h"
#include "runtime/interp/needs.h"
#include <cfenv>
#include <utility>

using namespace interp;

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
    CloseFilesOfScripts();
    AnimationExtensionUnload();
    stopMachine();
    if (environment.heap)
        HeapDeregister(std::exchange(environment.heap, nullptr));
}

ARG ToolNotify(ARG, ARG) { return 0; }

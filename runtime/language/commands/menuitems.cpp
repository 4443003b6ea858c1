// What becomes of a menu item that no script takes care of.

#include "generated/scriptmessage.h"
#include "runtime/language/inner/editing.h"
#include "runtime/machine/bridge.h"
#include "runtime/machine/routines.h"
#include "runtime/shared/reach.h"
#include "runtime/shared/viewer.h"
#include "runtime/viewers/menus.h"
#include "util/names.h"

namespace runtime {
namespace {

// With the item's caption and the name of its command, which it need not have.
uint32_t MenuItemSelectedCommand(const CommandCall& call)
{
    const std::string name = textOfValue(call.argument(call.argument(1) == emptyValue ? 0 : 1));
    if (name.empty())
        return 0;
    const uint32_t number = SymLookupNumber(SYM_MESSAGES, name.c_str());
    const auto command = ScriptMessage(LOWORD(number));
    const CurrentViewerKept before;
    if (number != SYM_MISSING)
        SetCurrentViewer(&viewerOfCommand(command, currentViewer()));
    const OnBehalf whose(OnBehalf::ofCommand(call.arguments));
    const Reference page(CdbRefVALUE(environment.currentPage));
    if (number != SYM_MISSING && isCommandOfText(command))
        currentViewer().leads++;  // to that text
    // A second name of a command has handlers of its own, which hear nothing while messages are suspended.
    const bool isNumbered =
        number != SYM_MISSING && (environment.suspendMessages || SymLookupMessage(name.c_str()) != SYM_MISSING);
    if (isNumbered)
        sendScriptMessage(*page, command);
    else
        sendScriptMessageByName(*page, name.c_str());
    return !environment.severity;
}

}

COMMAND(MenuItemSelected, MenuItemSelectedCommand)

}

// The one help context of a process.

#include "util/help.h"

namespace {

HelpContext current;

}

int CxtHelpInit()
{
    current = {};
    return 1;
}

// The context holds nothing that would have to be given back.
void CxtHelpExit() {}

void CxtHelpSetContext(uint16_t id, uint16_t word)
{
    current.id = id;
    current.word = word;
}

void CxtHelpDialogDll(uint16_t dialog) { CxtHelpSetContext(HelpContext::ofDialog, dialog); }

void CxtHelpGetContext(HelpContext* context) { *context = current; }

void CxtHelpRestoreContext(const HelpContext* context) { current = *context; }

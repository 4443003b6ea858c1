// The help context: what the user is shown when he asks for help now. Dialogs set
// their own and put the one before back.
#pragma once

#include "common/types.h"

struct HELPCONTEXT {
    static constexpr uint16_t ofDialog = 2, ofOpenDialog = 9, ofSaveDialog = 10;  // ids

    uint16_t kind = 2, id = 0, word = 0;
};

#pragma GCC visibility push(default)

int CxtHelpInit();
void CxtHelpSetContext(uint16_t id, uint16_t word);
void CxtHelpDialogDll(uint16_t dialog);
void CxtHelpGetContext(HELPCONTEXT* context);
void CxtHelpRestoreContext(const HELPCONTEXT* context);

#pragma GCC visibility pop

class [[nodiscard]] HelpContextKept {
public:
    HelpContextKept() { CxtHelpGetContext(&before_); }
    ~HelpContextKept() { CxtHelpRestoreContext(&before_); }
    HelpContextKept(const HelpContextKept&) = delete;
    HelpContextKept& operator=(const HelpContextKept&) = delete;

private:
    HELPCONTEXT before_;
};

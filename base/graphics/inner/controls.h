// What the handlers of objects with a control share.
#pragma once

#include "base/model/context.h"
#include "base/model/hostedcontrol.h"
#include "base/model/loaded.h"
#include "util/controlcommands.h"

namespace base {

struct WindowOrder;

// One object, for the length of a message.
class Control {
public:
    // A control may call back into the store and run scripts. For as long as this lives the object stays
    // loaded, and afterwards the context is what it was.
    class [[nodiscard]] Call {
    public:
        Call(const Control& control, BookEntry* book);
        const OcxInterface* operator->() const { return &commands_; }

    private:
        BookLock book_;
        SavedContext saved_;
        RecordLock record_;
        OcxInterface commands_;
    };

    Control(STATUS* callerStatus, OP record, OcxInterface commands);

    // control.call()->DoCmdSave(control.status, 0, control.site())
    Call call() const { return {*this, BookFindByNumber(storeContext.file)}; }
    // While its layer is loaded or let go. Whoever does that sees to the book, which may be half open.
    Call callInPassing() const { return {*this, nullptr}; }

    OcxSite* site() const { return findControlSite(object); }
    OCXOBJDATA& data() const { return controlDataOf(object); }
    bool isServer() const { return kind == SourceKind::OldEmbedded || kind == SourceKind::Embedded; }
    // As the conversions of VARIANTs want it.
    int variantMode() const { return kind == SourceKind::Control; }
    bool failed() const { return *status != 0; }

    // 0: it is in none.
    CDBID firstView() const;
    CDBID firstOrCurrentView() const;
    // Also when it lives in none.
    bool livesIn(CDBID view) const { return firstView() == 0 || firstView() == view; }

    STATUS* const status;
    const OP object;
    const SourceKind kind;

private:
    OcxInterface commands_;
};

// Runs the work for the object. Without the library that hosts controls, its class's own handler answers.
template<class Number> ARG withControl(STATUS* status, OP object, ARG (*own)(STATUS*, OP, Number, ARG, ARG),
                                       Number number, ARG first, ARG second,
                                       ARG (*work)(const Control&, Number, ARG, ARG))
{
    if (!storedAt<OCXOBJDATA>(ClassInstanceData(object, {}))) {
        *status = STATUS(Status::Damaged);
        return 0;
    }
    const std::optional<OcxInterface> commands = GetOCXInterface32(object);
    return commands ? work(Control(status, object, *commands), number, first, second)
                    : own(status, object, number, first, second);
}

// controls/views.cpp

void forgetControlState(OP object);
bool isAuthorView(CDBID view);
ARG tellView(CDBID view, Notice notice, Argument first = {}, Argument second = {});
void listView(const Control& control, CDBID view);
// Answers the control's window.
HWND enterView(const Control& control, const WindowOrder* order, CDBID view);
void leaveView(const Control& control, ARG otherViews, CDBID view);
void leaveAllViews(const Control& control);
// From a control's window to that of the page.
void takeKeyboardBack(CDBID view);
void drawControl(const Control& control, DRAWPASS& pass, uint16_t how);

// controls/members.cpp. Lists have their last element on top.

ENVPACKET* currentPacket();
VALUE callMethod(const Control& control, const char* name, VALUE arguments);
VALUE getIndexedProperty(const Control& control, const char* name, VALUE indexes);
ARG setIndexedProperty(const Control& control, const char* name, VALUE valueAndIndexes);
ARG setParameter(const Control& control, ENVPACKET* packet, VALUE positionAndValue);
VALUE loadPicture(const Control& control, ENVPACKET* packet, const OcxPicture* source);
VALUE dispatchObject(const Control& control, ENVPACKET* packet);

}

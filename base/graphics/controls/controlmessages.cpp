// The messages of objects with a control. What concerns the control goes to its site; all else is the business
// of an extension's object like any other. An object has a site from its preparing to its release.

#include "base/graphics/inner/controls.h"

#include "base/display/draw.h"
#include "base/display/view.h"
#include "base/model/builtins.h"
#include "base/model/containers.h"
#include "base/model/extension.h"
#include "base/model/handlers.h"
#include "base/model/prepare.h"
#include "base/model/requests.h"
#include "base/model/walk.h"
#include "base/store/classtable.h"
#include "base/tables/notice.h"
#include "base/tables/storemessage.h"
#include "common/guards.h"
#include "platform/input.h"

namespace base {
namespace {

// Answers the messages of objects that hold a control, by calls to the control, by the default
// handling, or by both in an order chosen for each message. controlMessage asks three groups in
// turn: the life of the record, its views and user, and the frame. Each gives back an empty
// optional for a message it doesn't know, and the last switch sends on by default what remains.
// The groups share the data in the record, such as focus and image, and the site of the control. A
// control is unloaded before it is loaded anew, and leaves its views before its release.
void resetData(const Control& control)
{
    OCXOBJDATA& data = control.data();
    // At first an author can activate only a server, while a reader can activate either kind.
    data.allowAuthorActivate = control.isServer();
    data.allowReaderActivate = data.isCreated = 1;
    data.alwaysOne = 1;
    data.hosted = HostedKind::None;
    data.suspendMessages = 0;
}

void initialise(const Control& control, ARG first, ARG second)
{
    const CDBID view = control.firstOrCurrentView();
    // The defaults must stand before DoCmdInit, which would otherwise have its own changes
    // overwritten.
    resetData(control);
    control.data().hasFocus = 0;
    // The client of the view decides the starting value, and without a yes from it the messages
    // stay off.
    control.data().sendVellumiaMessages = tellView(view, Notice::GetSendMessagesDefault) != 0;
    control.call()->DoCmdInit(control.status, first, second, view, view, nullptr);
}

// A new control shows at once, and must leave the view also when it was never drawn there.
ARG makeControl(const Control& control, ARG origin, ARG chosen)
{
    listView(control, control.firstOrCurrentView());
    return control.call()->DoCmdOleObjectInit(control.status, int(origin), pointerIn<const void>(chosen),
                                              control.site());
}

void unload(const Control& control, uint16_t options)
{
    // An object without a site has nothing to unload, but its state is forgotten all the same.
    // That comes last, since the call still needs the site.
    if (control.site())
        control.callInPassing()->DoCmdUnload(control.status, options, control.site());
    forgetControlState(control.object);
}

ARG load(const Control& control, uint16_t options)
{
    // Loading always starts afresh, so a control left from before is unloaded completely first.
    unload(control, RELEASE_ALL);
    control.data().hasFocus = 0;
    const CDBID view = LinkCurrentCDBID();
    // The 1 here and the 0 below are a pair. A way out between them would leave the client waiting
    // for the end of a creation.
    tellView(view, Notice::CreationNesting, 1);
    const int isLoaded = control.callInPassing()->DoCmdLoad(control.status, options, view, view, nullptr);
    // The site is asked for again, as DoCmdLoad was given none and may have made it.
    control.callInPassing()->DoCmdFreezeEvents(control.status, control.site());
    tellView(view, Notice::CreationNesting, 0);
    return isLoaded;
}

OP activeObjectIn(CDBID view)
{
    // Null when the instance is gone, has no OLE window, or that window has no active site.
    const CDBINSTANCE* const instance = findInstance(view);
    return instance && instance->oleWindow ? instance->oleWindow->siteObject : nullptr;
}

void loseFocus(const Control& control, CDBID view)
{
    // Only the active object is switched off, but the keyboard goes back to the view in either
    // case.
    if (activeObjectIn(view) == control.object)
        control.call()->DoCmdSetActive(0, control.site(), control.isServer());
    takeKeyboardBack(view);
}

void gainFocus(const Control& control, CDBID view)
{
    // Another active object is switched off before this one gets the focus, so that two don't hold
    // it side by side.
    if (const OP other = activeObjectIn(view); other && other != control.object)
        control.call()->DoCmdSetActive(0, findControlSite(other), 0);
    const CDBINSTANCE* const instance = findInstance(view);
    const OP owner = containerOf(control.object);
    // The control isn't given the focus when the view keeps it invisible and the object sits in a
    // container that clips to the view. The ticks are asked for all the same.
    if (!(instance && instance->view->focusInvisible && owner && ClassRowOfObject(owner).has(Behaviour::ClipsToView)))
        control.call()->GainFocus(control.status, control.site());
    tellView(view, Notice::WantTicks, 1);
}

void changeFocus(const Control& control, FocusChange change)
{
    const CDBID view = LinkCurrentCDBID();
    // Values beyond Got are ignored, as is an object that doesn't live in the current view.
    if (!control.livesIn(view) || change > FocusChange::Got)
        return;
    // The mark is cleared and the object redrawn for a gain as well as a loss. This stands before
    // the next check, so it happens for authors and for empty controls too.
    control.data().hasFocus = 0;
    LinkDamagedObject(view, REDRAW_OBJECT, control.object);
    if (!control.site() || control.data().hosted == HostedKind::None || isAuthorView(view))
        return;
    // A server can lose the focus here but doesn't gain it; a reader's double click activates it
    // instead.
    if (change == FocusChange::Lost)
        loseFocus(control, view);
    else if (!control.isServer())
        gainFocus(control, view);
}

void takeFocus(const Control& control, uint16_t flags)
{
    // Setting the focus may change the context, which the caller expects to find as it was.
    const SavedContext saved;
    CdbSetFocus(control.status, control.firstOrCurrentView(), FocusMode::Object, toArg(control.object), flags);
}

void activateForReader(const Control& control)
{
    // The object takes the focus before its control becomes active, so that whoever had it gives
    // it up first.
    takeFocus(control, uint16_t(FocusLevel::Shown) | FOCUS_FORCED);
    control.call()->DoCmdSetActive(1, control.site(), 1);
    tellView(LinkCurrentCDBID(), Notice::EndMouseTracking);
}

bool canBeEdited(const Control& control, CDBID view)
{
    if (!isAuthorView(view) || control.data().hosted == HostedKind::None || !control.livesIn(view))
        return false;
    // A server can be edited only at magnification 1. At 2 it is refused, while any other control
    // that allows authors is accepted.
    return control.data().allowAuthorActivate && !(control.isServer() && mappingOf(view).magnification != 1);
}

// The copy's record still names the image of the original's book.
Result<void> copyImage(const Control& control, const RebindRequest& rebind)
{
    const OCXOBJDATA& data = control.data();
    if (!data.imageId)
        return {};
    // The data lie at the same offset in the segment of the copy as in that of the original.
    OCXOBJDATA& copied = *static_cast<OCXOBJDATA*>(ObjNearToOP(rebind.copy, nearOffsetOf(&data)));
    // Done before anything can fail, so that a copy without its image names none, and not one that
    // belongs to the other book.
    copied.forgetImage();
    // The first call has no buffer and asks only for the size; the second fetches that many bytes.
    TRY_SET(const uint32_t size, ask(HugeGetData, rebind.sourceFile, data.imageId, nullptr, 0));
    std::vector<std::byte> image(size);
    TRY(ask(HugeGetData, rebind.sourceFile, data.imageId, image.data(), size));
    TRY_SET(const uint16_t id, HugeNewData(rebind.targetFile, size));
    // Until it is cancelled, each way out frees the new data, so a failed write leaves none
    // without an owner.
    AtExit giveUp([&] { (void)HugeFreeData(rebind.targetFile, id); });
    TRY(HugePutData(rebind.targetFile, id, image.data(), size));
    giveUp.cancel();
    // The copy names the image only once all its bytes are stored.
    copied.imageId = id;
    copied.imageSize = data.imageSize;
    touchQuietly(rebind.copy);
    return {};
}

Status walkImage(const Walk& walk)
{
    OCXOBJDATA& data = controlDataOf(walk.op());
    // A walk that only checks, or a control without an image, has nothing to do here and counts as
    // success.
    return data.imageId && !walk.checks() ? walk.hugeData(data.imageId, data.imageSize) : Status::Ok;
}

// The messages that tell a record of its life.
std::optional<ARG> lifeMessage(const Control& control, StoreMessage message, ARG first, ARG second)
{
    STATUS* const status = control.status;
    const auto byDefault = [&] { return LinkDefSend(status, control.object, message, first, second); };
    using enum StoreMessage;
    switch (message) {
    case Free:
        // The control goes first, while its record and site still exist. The default handling
        // frees the record's side last.
        control.callInPassing()->DoCmdFree(status, 0, control.site());
        forgetControlState(control.object);
        byDefault();
        return 0;
    case Initialise:
        // The default handling sets up the graphic before the control is started on top of it.
        byDefault();
        initialise(control, first, second);
        return 0;
    case InitialiseControl:
        return makeControl(control, first, second);
    case InitialisePasted:
        resetData(control);
        return control.call()->DoCmdPasteInit(status, first, control.firstOrCurrentView(), 0, control.site());
    case Prepare: {
        // Runs for each kind of preparing. A refresh ends with its answer, while otherwise the
        // control is loaded only the first time, and only if nothing failed until then.
        const bool isPrepared = byDefault();
        if (first & PREPARE_REFRESH)
            return isPrepared;
        return first & PREPARE_FIRST_LOAD && !control.failed() ? load(control, uint16_t(first)) : 0;
    }
    case Release:
        // A refresh lets the record go for a moment only, so the control stays loaded and in its
        // views.
        if (!(first & PREPARE_REFRESH)) {
            leaveAllViews(control);
            unload(control, uint16_t(first));
        }
        byDefault();
        return 0;
    case AboutToSave:
        byDefault();
        control.call()->DoCmdSave(status, first, control.site());  // a SaveOccasion
        return 0;
    case WriteExtraData:
        byDefault();
        // The control adds its data after the default handling. ReadExtraData keeps the same
        // order, and the two must match, or the control would read from the wrong place in the
        // stream.
        return !control.failed() && control.call()->DoCmdWrite(status, pointerIn<XFERSTREAM>(first), control.site());
    case ReadExtraData:
        byDefault();
        return !control.failed()
            && control.call()->DoCmdRead(status, pointerIn<XFERSTREAM>(first), second, LinkCurrentCDBID(), 0, nullptr);
    case RebindToBook:
        // The image is copied only when the rest of the record could be bound to the new book.
        if (byDefault(); !control.failed())
            answer(status, [&] { return copyImage(control, *pointerIn<const RebindRequest>(first)); });
        return 0;
    case WalkReferences:
        // The control's own image is walked first, and the default handling goes on with the rest
        // only if that went well.
        return answerWalk(status, control.object, first, second, walkImage) ? byDefault() : 0;
    default:
        // Empty means not dealt with, which differs from an answer of 0. controlMessage then asks
        // the next group.
        return {};
    }
}

// Those of its views, and of the user who works there.
std::optional<ARG> viewMessage(const Control& control, StoreMessage message, ARG first, ARG second)
{
    STATUS* const status = control.status;
    const auto byDefault = [&] { return LinkDefSend(status, control.object, message, first, second); };
    const CDBID current = LinkCurrentCDBID();
    using enum StoreMessage;
    switch (message) {
    case EnterView:
        return enterView(control, pointerIn<const WindowOrder>(first), CDBID(second));
    case LeaveView:
        // A page that nobody shows is let go without a word to its controls.
        if (control.firstView() == CDBID(second))
            control.call()->DoCmdSave(status, ARG(SaveOccasion::InPassing), control.site());
        // Only after the test above, which needs this view still in the list.
        leaveView(control, first, CDBID(second));
        return 0;
    case Draw:
        drawControl(control, *pointerIn<DRAWPASS>(first), uint16_t(second));
        return 0;
    case MappingChanged: {
        // The answer is 0 unless the object lives in that view, has a site, and the control
        // accepts the new mapping.
        const ViewMapping& mapping = *pointerIn<const ViewMapping>(first);
        return control.livesIn(CDBID(second)) && control.site()
            && control.call()->DoCmdUpdateScrollAndMagnification(status, CDBID(second), mapping.magnification,
                                                                 mapping.scrollX, mapping.scrollY, control.site());
    }
    case AuthorModeChanged:
        if (control.livesIn(current))
            control.call()->DoCmdGoAuthor(status, first != 0, control.site());
        return 0;
    case MoveBy: {
        // The record moves first and its answer is what the caller gets. The control hears of it
        // only outside author mode.
        const ARG result = byDefault();
        if (!isAuthorView(current))
            control.call()->DoCmdMove(status, first, second, control.site());
        return result;
    }
    case StoreMessage::ResizeByHandle: {
        const ARG result = byDefault();
        // Read after the default handling, so the control gets the new bounds and not the old
        // ones.
        const RECT bounds = widened(graphicOf(control.object).bounds);
        control.call()->DoCmdSize(status, &bounds, control.site());
        return result;
    }
    case EndResize:
        byDefault();
        control.call()->DoCmdSizeEnd(status, first, control.site());
        return 0;
    case StoreMessage::FocusChange:
        // Any number gets through this cast; changeFocus sorts out those it doesn't know.
        changeFocus(control, ::FocusChange{LOWORD(first)});
        return 0;
    case MouseDown:
        // A click brings the focus in author mode as well, before the default handling sees it.
        takeFocus(control, uint16_t(FocusLevel::Shown));
        return byDefault();
    case DoubleClick:
        if (!control.livesIn(current))
            return 0;
        // Activation comes before the default handling. An object outside the current view gets
        // neither.
        if (control.data().allowReaderActivate == 1)
            activateForReader(control);
        return byDefault();
    case CanEnterEditMode:
        return canBeEdited(control, current);
    case ShowControlDialog:
        return isAuthorView(current) && !control.isServer()
            && control.call()->DoCmdCustomPropertyDialog(status, control.site());
    case DeactivateOleServer:
        return control.call()->DoCmdDeactivateOLEServer(status, isAuthorView(current), control.site());
    default:
        return {};
    }
}

// Those that the frame of a view passes on to its active object.
std::optional<ARG> frameMessage(const Control& control, StoreMessage message, CDBID view, ARG argument)
{
    STATUS* const status = control.status;
    switch (message) {
    case StoreMessage::TranslateOleAccelerator:
        // An object outside this view answers 0, so the frame treats the key as not used.
        return control.livesIn(view)
            && control.call()->DoCmdTransAccel(status, view, pointerIn<MSG>(argument), control.site());
    case StoreMessage::ForwardOleFocus:
        return control.livesIn(view) && control.call()->DoCmdForwardSetFocus(status, view, control.site());
    case StoreMessage::ResizeOleBorder:
        // Here and in the next message an object outside the view answers 1, unlike above: with
        // nobody to ask, the matter counts as settled.
        return !control.livesIn(view)
            || control.call()->DoCmdResizeBorder(status, view, pointerIn<const RECT>(argument), control.site());
    case StoreMessage::ActivateOleApplication:
        return !control.livesIn(view) || control.call()->DoCmdActivateApp(status, view, argument != 0, control.site());
    default:
        return {};
    }
}

ARG controlMessage(const Control& control, StoreMessage message, ARG first, ARG second)
{
    // The order of the groups matters only for speed as long as no message stands in two of them.
    // One that is answered here never reaches the switch below.
    if (const auto answered = lifeMessage(control, message, first, second))
        return *answered;
    if (const auto answered = viewMessage(control, message, first, second))
        return *answered;
    // For the frame's messages, first is the view and second the argument. The cast does no harm
    // to others, as it is used only after the message is recognised.
    if (const auto answered = frameMessage(control, message, CDBID(first), second))
        return *answered;

    STATUS* const status = control.status;
    OcxSite* const site = control.site();
    // Only a cast: messages whose first argument isn't a name never read through it.
    const char* const name = pointerIn<const char>(first);
    using enum StoreMessage;
    switch (message) {
    case AddClipboardFormats:
        return control.call()->DoCmdRenderClip(status, first, site);
    case Mnemonic:
        return control.call()->DoCmdMnemonic(status, uint32_t(first), site);
    case IsMnemonic:
        return control.call()->DoCmdIsMnemonic(status, uint32_t(first), site);
    case GetObjectWindow:
        return control.call()->DoCmdGetObjHwnd(site);
    case EnterEditMode:
        return control.call()->DoEnterGenericEditMode(first, site);
    case LeaveEditMode:
        return control.call()->DoExitGenericEditMode(first, site);
    case AmbientChanged:
        return control.call()->DoCmdAmbientPropertyChange(status, int32_t(first), site);
    case OleAction:
        return control.call()->DoCmdAction(status, name, site);
    case HasMethod:
        return control.call()->DoCmdQueryInstalledMethod(status, name, site);
    case HasIndexedProperty:
        return control.call()->DoCmdQueryPropertyArray(status, name, site);
    case CallMethod:
        return toArg(callMethod(control, name, valueIn(second)));
    case GetIndexedProperty:
        return toArg(getIndexedProperty(control, name, valueIn(second)));
    case SetIndexedProperty:
        return setIndexedProperty(control, name, valueIn(second));
    case SetControlParameter:
        return setParameter(control, pointerIn<ENVPACKET>(first), valueIn(second));
    case LoadControlPicture:
        return toArg(loadPicture(control, pointerIn<ENVPACKET>(first), pointerIn<const OcxPicture>(second)));
    case GetDispatchObject:
        return toArg(dispatchObject(control, pointerIn<ENVPACKET>(first)));
    default:
        return LinkDefSend(status, control.object, message, first, second);
    }
}

}

ARG OCXObjMsgProc(STATUS* status, OP record, StoreMessage message, ARG first, ARG second)
{
    // With a record the message is for one object. Without one, only the removal of the class is
    // dealt with, and all else answers 0.
    if (record)
        return withControl(status, record, ClassRowOfObject(record).ownHandlers.message, message, first, second,
                           controlMessage);
    if (message != StoreMessage::ClassRemoved)
        return 0;
    // The class's own data must hold at least the four bytes of the number that is read. Shorter
    // data skip the unloading, yet the answer is still 1.
    if (const std::span<std::byte> own = pointerIn<const ClassRemoval>(first)->ownData; own.size() >= sizeof(uint32_t))
        OcxInterface::DoCmdUnloadClass(status, loadNumber<uint32_t>(own.data()));
    return 1;
}

}

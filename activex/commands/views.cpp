// The commands about an object in its view: where it lies, whether it shows, and who has the focus and the keys.

#include "activex/commands.h"

#include "activex/inner/host.h"
#include "activex/inner/object.h"
#include "activex/inner/site.h"
#include "base/model/handlers.h"
#include "platform/input.h"
#include "platform/text.h"

using namespace activex;

namespace {

// Carries the book's commands about one embedded object to its Site: entering and leaving a view,
// drawing, sizing, activation, focus and keys. Each command that does something looks up its site
// through Site::find, mostly by way of with, doWith or withFrame, so a command for a site that is
// gone does nothing to it. Keys, borders and the activation of the application go on to the
// InPlaceFrame, and only if it belongs to the view that the command names. Authors and readers,
// servers and controls take different branches in several commands.
constexpr LPARAM withAlt = 1 << 29;

// 0 for a site that doesn't live.
template<class Work> auto with(OcxSite* given, Work work)
{
    // This reference keeps the site alive until work returns, even if the object's own code lets
    // go of the site meanwhile.
    const ComPtr<Site> site = Site::find(given);
    using Answer = std::invoke_result_t<Work, Site&>;
    // Answer() is the zero of whatever work returns: a null window, false or 0. It also compiles
    // for work that returns nothing.
    return site ? work(*site) : Answer();
}

// 1 for one that does.
int doWith(OcxSite* given, auto work)
{
    // The comma drops what work returns, so the 1 says only that the site was found, not that the
    // work succeeded.
    return with(given, [&](Site& site) { return work(site), 1; });
}

int withFrame(OcxSite* given, uint16_t view, auto work)
{
    // Gives 0 without a site, without a frame or for a frame of another view; otherwise work's own
    // answer, as 0 or 1.
    return with(given, [&](Site& site) {
        const ComPtr<InPlaceFrame> frame = site.frame();
        return frame && frame->view == view && work(*frame);
    });
}

bool activate(Site& site) { return site.doVerb(site.isAuthorMode() ? OLEIVERB_SHOW : OLEIVERB_PRIMARY); }

Closing closingOf(const Site& site) { return site.isServer() ? Closing::Yes : Closing::No; }

// A reader's control has a window to draw in. An author's lies above all that is drawn.
void draw(Site& site, const DRAWPASS* pass, ControlDrawing how)
{
    // A picture is drawn into the pass's device context in either mode, and so is a server with a
    // page window. What is left draws only for an author, in its own window.
    if (how == ControlDrawing::AsPicture || (site.isServer() && site.pageWindow()))
        site.draw(host::VLGetHDC(pass, site.viewId()), how);
    else if (site.isAuthorMode())
        site.drawInWindow();
}

void changeFocus(Site& site, bool gains)
{
    const ComPtr<InPlaceFrame> frame = site.frame();
    // A gain is passed on only to objects with IOleControl. A loss counts only while the frame
    // still names this object as current, so a late one can't deactivate its successor.
    if (gains && site.as<IOleControl>()) {
        site.gainFocus();
    } else if (!gains && frame && frame->GetCurrentObject() == site.bookObject()) {
        site.deactivate(closingOf(site));
        // Comes after the deactivation, so that the page has the keyboard once the object has let
        // go of it.
        SetFocus(site.pageWindow());
    }
}

bool isMnemonic(const Site& site, uint32_t key)
{
    // IsAccelerator only compares, so a made-up message will do. Bit 29 of lParam is what marks
    // the key as pressed with Alt.
    const auto isListed = [&](uint32_t tried) {
        const MSG message = {.message = WM_SYSKEYDOWN, .wParam = tried, .lParam = withAlt, .pt = {}};
        return site.controlInfo && IsAccelerator(site.controlInfo->hAccel, &message, nullptr);
    };
    constexpr uint32_t otherCase = 0x20;
    // Letters are tried in both cases. 'A' is 0x41: with 0x20 set it is 0x61, which lies 0 from
    // 'a', so 0x61 is tried too. '1' is 0x31 and stays so; less 0x61 it wraps to a huge unsigned
    // number and fails the test.
    return isListed(key) || ((key | otherCase) - 'a' <= 'z' - 'a' && isListed(key ^ otherCase));
}

}

HWND DoCmdILoad(OP, STATUS*, HWND above, uint16_t view, int isAuthor, uint16_t magnification, int scrollX, int scrollY,
                OcxSite* given)
{
    return with(given, [&](Site& site) {
        site.enterView(view, isAuthor, {magnification, scrollX, scrollY}, above);
        return site.objectWindow();
    });
}

void DoCmdIUnload(OP, STATUS*, uint16_t, uint16_t, int keepsRunning, ARG, OcxSite* given)
{
    with(given, [&](Site& site) {
        // Left out while the site is sending an event, since the handler that runs then may still
        // be using such objects.
        if (!site.isSendingEvent)
            ReleaseAllDispatchObjects();
        site.leaveView(keepsRunning ? Closing::No : Closing::Yes);
    });
}

void DoCmdFreezeEvents(OP, STATUS*, OcxSite* given)
{
    with(given, [](Site& site) { site.freezeEvents(); });
}

int ResetEventInfo(OP, STATUS*, OcxSite* given, ARG)
{
    return doWith(given, [](Site& site) { site.forgetEventSettings(); });
}

int DoCmdDraw(OP, STATUS*, const DRAWPASS* pass, uint16_t how, OcxSite* given)
{
    with(given, [&](Site& site) { draw(site, pass, ControlDrawing(how)); });
    return 0;
}

HWND DoCmdGetObjHwnd(OP, OcxSite* given)
{
    return with(given, [](Site& site) { return site.objectWindow(); });
}

int DoCmdAmbientPropertyChange(OP, STATUS*, int32_t property, OcxSite* given)
{
    with(given, [&](Site& site) {
        // The font goes before the control is told: it may ask for the font again from within the
        // call below and must not get the old one.
        if (property == ambientFont)
            site.ambient.ReleaseAmbientFont();
        callOn(site.as<IOleControl>(), &IOleControl::OnAmbientPropertyChange, property);
    });
    return 0;
}

// Place and size

int DoCmdUpdateScrollAndMagnification(OP, STATUS*, uint16_t, uint16_t magnification, int scrollX, int scrollY,
                                      OcxSite* given)
{
    return doWith(given, [&](Site& site) {
        // Nothing moves unless setMapping answers true. An author's object must also be active in
        // place; a reader's needn't be.
        if (site.setMapping({magnification, scrollX, scrollY}) && (site.inPlace || !site.isAuthorMode()))
            site.applyRectangle();
    });
}

int DoCmdMove(OP, STATUS*, ARG, ARG, OcxSite* given)
{
    return doWith(given, [](Site& site) { site.applyRectangle(); });
}

void DoSetPosition(OP object, STATUS* status, ARG, OcxSite* given) { DoCmdMove(object, status, 0, 0, given); }

int DoSetBounds(OP, STATUS*, uint32_t topLeft, uint32_t bottomRight, OcxSite* given)
{
    // Each corner comes as two 16-bit coordinates packed in one number.
    const POINT16 corner = unpackPoint(topLeft), opposite = unpackPoint(bottomRight);
    return with(given, [&](Site& site) { return site.setBounds({corner.x, corner.y, opposite.x, opposite.y}); });
}

int DoSetSize(OP, STATUS*, uint16_t width, uint16_t height, OcxSite* given)
{
    const ComPtr<Site> site = Site::find(given);
    return site ? site->setSize({width, height}).value_or(SIZE()).cy : width;
}

int DoCmdSize(OP, STATUS*, const RECT* bounds, OcxSite* given)
{
    return doWith(given, [&](Site& site) { site.setExtent(*bounds); });
}

int DoCmdSizeEnd(OP, STATUS*, ARG, OcxSite* given)
{
    // The order counts: the object first gets its extent from the site, then the site of anything
    // but a server is fitted to the extent.
    return doWith(given, [](Site& site) {
        site.SetExtentFromSite();
        if (!site.isServer())
            site.FitSiteToExtent();
    });
}

void DoSetVisible(OP, STATUS*, int, OcxSite* given)
{
    with(given, [](Site& site) { site.showOrHide(); });
}

int DoSetReaderVisible(OP, STATUS*, int visible, OcxSite* given)
{
    return doWith(given, [&](Site& site) { site.setReaderVisible(visible); });
}

// Activation

int DoCmdAction(OP, STATUS*, const char* action, OcxSite* given)
{
    // Any other action answers 0 and runs no verb. For the two known ones the answer is whether
    // the verb succeeded.
    return with(given, [&](Site& site) {
        return AsciiCompare(action, "activate") == 0
            ? site.doVerb(OLEIVERB_INPLACEACTIVATE)
            : AsciiCompare(action, "primary") == 0 && site.doVerb(OLEIVERB_PRIMARY);
    });
}

int DoCmdSetActive(OP, int active, OcxSite* given, int closes)
{
    // closes matters only when active is 0. Comparing it with 0 makes any other number a plain
    // yes.
    return with(given, [&](Site& site) { return active ? activate(site) : site.deactivate(Closing(closes != 0)); });
}

int DoCmdDeactivateOLEServer(OP, STATUS*, int isAuthor, OcxSite* given)
{
    return doWith(given, [&](Site& site) {
        // A control, or any object for an author, is left as it is, yet the answer is still 1 for
        // a living site.
        if (!isAuthor && site.isServer())
            site.deactivate(Closing::Yes);
    });
}

int DoCmdCanGenericEdit(OP, STATUS*, ARG, OcxSite* given)
{
    // Having the in-place interface is the whole test; nothing is activated to find out.
    return with(given, [](Site& site) { return bool(site.as<IOleInPlaceObject>()); });
}

int DoEnterGenericEditMode(OP, ARG, OcxSite* given)
{
    with(given, [](Site& site) {
        // Set before the control is told, because the ambient ShowGrabHandles and ShowHatching are
        // answered from it. DISPID_UNKNOWN says that several properties may have changed, so the
        // control reads them anew, and only then is it activated.
        site.isEditedByAuthor = true;
        callOn(site.as<IOleControl>(), &IOleControl::OnAmbientPropertyChange, DISPID_UNKNOWN);
        activate(site);
    });
    return 0;
}

int DoExitGenericEditMode(OP, ARG, OcxSite* given)
{
    return doWith(given, [](Site& site) {
        // The reverse of entering. Saving comes last, so that it catches what the object changes
        // while it closes.
        site.isEditedByAuthor = false;
        site.deactivate(Closing::Yes);
        site.saveOrTell();
    });
}

int GetHasPropertyDialog(OP, STATUS*, OcxSite* given)
{
    return with(given, [](Site& site) { return bool(site.as<ISpecifyPropertyPages>()); });
}

int DoCmdCustomPropertyDialog(OP, STATUS*, OcxSite* given)
{
    return with(given, [](Site& site) {
        const bool wasShown = site.doVerb(OLEIVERB_PROPERTIES);
        // Runs even when the verb failed; the answer tells only of the verb.
        site.saveOrTell();
        return wasShown;
    });
}

// Focus and keys

int DoCmdSetFocus(OP object, STATUS*, uint16_t gains, uint16_t, uint16_t, uint16_t, int onlyMarks, OcxSite* given)
{
    with(given, [&](Site& site) {
        // The mark and the repaint come first and happen in either case. With onlyMarks set, the
        // real focus and the object's activation stay untouched.
        controlDataOf(object).hasFocus = gains;
        host::VLDamagedObject(site.viewId(), REDRAW_OBJECT, object, site.viewId());
        if (!onlyMarks)
            changeFocus(site, gains);
    });
    return 0;
}

int GainFocus(OP, STATUS*, OcxSite* given)
{
    return with(given, [](Site& site) { return site.gainFocus(); });
}

int DoGetTabEnabled(OP, STATUS*, OcxSite* given)
{
    return with(given, [](Site& site) { return site.takesTabFocus(); });
}

int DoCmdIsMnemonic(OP, STATUS*, uint32_t key, OcxSite* given)
{
    return with(given, [&](Site& site) { return isMnemonic(site, key); });
}

int DoCmdMnemonic(OP, STATUS*, uint32_t key, OcxSite* given)
{
    with(given, [&](Site& site) {
        // The same Alt message that isMnemonic tests with, but addressed to the object's window,
        // since here the control acts on it.
        MSG message = {
            .hwnd = site.objectWindow(), .message = WM_SYSKEYDOWN, .wParam = key, .lParam = withAlt, .pt = {}};
        callOn(site.as<IOleControl>(), &IOleControl::OnMnemonic, &message);
    });
    return 0;
}

int DoCmdTransAccel(OP, STATUS*, uint16_t view, MSG* message, OcxSite* given)
{
    return withFrame(given, view, [&](InPlaceFrame& frame) { return frame.ForwardAccelerator(message); });
}

int DoCmdForwardSetFocus(OP, STATUS*, uint16_t view, OcxSite* given)
{
    // Also 0 when the active object's window no longer exists.
    return withFrame(given, view, [](InPlaceFrame& frame) { return frame.FocusActiveObject() != 0; });
}

int DoCmdResizeBorder(OP, STATUS*, uint16_t view, const RECT* border, OcxSite* given)
{
    return withFrame(given, view, [&](InPlaceFrame& frame) { return frame.ResizeActiveBorder(border); });
}

int DoCmdActivateApp(OP, STATUS*, uint16_t view, int active, OcxSite* given)
{
    return withFrame(given, view, [&](InPlaceFrame& frame) { return frame.ActivateFrame(active); });
}

// A control is always enabled, sees to the mouse and its size itself, and adds nothing to the clipboard.

int DoGetEnabled(OP, STATUS*, OcxSite*) { return 1; }
// The 0 leaves the mouse to the control's own window.
int DoCmdMouseDown(OP, STATUS*, ARG, uint16_t, OcxSite*) { return 0; }
int DoCmdMouseDoubleClick(OP, STATUS*, ARG, uint16_t, OcxSite*) { return 0; }
int DoResize(OP, STATUS*, uint16_t, ARG, ARG, OcxSite*) { return 0; }
int DoCmdRenderClip(OP, STATUS*, ARG, OcxSite*) { return 1; }

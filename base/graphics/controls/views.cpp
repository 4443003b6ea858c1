// In which view a control lives. It has one window, so of all the views that show its layer only the first
// has it; the others draw a placeholder, and the next of them gets it when the first lets go.

#include "base/graphics/inner/controls.h"

#include "base/display/draw.h"
#include "base/display/geometry.h"
#include "base/display/view.h"
#include "base/model/builtins.h"
#include "base/model/extension.h"
#include "base/model/graphic.h"
#include "base/model/prepare.h"
#include "base/model/requests.h"
#include "base/store/classtable.h"
#include "base/tables/notice.h"
#include "base/tables/storemessage.h"
#include "platform/font.h"
#include "platform/input.h"
#include "platform/text.h"

#include <map>

namespace base {
namespace {

using Key = std::pair<ObjFile, OH>;
// The keys are file and handle, not the record's address. The map is ordered by file first, so the
// controls of one book lie side by side; askShownControls relies on that.
std::map<Key, ControlState> states;

Key keyOf(OP object) { return {fileOfRecord(object), handleOfRecord(object)}; }

// Reading adds no entry: a control without one gets the shared empty state. The reference points
// into the map otherwise, so it must not be used after the entry is erased.
const ControlState& stateOf(OP object)
{
    static const ControlState none;
    const auto found = states.find(keyOf(object));
    return found != states.end() ? found->second : none;
}

void unlistView(const Control& control, CDBID view)
{
    // Looked up with find, so that leaving a view doesn't bring back the state of a control that
    // has been forgotten.
    if (const auto found = states.find(keyOf(control.object)); found != states.end())
        std::erase(found->second.views, view);
}

HWND loadInto(const Control& control, CDBID view, HWND above)
{
    // Without a site the load fails before the view is listed, so the view doesn't become the
    // owner of a control that isn't there.
    if (!control.site()) {
        *control.status = STATUS(Status::Failed);
        return 0;
    }
    // Listed before the load, so that firstView() names this view already while the control is
    // being loaded.
    listView(control, view);
    const ViewMapping mapping = mappingOf(view);
    return control.call()->DoCmdILoad(control.status, above, view, isAuthorView(view), mapping.magnification,
                                      mapping.scrollX, mapping.scrollY, control.site());
}

// A control is given its container's window once, so the next view gets a new one of the same state.
void OCXObjSwitchView(const Control& control, CDBID next)
{
    // The old one has to be unloaded before its state is loaded again, and only then does it get a
    // window. `next` is in the list by now, and loadInto doesn't list it twice.
    control.call()->DoCmdUnload(control.status, RELEASE_ALL, control.site());
    control.call()->DoCmdLoad(control.status, RELEASE_ALL, next, next, nullptr);
    loadInto(control, next, LinkGetHWNDInsertAfter(control.object, next));
}

std::string labelOf(OP object)
{
    // A longer name is cut: of 60 characters the first 49 are shown. A control without a name, or
    // with an empty one, shows its id instead, such as "C id 7" for a class called C.
    constexpr size_t longestName = 49;
    const CLASSENTRY& entry = *ClassRowOfObject(object).entry;
    const char* const className = entry.text(entry.name);
    const auto name = storedText(ObjNearHandleToOP(object, scriptedOf(object).name));
    return name && !name->empty() ? std::string(className) + " " + std::string(name->substr(0, longestName))
                                  : Format("%s id %ld", className, scriptedOf(object).id.get());
}

void OCXObjDrawPlaceholder(OP object, DRAWCTX& context)
{
    const RECT box = PageRect16ToClient(graphicOf(object).bounds);
    const std::string label = labelOf(object);
    const COLORREF ground = context.bkColor;
    RECT place = box;
    // The exclusive or inverts each colour channel, so black text (0x000000) gets a white ground
    // (0xFFFFFF). The old ground is put back before the frame is drawn.
    DrawCtxSetBkColor(&context, context.textColor ^ 0xFFFFFF);
    DrawText(context.hdc, label.c_str(), int(label.size()), &place, DT_SINGLELINE);
    DrawCtxSetBkColor(&context, ground);

    // Only the bounds are painted again when the control comes: a thick frame ends there.
    const PushedDrawCtx pushed(&context);
    IntersectClipRect(context.hdc, box.left, box.top, box.right, box.bottom);
    // The right and bottom edges of a RECT lie outside it: a box from 10 to 50 has its last column
    // at 49.
    const LONG right = box.right - 1, bottom = box.bottom - 1;
    // The first corner comes again at the end, because Polyline doesn't close a figure by itself.
    const POINT corners[] = {
        {box.left, box.top}, {right, box.top}, {right, bottom}, {box.left, bottom}, {box.left, box.top}};
    Polyline(context.hdc, corners, std::size(corners));
}

// A view that prints, or makes an image of its page, never gets the control, and must not wait for it.
bool makesPicture(const DRAWPASS& pass)
{
    // The missing view must be tested first, since the other two conditions read through the
    // pointer.
    return !pass.view || pass.view->view->paperDamage || tellView(pass.view->handle, Notice::RefusesControls);
}

// False: the control can't draw itself there.
bool drawItself(const Control& control, const DRAWPASS& pass)
{
    ControlDrawing how = ControlDrawing::AsPicture;
    if (!makesPicture(pass)) {
        const CDBID view = pass.view->handle;
        // Listing comes before the test, so a view that only gets the placeholder now is in the
        // queue for the control.
        listView(control, view);
        // In an author view a control that isn't a server draws itself only at magnification 1; at
        // 2, for example, it gets the placeholder.
        if (!control.livesIn(view) || (isAuthorView(view) && !control.isServer() && mappingOf(view).magnification != 1))
            return false;
        how = ControlDrawing::InView;
    } else if (!control.site() || control.data().hosted == HostedKind::None) {
        // A picture can be drawn without being in any view, but it takes a site and a hosted
        // object.
        return false;
    }
    control.call()->DoCmdDraw(control.status, &pass, uint16_t(how), control.site());
    return true;
}

}

// Makes an empty entry if there is none. The reference stays good while other entries come and go,
// until forgetControlState erases this one.
ControlState& ensureControlState(OP object) { return states[keyOf(object)]; }

OcxSite* findControlSite(OP object) { return stateOf(object).site; }

Status askShownControls(BookEntry& book, SaveOccasion occasion)
{
    // A book that is dirty already, or whose state can't be read, is answered with Ok and no
    // control is asked.
    if (const Result<uint16_t> state = ObjGetFileState(book.file); !state || *state & OBJ_DIRTY)
        return Status::Ok;
    const BookLock open(&book);
    const SavedContext saved;
    // Each is looked up anew: one that saves itself may run a script.
    for (Key key{book.file, 0};;) {
        // The search goes on from the last key, not from an iterator, which a script could make
        // invalid by erasing the entry. With handles 5 and 9 the key goes from 0 to 5 to 9, and
        // the next entry belongs to another file or is the end.
        const auto next = states.upper_bound(key);
        if (next == states.end() || next->first.first != key.first)
            return Status::Ok;
        key = next->first;
        if (next->second.views.empty() || !next->second.site)
            continue;
        // Set again for each control, since the handler of the one before may have changed the
        // context. The first control that answers with a failure ends the round.
        setContextBook(book);
        TRY(sendMessage(key.first, key.second, StoreMessage::AboutToSave, occasion));
    }
}

Control::Call::Call(const Control& control, BookEntry* book) : book_(book), commands_(control.commands_)
{
    // The lock is moved into a member, so it is held as long as this Call exists, not just during
    // the constructor.
    if (Result<RecordLock> lock = lockNear(control.object, nearOffsetOf(control.object)))
        record_ = std::move(*lock);
}

Control::Control(STATUS* callerStatus, OP record, OcxInterface commands)
    : status(callerStatus), object(record), kind(ClassRowOfObject(record).entry->sourceKind), commands_(commands)
{
}

CDBID Control::firstView() const
{
    const std::vector<CDBID>& views = stateOf(object).views;
    return views.empty() ? CDBID{0} : views.front();
}

CDBID Control::firstOrCurrentView() const { return firstView() ? firstView() : LinkCurrentCDBID(); }

void forgetControlState(OP object) { states.erase(keyOf(object)); }

bool isAuthorView(CDBID view) { return LinkAuthorMode(0, view); }

ARG tellView(CDBID view, Notice notice, Argument first, Argument second)
{
    return InstNotifyClient(findInstance(view), notice, first, second);
}

void listView(const Control& control, CDBID view)
{
    std::vector<CDBID>& views = ensureControlState(control.object).views;
    // The order of the list is the order of arrival, and it decides who gets the control next. A
    // view that is listed already keeps its place.
    if (view != 0 && !std::ranges::count(views, view))
        views.push_back(view);
}

HWND enterView(const Control& control, const WindowOrder* order, CDBID view)
{
    // The view that has the control gets its window again; nothing is loaded and no message is
    // sent.
    if (control.firstView() == view)
        return control.call()->DoCmdGetObjHwnd(control.site());
    LinkDefSend(control.status, control.object, StoreMessage::EnterView, toArg(order), view);
    // The message above goes out even to a view that refuses controls, but such a view is never
    // listed here.
    if (tellView(view, Notice::RefusesControls))
        return 0;
    // An empty list means that nobody has the control, so this view loads it. Otherwise the view
    // queues up and gets 0 for a window.
    if (control.firstView() == 0)
        return loadInto(control, view, order ? order->placedLast : 0);
    listView(control, view);
    return 0;
}

void leaveView(const Control& control, ARG otherViews, CDBID view)
{
    // A copy, because the calls below change the list, and a reference into the map could go bad
    // under them.
    const std::vector<CDBID> views = stateOf(control.object).views;
    if (views.empty())
        return;
    const bool isRefused = tellView(view, Notice::RefusesControls);
    const bool losesControl = !isRefused && views[0] == view && control.site();
    // With views 3, 5 and 8, view 5 is next when 3 leaves. If 5 or 8 leaves, nothing is unloaded,
    // because views[0] isn't the one that goes.
    const CDBID next = views.size() > 1 ? views[1] : CDBID{0};
    if (losesControl) {
        // The focus is moved while the control's window still exists, and events are frozen before
        // the unload, so that it doesn't raise any on its way out.
        takeKeyboardBack(view);
        control.call()->DoCmdFreezeEvents(control.status, control.site());
        control.call()->DoCmdIUnload(control.status, uint16_t(otherViews), view, isAuthorView(view), next,
                                     control.site());
    }
    LinkDefSend(control.status, control.object, StoreMessage::LeaveView, otherViews, view);
    if (!isRefused)
        unlistView(control, view);
    // Only after the view is off the list, so that `next` stands first when the control is loaded
    // into it.
    if (losesControl && next)
        OCXObjSwitchView(control, next);
}

// Those that wait go first: nobody needs a control for the moment in between.
void leaveAllViews(const Control& control)
{
    const CDBID view = control.firstView();
    if (view == 0)
        return;
    // With a single view left, leaveView finds no next one and doesn't load the control again.
    ensureControlState(control.object).views = {view};
    if (findInstance(view))
        leaveView(control, 0, view);
}

void takeKeyboardBack(CDBID view)
{
    // IsChild is true only for windows inside the instance window, so a focus that is elsewhere
    // stays there.
    if (const auto window = HWND(tellView(view, Notice::GetInstanceWindow)); IsChild(window, GetFocus()))
        SetFocus(window);
}

void drawControl(const Control& control, DRAWPASS& pass, uint16_t how)
{
    // With 1 or 2 the placeholder is drawn without asking the control, and the view isn't listed
    // either.
    if (how == 1 || how == 2 || !drawItself(control, pass))
        OCXObjDrawPlaceholder(control.object, *pass.ctx);
}

}

// The Viewer class: its records from their making to their end, older versions of them,
// and its messages.

#include "base/books/inner/viewerparts.h"

#include "base/books/inner/bookparts.h"
#include "base/books/sharedscript.h"
#include "base/model/answer.h"
#include "base/model/builtins.h"
#include "base/model/layer.h"
#include "base/model/properties.h"
#include "base/model/root.h"
#include "base/model/scripthandlers.h"
#include "base/model/scripts.h"
#include "base/model/userproperties.h"
#include "base/model/walk.h"
#include "base/tables/objectclass.h"
#include "base/tables/storemessage.h"
#include "pcode/property.h"
#include "platform/window.h"

#include <algorithm>

namespace base {
namespace {

// The numbers are those stored in the record. They have gaps: 2 and 4 lie between the lowest and
// the highest but aren't borders, so isViewerBorder searches this table instead of comparing with
// 1 and 22.
constexpr StdPropEnum borders[] = {
    {1, "none"}, {3, "shadowed"}, {20, "thickFrame"}, {21, "thinFrame"}, {22, "dialogFrame"}};
constexpr PropTemplate borderStyle{
    "borderStyle", Property::BorderStyle, PropertyType::Enumerated, PROP_READ_WRITE, borders, 1, 22};

constexpr PropertyListEntry ownProperties[] = {borderStyle};

POINT16 metrics(int across, int down) { return {int16_t(GetSystemMetrics(across)), int16_t(GetSystemMetrics(down))}; }

void initialise(ViewerRecord& viewer, uint32_t id)
{
    // The fresh record wipes all fields, so the id and the sizes must be set after it.
    viewer = ViewerRecord();
    viewer.id = id;
    // The limits start from the computer at hand: at most the size of its screen, at least the
    // smallest size to which Windows lets a window be dragged.
    viewer.maximumSize = metrics(SM_CXSCREEN, SM_CYSCREEN);
    viewer.minimumSize = metrics(SM_CXMINTRACK, SM_CYMINTRACK);
}

// Brings a record from its version to the next one. The number goes up only after the step has
// succeeded, so a record whose step failed still says truthfully what it holds.
Status upgradeOneStep(ViewerRecord& viewer)
{
    switch (viewer.version) {
    case 512:
        break;
    case 513:
        viewer.autoClose = false;
        break;
    case 514:
        viewer.captionBar = CaptionBar::Undecided;
        break;
    // Only the lowest three bits were the type: an old word of 10 gives type 2. The word is set to
    // 0 at the same time, so that it isn't taken for the id of a shared script later.
    case 515:
        // The type stood where the shared script is now.
        viewer.defaultType = ViewerType(std::exchange(viewer.sharedScript, 0) & 7);
        touchQuietly(&viewer);
        break;
    case 516:
        // The conversion can fail, and then the record stays at 516, so that nobody reads the old
        // list as a new one.
        TRY(upgradeUserProperties(&viewer, viewer.userProperties));
        break;
    default:
        // A version without a step of its own can't be read, whether too old or too new. This also
        // ends the loop in upgrade for versions past the current one.
        return Status::Damaged;
    }
    ++viewer.version;
    return Status::Ok;
}

Status upgrade(ViewerRecord& viewer)
{
    // A record of version 514 goes through the steps 514, 515 and 516 in turn. One that is current
    // costs a single comparison, so callers can ask for this freely.
    while (viewer.version != ViewerRecord::currentVersion)
        TRY(upgradeOneStep(viewer));
    return Status::Ok;
}

// What can't be given back is lost room or a use too many, and no reason to keep the viewer.
void freeContents(ViewerRecord& viewer)
{
    // Each field is emptied before what it names is given back, so the record doesn't go on naming
    // something that is gone.
    const ObjFile file = fileOfRecord(&viewer);
    CdbRemoveObjScript(&viewer, ScriptPlace::of(std::exchange(viewer.script, 0), viewer.scriptForm));
    if (const uint16_t icon = std::exchange(viewer.icon, 0))
        (void)ask(ResMgrReleaseRef, file, ResourceType::Icon, icon, 0);
    if (const uint16_t menuBar = std::exchange(viewer.menuBar, 0))
        (void)ask(ResMgrReleaseRef, file, ResourceType::Menu, menuBar, 0);
    for (Stored<uint16_t>* const text : {&viewer.caption, &viewer.defaultPage})
        (void)ObjSetNearString(&viewer, std::exchange(*text, 0), nullptr);
    // These two fields can be trusted only in a current record: in version 515 the place of the
    // shared script holds the viewer type. If the upgrade fails they are left alone, while the
    // fields above have been released already.
    if (upgrade(viewer) == Status::Ok) {
        (void)UserPropDeleteAll(&viewer, std::exchange(viewer.userProperties, noNearHandle));
        freeSharedScript(&viewer, viewer.sharedScript);
    }
}

Result<HANDLE> makeIcon(ViewerRecord& viewer)
{
    RESREF icon;
    const int hasOne = ResMgrMakeRef(fileOfRecord(&viewer), ResourceType::Icon, viewer.icon, &icon);
    // A viewer without an icon answers with a null handle and no error. A failed extraction does
    // give an error.
    return hasOne ? ask(ResMgrExtractGDI, icon.type, icon.id, icon.book) : HANDLE{};
}

// The caller sets caption and captionSize beforehand to describe its buffer; the rest of the
// structure is output.
Status fillSettings(ViewerRecord& viewer, ViewerSettings& out)
{
    TRY(upgrade(viewer));
    // The new value is complete before it is assigned, so the caller's buffer and its size can be
    // read from the old one and carried over. Fields not named here take their defaults.
    out = {.defaultType = viewer.defaultType,
           .defaultState = viewer.defaultState,
           .borderStyle = viewer.borderStyle,
           .captionBar = decideCaptionBar(viewer),
           .style = viewer.style,
           .tile = viewer.tile,
           .imageBuffers = viewer.imageBuffers,
           .alwaysReader = bool(viewer.alwaysReader),
           .autoSize = bool(viewer.autoSize),
           .alwaysOnTop = bool(viewer.alwaysOnTop),
           .revertFocus = bool(viewer.revertFocus),
           .autoClose = bool(viewer.autoClose),
           .readerStatusBar = bool(viewer.readerStatusBar),
           .authorStatusBar = bool(viewer.authorStatusBar),
           .useWindowsColors = bool(viewer.useWindowsColors),
           .matColor = viewer.matColor,
           .defaultClientSizeKind = viewer.defaultClientSizeKind,
           .defaultWidth = viewer.defaultClientSize->x,
           .defaultHeight = viewer.defaultClientSize->y,
           .defaultPositionKind = viewer.defaultPositionKind,
           .defaultX = viewer.defaultPosition->x,
           .defaultY = viewer.defaultPosition->y,
           .caption = out.caption,
           .captionSize = out.captionSize};
    // Without a buffer the settings alone are wanted. A size of 0 must leave here too, as the
    // subtraction below would wrap round to a huge length.
    if (!out.caption || out.captionSize == 0)
        return Status::Ok;
    // A window is made also when its caption is longer than its maker has expected.
    TRY_SET(const std::string_view caption, storedText(ObjNearToOP(&viewer, viewer.caption)));
    // The caption is cut to leave room for the zero: with a size of 8, a caption of 12 characters
    // gives 7 and the zero at index 7.
    out.caption[caption.copy(out.caption, out.captionSize - 1u)] = 0;
    return Status::Ok;
}

ViewerLimits limitsOf(const ViewerRecord& viewer)
{
    // The values are given by position, so their order has to stay that of the fields in
    // ViewerLimits.
    return {viewer.minimumSizeKind, viewer.minimumSize->x, viewer.minimumSize->y,
            viewer.maximumSizeKind, viewer.maximumSize->x, viewer.maximumSize->y};
}

Status checkSettings(const Walk& walk, ViewerRecord& viewer)
{
    // The six lowest bits; a style with a higher bit set fails the check below.
    constexpr uint16_t allStyles = 63;
    uint32_t listedId = 0;
    // The id under which the principal lists this handle must be the one in the record, or the
    // viewer would be found under the wrong number.
    TRY(WalkIdOfHandle(principalOf(&viewer), nearOffsetOf(&viewer), walk.mode(), &walk.context(), &listedId));
    TRY(walk.require(listedId == viewer.id));
    TRY(walk.nearText(viewer.caption));
    TRY(walk.nearText(viewer.defaultPage));
    TRY(walk.require(viewer.imageBuffers <= 2));
    // A caption bar out of range can be mended to Normal, so it needn't make the viewer unusable.
    TRY(walk.requireOrMend(viewer.captionBar >= CaptionBar::None && viewer.captionBar <= CaptionBar::Thin,
                           [&] { viewer.captionBar = CaptionBar::Normal; }));
    TRY(walk.require(viewer.defaultType <= ViewerType::Child && viewer.defaultState <= ViewerState::None));
    // The same rule that setLimit keeps when a limit is set: on neither axis may the smallest size
    // exceed the largest.
    TRY(walk.require(viewer.maximumSize->x >= viewer.minimumSize->x && viewer.maximumSize->y >= viewer.minimumSize->y));
    TRY(walk.sharedScript(viewer.sharedScript));
    TRY(walk.require(isViewerBorder(toArg(viewer.borderStyle)) && viewer.style <= allStyles));
    return walk.require(viewer.tile <= ViewerTile::Right);
}

Status walkViewer(const Walk& whole)
{
    TRY_SET(auto* const viewer, whole.record<ViewerRecord>());
    const Walk walk = whole.about(viewer->id);
    // The upgrade comes first in every mode, since the checks and the user properties below are
    // read in their current form.
    TRY(walk.require(upgrade(*viewer) == Status::Ok));
    if (walk.checks())
        TRY(checkSettings(walk, *viewer));
    TRY(walk.script(viewer->script, viewer->scriptForm));
    TRY(walk.dispensableResource(ResourceType::Icon, viewer->icon));
    TRY(walk.dispensableResource(ResourceType::Menu, viewer->menuBar));
    return walk.userProperties(viewer->userProperties);
}

Answer handleMessage(OP record, StoreMessage message, ARG first, ARG second)
{
    // The record is verified before viewerOf gives a reference to it.
    TRY(storedAt<ViewerRecord>(record));
    ViewerRecord& viewer = viewerOf(record);
    // A case that breaks goes on to RootMsgProc, which so gets its part of Free and Initialise
    // after the viewer's own. A case that returns has answered the message in full.
    switch (message) {
    case StoreMessage::Free:
        freeContents(viewer);
        break;
    case StoreMessage::Initialise:
        // The first argument is the id that ViewerNewRecord sends.
        initialise(viewer, uint32_t(first));
        break;
    case StoreMessage::Loaded:
        return upgrade(viewer);
    case StoreMessage::Prepare:
        return ViewerUpgrade(record);
    case StoreMessage::GetIconHandle:
        return makeIcon(viewer);
    case StoreMessage::GetWindowSettings:
        return fillSettings(viewer, *pointerIn<ViewerSettings>(first));
    // The caller passes the address of a ViewerLimits to be filled; the answer itself is just 0.
    case StoreMessage::GetSizeLimits:
        *pointerIn<ViewerLimits>(first) = limitsOf(viewer);
        return 0;
    case StoreMessage::EnumHandlers:
        return CdbEnumObjHandlers(record, pointerIn<const HandlerVisitor>(first));
    case StoreMessage::DropScriptSource:
        return CdbDropObjScriptSource(record, ScriptPlace::of(viewer.script, viewer.scriptForm));
    default:
        break;
    }
    return relay(RootMsgProc, record, message, first, second);
}

}

// Used by ViewerSetProp and by the check of a book, so both accept the same numbers.
bool isViewerBorder(ARG style) { return std::ranges::count(borders, style, &StdPropEnum::value) != 0; }

CaptionBar decideCaptionBar(ViewerRecord& viewer)
{
    constexpr uint16_t oldCaptionStyle = 1, oldThinCaptionStyle = 0x20;
    // Older records have only style bits for this. The thin bit wins: style 0x21 gives Thin, 0x01
    // Normal and 0x02 None. The outcome is kept in the record, so later calls return it at once.
    if (viewer.captionBar == CaptionBar::Undecided)
        viewer.captionBar = viewer.style & oldThinCaptionStyle ? CaptionBar::Thin
            : viewer.style & oldCaptionStyle                   ? CaptionBar::Normal
                                                               : CaptionBar::None;
    return viewer.captionBar;
}

ARG ViewerMsgProc(STATUS* status, OP viewer, StoreMessage message, ARG first, ARG second)
{
    // A walk needs a Walk made from the two arguments, so it takes a path of its own and doesn't
    // reach handleMessage.
    if (message == StoreMessage::WalkReferences)
        return answerWalk(status, viewer, first, second, walkViewer);
    return deliver(status, [&] { return handleMessage(viewer, message, first, second); });
}

Result<uint16_t> ViewerNewRecord(OP segment, uint32_t id, ObjectClass viewerClass)
{
    if (viewerClass != ObjectClass::Viewer)
        return Status::WrongKind;
    TRY_SET(const uint16_t viewer, ask(ObjNewNear, segment, uint16_t(viewerClass), sizeof(ViewerRecord)));
    // The tag is changed before the block is freed, so that it goes as plain memory and not as a
    // viewer. The caller gets the status of the failed Initialise, not that of the freeing.
    if (const auto done = sendMessage(segment, viewer, StoreMessage::Initialise, id); !done) {
        // It isn't counted among its class, and holds nothing yet.
        ObjSetNearTag(ObjNearToOP(segment, viewer), uint16_t(ObjectClass::MemoryBlock));
        (void)ask(ObjFreeNear, segment, viewer);
        return done.status();
    }
    return viewer;
}

Result<void> ViewerUpgrade(OP viewer) { return upgrade(viewerOf(viewer)); }

// Returns the id that the record has to hold from now on. The record itself isn't written here, so
// the caller must store the result.
Result<uint16_t> ViewerSetResourceRef(OP record, ResourceType type, uint16_t storedId, const RESREF* resource,
                                      int forceCopy)
{
    // Nothing is held and nothing is wanted, so there is no reference to change.
    if (storedId == 0 && !resource)
        return 0;
    // The held reference goes in with the old id and comes out with the new one. Its book is empty
    // because a stored id is one of the record's own book.
    StoredResourceRef held{type, storedId, {}};
    TRY(ResMgrAssignRef(fileOfRecord(record), &held, type, forceCopy, resource));
    return held.storedId.get();
}

// The table lasts as long as the program, so the span stays valid for whoever keeps it.
std::span<const PropertyListEntry> viewerProperties() { return ownProperties; }

}

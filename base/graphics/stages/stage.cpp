// The class of stages: pictures with a frame, in which media play.
//
// Between calls the media size is what the frame leaves of the bounds, and the engine knows
// where that lies in each view.

#include "base/model/builtins.h"

#include "base/display/damage.h"
#include "base/display/pens.h"
#include "base/display/view.h"
#include "base/graphics/parts.h"
#include "base/graphics/pictures.h"
#include "base/graphics/stages.h"
#include "base/model/attributes.h"
#include "base/model/handlers.h"
#include "base/model/instance.h"
#include "base/model/prepare.h"
#include "base/model/walk.h"
#include "base/store/screen.h"
#include "base/tables/notice.h"
#include "base/tables/storemessage.h"
#include "base/value/value.h"
#include "util/config.h"

namespace base {
namespace {

constexpr COLORREF white = RGB(255, 255, 255), lightGrey = RGB(192, 192, 192);
constexpr int longestMediaSide = 2149;

const StageMediaRequest& requestIn(ARG argument) { return *pointerIn<const StageMediaRequest>(argument); }

// Both sides must be from 1 to longestMediaSide, so 0 and negative sizes fail as well.
bool isMediaSize(POINT16 size) { return std::min(size.x, size.y) >= 1 && std::max(size.x, size.y) <= longestMediaSide; }

Status initialise(OP object, const OBJATTRS* attributes, const POINT* corners)
{
    StageRecord& stage = stageOf(object);
    stage.showsContents = stage.created = true;
    stage.innerBevelWidth = stage.outerBevelWidth = 15;
    stage.borderWidth = 45;
    stage.sizing = StageSizing::CenterMedia;
    stage.anchor = StageAnchor::TopLeft;
    if (corners) {
        stage.bounds = boundsBetween(corners);
        // Needs the frame widths and the bounds set above, since the media get what the frame
        // leaves of the bounds.
        takeMediaSize(stage);
    }
    // Black on white would be a black frame.
    if (stage.fill() == white && (stage.stroke() == 0 || !attributes || !attributes->transparent)) {
        // With a black stroke both colours turn grey. With another stroke the fill alone does, and
        // then only if the attributes are missing or not transparent.
        TRY(GraphicSetColor(object, lightGrey, ColorRole::Fill));
        if (stage.stroke() == 0)
            TRY(GraphicSetColor(object, lightGrey, ColorRole::Stroke));
    }
    // Enters the new stage in each view that the enumeration reports. The plus sign below makes
    // the lambda a plain function pointer, which can't capture, so the stage travels as the last
    // argument. A failed enumeration doesn't fail the creation.
    const auto enter = [](STATUS*, OH, CDBINSTANCE* view, void* made) {
        enterView(made, view->handle);
        return 1;
    };
    (void)ask(InstEnumLayerViewers, handleOfRecord(object), +enter, object);
    return Status::Ok;
}

void prepare(StageRecord& stage)
{
    // These values hold for one run only, so they are cleared before the stage is used in this
    // one.
    stage.sharedPen = 0;
    std::ranges::fill(stage.ofOneRun, 0);
    const RECT16 bounds = stage.bounds;
    // The size stays as it was; only the place is worked out again.
    stage.bounds = boundsOfSize(stage, {bounds.right - bounds.left, bounds.bottom - bounds.top});
    takeMediaSize(stage);
}

Status walkStage(const Walk& walk)
{
    TRY_SET(const StageRecord* const stage, walk.record<StageRecord>());
    TRY(walkPicture(walk));
    // nameOf stops at the array's end, so a length equal to the array's size means that no zero
    // ends the name.
    const auto isWhole = [](const StageRecord::EffectName& effect) { return nameOf(effect).size() < sizeof effect; };
    // The two enums have the same upper limits that setFrame enforces. The tests count only in a
    // walk that checks; any other passes whatever they would say.
    return walk.about(stage->id).require(!walk.checks()
                                         || (stage->sizing.get() <= StageSizing::StretchStage
                                             && stage->anchor.get() <= StageAnchor::BottomRight
                                             && isWhole(stage->preEffect) && isWhole(stage->postEffect)));
}

Status followBounds(OP object)
{
    // Here the bounds lead and the rest follows: anchor point, then media size, and last the
    // engine, so that it hears the final values.
    takeAnchorPoint(stageOf(object));
    takeMediaSize(stageOf(object));
    return refreshMedia(object);
}

// After a change of the frame or of the media size.
Status fitBounds(OP object)
{
    // The opposite way from followBounds: the bounds are made to fit the media size and the frame.
    // The engine isn't told here; setStageProperty does so once this returns.
    StageRecord& stage = stageOf(object);
    TRY(setBounds(object, widened(boundsRoundMedia(stage))));
    // Taken back from the bounds as they were set, so that the two agree.
    takeMediaSize(stage);
    NotifyParentGroupBounds(object);
    ObjRedrawByFlags(object, DAMAGE_OVERLAPS);
    touch(object);
    return Status::Ok;
}

Status closeAsked(OP stage, ARG request, MPMEDIA media)
{
    // A media handle is closed wherever it plays, and the request isn't read; without one, the
    // request names the view to close.
    if (media) {
        closeMediaEverywhere(stage, media);
        return Status::Ok;
    }
    const Status closed = closeMedia(stage, requestIn(request).instance);
    if (closed == Status::NoMediaInView)
        internalError(806);
    return closed;
}

Result<ARG> overlayAlias(OP stage, CDBID view)
{
    TRY_SET(const StageMedia playing, mediaInView(stage, view));
    VALUE alias = noValue;
    // block() prefers the overlay, so the alias asked for below is the overlay's. Without an
    // overlay, or without a packet from the client, the answer stays noValue.
    MPMEDIABLOCK block = playing.block();
    auto* const packet = pointerIn<ENVPACKET>(InstNotifyClient(findInstance(view), Notice::GetEnvPacket));
    if (playing.overlay && packet && !newString(packet, &alias, mpMediaAlias(&block)))
        return Status::NoMemory;
    return toArg(alias);
}

ARG effectAsValue(STATUS* status, ARG packet, const StageRecord::EffectName& effect)
{
    // The copy into a string adds the closing zero, which a name filling its whole array would
    // lack.
    return toArg(
        answer(status, [&] { return StrToVALUE(pointerIn<ENVPACKET>(packet), std::string(nameOf(effect)).c_str()); }));
}

void setEffect(StageRecord::EffectName& effect, const char* name)
{
    // Zeros go in first, and at most one character less than the array holds is copied, so the
    // name ends in a zero, as walkStage demands. A longer name is cut; null empties it.
    std::ranges::fill(effect, '\0');
    std::string_view(name ? name : "").copy(effect, sizeof effect - 1);
}

Result<ARG> setMedia(OP stage, MPMEDIA media, const StageMediaRequest& request)
{
    TRY_SET(const StageMedia before, mediaInView(stage, request.instance));
    // Nothing is reopened if the same engine already plays the same media. Media 0 means close.
    if (before.engine != request.engine || before.media != media)
        TRY(media ? openMedia(stage, request, media) : closeMedia(stage, request.instance));
    // Read again, since the answer is what plays after the change and not what was asked for.
    TRY_SET(const StageMedia now, mediaInView(stage, request.instance));
    return now.media;
}

Result<ARG> setOverlay(OP stage, bool open, const StageMediaRequest& request)
{
    TRY_SET(const StageMedia playing, mediaInView(stage, request.instance));
    if (open && !playing.overlay) {
        TRY_SET(const bool opened, openOverlay(stage, request));
        return opened;
    }
    if (!open && playing.overlay)
        TRY(closeMedia(stage, request.instance));
    // This tells of the state before the call: closing an overlay gives 1, and closing where there
    // is none gives 0.
    return playing.overlay != 0;
}

// False: it is none of the frame's properties.
Result<bool> setFrame(OP object, Property property, ARG value, ARG second)
{
    StageRecord& stage = stageOf(object);
    switch (property) {
    case Property::InnerBevelWidth:
        stage.innerBevelWidth = LOWORD(value);
        return true;
    case Property::BorderWidth:
        stage.borderWidth = LOWORD(value);
        return true;
    case Property::OuterBevelWidth:
        stage.outerBevelWidth = LOWORD(value);
        return true;
    case Property::Outline:
        stage.outline = value != 0;
        return true;
    case Property::RoundedCorners:
        stage.roundedCorners = value != 0;
        return true;
    case Property::MediaSize:
        stage.mediaWidth = unpackPoint(value).x;
        stage.mediaHeight = unpackPoint(value).y;
        return true;
    case Property::StageAnchor:
        if (StageAnchor(value) > StageAnchor::BottomRight)
            return Status::OutOfRange;
        stage.anchor = StageAnchor(value);
        // Taken anew for the new anchor, because setStageProperty fits the bounds next.
        takeAnchorPoint(stage);
        return true;
    case Property::StageSizing:
        if (StageSizing(value) > StageSizing::StretchStage)
            return Status::OutOfRange;
        // Has to be stored before followMedia is called, which does nothing unless the sizing is
        // StretchStage.
        stage.sizing = StageSizing(value);
        takeAnchorPoint(stage);
        // Undo names no view.
        TRY(followMedia(object, second ? requestIn(second).instance : 0));
        if (stage.sizing == StageSizing::StretchStage)
            InstNotifyCurBookViewers(Notice::ObjectLayoutChanged);
        return true;
    default:
        return false;
    }
}

Result<ARG> setStageProperty(OP object, Property property, ARG first, ARG second)
{
    StageRecord& stage = stageOf(object);
    if (property == Property::LineStyle)
        return Status::NotSupported;
    // An impossible size is ignored: the answer is 0 without an error, and the change isn't even
    // prepared.
    if (property == Property::MediaSize && !isMediaSize(unpackPoint(first)))
        return 0;
    // What plays is no part of the book.
    if (property == Property::StageMedia)
        return setMedia(object, MPMEDIA(first), requestIn(second));
    if (property == Property::OverlayOpen)
        return setOverlay(object, first != 0, requestIn(second));

    // Comes before the first write, so that a refusal leaves the stage as it was.
    TRY(ObjPrepareChange(object, property));
    const ChangeRecorded recorded;
    // Kept by value, to see afterwards whether PictureSetProp has moved or resized the stage.
    const RECT16 before = stage.bounds;
    TRY_SET(const bool isOfFrame, setFrame(object, property, first, second));
    if (isOfFrame) {
        TRY(fitBounds(object));
    } else if (property == Property::PreEffect || property == Property::PostEffect) {
        setEffect(property == Property::PreEffect ? stage.preEffect : stage.postEffect, pointerIn<const char>(first));
        touch(object);
    } else {
        TRY(ask(PictureSetProp, object, property, first, second));
        if (stage.bounds.get() != before) {
            takeAnchorPoint(stage);
            takeMediaSize(stage);
        }
    }
    // Frame, effects and picture properties all end here, as each can alter what the engine has to
    // show.
    TRY(refreshMedia(object));
    return 1;
}

}

Status followMedia(OP object, CDBID view)
{
    StageRecord& stage = stageOf(object);
    // A view without the stage or without media isn't an error here: there is just nothing to
    // follow.
    const Result<StageMedia> playing = mediaInView(object, view);
    if (stage.sizing != StageSizing::StretchStage || !playing || !playing->block().media)
        return Status::Ok;
    MPMEDIABLOCK block = playing->block();
    const SIZE size = mpMediaSize(&block);
    // A size that isn't positive leaves the stage alone, and so does the one it already has, which
    // spares the refit and the redraw.
    if (size.cx <= 0 || size.cy <= 0 || size == SIZE{stage.mediaWidth, stage.mediaHeight})
        return Status::Ok;
    stage.mediaWidth = clamp16(size.cx);
    stage.mediaHeight = clamp16(size.cy);
    return fitBounds(object);
}

ARG StageMsgProc(STATUS* status, OP stage, StoreMessage message, ARG first, ARG second)
{
    using enum StoreMessage;
    switch (message) {
    case Free:
        // The views are left first, while the record still exists; PictureMsgProc gets the message
        // afterwards.
        leaveAllViews(stage);
        break;
    case Initialise:
        if (!succeeded(status, initialise(stage, pointerIn<const OBJATTRS>(first), pointerIn<const POINT>(second))))
            return 0;
        return GraphicMsgProc(status, stage, message, first, second);
    case Prepare:
        // A refresh keeps the values of this run, and on Release it likewise stays in its views.
        if (!(first & PREPARE_REFRESH))
            prepare(stageOf(stage));
        break;
    case Release:
        if (!(first & PREPARE_REFRESH))
            leaveAllViews(stage);
        break;
    case MoveBy:
    case EndMove:
    case DragNewStart:
    case DragNew:
    case DragNewStartCentred:
    case DragNewCentred:
    case StoreMessage::ResizeByHandle:
    case EndResize:
    case SetBoundsFromList:
    case Transform: {
        // The picture moves or resizes first, and the stage then follows its new bounds. If either
        // step fails, the answer is 0.
        const ARG result = PictureMsgProc(status, stage, message, first, second);
        return *status == 0 && succeeded(status, followBounds(stage)) ? result : 0;
    }
    case Draw:
        drawStage(stage, *pointerIn<DRAWPASS>(first));
        return 0;
    case AddClipboardFormats:
        // Answered here, so that PictureMsgProc adds none of its formats.
        return 0;
    case OpenStageMedia:
        return succeeded(status, openMedia(stage, requestIn(first), MPMEDIA(second)));
    case CloseStageMedia:
        return succeeded(status, closeAsked(stage, first, MPMEDIA(second)));
    case EnterView:
        enterView(stage, CDBID(second));
        return 0;
    case LeaveView:
        leaveView(stage, CDBID(second));
        return 0;
    case AuthorModeChanged:
        // One that readers don't see has appeared or gone.
        if (!succeeded(status, refreshMedia(stage)))
            return 0;
        break;
    case MappingChanged:
        return succeeded(status, changeMapping(stage, CDBID(second), *pointerIn<const ViewMapping>(first)));
    case WalkReferences:
        return answerWalk(status, stage, first, second, walkStage);
    default:
        break;
    }
    return PictureMsgProc(status, stage, message, first, second);
}

ARG StageGetProp(STATUS* status, OP object, Property property, ARG first, ARG second)
{
    const StageRecord& stage = stageOf(object);
    switch (property) {
    case Property::BorderStyle:
        return stage.border;
    case Property::BorderStyleChoices:
        return answerStyleChoices(pictureBorders, stage.border, first, second);
    case Property::LineStyle:
        return succeeded(status, Status::NotSupported);
    case Property::InnerBevelWidth:
        return stage.innerBevelWidth;
    case Property::BorderWidth:
        return stage.borderWidth;
    case Property::OuterBevelWidth:
        return stage.outerBevelWidth;
    case Property::Outline:
        return stage.outline;
    case Property::RoundedCorners:
        return stage.roundedCorners;
    case Property::StageSizing:
        return toArg(stage.sizing);
    case Property::StageAnchor:
        return toArg(stage.anchor);
    case Property::MediaSize:
        return packPoint(stage.mediaWidth, stage.mediaHeight);
    case Property::StagePen:
        // The record holds a place in the registry; callers get the handle found there.
        return gdiRegistry.handleAt(stage.sharedPen);
    case Property::PreEffect:
        return effectAsValue(status, first, stage.preEffect);
    case Property::PostEffect:
        return effectAsValue(status, first, stage.postEffect);
    case Property::InnerBounds:
        *pointerIn<RECT>(first) = innerBounds(stage);
        return 1;
    case Property::MediaBounds:
        *pointerIn<RECT>(first) = answer(status, [&] { return mediaBounds(object, CDBID(second)); });
        // The rectangle is written in either case, so callers must look at this answer before they
        // use it.
        return *status == 0;
    case Property::StageMedia: {
        // Unlike OverlayOpen below, a view that doesn't show the stage gives 0 here and sets no
        // status.
        const Result<StageMedia> playing = mediaInView(object, requestIn(first).instance);
        return playing ? playing->media : 0;
    }
    case Property::OverlayOpen:
        return answer(status, [&] { return mediaInView(object, requestIn(first).instance); }).overlay != 0;
    case Property::OverlayAlias:
        return answer(status, [&] { return overlayAlias(object, requestIn(first).instance); });
    default:
        return GraphicGetProp(status, object, property, first, second);
    }
}

ARG StageSetProp(STATUS* status, OP stage, Property property, ARG first, ARG second)
{
    // Scripted properties go past setStageProperty, and with it past the refresh of the engine.
    if (isScriptedProperty(property))
        return GraphicSetProp(status, stage, property, first, second);
    return answer(status, [&] { return setStageProperty(stage, property, first, second); });
}

}

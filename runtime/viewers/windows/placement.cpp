// Where a viewer first comes up, and how large.

#include "runtime/viewers/inner/windows.h"

#include "pcode/property.h"
#include "runtime/shared/state.h"
#include "runtime/shared/storecalls.h"
#include "runtime/viewers/framestyles.h"
#include "runtime/viewers/geometry.h"
#include "runtime/viewers/viewerprops.h"
#include "util/units.h"

namespace runtime {
namespace {

// Works out the first size and position of a viewer from its settings, its first page and the room
// it may use. The size comes first, because keeping a frame inside the room depends on it; only a
// filling size waits for the position, from which it is measured. Position and size each stay
// empty when nothing is to be set. The offsets for cascading live on between calls, so each new
// viewer steps on from the one before.
enum class SizeKind : uint32_t { Given = 0, Fill = 1, OfPage = 3 };
enum class PositionKind : uint32_t { Given, Cascade, Centred };

// Offsets from the corner of the room, not screen positions; popups and children step separately.
POINT nextPopup, nextChild;

POINT cascadePosition(const VIEWER& viewer, const RECT& room)
{
    const int step = viewer.captionBar == CaptionBar::Thin ? paletteCaptionHeight : GetSystemMetrics(SM_CYCAPTION);
    POINT& next = viewer.viewerType == ViewerType::Child ? nextChild : nextPopup;
    // With a step of 20 in a room 100 wide, an offset of 60 is still used, since 60 + 40 reaches
    // just 100. At 80 both offsets start again from zero.
    if (room.left + next.x + 2 * step > room.right || room.top + next.y + 2 * step > room.bottom)
        next = {};
    const POINT offset = std::exchange(next, {next.x + step, next.y + step});
    return {room.left + offset.x, room.top + offset.y};
}

POINT keptInside(POINT position, SIZE frame, const RECT& room)
{
    // The maximum is taken last, so a frame that is too large keeps its top left corner in view:
    // 1000 wide in a room from 0 to 800 gives -200, then 0.
    return {std::max(room.left, std::min(position.x, room.right - frame.cx)),
            std::max(room.top, std::min(position.y, room.bottom - frame.cy))};
}

// Its place was chosen for a larger screen. Left of the screen and above it scripts hide windows.
bool isOutOfSight(POINT position, SIZE frame)
{
    // The middle of the frame decides. With no size known yet the frame is empty and its corner
    // decides.
    return position.x + frame.cx / 2 > GetSystemMetrics(SM_CXMAXTRACK)
        || position.y + frame.cy / 2 > GetSystemMetrics(SM_CYMAXTRACK);
}

// The page window that fills the room from there on. On the screen a row of icons stays free.
SIZE filling(VIEWER& viewer, POINT position, RECT room)
{
    if (viewer.viewerType != ViewerType::Child)
        room.bottom -= GetSystemMetrics(SM_CYICONSPACING);
    return clientSizeFor(viewer, {room.right - position.x, room.bottom - position.y});
}

// Packed, in page units. A page is as large as its background, or else as its book says.
std::optional<ARG> extentOf(VALUE page)
{
    const Result<Reference> background = askReference(CdbParentVALUE, page), book = askReference(CdbBookOfVALUE, page);
    if (!succeeded(background.status()) || !succeeded(book.status()))
        return std::nullopt;
    const std::optional<ARG> own = storeGet(**background, Property::Size);
    // Only a size of 0 sends the question on to the book. A failed read isn't equal to 0, so it is
    // returned as a failure.
    return own == 0 ? storeGet(**book, Property::Size) : own;
}

}

bool placeNewViewer(VIEWER& viewer, const ViewerSettings& settings, VALUE firstPage)
{
    const std::optional<ARG> extent = extentOf(firstPage);
    if (!extent)
        return false;
    viewer.pageWidthPx = PXTtoCXT(LOWORD(*extent));
    viewer.pageHeightPx = PYTtoCYT(HIWORD(*extent));

    const SizeKind sizeKind = settings.autoSize ? SizeKind::OfPage : SizeKind{settings.defaultClientSizeKind};
    std::optional<SIZE> client;
    if (sizeKind == SizeKind::OfPage)
        client = {viewer.pageWidthPx, viewer.pageHeightPx};
    else if (sizeKind == SizeKind::Given)
        client = {FmPXTtoCXT(settings.defaultWidth), FmPYTtoCYT(settings.defaultHeight)};
    else if (sizeKind != SizeKind::Fill)
        return false;

    const RECT room = roomOf(viewer);
    std::optional<POINT> position;
    const PositionKind positionKind{settings.defaultPositionKind};
    if (positionKind == PositionKind::Given) {
        position = {settings.defaultX, settings.defaultY};
        const SIZE frame = client ? frameSizeFor(viewer, *client) : SIZE{};
        if (viewer.viewerType != ViewerType::Child && isOutOfSight(*position, frame))
            position = client ? keptInside(*position, frame, room) : POINT{room.left, room.top};
    } else if (positionKind == PositionKind::Cascade) {
        // The main viewer takes no cascade step; it keeps its present corner, moved into the room
        // if its size is known.
        const RECT now = frameRectOf(viewer);
        if (!isMainViewer(viewer))
            position = cascadePosition(viewer, room);
        if (client)
            position = keptInside(position.value_or(POINT{now.left, now.top}), frameSizeFor(viewer, *client), room);
    } else if (positionKind != PositionKind::Centred) {
        return false;
    }
    // A main viewer that is to fill gets no size here, so further down only its centring is noted.
    if (!client && !isMainViewer(viewer))
        client = filling(viewer, position.value_or(POINT{room.left, room.top}), room);

    if (position)
        SetViewerGeometry(viewer, position, {});
    const bool centre = positionKind == PositionKind::Centred;
    if (client)
        SetViewerClientSize(viewer, *client, centre);
    else
        viewer.centred = centre;
    return true;
}

}

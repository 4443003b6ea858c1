// Where a viewer first comes up, and how large.

#include "runtime/shell/inner/windows.h"

#include "runtime/shell/framestyles.h"
#include "runtime/shell/geometry.h"
#include "runtime/shell/state.h"
#include "runtime/shell/storecalls.h"
#include "runtime/shell/viewerprops.h"
#include "util/units.h"

namespace shell {
namespace {

// Numbers from the settings are cast to these without a check, so others can turn up, such as a
// size kind of 2. placeNewViewer answers those with false.
enum class SizeKind : uint32_t { Given = 0, Fill = 1, OfPage = 3 };
enum class PositionKind : uint32_t { Given, Cascade, Centred };

// Where the next cascading viewer goes, kept between calls. Child viewers count apart from the
// rest, as their room is another.
POINT nextPopup, nextChild;

POINT cascadePosition(const VIEWER& viewer, SIZE room)
{
    const int step = viewer.captionBar == CaptionBar::Thin ? paletteCaptionHeight : GetSystemMetrics(SM_CYCAPTION);
    POINT& next = viewer.viewerType == ViewerType::Child ? nextChild : nextPopup;
    // Starts over when fewer than two steps of room remain. With a step of 20 and a room of 100
    // the corners are 0, 20, 40, 60 and then 0 again.
    if (next.x + 2 * step > room.cx || next.y + 2 * step > room.cy)
        next = {};
    return std::exchange(next, {next.x + step, next.y + step});
}

POINT keptInside(POINT position, SIZE frame, SIZE room)
{
    // The upper bound may be negative, so 0 is applied last: a frame of 300 in a room of 200 lands
    // at 0, with its upper left corner in sight.
    return {std::max(0, std::min(position.x, room.cx - frame.cx)),
            std::max(0, std::min(position.y, room.cy - frame.cy))};
}

// The page window that fills the room from there on. On the screen a row of icons stays free.
SIZE filling(VIEWER& viewer, POINT position, SIZE room)
{
    if (viewer.viewerType != ViewerType::Child)
        room.cy -= GetSystemMetrics(SM_CYICONSPACING);
    return clientSizeFor(viewer, {room.cx - position.x, room.cy - position.y});
}

// Packed, in page units. A page is as large as its background, or else as its book says.
std::optional<ARG> extentOf(VALUE page)
{
    const Result<Reference> background = askReference(CdbParentVALUE, page), book = askReference(CdbBookOfVALUE, page);
    if (!succeeded(background.status()) || !succeeded(book.status()))
        return std::nullopt;
    const std::optional<ARG> own = storeGet(**background, Property::Size);
    // Only a size of 0 passes the question on to the book. A failed read isn't equal to 0 and is
    // returned as nothing.
    return own == 0 ? storeGet(**book, Property::Size) : own;
}

}

bool placeNewViewer(VIEWER& viewer, const VIEWERSETTINGS& settings, VALUE firstPage)
{
    const std::optional<ARG> extent = extentOf(firstPage);
    if (!extent)
        return false;
    viewer.pageWidthPx = PXTtoCXT(LOWORD(*extent));
    viewer.pageHeightPx = PYTtoCYT(HIWORD(*extent));

    const SizeKind sizeKind = settings.autoSize ? SizeKind::OfPage : SizeKind{settings.defaultClientSizeKind};
    // Stays empty for Fill, whose size depends on the position found further down.
    std::optional<SIZE> client;
    if (sizeKind == SizeKind::OfPage)
        client = {viewer.pageWidthPx, viewer.pageHeightPx};
    else if (sizeKind == SizeKind::Given)
        client = {FmPXTtoCXT(settings.defaultWidth), FmPYTtoCYT(settings.defaultHeight)};
    else if (sizeKind != SizeKind::Fill)
        return false;

    const SIZE room = roomOf(viewer);
    std::optional<POINT> position;
    const PositionKind positionKind{settings.defaultPositionKind};
    if (positionKind == PositionKind::Given) {
        position = {settings.defaultX, settings.defaultY};
    } else if (positionKind == PositionKind::Cascade) {
        // The main viewer takes no part in the cascade. It stays where it is and is only moved as
        // far as its new size requires.
        const RECT now = frameRectOf(viewer);
        if (!isMainViewer(viewer))
            position = cascadePosition(viewer, room);
        if (client)
            position = keptInside(position.value_or(POINT{now.left, now.top}), frameSizeFor(viewer, *client), room);
    } else if (positionKind != PositionKind::Centred) {
        return false;
    }
    // A main viewer that is to fill keeps its present size; below, only the wish for centring is
    // noted.
    if (!client && !isMainViewer(viewer))
        client = filling(viewer, position.value_or(POINT{}), room);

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

// Points: what lies under one, and the same point counted from the screen, a viewer's frame, its page window or
// its page. The first three are in pixels.

#include "pcode/property.h"
#include "pcode/routinecalls.h"
#include "runtime/language/subject.h"
#include "runtime/shared/storecalls.h"
#include "runtime/viewers/viewerwindows.h"
#include "util/units.h"

#include <algorithm>

namespace runtime {
namespace {

// Answers script calls that look up the object, window or text position under a point, and calls
// that convert lists of points. The conversions run through CoordinatesConvert, which walks the
// list and leaves the arithmetic to the callable it is given. convertIn needs an open viewer and
// passes by way of client pixels, since MapWindowPoints knows no page units; convertUnits needs no
// viewer. Calls that can't answer give emptyValue.
enum class Space { Screen, Frame, Client, Page };

// Null with a script error.
VIEWER* openViewerOf(VALUE window)
{
    // A viewer object whose window isn't open and something that is no viewer at all get different
    // errors.
    const Subject object(window);
    VIEWER* const viewer = object.isViewer() ? ViewerFromVALUE(object.reference) : nullptr;
    if (!viewer)
        raiseError(SeverityValue, object.isViewer() ? ScriptError::WindowNotOpen : ScriptError::NotAWindow, window);
    return viewer;
}

VALUE objectFromPoint(VALUE window, POINT onPage)
{
    VIEWER* const viewer = openViewerOf(window);
    if (!viewer)
        return emptyValue;
    STATUS status = 0;
    const Reference object(ObjectAtPoint(&status, onPage.x, onPage.y, *viewer));
    return succeeded(status) ? scriptValue(*object) : emptyValue;
}

// The handle may be a number from a script or the null of WindowFromPoint, so IsWindow comes
// first.
VALUE viewerOfWindow(HWND window) { return IsWindow(window) ? ViewerObjectOfWindow(window) : emptyValue; }
VALUE windowFromPoint(POINT onScreen) { return viewerOfWindow(WindowFromPoint(onScreen)); }
template<class Number> VALUE windowFromHandle(Number handle) { return viewerOfWindow(HWND(handle)); }

// The textline and the character in it; -1,-1 outside the text.
VALUE textFromPoint(VALUE field, POINT onPage)
{
    // The line is in the low word and the character in the high one: 0x00050002 gives 2,5. The -1
    // must be caught before unpacking, or it would read as 65535,65535.
    const auto place = Subject(field).get(Property::LineAtPoint, onPage.x, onPage.y);
    if (!place)
        return emptyValue;
    return pointValue(int32_t(*place) == -1 ? POINT{-1, -1} : POINT{LOWORD(*place), HIWORD(*place)});
}

VALUE CoordinatesConvert(VALUE list, const auto& convert)
{
    // Far outside of every screen and page, and no conversion of it overflows.
    constexpr int64_t farthest = (1 << 25) - 1;
    // Takes 64 bits so that the limit applies before narrowing: 40,000,000 becomes 33,554,431.
    const auto within = [&](int64_t number) { return int32_t(std::clamp(number, -farthest, farthest)); };

    auto numbers = elementsOf(list);
    if (!numbers || numbers->size() % 2 != 0)
        return raiseError(SeverityValue, ScriptError::NotPoints, list), emptyValue;
    for (auto pair = numbers->begin(); pair != numbers->end(); pair += 2) {
        const auto x = datumOf(KindInteger, pair[0]);
        // A failed x is handed on as y, so one test covers both; a bad pair drops the whole list.
        const auto y = x ? datumOf(KindInteger, pair[1]) : x;
        if (!y)
            return emptyValue;
        const POINT converted = convert(POINT{within(x->number), within(y->number)});
        pair[0] = integerValue(within(converted.x));
        pair[1] = integerValue(within(converted.y));
    }
    return listValue(*numbers);
}

// MapWindowPoints takes a null window for the screen. Page gets the client window, as its points
// are counted in client pixels while they are mapped.
HWND windowOf(const VIEWER& viewer, Space space)
{
    return space == Space::Screen ? 0 : space == Space::Frame ? viewer.hwndFrame : viewer.hwndClient;
}

template<Space from, Space to> VALUE convertIn(VALUE window, VALUE list)
{
    const VIEWER* const viewer = openViewerOf(window);
    if (!viewer)
        return emptyValue;
    return CoordinatesConvert(list, [&](POINT point) {
        if (from == Space::Page)
            point = clientPointOf(*viewer, point);
        MapWindowPoints(windowOf(*viewer, from), windowOf(*viewer, to), &point, 1);
        return to == Space::Page ? pagePointOf(*viewer, point) : point;
    });
}

// Without a viewer: neither scrolled nor magnified.
template<int (&forX)(int), int (&forY)(int)> VALUE convertUnits(VALUE list)
{
    return CoordinatesConvert(list, [](POINT point) { return POINT{forX(point.x), forY(point.y)}; });
}

}

// The parentheses around some templates below keep the comma between their arguments from
// splitting the macro's arguments.
BUILTIN(ObjectFromPoint, objectFromPoint)
BUILTIN(WindowFromPoint, windowFromPoint)
BUILTIN(WindowFromHandle, windowFromHandle<int32_t>)
BUILTIN(WindowRefFromHandle, windowFromHandle<uint32_t>)
BUILTIN(TextFromPoint, textFromPoint)
BUILTIN(ClientToPageUnits, (convertUnits<CXTtoPXT, CYTtoPYT>))
BUILTIN(PageUnitsToClient, (convertUnits<PXTtoCXT, PYTtoCYT>))
BUILTIN(ScreenToPageUnits, (convertIn<Space::Screen, Space::Page>))
BUILTIN(PageUnitsToScreen, (convertIn<Space::Page, Space::Screen>))
BUILTIN(ClientToScreen, (convertIn<Space::Client, Space::Screen>))
BUILTIN(ScreenToClient, (convertIn<Space::Screen, Space::Client>))
BUILTIN(FrameToPageUnits, (convertIn<Space::Frame, Space::Page>))
BUILTIN(PageUnitsToFrame, (convertIn<Space::Page, Space::Frame>))
BUILTIN(FrameToScreen, (convertIn<Space::Frame, Space::Screen>))
BUILTIN(ScreenToFrame, (convertIn<Space::Screen, Space::Frame>))

}

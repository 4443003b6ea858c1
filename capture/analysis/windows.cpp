// The walk through a state's windows, and what all objects have.

#include "capture/inner/steps.h"

#include "capture/inner/texts.h"
#include "common/guards.h"
#include "platform/text.h"

namespace capture {
namespace {

// Walks the window tree of a state and writes an object for each window that is neither ignored
// nor without a usable rectangle. walkWindow opens the object, offers the window to
// MapSpecialControl, and otherwise has writeGenericObject fill it before going on to the children,
// so objects nest as the windows do. The smaller methods write what objects share. WriteBounds
// also widens the bounding box, which boundingBox hands out.
constexpr int screenLimit = 2000;
constexpr int leastEdge = -4;  // of a maximised window
constexpr char windowDestroyed[] = "4";

}

RECT rectangleOf(XmlNode window)
{
    const auto edge = [edges = window.first("RECT")](const char* name) { return IntegerOfText(edges.text(name)); };
    return {edge("left"), edge("top"), edge("right"), edge("bottom")};
}

std::string textOf(const RECT& r) { return Format("%d,%d,%d,%d", r.left, r.top, r.right, r.bottom); }

void StepAnalyzer::walkWindow(XmlNode window, int step, bool isInCommandBar)
{
    watcher_.AnalysisCheckpoint();
    const std::string windowClass = window.text("ClassName");
    watcher_.tellCurrentObject(windowClass);
    const ControlMapping* const control = mapping_.FindControlMapping(windowClass);
    // A window without an object still has its children walked; their objects land in the nearest
    // one that is open above.
    const bool hasObject = !(control && control->isIgnored) && isRenderable(window);
    if (hasObject) {
        writer_.open("Object");
        if (MapSpecialControl(window, windowClass, control, step))
            return writer_.close("Object");
        // The step in the handle makes a black box a new object each time: window 500 in step 3
        // becomes "500_MR_BlackBox3".
        const bool isBlackBox = IsBlackBoxWindow(blackBoxes_, windowClass, isInCommandBar);
        writeGenericObject(window, windowClass, control,
                           window.text("hWnd") + (isBlackBox ? Format("_MR_BlackBox%d", step) : ""));
    }
    // The mark for a command bar reaches one level down; below that, each window's own parent
    // decides.
    for (const XmlNode child : window.all("Window"))
        walkWindow(child, step, windowClass == "MsoCommandBar");
    if (hasObject)
        writer_.close("Object");
}

void StepAnalyzer::writeDeletedObjects(const std::vector<XmlNode>& events, int step)
{
    // WriteBounds reads this flag, so it must be set before the walk. Windows that are gone then
    // don't widen the bounding box.
    const Replaced mode(describesDeleted_, true);
    writer_.open("DeletedObjects");
    for (const XmlNode event : events)
        if (event.attribute("EventType") == "CBTEvent" && event.text("Action") == windowDestroyed
            && event.first("Window"))
            walkWindow(event.first("Window"), step);
    writer_.close("DeletedObjects");
}

std::optional<RECT> StepAnalyzer::boundingBox() const
{
    // With both edges still at farOut no window has moved them, so there is no box to give.
    return box_.left == farOut && box_.top == farOut ? std::nullopt : std::optional(box_);
}

bool StepAnalyzer::isRenderable(XmlNode window)
{
    // All four edges must be present, as rectangleOf doesn't report a missing one.
    for (const char* const edge : {"left", "top", "right", "bottom"})
        if (!window.first("RECT").first(edge))
            return false;
    const RECT r = rectangleOf(window);
    const auto [least, most] = std::minmax({r.left, r.top, r.right, r.bottom});
    // A maximised window at -4,-4,1028,772 passes. One with all edges negative, all zero, or any
    // edge at 2000 or beyond doesn't.
    return (least != 0 || most != 0) && most >= 0 && most < screenLimit;
}

void StepAnalyzer::writeGenericObject(XmlNode window, const std::string& windowClass, const ControlMapping* control,
                                      const std::string& handle)
{
    WriteObjectHeader(handle, window.text("hParentWnd"), windowClass);
    writer_.flag("VLKisMapped", control);
    writer_.open("Properties");
    // Without a Style element the extended styles are left out too, and Properties stays empty.
    if (const XmlNode style = window.first("Style")) {
        if (control)
            WriteStyleProperties(*control, style.text());
        writeMatching(mapping_.classStyles, style.text());
        WriteExtendedStyleProperties(window);
    }
    writer_.close("Properties");
    WriteBounds(window, Extend::Yes);
    writer_.element("Text", escaped(window.text("Text")));
    WriteStateElements(window, windowClass);
}

void StepAnalyzer::WriteObjectHeader(const std::string& handle, const std::string& parent,
                                     const std::string& windowClass)
{
    writer_.element("hWnd", handle);
    writer_.element("hParentWnd", parent);
    writer_.element("ClassName", escaped(windowClass));
}

void StepAnalyzer::WriteBounds(XmlNode window, Extend extend)
{
    RECT r = rectangleOf(window);
    if (r.left == 0 && r.top == 0 && r.right == 0 && r.bottom == 0)
        return;
    // The box takes the rectangle before it is cut below. A left or top edge under -4 is left out,
    // while right and bottom always count: -10,0,800,600 doesn't move the left edge of the box.
    if (extend == Extend::Yes && !describesDeleted_)
        box_ = {r.left >= leastEdge ? std::min(box_.left, r.left) : box_.left,
                r.top >= leastEdge ? std::min(box_.top, r.top) : box_.top, std::max(box_.right, r.right),
                std::max(box_.bottom, r.bottom)};
    // Width and height are limited to 2000: left 100 and right 5000 give a right edge of 2100. The
    // sum is made in 64 bits, since a large left edge would overflow an int.
    r.right = int(std::min<int64_t>(r.right, int64_t{r.left} + screenLimit));
    r.bottom = int(std::min<int64_t>(r.bottom, int64_t{r.top} + screenLimit));
    writer_.element("Bounds", textOf(r));
}

void StepAnalyzer::WriteStyleProperties(const ControlMapping& control, const std::string& style)
{
    // This is the reference found through Control_Lookup, not the type that stands under the same
    // name in the mapping file.
    writer_.element("VLK_DefaultObjectType", control.objectReference);
    writeMatching(control.styles, style);
}

void StepAnalyzer::WriteExtendedStyleProperties(XmlNode window)
{
    if (const XmlNode style = window.first("ExtendedStyle"))
        writeMatching(mapping_.extendedStyles, style.text());
}

void StepAnalyzer::writeMatching(const StyleMappings& mappings, const std::string& style)
{
    // Each mapping that fits is written, in the order of the list, so one property can appear
    // several times with different values.
    for (const StyleMapping& mapping : mappings)
        if (StyleHas(style, mapping.mask))
            writer_.WriteProperty(mapping.property, mapping.value);
}

}

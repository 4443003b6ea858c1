// From the settings of a Viewer object to the styles of its frame.

#include "runtime/viewers/viewerwindows.h"

namespace runtime {
namespace {

// Works out the style bits of a frame in two rounds. The flags, the border and the caption first
// add what they ask for; then everything that border or caption forbids is taken away, so a ban
// wins over a wish wherever it came from.
constexpr uint32_t scrollBars = WS_HSCROLL | WS_VSCROLL, sizeBoxes = WS_MINIMIZEBOX | WS_MAXIMIZEBOX;

struct StyleChange {
    uint32_t adds = 0, forbids = 0;
};

StyleChange changeOf(ViewerBorder border)
{
    switch (border) {
    case ViewerBorder::Shadowed:
        return {WS_BORDER, WS_CAPTION | scrollBars};
    case ViewerBorder::ThickFrame:
        return {WS_BORDER | WS_THICKFRAME};
    case ViewerBorder::ThinFrame:
        return {WS_BORDER};
    case ViewerBorder::DialogFrame:
        return {0, sizeBoxes | scrollBars};
    default:
        return {};
    }
}

StyleChange changeOf(CaptionBar caption)
{
    switch (caption) {
    case CaptionBar::None:
        return {0, WS_SYSMENU | sizeBoxes};
    case CaptionBar::Normal:
        return {WS_CAPTION};
    case CaptionBar::Thin:
        return {WS_CAPTION, scrollBars};
    default:
        return {};
    }
}

}

WindowStyles ComputeViewerStyles(uint16_t style, ViewerType type, ViewerBorder border, CaptionBar caption,
                                 bool withScrollBars)
{
    uint32_t bits = type == ViewerType::Child ? WS_CHILD : WS_POPUP;
    // The flag alone is not enough: the caller must also want scroll bars.
    bits |= style & ViewerScrolling && withScrollBars ? scrollBars : 0;
    bits |= style & ViewerSystemMenu ? WS_SYSMENU : 0;
    bits |= style & ViewerMaximizeBox ? WS_MAXIMIZEBOX : 0;
    bits |= style & ViewerMinimizeBox ? WS_MINIMIZEBOX : 0;

    const StyleChange byBorder = changeOf(border), byCaption = changeOf(caption);
    // A popup with a maximize box, a dialog frame and a normal caption collects WS_POPUP,
    // WS_MAXIMIZEBOX and WS_CAPTION. The dialog frame forbids the box, so WS_POPUP and WS_CAPTION
    // remain.
    return {(bits | byBorder.adds | byCaption.adds) & ~(byBorder.forbids | byCaption.forbids),
            border == ViewerBorder::DialogFrame ? WS_EX_DLGMODALFRAME : 0};
}

uint16_t imageMemoryModelOf(uint32_t imageBuffers)
{
    constexpr uint16_t withoutImages = 3;
    // Zero becomes 3, the same as a count of 3; a count of 2 stays 2.
    return imageBuffers == 0 ? withoutImages : uint16_t(imageBuffers);
}

}

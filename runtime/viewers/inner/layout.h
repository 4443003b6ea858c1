// What the files of layout/ use of each other.
#pragma once

#include "runtime/viewers/inner/windows.h"

namespace runtime {

// Else a new size is only noted.
bool canResize(const VIEWER& viewer);

// How a frame fitted its page before a change of its borders, caption or menu.
class PageFit {
public:
    explicit PageFit(VIEWER& viewer);
    // It fits again. Its scripts may hear of the size.
    void restore();

private:
    VIEWER& viewer_;
    SIZE inside_;
    bool across_, down_;
};

// For the page window as large as it is now.
void SetScrollRanges(VIEWER& viewer);

// Each takes its strip off the room.
void LayoutTiledViewers(VIEWER& parent, RECT& room);

// Changes of the frame that a screen lock puts off.
void applyStyles(VIEWER& viewer, WindowStyles styles);
bool setVisible(VIEWER& viewer, bool visible, uint32_t options);
bool showModal(VIEWER& viewer, uint16_t mode);
void restyle(VIEWER& viewer, std::optional<uint16_t> style = {});
SIZE ClampViewerSize(const VIEWER& viewer, SIZE frame);
// Before a viewer that was shown modal goes, so that the activation can go back.
void enableOwnerOfModal(const VIEWER& viewer);

// The properties of the object that has the focus. Nothing: it is none of them.
std::optional<VALUE> getFocusProperty(VIEWER& viewer, Property property);
std::optional<bool> setFocusProperty(VIEWER& viewer, Property property, ARG value);

// The runtime's own calls fail silently. Answers false.
bool failScript(uint16_t severity, ScriptError error, ErrorArgument argument = {});

}

// Which object lies at a point.
#pragma once

#include "common/result.h"
#include "common/types.h"

namespace runtime {
struct VIEWER;
}

namespace base {

struct CDBINSTANCE;

// Where in a field, record field or combo box a point lies. Other objects have Text.
enum class HitPart : uint8_t { ScrollBar, Text, LockedText, List, DropButton };

// The caller fills in the point and clears the rest. The store leaves the last
// group of fields alone.
struct HITINFO {
    POINT point;  // page units

    ObjectClass layerClass{};  // background or page; for a record field the background
    ObjectClass objectClass{};
    uint32_t objectId = 0;
    // The field whose text is at the point, or else the outermost group round the object.
    ObjectClass innerClass{};
    uint32_t innerId = 0;
    // Set by the caller: the outermost group is hit instead of its member. Always set after a hit.
    bool detailsFilled = false;
    RECT bounds;

    bool takesNoFocus : 1 = false;  // a button that is a label or is left out of the tab order
    bool selected : 1 = false;
    bool hasFocus : 1 = false;
    bool activated : 1 = false;  // a field whose text can't be edited
    bool visible : 1 = false;
    bool highlights : 1 = false;  // is drawn pressed while it is
    bool inverted : 1 = false;
    bool selectsLines : 1 = false;  // a list, for a reader
    bool enabled : 1 = false;       // takes clicks

    // What the draw lists gave, whatever became of it above.
    uint32_t foundId = UINT32_MAX;
    ObjectClass foundClass{};
    bool found = false;

    uint32_t viaChild = 0;  // asked through a child window; StoreMessage::HitTestObject is told

    VALUE objectRef{0x4000000};
    HitPart part = HitPart::Text;
    runtime::VIEWER* targetViewer = nullptr;
};

// The second argument of StoreMessage::HitTestObject points to this.
struct HitRequest {
    uint32_t viaChild = 0;
    CDBINSTANCE* view = nullptr;
};

// The first argument of StoreMessage::NativeMouse: a window message for a class that handles them itself.
struct MOUSEREC {
    uint32_t message = 0;
    WPARAM keys = 0;
    LPARAM point = 0;           // page units
    bool releasedOver = false;  // the press ends on the object on which it began
};

#pragma GCC visibility push(default)

// The topmost object that shows within two pixels of the point, as its near
// offset; 0 for none. The layer is the page or background that the instance shows.
Result<uint16_t> HitTestView(OP layer, uint16_t instance, HITINFO* hit);

#pragma GCC visibility pop

}

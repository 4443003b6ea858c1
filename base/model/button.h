// The stored record of a button.
#pragma once

#include "base/model/graphic.h"
#include "base/model/resources.h"

namespace base {

// Scripts know them by other numbers: stylemaps.h.
enum class ButtonFace : uint8_t {
    None = 1,
    Rectangle,
    Rounded,
    Shadowed,
    CheckBox,
    RadioButton,
    PushButton,
    CheckBox3D,
    RadioButton3D,
    Label,
    CommandButton,  // a push button that is framed while it is checked
    ToolButton,     // a push button with a thin bevel
};

enum class CaptionPosition : uint8_t { Auto, Top, Bottom, Left, Right, Center, Hidden };

struct ButtonRecord : GraphicRecord {
    Stored<uint16_t> caption;  // near offset of a text; 0: none
    Stored<uint16_t> font;     // in the book's font table; 0: none
    uint8_t enabled : 1;
    uint8_t highlight : 1;
    uint8_t pressed : 1;  // scripts call it invert
    uint8_t excludeTab : 1;
    uint8_t checked : 1;
    uint8_t captionPlace : 3;
    uint8_t faceNumber : 7;
    uint8_t verticalText : 1;
    Stored<uint16_t> pictures;  // near offset of its ButtonPictures; 0: none

    ButtonFace face() const { return ButtonFace(faceNumber); }
    CaptionPosition captionPosition() const { return CaptionPosition(captionPlace); }
};
static_assert(liesInPlace<ButtonRecord>(42));

// Made when a button first gets a picture. Property::ButtonPictures passes a copy whose slots hold
// plain ids instead of stored ones.
struct ButtonPictures {
    enum State { Normal, Invert, Disabled, Checked, stateCount };
    static constexpr uint16_t currentVersion = 514;
    static constexpr uint16_t pixelVersion = 513;  // its sizes are pixels
    static constexpr uint16_t emptyVersion = 512;  // of the copy, for a button without any

    Stored<uint16_t> version;
    uint8_t stretches : 1, : 7;
    uint8_t unused[2];
    RESSLOT slots[stateCount];
};
static_assert(liesInPlace<ButtonPictures>(77));

inline ButtonRecord& buttonOf(OP object) { return *static_cast<ButtonRecord*>(object); }

}

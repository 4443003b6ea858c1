// The stored record of a button.
#pragma once

#include "base/graphics/graphic.h"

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

inline ButtonRecord& buttonOf(OP object) { return *static_cast<ButtonRecord*>(object); }
